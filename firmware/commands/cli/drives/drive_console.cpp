// Shows the drive records, the drives' temperatures, error logs and link rates on the console.
#include "firmware/commands/cli/drives/drive_console.h"

#include "firmware/drives/core/drive_error_report.h"
#include "firmware/ports/pal/links/drive_rate.h"
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/recovery/chkblk.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace tarvo {
namespace {

constexpr u32 RECENT_ERROR_MINUTES = 60;

const field_description drive_led_fields[] = {
    FIELD(drive_led, update_needed),
    FIELD(drive_led, overrides),
    FIELD(drive_led, do_not_remove),
    FIELD(drive_led, DriveControlLed),
    FIELD(drive_led, DriveActivity_OnlineLedState),
    FIELD(drive_led, DriveFault_LocateLedState),
    {},
};

const field_description measured_bandwidth_fields[] = {
    FIELD(measured_bandwidth, reading),
    FIELD(measured_bandwidth, test_state),
    FIELD(measured_bandwidth, link_limiting_rate),
    {},
};

const field_description drive_parms_fields[] = {
    FIELD(drive_parms, qdepth_limit),
    FIELD(drive_parms, bmic_qdepth_limit),
    FIELD(drive_parms, qdepth_exceeded_printed),
    FIELD(drive_parms, media_error_count),
    FIELD(drive_parms, last_access_time),
    FIELD(drive_parms, cached_sectors_read),
    FIELD(drive_parms, cached_sectors_written),
    FIELD(drive_parms, rpm),
    FIELD(drive_parms, form_factor),
    FIELD(drive_parms, max_link_rate),
    FIELD(drive_parms, max_unmap_size),
    FIELD(drive_parms, drive_present),
    FIELD(drive_parms, offline),
    FIELD(drive_parms, disk_has_RIS_present),
    FIELD(drive_parms, orvexa_vendor_id),
    FIELD(drive_parms, orvexa_drive),
    FIELD(drive_parms, non_disk_device_present),
    FIELD(drive_parms, write_cache_was_enabled),
    FIELD(drive_parms, write_cache_is_enabled),
    FIELD(drive_parms, write_cache_changeable),
    FIELD(drive_parms, disable_read_ahead),
    FIELD(drive_parms, box_index),
    FIELD(drive_parms, phys_bay_in_box),
    FIELD(drive_parms, overheated),
    FIELD(drive_parms, previously_overheated),
    FIELD(drive_parms, current_temp),
    FIELD(drive_parms, max_temp),
    FIELD(drive_parms, threshold_temp),
    FIELD(drive_parms, init_failure_reason),
    FIELD(drive_parms, supported_log_page_flags),
    FIELD(drive_parms, smart_supported),
    FIELD(drive_parms, predictive_failure_logged),
    FIELD(drive_parms, predictive_failure_detected),
    FIELD(drive_parms, predictive_failure_save_tray_data),
    FIELD(drive_parms, predictive_failure_ascq),
    FIELD(drive_parms, serial_number),
    FIELD(drive_parms, drive_installed),
    FIELD(drive_parms, i2c_multipath_bp),
    FIELD(drive_parms, i2c_drive_bp_id),
    FIELD(drive_parms, bad_drive_model_flags),
    FIELD(drive_parms, bad_drive_fw_flags),
    FIELD(drive_parms, firmware_version),
    FIELD(drive_parms, min_fw),
    FIELD(drive_parms, drive_spin_state),
    FIELD(drive_parms, ses_array_elem_index),
    FIELD(drive_parms, physical_block_size_shift_factor),
    FIELD(drive_parms, wce_queue_depth_limit),
    FIELD(drive_parms, wcd_queue_depth_limit),
    FIELD(drive_parms, rebuild_queue_depth),
    FIELD(drive_parms, remembered_len_inf_excpt),
    FIELD(drive_parms, monitor_saves),
    FIELD(drive_parms, mp_data_fixes_needed),
    FIELD(drive_parms, blocks),
    FIELD(drive_parms, block_size),
    FIELD(drive_parms, metadata_start),
    FIELD(drive_parms, bgms_service_time),
    FIELD(drive_parms, accel_io_path_enabled),
    FIELD(drive_parms, inquiry_valid),
    FIELD(drive_parms, addnl_inq_len),
    FIELD(drive_parms, inquiry_data),
    FIELD(drive_parms, drive_key_name),
    FIELD(drive_parms, short_drive_key_name),
    FIELD(drive_parms, led, drive_led_fields),
    FIELD(drive_parms, i2c_device_id),
    FIELD(drive_parms, i2c_box_number),
    FIELD(drive_parms, authentic_qv_hard_drive),
    FIELD(drive_parms, authentic_qv_vexal_carrier),
    FIELD(drive_parms, vc_fw_version),
    FIELD(drive_parms, vc_bootloader_fw_version),
    FIELD(drive_parms, lun_cnt),
    FIELD(drive_parms, ext_inq_support_flags),
    FIELD(drive_parms, ssd_gas_gauge_flags),
    FIELD(drive_parms, power_on_hours),
    FIELD(drive_parms, ssd_percentage_used),
    FIELD(drive_parms, support_flags),
    FIELD(drive_parms, errors_logged_since_last_mp_save),
    FIELD(drive_parms, array_drive_added),
    FIELD(drive_parms, hot_plugs),
    FIELD(drive_parms, hot_added),
    FIELD(drive_parms, global_spin_up_time),
    FIELD(drive_parms, last_overheated_check_time),
    FIELD(drive_parms, last_time_value),
    FIELD(drive_parms, bandwidth, measured_bandwidth_fields),
    {},
};

void show_drive_params(unsigned drive)
{
    dump_data_struct(&drive_params[drive], sizeof(drive_parms), drive_parms_fields);
}

void show_error(const drive_error_entry &entry, u32 now_minutes)
{
    const u32 time = entry.reference_time;
    const char mark = time > now_minutes ? '>' : now_minutes - time < RECENT_ERROR_MINUTES ? '*' : ' ';
    UART_Print(0, "%c %8u  %02X  %02X %02X %02X  %02X:%02X:%02X %02X %08X %04X\n", mark, time, entry.error_type,
               entry.scsi_operation, entry.scsi_status, entry.cam_status, entry.sense_key, entry.sense_code,
               entry.qualifier, entry.block_valid, entry.block.get(), entry.additional_info.get());
}

void show_error_log(unsigned drive)
{
    const drive_error_log errors = mp_error_log_to_host(drive);
    const u32 logged = errors.errors_logged;
    const u32 now_minutes = drive_params[drive].mp_saved.service_minutes;

    UART_Print(0, "Drive Error Log, D%03u\n", drive);
    UART_Print(0, "  Errors logged    = %u\n", logged);
    UART_Print(0, "  Current Ref Time = %u (minutes)\n\n", now_minutes);
    if (logged == 0)
        return;

    UART_Print(0, "  Ref_Time Type Op SS CAM SK:SC:SQ IV Block    Addl\n");
    const u32 kept = std::min(logged, DRIVE_ERROR_LOG_ENTRIES);
    for (u32 number = logged - kept; number != logged && !cli_check_break_requested(); number++)
        show_error(errors.log[number % DRIVE_ERROR_LOG_ENTRIES], now_minutes);
    UART_Print(0, "\n");
}

void show_phy_rate(unsigned drive)
{
    UART_Print(0, "D%03u, ", drive);
    UART_Print(0, "Phy Rate:%6s, ", phy_rate_ascii(drive_get_phy_rate(drive)));

    u8 limit;
    const bool limited = drive_is_rate_limited(drive, &limit);
    UART_Print(0, "Rate Limited:%3s", limited ? "yes" : "no");
    if (limited)
        UART_Print(0, " by%6s, ", phy_rate_ascii(limit));
    else
        UART_Print(0, ",          ");

    UART_Print(0, "Type:%4s, ", pal_device(drive).DeviceType == PAL_DEV_SATA ? "SATA" : "SAS");
    UART_Print(0, "Max Rate:%6s\n", phy_rate_ascii(drive_get_intermediate_phy_rate(drive)));
}

}  // namespace

void drive_cli_init()
{
    cli_register("drive", nullptr, "show_drive_params", cli_show_drive_params, "Show drive_params");
    cli_register("drive", nullptr, "show_temp", cli_drive_temperature_show, "Show drive temperature");
    cli_register("drive", nullptr, "show_errlog", cli_show_drv_errlog, "Show drive error log");
    cli_register("drive", nullptr, "show_errlog_all", cli_show_drv_errlog_all,
                 "Show drive error log for all of the drives");
    cli_register("drive", nullptr, "clear_errlog", cli_drv_clear_errlog, "Clear drive error log");
    cli_register("drive", nullptr, "show_phy_rates", cli_drive_get_phy_rate, "Show the phy rate for each drive");
    cli_register("drive", nullptr, "is_attached", cli_is_drive_direct_attached, "Is drive direct-attached?");
}

cli_result cli_show_drive_params(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, "drive show_drive_params <drive>"))
        return cli_result::refused;

    const u32 drives = PALMGR.MaxDrivesOnCtlr;
    const u64 asked = strcmp(argv[0], "all") == 0 ? drives : aton(argv[0]);
    if (asked > drives)
        return cli_refuse("Invalid drive specified D%03lu (MAX D%03u)\n", asked, drives);
    if (asked < drives) {
        show_drive_params(static_cast<unsigned>(asked));
        return cli_result::done;
    }

    for (unsigned drive = 0; drive < drives; drive++) {
        if (device_is_present(drive)) {
            UART_Print(0, "D%03u:\n", drive);
            show_drive_params(drive);
        }
    }
    return cli_result::done;
}

cli_result cli_drive_temperature_show(int, char **)
{
    UART_Print(0, "\nDrive Current Threshold Maximum LastUpdate\n");
    UART_Print(0, "----- ------- --------- ------- ----------\n");
    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
        const drive_parms &params = drive_params[drive];
        if (!params.drive_present)
            continue;
        UART_Print(0, "%sD%03u  %03u     %03u       %03u     %u\n", params.threshold_temp < params.max_temp ? "*" : " ",
                   drive, params.current_temp.get(), params.threshold_temp.get(), params.max_temp.get(),
                   (OS_time_get() - params.last_overheated_check_time) / TICKS_PER_SECOND);
    }
    UART_Print(0, "* indicates drive is currently or has previously overheated\n");
    UART_Print(0, "All temperature values are in celsius.  LastUpdate reported in seconds\n");
    return cli_result::done;
}

void show_drv_errlog(unsigned drive)
{
    if (drive < MAX_DRIVES) {
        show_error_log(drive);
        return;
    }
    for (unsigned each = 0; each < MAX_DRIVES && !cli_check_break_requested(); each++)
        if (drive_params[each].drive_present || configured(each))
            show_error_log(each);
}

cli_result cli_show_drv_errlog(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, "drive show_errlog <drive#>"))
        return cli_result::refused;
    const std::optional<u32> drive = cli_value<u32>(argv[0], "Drive");
    if (drive)
        show_drv_errlog(*drive);
    return drive ? cli_result::done : cli_result::refused;
}

cli_result cli_show_drv_errlog_all(int, char **)
{
    show_drv_errlog(MAX_DRIVES);
    return cli_result::done;
}

cli_result cli_drv_clear_errlog(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, "drive clear_errlog <drive#>"))
        return cli_result::refused;

    const std::optional<unsigned> drive = cli_drive(argv[0]);
    if (!drive)
        return cli_result::refused;

    mp_clear_error_log(*drive);
    UART_Print(0, "Done\n");
    return cli_result::done;
}

cli_result cli_drive_get_phy_rate(int, char **)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drive_params[drive].drive_present)
            show_phy_rate(drive);
    UART_Print(0, "Done\n");
    return cli_result::done;
}

cli_result cli_is_drive_direct_attached(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, "drive is_attached <drive>"))
        return cli_result::refused;

    const std::optional<u32> drive = cli_value<u32>(argv[0], "Drive");
    if (!drive)
        return cli_result::refused;
    if (*drive >= MAX_DRIVES || !drive_params[*drive].drive_present)
        return cli_refuse(*drive >= MAX_DRIVES ? "drive is not valid\n" : "drive is not present\n");
    UART_Print(0, "D%03u is %sdirect-attached.\n", *drive, drive_direct_attached(*drive) ? "" : "not ");
    return cli_result::done;
}

cli_result cli_set_verbose_failure(int argc, char **argv)
{
    const std::optional<u8> value =
        cli_argument_count(argc, 1, "set verbose_failure <1|0>") ? cli_value<u8>(argv[0], "Value") : std::nullopt;
    if (!value)
        return cli_result::refused;
    verbose_drive_failure = *value;
    UART_Print(0, "Verbose drive failure logging %s (%u)\n", *value ? "ON" : "OFF", *value);
    return cli_result::done;
}

cli_result cli_show_chkblk(int, char **)
{
    return print_chkblk() ? cli_result::done : cli_result::refused;
}

}  // namespace tarvo
