// The cache's start: what the memory has preserved, and whether it may be written to these drives.
//
// Data that a loss of power has left there is `found` before the configuration is known. The load calls it `outdated`
// if the drives have later data than all of it. Then cache_init() makes it one of these, in `cache.preserved`:
//
//     restored  it belongs to volumes of this configuration, whose drives have been used with nothing else since
//     none      it is outdated, or its backup has failed, so it has been discarded
//     kept      its drives are not here: the cache stays off and that part of the memory untouched, until they are back
//               or the host configures it anew
//
// Tests: tests/outside/cache/restore_test.cpp and backup_faults_test.cpp.
#include "firmware/cache/restart.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/halapi/dma.h"
#include "firmware/board/halapi/ecc.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/data_owners.h"
#include "firmware/cache/flush/flush_task.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/cache/restore.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/status/memory_health.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/cache/tables.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u8 SOURCES_HAVE_FAILED = CACHE_NVRAM_SOURCES_DEPLETED | CACHE_NVRAM_SOURCES_DISCONNECTED;

bool module_remembers(u8 flags)
{
    interrupts_off lock;
    return (cache_nvram_contents.cache_nvram_flags & flags) != 0;
}

// The microcontroller may have failed since it vouched for the memory, which is none the worse for that.
bool backup_has_failed()
{
    return gb_backup_error() || gb_restore_error();
}

// ---- Before the configuration is known.

// Reads all of it, so that every error shows now and not in a flush.
bool memory_is_readable()
{
    const sector_buffer piece = XRRAM_buffer(LINE_BLOCKS);
    mem_ecc_test_status = 0;
    for (u32 offset = 0; offset < wcxc_ram_size && mem_ecc_test_status == 0; offset += LINE_BYTES) {
        dma_status record = {.sequence_count = 1};
        DMA_SimpleMove(0, wcxc_ram_start + offset, piece.address(), LINE_BYTES, &record);
    }
    return mem_ecc_test_status.exchange(0) == 0;
}

void give_up_unreadable_data()
{
    sob_alert("Cache UnCorr ECC Errors encountered!\n");
    wcxc_cache_error_status |= CACHE_ERROR_FATAL;
    cache.ram_read_error = true;
    {
        interrupts_off lock;
        cache_nvram_contents.cache_nvram_flags |= CACHE_NVRAM_UNCORRECTABLE_ERRORS;
    }
    if (!batt_status_broke)
        cache_nvram_write();
}

bool find_preserved_data()
{
    if (batteries_were_left_on) {
        if (!memory_is_readable() && !expand_mends_memory())
            give_up_unreadable_data();
        else if (area_was_armed())
            return true;
    }

    if (module_remembers(CACHE_NVRAM_UNCORRECTABLE_ERRORS) &&
        (!batteries_were_left_on || module_remembers(SOURCES_HAVE_FAILED)))
        cache.ram_read_error = true;
    return false;
}

void cache_data_check()
{
    fbwcflsh_brnout_restore = gb_data_preservation_event_detected();
    if (fbwcflsh_brnout_restore)
        gb_clear_brnout_restore_flag();
    if (diag_data_retention_testing())
        return;

    if (memory_module == MEMORY_MODULE_BACKED || fbwcflsh_brnout_restore) {
        if (find_preserved_data()) {
            finish_overwriting();
            cache.preserved = preserved_data::found;
            UART_Print(0, "dirty cache found!\n");
            cache.bkgnd_using_cache_ram = expand_read_progress_from_cache() && cache_ram_allocated_for_expand;
        } else {
            turn_batteries_off();
        }
    }
    update_battery_status();
}

// ---- Whose data it is.

preserved_data judge_preserved_data()
{
    if (backup_has_failed())
        return preserved_data::none;
    if (cache.preserved == preserved_data::outdated) {
        UART_Print(0, "dirty cache data obsolete!\n");
        cache.obsolete_data_discarded = true;
        return preserved_data::none;
    }
    if (cache.preserved_for_other_drives || (!configuration_sig_match() && !take_over_empty_memory())) {
        UART_Print(0, "dirty cache does not match data for this controller!\n");
        return cache.ram_read_error ? preserved_data::none : preserved_data::kept;
    }
    if (!global_ris && (status_area_names_dirty_lines() || cache.bkgnd_using_cache_ram)) {
        UART_Print(0, "dirty cache is kept until its drives are back\n");
        return preserved_data::kept;
    }
    return preserved_data::restored;
}

// What the module remembers counts only for the configuration that it last served.
void recall_earlier_losses()
{
    interrupts_off lock;
    const bool had_errors = module_remembers(CACHE_NVRAM_UNCORRECTABLE_ERRORS);
    if (cache_nvram_contents.global_config_sig != global_ris->array_config.config_signature) {
        if (had_errors && !batteries_were_left_on)
            cache.ram_read_error = false;
    } else if (had_errors) {
        cache.data_lost_error = true;
    } else if (module_remembers(SOURCES_HAVE_FAILED)) {
        cache.data_lost_power = true;
    }
}

// Backup power goes off first: a cut during the test would otherwise preserve its patterns as data.
void start_memory_afresh(bool run_memory_test)
{
    cache_ram_allocated_for_expand = false;
    cache.bkgnd_using_cache_ram = false;
    turn_batteries_off();
    if (run_memory_test)
        initialize_cache_LFSR();
    clear_status_area();
    if (cache.ram_read_error || cache.ram_write_error || !initialize_cache_signatures())
        update_cache_status();
}

void explain_lost_data()
{
    if (cache.ram_read_error || backup_has_failed() || gb_hw_error()) {
        cache.data_lost_error = true;
        cache.data_lost_power = false;
    } else {
        cache.data_lost_power = true;
    }
}

void look_at_backed_memory(bool run_memory_test)
{
    if (cache.preserved != preserved_data::none)
        cache.preserved = judge_preserved_data();
    if (global_ris)
        recall_earlier_losses();

    const bool nothing_to_keep = cache.preserved == preserved_data::none;
    if (nothing_to_keep)
        start_memory_afresh(run_memory_test);
    cache.cache_restarted = true;
    if (nothing_to_keep && batteries_were_left_on && !batt_status_broke && !cache.obsolete_data_discarded)
        explain_lost_data();
}

// ---- What the record says.

void reinstate_saved_code(u8 code)
{
    switch (code) {
    case DISABLE_RAM_READ_ERROR:
        cache.ram_read_error = true;
        break;
    case DISABLE_RAM_WRITE_ERROR:
        cache.ram_write_error = true;
        break;
    case DISABLE_CODE_19:
        cache.saved_code_19 = true;
        break;
    case DISABLE_TOO_MANY_BAD_LINES:
        cache.ecc_lines_exceeded = true;
        break;
    case DISABLE_BACKUP_FAILED:
        return gb_set_backup_error_flag();
    case DISABLE_RESTORE_FAILED:
        return gb_set_restore_error_flag();
    case DISABLE_BACKUP_HARDWARE_ERROR:
        return gb_set_hw_error_flag();
    case DISABLE_CHARGER_FAILURE:
        return gb_set_charge_error_flag(GB_CHARGER_FAILURE);
    case DISABLE_MEMORY_ERROR:
    case DISABLE_SOURCE_REMOVED ... DISABLE_NO_SUPERCAP:
    case DISABLE_CHARGE_ERROR:
    case DISABLE_INCOMPATIBLE_MODULE:
    case DISABLE_SOURCE_MISSING:
        break;
    default:
        sob_error("Cache Disable code is unknown 0x%X\n", code);
        cache.unknown_saved_code = true;
    }
}

// A code that the module doesn't remember too was another module's.
void follow_record(u8 code_in_module)
{
    ris_controller &ctlr = global_ris->ctlr;
    if (ctlr.cache_write_MiB == 0 || !cache_configured() || ctlr.cache_flags.has(CACHE_FLAG_WAIT_FOR_CHARGE))
        cache.data_lost_error = cache.data_lost_power = false;

    if (!is_permanent(code_in_module))
        ctlr.cache_flags &= ~CACHE_FLAG_DISABLE_CODE_SAVED;
    if (ctlr.cache_flags & CACHE_FLAG_DISABLE_CODE_SAVED)
        reinstate_saved_code(ctlr.saved_disable_code);
}

u16 read_only_MiB()
{
    return static_cast<u16>(non_backed_cache_size / MiB);
}

// Sizes without backed memory come from a controller that has none. From the next save others learn that there is some.
void follow_return_to_module()
{
    ris_controller &ctlr = global_ris->ctlr;
    if (!cache_configured() || ctlr.cache_write_MiB != 0)
        return;
    ctlr.cache_total_MiB = static_cast<u16>(cache_size_MiB);
    ctlr.cache_write_MiB = static_cast<u16>(cache_size_MiB - read_only_MiB());
    if (!IoPathVars.abnormal_volume_state)
        save_ris_needed = true;
}

// The cache is configured the first time that its memory is seen, and the record's sizes follow the hardware's. Beside
// data that is about to be restored the sizes stay, unless the record has never had any: its first volume may have been
// created while that data waited for other drives.
void cache_auto_reconfigure()
{
    ris_controller &ctlr = global_ris->ctlr;
    const u16 total_MiB = static_cast<u16>(cache_size_MiB);
    const bool is_first_cache = ctlr.cache_total_MiB == 0 && total_MiB != 0;
    if (cache.preserved == preserved_data::restored && !is_first_cache) {
        if (ctlr.cache_read_only_MiB != read_only_MiB())
            ctlr.cache_read_MiB = ctlr.cache_read_only_MiB = read_only_MiB();
        follow_return_to_module();
        return;
    }

    if (is_first_cache)
        ctlr.cache_flags |= CACHE_FLAG_CONFIGURED;
    if (!cache_configured()) {
        ctlr.cache_write_MiB = ctlr.cache_read_MiB = 0;
        return;
    }
    if (ctlr.cache_total_MiB == total_MiB && ctlr.cache_read_only_MiB == read_only_MiB())
        return;

    const u16 write_MiB = total_MiB - read_only_MiB();
    if (ctlr.cache_write_MiB.exchange(write_MiB) != write_MiB)
        cache.auto_reconfigured = true;
    if (total_MiB == 0)
        ctlr.cache_flags &= ~CACHE_FLAG_CONFIGURED;
    ctlr.cache_read_MiB = ctlr.cache_read_only_MiB = read_only_MiB();
    ctlr.cache_total_MiB = total_MiB;
    if (!IoPathVars.abnormal_volume_state)
        save_ris_needed = true;
    cache_nvram_clear_error_log();
    cache_nvram_copy_to_ris();
}

// ---- The tables.

void restore_dirty_lines()
{
    // An error in the memory shows again at the next access.
    (void)write_config_signature();
    if (load_cache_status(~u64{0}) != 0) {
        cache.power_up_flush = true;
        if (check_invalidate_cache_for_remerged_units()) {
            sob_alert("Obsolete dirty cache for re-merged units invalidated\n");
            cache.obsolete_data_discarded = DirtyQLength() == 0;
        }
    }
    if (DirtyQLength() == 0) {
        cache.preserved = preserved_data::none;
        cache.power_up_flush = false;
        turn_batteries_off();
    }
}

// The memory is kept for volumes that this configuration lacks, but some of its data is for one that is here. That one
// would show old blocks without it.
void restore_lines_beside_others()
{
    const u64 units = units_with_own_lines();
    cache.power_up_flush = units != 0 && load_cache_status(units) != 0;
}

bool has_lines_to_restore()
{
    return global_ris && cache.preserved != preserved_data::none && units_with_own_lines() != 0;
}

void leave_every_volume_uncached()
{
    interrupts_off lock;
    for (cache_volume_record &volume : cache.cache_volume)
        volume.uncached = true;
}

// What has been preserved is written whatever the record says of the cache.
bool build_tables(bool has_lines_to_restore)
{
    if (initialize_cache_from_record())
        return true;
    global_ris->ctlr.cache_flags.clear();
    if (!has_lines_to_restore)
        return false;

    // Without the lines the host would read old blocks, and could write beside them. So nothing is served, and the next
    // start finds the memory as it is.
    const bool built = initialize_cache(read_only_MiB(), static_cast<u16>(wcxc_ram_size / MiB), 0, 0);
    if (!built)
        LOCKUP(LU_RIS_MALLOC_ERROR, 0, nullptr);
    leave_every_volume_uncached();
    return built;
}

// None of it goes into the tables.
void forget_restored_data()
{
    (void)cache.preserved.replace(preserved_data::restored, preserved_data::none);
}

void fill_tables()
{
    const cache_flag_bits flags = global_ris->ctlr.cache_flags;
    cache_nvram_copy_to_ris();
    if (cache.bkgnd_using_cache_ram)
        forget_restored_data();

    // A saved code keeps new data out of the cache.
    const bool code_saved = flags.has(CACHE_FLAG_DISABLE_CODE_SAVED);
    const bool restoring = has_lines_to_restore();
    if ((!code_saved || flags.has(CACHE_FLAG_TABLES_DESPITE_CODE) || restoring) && build_tables(restoring)) {
        if (cache.preserved == preserved_data::restored)
            restore_dirty_lines();
        else if (cache.preserved == preserved_data::kept)
            restore_lines_beside_others();
    }
    if (code_saved)
        leave_every_volume_uncached();
}

u8 code_in_module()
{
    interrupts_off lock;
    return cache_nvram_contents.perm_disabled;
}

void restart_cache(bool run_memory_test)
{
    const u8 remembered_code = code_in_module();
    if (cache_board_present())
        look_at_backed_memory(run_memory_test);
    if (global_ris) {
        follow_record(remembered_code);
        cache_auto_reconfigure();
    }
    update_cache_status();

    if (cache_size_MiB != 0 && (cache_configured() || has_lines_to_restore()))
        fill_tables();
    else
        forget_restored_data();
}

}  // namespace

cache_start_result Cache_PreInit()
{
    UART_Print(0, "Pre-initializing Cache...\n");
    if (wcxc_ram_size == 0 && rc_ram_size == 0)
        return CACHE_STARTED;

    lay_out_cache_memory();
    UART_Print(0, "Cache configuration at Cache PreInit:\n");
    UART_Print(0, "wcxc_start = 0x%lx, wcxc_size = 0x%x\n", wcxc_ram_start, wcxc_ram_size);
    UART_Print(0, "rc_start = 0x%016lx, rc_size = 0x%x\n", rc_ram_start, rc_ram_size);
    UART_Print(0, "config_start = 0x%016lx, cache_size = 0x%x\n", config_area_address, cache_size_MiB);
    if (!cache_board_present())
        return CACHE_STARTED;

    cache_data_check();
    wcxc_error_logging = true;
    const bool test_goes_on = (batteries_were_left_on || batt_status_broke) && diag_data_retention_testing();
    return test_goes_on ? CACHE_HOLDS_DISABLE_STARTUP : CACHE_STARTED;
}

void cache_init(bool run_memory_test)
{
    if (diag_data_retention_testing()) {
        leave_every_volume_uncached();
        cache.cache_restarted = true;
    } else {
        restart_cache(run_memory_test);
    }
    update_cache_status();

    // From the record another controller learns that a module may hold posted writes for the drives. So they get the
    // record before the first posted write.
    if (cache.write_cache_present && save_ris_needed)
        save_ris();

    interrupts_off lock;
    cache.restart_in_progress = false;
    wake_flush_task();
}

void clear_cache_findings()
{
    cache.preserved = preserved_data::none;
    for (shared<bool> *finding :
         {&cache.preserved_for_other_drives, &cache.obsolete_data_discarded, &cache.data_lost_error,
          &cache.data_lost_power, &cache.host_disable_request, &cache.trying_to_config, &cache.ram_read_error,
          &cache.ram_write_error, &cache.ecc_lines_exceeded, &cache.unknown_saved_code, &cache.saved_code_19,
          &cache.auto_reconfigured})
        *finding = false;
}

bool cache_configured()
{
    return global_ris && global_ris->ctlr.cache_flags.has(CACHE_FLAG_CONFIGURED);
}

void reset_cache_config()
{
    if (!global_ris)
        return;
    interrupts_off lock;
    ris_controller &ctlr = global_ris->ctlr;
    ctlr.cache_flags.clear();
    ctlr.cache_total_MiB = static_cast<u16>(cache_size_MiB);
    ctlr.cache_read_only_MiB = read_only_MiB();
    ctlr.cache_write_MiB = ctlr.cache_read_MiB = 0;
    ctlr.uncached_volume_map.clear();
}

}  // namespace tarvo
