// The controller's parameters. One buffer gathers them from the configuration record, the two NVRAMs and the variables
// that the firmware runs on.
#include "firmware/commands/bmic/controller_parameters.h"

#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/protocol/bmic/controller_parameters.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/events/health_log.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

using parameters = controller_parameter_buffer;

// This controller neither coalesces its interrupts nor prefetches from the host, so these are only remembered.
u8 CoalesceMax;
u32 CoalesceDelay;
constexpr bool BurstDisable = false;

void sense_record(parameters &buffer, const ris_controller &record)
{
    buffer.parameter_byte = record.parameter_byte;
    buffer.misc_cfg_flags = record.misc_cfg_flags.get().bits;
    buffer.rebuild_priority = record.rebuild_priority;
    buffer.expand_priority = record.expand_priority;
    std::ranges::copy(record.parameter_block, buffer.parameter_block);
    buffer.parameter_word = record.parameter_word;
    buffer.post_prompt_timeout = record.post_prompt_timeout;
    buffer.auto_drive_slamming = record.auto_drive_slamming;
    buffer.device_path_selection_method = record.device_path_selection_method;
    buffer.drive_cfg_flags = record.drive_cfg_flags.get().bits;
    buffer.more_cfg_flags = record.more_cfg_flags.get().bits;
    buffer.elevator_latency_setting = record.fls_setting.get();
}

void sense_nvrams(parameters &buffer)
{
    const local_nvram_image &local = local_nvram_contents;
    buffer.bridge_revision = local.bridge_revision;
    buffer.nvram_flags = local.nvram_flags.get().bits;
    buffer.more_nvram_flags = local.more_nvram_flags.get().bits;
    std::ranges::copy(local.access_id, buffer.access_id);
    std::ranges::copy(local.primary_boot_unit_id, buffer.primary_boot_unit_id);
    std::ranges::copy(local.secondary_boot_unit_id, buffer.secondary_boot_unit_id);
    buffer.next_boot_modes = next_boot_modes();
    buffer.cache_nvram_flags = cache_nvram_contents.cache_nvram_flags;
}

parameters build_controller_parameter_buffer()
{
    interrupts_off lock;
    parameters buffer = {.validate_command_lists = IoPathVars.validate_command_lists,
                         .max_drive_queue_depth = max_drive_queue_depth.get(),
                         .elevator_trend_count = static_cast<u16>(IoPathVars.step_elevator_size),
                         .disable_elevator = IoPathVars.elevator_sort_off,
                         .host_prefetch_disable = BurstDisable,
                         .max_coalesce_commands = CoalesceMax,
                         .max_coalesce_delay = CoalesceDelay,
                         .length = sizeof(parameters)};
    if (const ris *record = global_ris)
        sense_record(buffer, record->ctlr);
    sense_nvrams(buffer);
    return buffer;
}

// ---- Setting

void log_change(const char *name, u32 from, u32 to)
{
    if (from != to)
        log_zhl_event(ZHL_PARAMETER_CHANGE, ZHL_INFORMATION, "%s was changed from 0x%X to 0x%X\n", name, from, to);
}

void log_changes(const parameters &old, const parameters &wanted, bool has_record)
{
    log_change("Maximum Queue Depth", old.max_drive_queue_depth, wanted.max_drive_queue_depth);
    log_change("Elevator trend count", old.elevator_trend_count, wanted.elevator_trend_count);
    log_change("Disable Elevator", old.disable_elevator, wanted.disable_elevator);
    log_change("Max Coalesce Commands", old.max_coalesce_commands, wanted.max_coalesce_commands);
    log_change("Max Coalesce Delay", old.max_coalesce_delay, wanted.max_coalesce_delay);
    if (has_record) {
        log_change("Rebuild Priority", old.rebuild_priority, wanted.rebuild_priority);
        log_change("Expand Priority", old.expand_priority, wanted.expand_priority);
        log_change("Drive Configuration Flags", old.drive_cfg_flags, wanted.drive_cfg_flags);
        log_change("More Config Flags", old.more_cfg_flags, wanted.more_cfg_flags);
        log_change("Elevator Latency Setting", old.elevator_latency_setting, wanted.elevator_latency_setting);
    }
    log_change("More NVRAM Flags", old.more_nvram_flags, wanted.more_nvram_flags);
    log_change("Cache NVRAM Flags", old.cache_nvram_flags, wanted.cache_nvram_flags);
}

// Parameters that the host doesn't send, or may not change, keep their values.
parameters fetch_wanted(logical_request *lreq, const parameters &old)
{
    parameters wanted = old;
    MEM_SGHostCopy(lreq, &wanted, sizeof wanted, 0, SGCOPY_FROM_HOST);

    if (wanted.host_prefetch_disable != old.host_prefetch_disable)
        UART_Print(0, "Host Prefetch is STILL %s (cannot be changed in this version)\n",
                   BurstDisable ? "DISABLED" : "ENABLED");
    if (wanted.elevator_latency_setting >= ELEVATOR_LATENCY_SETTINGS &&
        wanted.elevator_latency_setting != old.elevator_latency_setting) {
        UART_Print(0, "Invalid Elevator setting\n");
        wanted.elevator_latency_setting = old.elevator_latency_setting;
    }
    if (diag_data_retention_testing() && !(old.drive_cfg_flags & DRIVE_CFG_RETENTION_TEST.bits))
        wanted.drive_cfg_flags &= (~DRIVE_CFG_RETENTION_TEST).bits;
    return wanted;
}

// SYNCHRONIZE CACHE may have left lines dirty because the drives had no volatile cache for them to be lost in later. So
// the lines are written before the drives' caches change. False when some are stuck.
bool make_way_for_drive_caches(const parameters &old, const parameters &wanted)
{
    const drive_cfg_bits changed{static_cast<u8>(old.drive_cfg_flags ^ wanted.drive_cfg_flags)};
    return !changed.has(DRIVE_CFG_WRITE_CACHE_ON | DRIVE_CFG_WRITE_CACHE_OFF) || !cache_holds_dirty_data() ||
           cease_cache_activity(false);
}

void set_variables(const parameters &wanted)
{
    IoPathVars.validate_command_lists = wanted.validate_command_lists;
    max_drive_queue_depth = wanted.max_drive_queue_depth.get();
    IoPathVars.step_elevator_size = wanted.elevator_trend_count.get();
    IoPathVars.elevator_sort_off = wanted.disable_elevator;
    CoalesceMax = wanted.max_coalesce_commands;
    CoalesceDelay = wanted.max_coalesce_delay;
}

void store_in_record(ris_controller &record, const parameters &wanted)
{
    const auto is_no_limit = [](u16 depth) { return depth == 0 || depth == UINT16_MAX; };
    if (!is_no_limit(record.max_drive_queue_depth) || !is_no_limit(wanted.max_drive_queue_depth))
        record.max_drive_queue_depth = wanted.max_drive_queue_depth.get();

    record.parameter_byte = wanted.parameter_byte;
    record.validate_command_lists = wanted.validate_command_lists;
    record.elevator_trend_count = wanted.elevator_trend_count.get();
    record.disable_elevator = wanted.disable_elevator;
    record.rebuild_priority = wanted.rebuild_priority;
    record.expand_priority = wanted.expand_priority;
    record.drive_cfg_flags = drive_cfg_bits{wanted.drive_cfg_flags};
    record.more_cfg_flags = more_cfg_bits{wanted.more_cfg_flags};
    record.parameter_word = wanted.parameter_word;
    record.post_prompt_timeout = wanted.post_prompt_timeout;
    record.auto_drive_slamming = wanted.auto_drive_slamming;
    record.device_path_selection_method = wanted.device_path_selection_method;
    record.misc_cfg_flags = misc_cfg_bits{wanted.misc_cfg_flags};
    record.fls_setting = wanted.elevator_latency_setting.get();
    std::ranges::copy(wanted.parameter_block, record.parameter_block);
}

bool would_change_record(const parameters &wanted)
{
    constexpr size_t PARAMETER_BYTES = offsetof(ris_controller, reserved_155);

    interrupts_off lock;
    ris_controller changed;
    memcpy(static_cast<void *>(&changed), &global_ris->ctlr, PARAMETER_BYTES);
    store_in_record(changed, wanted);
    return wanted.force_scan_complete || memcmp(&changed, &global_ris->ctlr, PARAMETER_BYTES) != 0;
}

void set_in_record(const parameters &wanted)
{
    {
        one_hold lock;  // so that no save has a part of it
        ris_controller &record = global_ris->ctlr;
        store_in_record(record, wanted);
        IoPathVars.more_cfg_flags = record.more_cfg_flags;
        IoPathVars.misc_cfg_flags = record.misc_cfg_flags;
        PALMGR.DevPathSelMethod = wanted.device_path_selection_method;
    }
    if (wanted.force_scan_complete)
        surface_force_scan_complete();
    check_rebuild_qdepth();
}

void set_in_nvrams(parameters wanted)
{
    const bool was_ssp_initiator = is_ssp_initiator_mode_configured();
    {
        interrupts_off lock;
        local_nvram_image &local = local_nvram_contents;
        std::ranges::copy(wanted.access_id, local.access_id);
        std::ranges::copy(wanted.primary_boot_unit_id, local.primary_boot_unit_id);
        std::ranges::copy(wanted.secondary_boot_unit_id, local.secondary_boot_unit_id);
        local.bridge_revision = wanted.bridge_revision;
        local.nvram_flags = nvram_flag_set{wanted.nvram_flags};
        local.more_nvram_flags = more_nvram_flag_set{wanted.more_nvram_flags};
        cache_nvram_contents.cache_nvram_flags = wanted.cache_nvram_flags;
    }
    ctrlr_mode_flag_update(&wanted.next_boot_modes);
    ssp_initiator_update_power(was_ssp_initiator);

    // A board without I2C has no NVRAM. There the settings hold until the next start, and the rest must still be set.
    (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
    cache_nvram_write();
}

void fail_drives_that_predict_failure()
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (drive_params[drive].drive_present && mp_failure_predictions(drive, false) != 0)
            fail_drive(drive, nullptr, FAIL_PREDICTED);
    }
}

void follow_changed_record(drive_cfg_bits newly_set)
{
    configure_drive_cache(MAX_DRIVES, nullptr);
    if (newly_set & DRIVE_CFG_PREDICTIVE_SPARES) {
        for (unsigned unit = 0; unit < MAX_UNITS; unit++)
            activate_spare_needed(unit);
    }
    save_ris_and_wait();
}

}  // namespace

handler_result bmic_sense_controller_parameters(logical_request *lreq)
{
    parameters buffer = build_controller_parameter_buffer();
    if (diag_data_retention_testing())
        buffer.drive_cfg_flags |= DRIVE_CFG_RETENTION_TEST.bits;
    return finish_with_reply(lreq, buffer);
}

handler_result bmic_set_controller_parameters(logical_request *lreq)
{
    const bool has_record = global_ris != nullptr;
    const parameters old = build_controller_parameter_buffer();
    const parameters wanted = fetch_wanted(lreq, old);
    const bool record_changes = has_record && would_change_record(wanted);
    if (record_changes && IoPathVars.abnormal_volume_state)  // the change could not be saved
        return finish_command(lreq, STATUS_FAILED);
    if (!make_way_for_drive_caches(old, wanted)) {
        sob_passfail(true, "Unable to flush dirty data\n");
        return finish_command(lreq, STATUS_FAILED);
    }
    log_changes(old, wanted, has_record);

    set_variables(wanted);
    if (has_record && wanted.elevator_latency_setting != old.elevator_latency_setting)
        update_elevator(wanted.elevator_latency_setting);
    if (has_record)
        set_in_record(wanted);
    set_in_nvrams(wanted);
    configure_queue_depth_for_all_drives();
    if (!has_record)
        return finish_command(lreq, STATUS_RECOVERED);

    const drive_cfg_bits drive_flags{wanted.drive_cfg_flags};
    if (drive_flags & DRIVE_CFG_FAIL_ON_PREDICTION)
        fail_drives_that_predict_failure();
    if (record_changes)
        follow_changed_record(drive_flags & ~drive_cfg_bits{old.drive_cfg_flags});
    return HANDLER_FINISHED;
}

}  // namespace tarvo
