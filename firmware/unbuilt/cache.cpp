// Stand-in for the write cache: it is never enabled, holds nothing, and lets every request go to the drives.
#include "firmware/cache/cache.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

shared<u32> total_flush_logical_retries;
u32 cli_cache_watch_interval;

cache_start_result Cache_PreInit()
{
    return CACHE_STARTED;
}

void cache_init(bool)
{
    cache.restart_in_progress = false;
}

bool initialize_cache(u16, u16, u32, u32)
{
    return false;
}

void Flush_Task()
{
    while (!thread_exit())
        OS_event_flags_get(EVENT_FLUSH);
}

cache_op_status cache_process_host_request(logical_request *, logical_data *)
{
    return CACHE_OP_BYPASSED;
}

void cache_write_through_complete(logical_request *) {}

void cache_dma_complete(logical_request *) {}

void read_fill_complete(logical_request *) {}

void dispatch_cache_retries() {}

void dispatch_flush_retries() {}

void check_flush_prioritization_needed(logical_request *) {}

bool cease_cache_activity(bool)
{
    return true;
}

bool flush_write_cache(bool)
{
    save_mp_data_during_cache_flush_command();
    return true;
}

void invalidate_cache() {}

void invalidate_cache_for_volume(u8) {}
void drop_clean_blocks_of_volume(u8) {}

u32 fill_lreq_cache_info(logical_request *)
{
    return 0;
}

bool invalidate_cache_for_big_request(logical_request *, u32)
{
    return true;
}

void reset_flush_errors() {}

u32 DirtyQLength()
{
    return 0;
}

bool is_read_cache_addr(u64)
{
    return false;
}

void update_cache_status() {}

void adjust_vol_max_write_cache_lines() {}

void cli_cache_watch() {}

bool check_inconsistency_expected_due_to_new_dirt(u8, u64, u32)
{
    return false;
}

}  // namespace tarvo
