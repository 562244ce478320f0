// The small jobs of the background task: what others have asked it for, and what comes round by the clock.
#include "firmware/bkgnd/chores.h"

#include <algorithm>

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/bays/bay_checks.h"
#include "firmware/bkgnd/bays/led_pass.h"
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/bkgnd/fault_injection.h"
#include "firmware/bkgnd/health/drive_health.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/drives/drive/link_errors.h"
#include "firmware/drives/encl/cabling.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/ses/ses_control.h"
#include "firmware/drives/encl/ses/ses_hot_plug.h"
#include "firmware/drives/encl/ses/ses_poll.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/sampling_state.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

shared<u32> monitor_tamvex_queue_depth_interval = 30;

namespace {

constexpr u32 HBA_CACHE_PERIOD_TICKS = 11 * TICKS_PER_MINUTE;
constexpr u32 LINK_ERROR_PERIOD_TICKS = 11 * TICKS_PER_MINUTE;
constexpr u32 BACKUP_POWER_PERIOD_TICKS = 25 * TICKS_PER_SECOND;
constexpr u32 DEBUGGING_AID_PERIOD_TICKS = 25 * TICKS_PER_SECOND;
constexpr u32 ALARM_PAGE_PERIOD_TICKS = 61 * TICKS_PER_SECOND;
constexpr u32 SEP_LOG_PERIOD_TICKS = 90 * TICKS_PER_SECOND;
constexpr u32 TEMPERATURE_PERIOD_TICKS = 3 * TICKS_PER_MINUTE;
constexpr u32 SHORTEST_TEMPERATURE_PERIOD_TICKS = TICKS_PER_MINUTE;
constexpr u32 NVRAM_RETRY_TICKS = TICKS_PER_MINUTE;
constexpr u32 TEMPERATURE_LEAD_TICKS = 5 * TICKS_PER_SECOND;  // fresh when the management processor comes for it
constexpr u32 SELF_TEST_LIMIT_TICKS = 3 * TICKS_PER_MINUTE;

constexpr u8 SELF_TEST_LOG_CUMULATIVE = 0x50;
constexpr u32 SELF_TEST_LOG_BYTES = 24;
constexpr unsigned SELF_TEST_RESULT_BYTE = 8;
constexpr u8 SELF_TEST_IN_PROGRESS = 0x0F;

constexpr u8 READ_BUFFER_DATA_MODE = 2;
constexpr unsigned READ_BUFFER_ID_SHIFT = 24;
constexpr u32 SEP_LOG_BYTES = 1024;

u32 last_tamvex_drive_qdepth_check_time;
u32 last_batt_check_time;
u32 last_debugging_aid_time;
u32 last_ssd_usage_check;
u32 last_check_alarm_pages;
u32 last_check_sep_sob;
u32 toggle_wce_drive;
unsigned self_test_poll_drive;

// A time of 0 means never.
bool overdue(u32 last, u32 now, u32 period)
{
    return last == 0 || now - last >= period;
}

// Failing the drive that is being rebuilt would leave the volume without the redundancy it is about to get.
bool prediction_must_wait(unsigned drive)
{
    return IoPathVars.rebuild_running && rp.drive_rebuilding == drive && !rp.spare_copy &&
           drive_params[drive].authentic_qv_vexal_carrier != CARRIER_AUTHENTIC;
}

void serve_predicted_failures()
{
    if (!predictive_failure_service_needed.exchange(0))
        return;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        drive_parms &parms = drive_params[drive];
        if (!parms.drive_present || !parms.predictive_failure_detected)
            continue;
        if (prediction_must_wait(drive)) {
            predictive_failure_service_needed = 1;
            continue;
        }
        parms.predictive_failure_detected = 0;
        predictive_fail_drive(drive);
    }
}

void report_queue_depths(u32 now)
{
    const u32 period = monitor_tamvex_queue_depth_interval * TICKS_PER_SECOND;
    if (IoPathVars.all_connectors_hba || !monitor_tamvex_queue_depth_usage ||
        !overdue(last_tamvex_drive_qdepth_check_time, now, period))
        return;

    UART_Print(0, "current tamvex device qdepth stats\n");
    bool changed = false;
    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++)
        changed |= check_tamvex_qdepth_settings(drive);
    UART_Print(0, "\n");
    if (changed)
        check_rebuild_qdepth();
    last_tamvex_drive_qdepth_check_time = now;
}

// The host may have switched the cache of a drive that it runs itself.
void check_hba_drive_caches(u32 now)
{
    if (IoPathVars.all_connectors_raid || !overdue(last_hba_wce_status_check_time, now, HBA_CACHE_PERIOD_TICKS))
        return;
    const sector_buffer buffer = XRRAM_buffer(1);
    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++)
        if (drive_params[drive].drive_present && !is_device_raid_mode(drive))
            configure_drive_cache(drive, buffer);
    last_hba_wce_status_check_time = now;
}

void toggle_next_drive_cache()
{
    for (unsigned tries = 0; tries < MAX_DRIVES; tries++) {
        toggle_wce_drive = (toggle_wce_drive + 1) % MAX_DRIVES;
        const drive_parms &parms = drive_params[toggle_wce_drive];
        if (parms.drive_present && parms.write_cache_changeable) {
            configure_drive_cache(toggle_wce_drive, nullptr);
            return;
        }
    }
}

void serve_debugging_aids(u32 now)
{
    if (!overdue(last_debugging_aid_time, now, DEBUGGING_AID_PERIOD_TICKS))
        return;
    last_debugging_aid_time = now;
    if (IoPathVars.diags_options & DIAGS_AUTO_EVENTS)
        auto_generate_event();
    if (IoPathVars.diags_options & DIAGS_TOGGLE_DRIVE_CACHE)
        toggle_next_drive_cache();
    check_for_bit_bucket_writes();
}

void follow_self_test(unsigned drive, u32 now, logical_request *lreq)
{
    const sector_buffer page = XRRAM_buffer(1);
    preq_struct *preq = get_physical_from_logical(lreq);
    const request_status status = internal_command_wait({.op = op::log_sense(SELF_TEST_LOG_CUMULATIVE),
                                                         .drive = static_cast<u16>(drive),
                                                         .buffer = page,
                                                         .length = SELF_TEST_LOG_BYTES,
                                                         .logical = lreq,
                                                         .physical = preq});
    if (status_failed(status)) {
        dst_running[drive] = 0;
        return;
    }

    const bool in_progress = preq->physical_transfer.bytes_to_transfer > SELF_TEST_RESULT_BYTE &&
                             (page[SELF_TEST_RESULT_BYTE] & SELF_TEST_IN_PROGRESS) == SELF_TEST_IN_PROGRESS;
    if (in_progress && now - dst_start_time[drive] <= SELF_TEST_LIMIT_TICKS)
        return;

    dst_running[drive] = 0;
    stop_failing_drive(drive, lreq, preq);
    if (!drive_is_exposed_to_host(drive))
        pal_device(drive).DevState |= DEV_FAILED;
}

void poll_one_self_test()
{
    const unsigned drive = self_test_poll_drive;
    self_test_poll_drive = (drive + 1) % MAX_DRIVES;
    if (!dst_running[drive])
        return;

    logical_request *lreq = alloc_logical_request();
    follow_self_test(drive, OS_time_get(), lreq);
    free_logical_request(lreq);
    if (!dst_running[drive])
        update_drive_leds(drive);
}

void check_drive_wear(u32 now)
{
    if (now - last_ssd_usage_check < ssd_usage_check_time)
        return;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if ((drive_params[drive].ssd_gas_gauge_flags & (GAS_GAUGE_PRESENT | GAS_GAUGE_NO_DATA)) == GAS_GAUGE_PRESENT)
            check_drive_workload_page(drive);
        else if (pal_device(drive).DeviceType == PAL_DEV_SATA)
            check_sata_drive_power_on_hours(drive);
    }
    last_ssd_usage_check = now;
}

// Tells whether it asked the drive. One that is spun down is left in peace.
bool poll_temperature(unsigned drive, u32 period)
{
    const drive_parms &parms = drive_params[drive];
    if (parms.drive_spin_state != DRIVE_SPINNING || OS_time_get() - parms.last_overheated_check_time < period)
        return false;
    check_for_drive_overheated(drive);
    return true;
}

bool poll_temperatures_in_box(unsigned index)
{
    const box_record &box = sas_enclosure[index];
    if (!box.present || (box.flags & BOX_WITHOUT_BAYS))
        return false;

    enclosure_drive_overheated_check(index);
    const bool blade = board_is_in_storage_blade();
    if (!blade && !(box.flags & BOX_DRIVE_OVERHEATED))
        return false;

    bool polled = false;
    const unsigned end = std::min<unsigned>(box.first_bay_index + box.bay_count, MAX_DRIVES);
    for (unsigned drive = box.first_bay_index; drive < end; drive++)
        polled |= poll_temperature(drive, blade ? 0 : SHORTEST_TEMPERATURE_PERIOD_TICKS);
    return polled;
}

// Tells whether it read a drive's temperature.
bool check_enclosure_alarms(u32 now)
{
    if (now - last_check_alarm_pages < ALARM_PAGE_PERIOD_TICKS)
        return false;

    ses_check_status_page();
    bool polled = false;
    for (unsigned box = 0; box < MAX_BOXES; box++)
        polled |= poll_temperatures_in_box(box);
    check_drive_install_state();
    for (unsigned box = 0; box < MAX_BOXES; box++)
        rewrite_lost_leds(box);
    ses_send_drive_temp_data();
    last_check_alarm_pages = now;
    return polled;
}

bool poll_temperature_by_request(unsigned drive)
{
    const u32 interval = ps.obel_command_fetch_interval;
    if (interval == 0)
        return poll_temperature(drive, TEMPERATURE_PERIOD_TICKS);

    const u32 kind = pal_device(drive).External ? SAMPLE_EXTERNAL_DRIVES : SAMPLE_INTERNAL_DRIVES;
    const u32 period = std::max(interval, SHORTEST_TEMPERATURE_PERIOD_TICKS) - TEMPERATURE_LEAD_TICKS;
    return (ps.bkgnd_sampling_control & kind) && poll_temperature(drive, period);
}

void copy_sep_log_to_console(unsigned device, unsigned buffer_id, char *text)
{
    u32 length = 0;
    for (u32 i = 0; i < SEP_LOG_BYTES - 1 && text[i] != '\0'; i++)
        if (text[i] != '\r')
            text[length++] = text[i];

    interrupts_off lock;
    UART_Print(1, "Start SEP SOB (device=D%03u buffer_id=%u)\n", device, buffer_id);
    {
        spin_guard guard(uart_spinlock);
        sob_put_data(length, text);
    }
    UART_Print(1, "End SEP SOB\n");
}

bool read_sep_log(enclosure_io_module &module, unsigned buffer_id, logical_request *lreq)
{
    const sector_buffer text = XRRAM_buffer(SEP_LOG_BYTES / BLOCK_BYTES);
    text.clear();
    preq_struct *preq = get_physical_from_logical(lreq);
    const request_status status = internal_command_wait({.op = op::read_buffer(READ_BUFFER_DATA_MODE),
                                                         .drive = module.sep_index,
                                                         .buffer = text,
                                                         .block = buffer_id << READ_BUFFER_ID_SHIFT,
                                                         .length = SEP_LOG_BYTES,
                                                         .logical = lreq,
                                                         .physical = preq});

    if (status_failed(status) && preq->iop_error != IOP_DATA_UNDERRUN) {
        if (buffer_id == 1 && get_sense_info(preq).key == SENSE_ILLEGAL_REQUEST)
            pal_device(module.sep_index).Flags |= DEV_FLAG_SEP_ONE_LOG;
        else
            module.fatal_cmd_errors++;
        return false;
    }
    if (text[0] != 0)
        copy_sep_log_to_console(module.sep_index, buffer_id, &text.as<char>());
    return true;
}

void read_sep_logs(enclosure_io_module &module)
{
    const unsigned device = module.sep_index;
    if (device >= NO_SEP_INDEX || !drive_params[device].non_disk_device_present || module.fatal_cmd_errors != 0 ||
        !(pal_device(device).Flags & DEV_FLAG_SEP_LOG))
        return;

    logical_request *lreq = alloc_logical_request();
    if (read_sep_log(module, 0, lreq) && !(pal_device(device).Flags & DEV_FLAG_SEP_ONE_LOG))
        read_sep_log(module, 1, lreq);
    free_logical_request(lreq);
}

void collect_enclosure_logs(u32 now)
{
    if (now - last_check_sep_sob < SEP_LOG_PERIOD_TICKS || !is_device_discovery_complete())
        return;
    for (unsigned index = 0; index < MAX_BOXES; index++) {
        box_record &box = sas_enclosure[index];
        for (unsigned module = 0; box.present && module < MAX_IO_MODULES; module++)
            if (box.io_module_present_map >> module & 1)
                read_sep_logs(box.io_module[module]);
    }
    last_check_sep_sob = now;
}

// Not while a removal is being handled, because the devices get no commands then. Tells whether it read a drive's
// temperature.
bool ask_drives_and_enclosures(u32 now)
{
    if (IoPathVars.driver_disabled)
        return false;
    if (PALMGR.Flags & PALMGR_CABLING_CHANGED) {
        PALMGR.Flags &= ~PALMGR_CABLING_CHANGED;
        update_box_cabling_status();
    }
    check_drive_wear(now);
    const bool polled = check_enclosure_alarms(now);
    collect_enclosure_logs(now);
    return polled;
}

void look_after_each_drive(bool temperature_polled)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!drive_params[drive].drive_present)
            continue;
        if (pdd[drive].reset_seen)
            configure_drive_cache(drive, nullptr);
        temperature_polled |= poll_temperature_by_request(drive);
    }
    if (temperature_polled)
        ps.bkgnd_sampling_control = 0;
}

}  // namespace

void serve_requests_to_background()
{
    // A bus that hangs would hold the other chores up at every pass.
    if (i2c_writes_pending.total_count != 0 &&
        overdue(i2c_writes_pending.last_failure, OS_time_get(), NVRAM_RETRY_TICKS))
        process_deferred_i2c_writes();
    serve_cache_status_request();
    check_for_obel_command();
    serve_predicted_failures();
    service_spare_drives_spinup();
}

void watch_backup_power()
{
    if (gb_is_embedded())
        return;
    if (gb_pic_interrupts_supported()) {
        if (gb_pic_interrupt_asserted())
            check_batteries();
        return;
    }
    const u32 now = OS_time_get();
    if (!overdue(last_batt_check_time, now, BACKUP_POWER_PERIOD_TICKS))
        return;
    last_batt_check_time = now;
    check_batteries();
}

void do_background_chores(u32 now)
{
    report_queue_depths(now);
    check_hba_drive_caches(now);
    if (overdue(last_phy_error_check_time, OS_time_get(), LINK_ERROR_PERIOD_TICKS))
        check_all_phy_DWORD_errors(nullptr, nullptr);
    watch_backup_power();
    serve_debugging_aids(now);
    cache_nvram_update();

    poll_one_self_test();
    if (call_inject_fault_task)
        inject_fault_from_bkgnd_task();
    (void)update_logical_unit_redundant_path_flags(false, ANY_UNIT);  // unforced, it asks for the save itself

    const bool temperature_polled = ask_drives_and_enclosures(now);

    // The host's writes may wait for a save, and that for the I2C engine. A carrier that hangs would keep it busy.
    if (!save_ris_busy)
        write_noted_tray_records();
    serve_drive_leds();
    if (!IoPathVars.all_connectors_hba && logical_io_count() == 0)
        check_media_errors();
    look_after_each_drive(temperature_polled);
    send_timestamp_to_all_enclosures_every_24hr(now);
}

}  // namespace tarvo
