// Whether the cache is on, and if not, why.
//
// `cache.enabled` is a promise to the host: whatever is acknowledged from now on will reach the drives. It is withdrawn
// as soon as a reason is known, in any context, and given again only by a task that has just asked the hardware.
// What is dirty at that moment stays preserved, and the Parse task drains it before a request passes the cache by.
#include "firmware/cache/status/cache_status.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/restart.h"
#include "firmware/cache/status/memory_loan.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/cache/status/status_word.h"
#include "firmware/cache/tables.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/start_flags.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

using reason = std::optional<cache_disable_code>;

shared<bool> update_requested;

// ---- The reasons to be off, in the order in which they count. The global lock is held, and the cache is configured.

reason memory_reason()
{
    if (cache_size_MiB == 0 && !gb_hw_error())
        return DISABLE_NO_MEMORY;
    if (!board_has_compatible_cache_module())
        return DISABLE_INCOMPATIBLE_MODULE;
    if (cache.preserved == preserved_data::kept)
        return DISABLE_WRONG_CONFIGURATION;
    if (cache.ram_read_error)
        return DISABLE_RAM_READ_ERROR;
    if (cache.ram_write_error)
        return DISABLE_RAM_WRITE_ERROR;
    if (cache.ecc_lines_exceeded)
        return DISABLE_TOO_MANY_BAD_LINES;
    if (cache.unknown_saved_code)
        return static_cast<cache_disable_code>(global_ris->ctlr.saved_disable_code.get());
    if (cache.saved_code_19)
        return DISABLE_CODE_19;
    return {};
}

reason backup_reason()
{
    if (allow_caching_despite_fbwc_state())
        return {};
    if (gb_backup_error())
        return DISABLE_BACKUP_FAILED;
    if (gb_restore_error())
        return DISABLE_RESTORE_FAILED;
    if (gb_hw_error())
        return DISABLE_BACKUP_HARDWARE_ERROR;

    // Restored data is flushed first. The cache is off meanwhile, since the flash is not erased yet.
    if (gb_charge_error() && !(fbwcflsh_brnout_restore && !cache.bkgnd_using_cache_ram))
        return DISABLE_CHARGE_ERROR;
    return {};
}

reason host_or_module_reason()
{
    if (cache.host_disable_request)
        return DISABLE_BY_HOST;
    if (unsupported_cache_module)
        return DISABLE_UNSUPPORTED_MODULE;
    return {};
}

reason source_reason()
{
    if (allow_caching_despite_fbwc_state())
        return {};
    const bool supercap = get_battery_type() == BATTERY_TYPE_SUPERCAP;
    if (battery_count < min_good_battery_count && !fbwcflsh_brnout_restore)
        return supercap ? DISABLE_NO_SUPERCAP : DISABLE_NO_BATTERY;
    if (!batteries_charged())
        return supercap ? DISABLE_SUPERCAP_CHARGING : DISABLE_BATTERY_CHARGING;
    return {};
}

// During an erase nothing can be backed up, so an erase that is needed waits for the end of an expansion.
reason passing_reason()
{
    if (gb_erase_started())
        return DISABLE_FLASH_ERASING;
    if ((gb_erase_needed() && !cache.bkgnd_using_cache_ram) || cache.trying_to_config)
        return DISABLE_BUSY;
    if (cache.bkgnd_using_cache_ram)
        return DISABLE_EXPANDING;
    if (battery_hot_removed_flag)
        return DISABLE_SOURCE_REMOVED;
    if (cache.invalidate_pending || cache.pic_flash_in_progress || cache_memory_loan != MEMORY_NOT_LENT)
        return DISABLE_BUSY;
    return {};
}

reason reason_to_be_off()
{
    assert_interrupts_off();
    for (const auto ask : {memory_reason, backup_reason, host_or_module_reason, source_reason, passing_reason}) {
        if (const reason found = ask())
            return found;
    }
    return {};
}

// ---- Off and on. The global lock is held.

void ask_parse_to_invalidate()
{
    if (IoPathVars.cache_change_requested.exchange(1) == 0)
        OS_event_flags_set(EVENT_PARSE);
}

// From now on writes pass the lines by, so the lines must be dropped before the cache is used again.
void withdraw_promise()
{
    if (!cache.enabled)
        return;
    cache.invalidate_pending = true;
    cache.enabled = false;
    ask_parse_to_invalidate();
}

void turn_off(cache_disable_code code)
{
    cache.disable_code = code;
    cache.status_disabled = true;
    withdraw_promise();
    if (cache.invalidate_pending && code == DISABLE_BUSY)
        ask_parse_to_invalidate();
}

// Backup power goes off here only if nothing is dirty. Otherwise the Flush task switches it off after the last line.
void save_permanent_code(cache_disable_code code)
{
    if (saved_disable_code() == code)
        return;
    ris_controller &record = global_ris->ctlr;
    record.cache_flags |= CACHE_FLAG_DISABLE_CODE_SAVED;
    record.saved_disable_code = static_cast<u8>(code);
    ecc_error_needs_logging = 1;

    _log_event(EVENT_CACHE_DISABLED, code, get_cache_status(false).status.bits);
    if (!fbwcflsh_brnout_restore)
        turn_batteries_off_if_cache_empty();
}

void turn_on(bool had_saved_code)
{
    cache.status_disabled = false;
    if (ris_controller &record = global_ris->ctlr; record.cache_flags & CACHE_FLAG_WAIT_FOR_CHARGE) {
        record.cache_flags &= ~CACHE_FLAG_WAIT_FOR_CHARGE;
        ecc_error_needs_logging = 1;
    }
    if (cache.enabled.exchange(true) || !startup_complete)
        return;

    if (cache.disable_code == DISABLE_SUPERCAP_CHARGING)
        sob_info("Backup power source has charged and cache has been enabled.\n");
    if (had_saved_code) {
        const cache_condition now = get_cache_status(false);
        _log_event(EVENT_CACHE_ENABLED, now.code, now.status.bits);
    }
}

void decide(bool had_saved_code)
{
    if (!cache_configured()) {
        const bool broken = cache_module_fbwc_solution() && gb_hw_error();
        if (broken)
            cache.disable_code = DISABLE_BACKUP_HARDWARE_ERROR;
        cache_nvram_contents.perm_disabled = broken ? DISABLE_BACKUP_HARDWARE_ERROR : 0;
        cache.status_disabled = false;
        return withdraw_promise();
    }

    const reason off = reason_to_be_off();
    const bool for_good = off && is_permanent(*off);
    cache_nvram_contents.perm_disabled = for_good ? static_cast<u8>(*off) : 0;
    if (!off)
        return turn_on(had_saved_code);
    turn_off(*off);
    if (for_good)
        save_permanent_code(*off);
}

// ---- Saved codes

bool missing_flash_is_back(u16 saved)
{
    return (saved == DISABLE_BACKUP_FAILED || saved == DISABLE_RESTORE_FAILED) && battery_count != 0 &&
           gb_clear_error_flash_mem_present();
}

bool cause_has_gone(u16 saved)
{
    const bool source_is_back = battery_count != 0 && !battery_hot_removed_flag;
    switch (saved) {
    case DISABLE_SOURCE_REMOVED:
    case DISABLE_SOURCE_MISSING:
        return source_is_back;
    case DISABLE_NO_SUPERCAP:
        return source_is_back || !reason_to_be_off();
    case DISABLE_CHARGE_ERROR:
        return !reason_to_be_off();
    case DISABLE_BACKUP_HARDWARE_ERROR:
        return !gb_hw_error() && !reason_to_be_off();
    default:
        return missing_flash_is_back(saved);
    }
}

// A start that finds a saved code caches no volume, so the tables are built anew before the cache is on again.
// It gives the global lock up.
void forget_saved_code(u16 saved)
{
    if (missing_flash_is_back(saved)) {
        interrupts_on unlocked;
        gb_forget_failed_backup();
    }

    // A refusal leaves the tables that there are, or a cache without lines.
    (void)initialize_cache_from_record();
    if (saved_disable_code() != saved)
        return;
    global_ris->ctlr.cache_flags &= ~CACHE_FLAG_DISABLE_CODE_SAVED;
    global_ris->ctlr.saved_disable_code = 0;
    ecc_error_needs_logging = 1;
}

void set_trying_to_config(bool trying)
{
    cache.trying_to_config = trying;
    update_cache_status();
}

}  // namespace

std::optional<u16> saved_disable_code()
{
    interrupts_off lock;
    if (!cache_configured() || !(global_ris->ctlr.cache_flags & CACHE_FLAG_DISABLE_CODE_SAVED))
        return {};
    return global_ris->ctlr.saved_disable_code.get();
}

void update_cache_status()
{
    assert_may_wait_for_drives();
    update_requested = false;
    update_battery_status();
    {
        interrupts_off lock;
        memory_module = battery_count < min_good_battery_count ? MEMORY_MODULE_NOT_BACKED : MEMORY_MODULE_BACKED;
        const std::optional<u16> saved = saved_disable_code();
        if (saved && cache.restart_in_progress)
            update_requested = true;
        else if (saved && !cache.trying_to_config && cause_has_gone(*saved))
            forget_saved_code(*saved);
        decide(saved.has_value());
    }
    interrupts_on unlocked;
    cache_nvram_write();
}

void request_cache_status_update()
{
    interrupts_off lock;
    update_requested = true;
    if (const reason off = cache_configured() ? reason_to_be_off() : reason{})
        turn_off(*off);
}

void serve_cache_status_request()
{
    assert_in_task(TASK_BKGND);
    finish_deferred_restore();
    if (update_requested)
        update_cache_status();
    else if (flash_erase_is_running())
        check_batteries();
}

void check_batteries()
{
    if (memory_module != MEMORY_MODULE_BACKED)
        return update_cache_status();
    if (!cache_board_present())
        return;
    if (!cache_configured())
        return update_battery_status();
    update_cache_status();
    expand_update_status();
}

void config_disable_cache_temporarily()
{
    set_trying_to_config(true);
}

void config_reenable_cache()
{
    set_trying_to_config(false);
}

bool allow_caching_despite_fbwc_state()
{
    const ris *record = global_ris;
    return record && (record->ctlr.cache_cfg_flags & CACHE_CFG_WITHOUT_BACKUP_POWER ||
                      IoPathVars.diags_options & DIAGS_WRITE_BACK_WITHOUT_BACKUP);
}

bool write_back_lacks_backup()
{
    return cache_board_present() && (allow_caching_despite_fbwc_state() || good_battery_count < min_good_battery_count);
}

bool cache_permanently_disabled()
{
    return cache.ram_read_error || cache.ram_write_error || cache.ecc_lines_exceeded || cache.unknown_saved_code ||
           cache.saved_code_19 || gb_backup_error() || gb_restore_error() || gb_hw_error();
}

bool cache_problem()
{
    if (!cache_board_present() || cache_memory_failed())
        return true;
    if (battery_count == 0 && !(IoPathVars.diags_options & DIAGS_BOARD_COUNTS_AS_BACKED))
        return true;
    return !batteries_charged() || cache_permanently_disabled();
}

}  // namespace tarvo
