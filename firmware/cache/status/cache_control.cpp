// What the host and the console can have done to the cache.
#include "firmware/cache/status/cache_control.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/given_up_data.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/cache/memory_manager.h"
#include "firmware/cache/restart.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/status/memory_health.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/cache/tables.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/records/events/health_log.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u32 SMALLEST_CACHE_MIB = 2;

bool data_is_trapped()
{
    return IoPathVars.abnormal_volume_state && DirtyQLength() != 0;
}

// Saves the Parse task its own round, and the host a moment in which the cache is still off. For a cache that has just
// been drained.
void finish_invalidation()
{
    assert_interrupts_off();
    if (!cache.invalidate_pending)
        return;
    invalidate_cache();
    cache.invalidate_pending = false;
}

// ---- SET_CACHE

request_status refuse(request_status status, const char *message)
{
    sob_passfail(true, "%s\n", message);
    return status;
}

bool size_is_valid(const char *kind, u32 size_MiB)
{
    if (size_MiB == 0 || size_MiB >= SMALLEST_CACHE_MIB)
        return true;
    UART_Print(0, "Cache Cfg Buf Invalid: Requested %s size=%u MiB.  Minimum size=%u MiB\n", kind, size_MiB,
               SMALLEST_CACHE_MIB);
    return false;
}

bool writes_may_be_posted(const cache_configuration &wanted)
{
    const diags_flags options = IoPathVars.diags_options;
    if (battery_count != 0 || options.has(DIAGS_WRITE_BACK_WITHOUT_BACKUP | DIAGS_BOARD_COUNTS_AS_BACKED) ||
        wanted.cache_cfg_flags & CACHE_CFG_WITHOUT_BACKUP_POWER)
        return true;
    UART_Print(0, "Cache Cfg Buf Invalid: batt count=%u, diag opt=0x%08X, cfg flags=0x%02X\n", 0, options.bits,
               wanted.cache_cfg_flags.bits);
    return false;
}

// Every fault is printed, not just the first.
bool is_valid(const cache_configuration &wanted)
{
    if (wanted.disable_flag > 1)
        UART_Print(0, "Cache Cfg Buf Invalid: Disable flag = 0x%02X\n", wanted.disable_flag);
    if (wanted.disable_flag != 0)
        return wanted.disable_flag == 1;

    const u32 total_MiB = wanted.read_MiB + wanted.write_MiB;
    bool valid = total_MiB <= cache_size_MiB;
    if (!valid)
        UART_Print(0, "Cache Cfg Buf Invalid: Requested size=%u MiB, Maximum size=%u MiB\n", total_MiB, cache_size_MiB);
    valid &= size_is_valid("read", wanted.read_MiB);
    valid &= size_is_valid("write", wanted.write_MiB);
    valid &= wanted.write_MiB == 0 || writes_may_be_posted(wanted);
    return valid;
}

void store_flags(const cache_configuration &wanted)
{
    ris_controller &record = global_ris->ctlr;
    record.cache_cfg_flags = wanted.cache_cfg_flags;
    record.more_cache_cfg_flags = wanted.more_cache_cfg_flags;
}

// A record with a total size of 0 has never seen a cache, and the next start would configure one.
void take_out_of_use(const cache_configuration &wanted)
{
    interrupts_off lock;
    store_flags(wanted);
    ris_controller &record = global_ris->ctlr;
    if (record.cache_total_MiB == 0)
        record.cache_total_MiB = static_cast<u16>(cache_size_MiB);
    record.cache_flags.clear();
    record.cache_write_MiB = record.cache_read_MiB = 0;
    cache.read_cache_present = cache.write_cache_present = false;
    UART_Print(0, "Cache disabled at user request\n");
}

// The tables depend on the flags, which a refusal must leave as they were.
bool build_tables(const cache_configuration &wanted, u16 read_MiB, u16 write_MiB)
{
    interrupts_off lock;
    const cache_configuration before = {.cache_cfg_flags = global_ris->ctlr.cache_cfg_flags,
                                        .more_cache_cfg_flags = global_ris->ctlr.more_cache_cfg_flags};
    store_flags(wanted);
    if (initialize_cache(read_MiB, write_MiB, static_cast<u32>(wanted.uncached_units),
                         static_cast<u32>(wanted.uncached_units >> 32)))
        return true;
    store_flags(before);
    return false;
}

// No save has a part of the new configuration. The cache stays off for now.
void store_configuration(const cache_configuration &wanted, u16 read_MiB, u16 write_MiB)
{
    cache_nvram_clear_error_log();
    cache_nvram_copy_to_ris();

    one_hold lock;
    reset_cache_config();
    if (cache.preserved == preserved_data::kept)
        sob_alert("Discarding the cached data of another configuration\n");
    clear_status_area();
    clear_cache_findings();
    cache.trying_to_config = true;
    battery_hot_removed_flag = false;

    ris_controller &record = global_ris->ctlr;
    record.cache_flags = CACHE_FLAG_CONFIGURED;
    record.cache_flags.set(CACHE_FLAG_WAIT_FOR_CHARGE, !batteries_charged());
    record.uncached_volume_map.word[0] = static_cast<u32>(wanted.uncached_units);
    record.uncached_volume_map.word[1] = static_cast<u32>(wanted.uncached_units >> 32);
    record.cache_write_MiB = write_MiB;
    record.cache_read_MiB = read_MiB;
}

// A memory that has failed its test must pass it before it is trusted again.
void renew_backed_memory(bool had_failed)
{
    if (!cache.bkgnd_using_cache_ram) {
        cache.power_up_flush = false;
        turn_batteries_off();
        gb_forget_failed_backup();
        if (had_failed)
            initialize_cache_LFSR();
    }
    // An error in the memory is noted by the routine itself, and keeps the cache off.
    (void)initialize_cache_signatures();
}

bool configure(const cache_configuration &wanted)
{
    const u16 write_MiB = static_cast<u16>(wcxc_ram_size / MiB);
    const u16 read_MiB = static_cast<u16>(non_backed_cache_size / MiB);
    UART_Print(0, "Set Cache Configuration: Write=%u MiB, Read=%u MiB\n", write_MiB, read_MiB);
    log_zhl_event(ZHL_CACHE_CONFIGURATION, ZHL_INFORMATION, "Cache configuration: Write=%u MiB, Read=%u MiB", write_MiB,
                  read_MiB);
    if (!build_tables(wanted, read_MiB, write_MiB))
        return false;

    const bool memory_had_failed = cache.ram_write_error;
    store_configuration(wanted, read_MiB, write_MiB);
    if (cache_board_present())
        renew_backed_memory(memory_had_failed);
    return true;
}

bool drain_for_configuration()
{
    config_disable_cache_temporarily();
    interrupts_off lock;
    if (!invalidate_cache_pre_config())
        return false;
    finish_invalidation();
    turn_batteries_off_if_cache_empty();
    return true;
}

bool leaves_every_volume_uncached(const cache_configuration &wanted)
{
    return !wanted.disable_flag && wanted.uncached_units == ~u64{0};
}

// Draining may cost a failed volume its data, so whatever can be refused before is.
request_status apply(const cache_configuration &wanted)
{
    if (leaves_every_volume_uncached(wanted))
        return refuse(STATUS_FAILED, "Cache won't initialize");
    if (!drain_for_configuration())
        return refuse(STATUS_FAILED, "Unable to flush dirty data");

    const host_io_held hold;
    if (wanted.disable_flag)
        take_out_of_use(wanted);
    else if (!remember_given_up_data())
        return refuse(STATUS_FAILED, "Unable to note whose cached data would be discarded");
    else if (!configure(wanted))
        return refuse(STATUS_FAILED, "Cache won't initialize");
    return STATUS_GOOD;
}

}  // namespace

request_status cache_set_configuration(const cache_configuration &wanted)
{
    assert_in_task(TASK_PARSE);
    if (IoPathVars.abnormal_volume_state) {  // no setting could be saved
        UART_Print(0, "Abnormal volume state\n");
        return STATUS_FAILED;
    }
    if (wanted.disable_flag != 1 && (cache_size_MiB == 0 || cache_memory_failed())) {
        sob_passfail(true, "No module or fatal error, cache_error_status=0x%04X\n", wcxc_cache_error_status.get());
        return STATUS_FAILED;
    }

    gb_recheck_hardware();
    update_battery_status();
    if (!is_valid(wanted))
        return refuse(STATUS_INVALID, "Bad parameters");

    // The cache stays off until the drives have the new record, so no write is posted on its strength before.
    const request_status status = apply(wanted);
    if (status == STATUS_GOOD) {
        save_ris_and_wait();
        cmm_update_original_read_percent();
    }
    config_reenable_cache();
    expand_update_status();
    return status;
}

bool flush_write_cache(bool disable)
{
    if (diag_data_retention_testing() || (!global_ris && fbwcflsh_brnout_restore))
        return true;

    cache.host_disable_request = disable;
    update_cache_status();
    save_mp_data_during_cache_flush_command();

    interrupts_off lock;
    if (!cease_cache_activity(false))
        return false;
    const bool was_waiting = cache.invalidate_pending;
    finish_invalidation();
    turn_batteries_off_if_cache_empty();
    if (was_waiting)
        update_cache_status();
    return true;
}

bool config_stop_cache_activity()
{
    if (!cache_configured()) {
        sob_error("Cannot stop cache if it's not configured\n");
        return false;
    }
    if (data_is_trapped()) {
        UART_Print(0, "Cannot stop cache with data trapped\n");
        return false;
    }

    config_disable_cache_temporarily();
    invalidate_cache_for_all_failed_volumes();
    if (cease_cache_activity(true))
        return true;
    config_reenable_cache();
    UART_Print(0, "config_stop_cache_activity: failed to cease cache activity.\n");
    return false;
}

hal_status reflash_backup_controller(bool force)
{
    cache.pic_flash_in_progress = true;
    update_cache_status();
    if (cease_cache_activity(false))
        turn_batteries_off_if_cache_empty();

    hal_status status = HAL_FAILED;
    if (batteries_on())
        sob_alert("FAILED: FBWC - The cache holds data that must be preserved.\n");
    else
        status = gb_program_pic(force);

    cache.pic_flash_in_progress = false;
    update_cache_status();
    return status;
}

}  // namespace tarvo
