// The write cache, as the rest of the firmware sees it.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

struct cache_record {
    shared<bool> enabled;
    shared<bool> write_cache_present;
    shared<bool> invalidate_pending;   // the PARSE task is to drain the cache and empty it
    shared<bool> restart_in_progress;  // from start-up until `cache_init` has run
    shared<bool> power_up_flush;       // data restored at power-up is being written out
    shared<bool> preserved_data_obsolete;
    shared<bool> wrong_configuration_signature;
    shared<bool> pic_flash_in_progress;
    shared<bool> letting_flush_run;
    shared<u8> retries_ready;
    shared<u16> flush_write_reqs_pending;
    shared<u32> lines_perm_locked;
    shared<u32> task_wait_status;
    shared<u32> flash_flush_total;

    // Flush writes to be tried again. Guarded by the global lock.
    logical_request *Flush_Retry_QHead;
    logical_request *Flush_Retry_QTail;
};

extern cache_record cache;

// In `task_wait_status`: host requests are waiting for a flush to free write lines.
constexpr u32 CACHE_WAITING_FOR_LINES = 1u << 11;

extern shared<u32> total_flush_logical_retries;
extern u32 cli_cache_watch_interval;

// Start-up.

// Any other value is a failure, and the start prints its number.
enum class [[nodiscard]] cache_start_result : u32{CACHE_STARTED = 0, CACHE_HOLDS_DISABLE_STARTUP = 232};
using enum cache_start_result;

// Lays out the cache's memory.
cache_start_result Cache_PreInit();

// Takes over what the cache memory has preserved, once the configuration is loaded.
void cache_init(bool run_memory_test);

// Builds the line tables, and tells whether it could.
[[nodiscard]] bool initialize_cache(u16 read_MiB, u16 write_MiB, u32 uncached_low, u32 uncached_high);

void Flush_Task();

// Host requests.

// Bits in the result of `cache_process_host_request`. Without any, the request goes to the drives as it is.
using cache_op_status = flag_set<struct cache_op_status_tag, u8>;
constexpr cache_op_status CACHE_OP_BYPASSED{0x00};
constexpr cache_op_status CACHE_OP_FAILED{0x01};
constexpr cache_op_status CACHE_OP_COMPLETED{0x02};
constexpr cache_op_status CACHE_OP_PARKED{0x04};
constexpr cache_op_status CACHE_OP_USE_LINKED_REQUEST{0x08};

[[nodiscard]] cache_op_status cache_process_host_request(logical_request *lreq, logical_data *ld);
void cache_write_through_complete(logical_request *lreq);
void cache_dma_complete(logical_request *lreq);
void read_fill_complete(logical_request *lreq);
void dispatch_cache_retries();
void dispatch_flush_retries();

// May mark a flush write as prioritized.
void check_flush_prioritization_needed(logical_request *flush);

// Draining and dropping.

// Waits until the cache is idle and clean. False when lines are stuck.
[[nodiscard]] bool cease_cache_activity(bool send_retries);

// The host's flush command. False when dirty data is left.
[[nodiscard]] bool flush_write_cache(bool disable);

void invalidate_cache();
void invalidate_cache_for_volume(u8 unit);

// The volume has come back with other disks: of its lines only the dirty blocks still hold.
void drop_clean_blocks_of_volume(u8 unit);

// Notes in the request which lines it spans, and returns their number.
u32 fill_lreq_cache_info(logical_request *lreq);
// False when lines of the range hold data that could not be written.
[[nodiscard]] bool invalidate_cache_for_big_request(logical_request *lreq, u32 line_count);

// Gives lines whose flush has failed another try.
void reset_flush_errors();

// State.

u32 DirtyQLength();
bool cache_board_present();
bool is_read_cache_addr(u64 address);
void update_cache_status();
void adjust_vol_max_write_cache_lines();
void cli_cache_watch();

// Whether dirty lines over this range explain a difference between its copies on the drives.
bool check_inconsistency_expected_due_to_new_dirt(u8 unit, u64 block, u32 count);

}  // namespace tarvo
