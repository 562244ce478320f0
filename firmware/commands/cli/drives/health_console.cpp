// The console shows and sets the per-drive record, shows the statistics, makes up predictions and erases drives.
#include "firmware/commands/cli/drives/health_console.h"

#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/health/drive_health.h"
#include "firmware/drives/drive/drive_specific.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/numbers.h"

namespace tarvo {
namespace {

const field_description drive_specific_header_fields[] = {
    FIELD(drive_specific_header, crc),
    FIELD(drive_specific_header, version),
    FIELD(drive_specific_header, valid_length),
    FIELD(drive_specific_header, drive_id),
    {},
};

const field_description measured_bandwidth_fields[] = {
    FIELD(stored_bandwidth, reading),
    FIELD(stored_bandwidth, test_state),
    FIELD(stored_bandwidth, link_limiting_rate),
    {},
};

const field_description drive_specific_fields[] = {
    FIELD(drive_specific_record, header, drive_specific_header_fields),
    FIELD(drive_specific_record, bandwidth, measured_bandwidth_fields),
    {},
};

const field_description pms_vol_fields[] = {
    FIELD(pms_volume_reply, VOL_logical_writes),
    FIELD(pms_volume_reply, VOL_logical_reads),
    FIELD(pms_volume_reply, VOL_ave_queue_depth),
    FIELD(pms_volume_reply, VOL_cache_hits),
    FIELD(pms_volume_reply, VOL_cache_misses),
    FIELD(pms_volume_reply, VOL_read_ahead_sector_count),
    FIELD(pms_volume_reply, VOL_sectors_read),
    FIELD(pms_volume_reply, VOL_sectors_written),
    FIELD(pms_volume_reply, VOL_unaligned_reads),
    FIELD(pms_volume_reply, VOL_unaligned_writes),
    FIELD(pms_volume_reply, VOL_non_seq_reads),
    FIELD(pms_volume_reply, VOL_non_seq_writes),
    FIELD(pms_volume_reply, VOL_avg_read_latency),
    FIELD(pms_volume_reply, VOL_avg_write_latency),
    FIELD(pms_volume_reply, VOL_max_read_latency),
    FIELD(pms_volume_reply, VOL_max_write_latency),
    FIELD(pms_volume_reply, VOL_posted_writes),
    FIELD(pms_volume_reply, VOL_flush_requests),
    FIELD(pms_volume_reply, VOL_sectors_flushed),
    FIELD(pms_volume_reply, VOL_flags),
    FIELD(pms_volume_reply, VOL_flush_read_fills),
    FIELD(pms_volume_reply, VOL_coalesced_reqs),
    FIELD_ARRAY(pms_volume_reply, VOL_read_reqs_by_size),
    FIELD_ARRAY(pms_volume_reply, VOL_write_reqs_by_size),
    FIELD_ARRAY(pms_volume_reply, VOL_read_reqs_by_lba_zone),
    FIELD_ARRAY(pms_volume_reply, VOL_write_reqs_by_lba_zone),
    {},
};

const field_description pms_phys_fields[] = {
    FIELD(pms_drive_reply, PHYS_read_requests),
    FIELD(pms_drive_reply, PHYS_write_requests),
    FIELD(pms_drive_reply, PHYS_max_queue_depth),
    FIELD(pms_drive_reply, PHYS_avg_request_latency),
    FIELD(pms_drive_reply, PHYS_max_request_latency),
    FIELD(pms_drive_reply, PHYS_max_wait_betw_cmpl),
    FIELD(pms_drive_reply, PHYS_flags),
    {},
};

// ---- The per-drive record

cli_result outcome(const char *access, drive_specific_result result)
{
    if (result == drive_specific_result::done)
        return cli_result::done;
    return cli_refuse("drive specific %s failed, status:%d\n", access, static_cast<int>(result));
}

cli_result read_record(int argc, char **argv, const char *command, drive_specific_record *record)
{
    if (argc != 1)
        return cli_refuse("   Usage: ris %s <drive>\n", command);
    if (cli_check_invalid_mode())
        return cli_result::refused;
    const std::optional<u32> drive = cli_value<u32>(argv[0], "Drive");
    return drive ? outcome("read", drive_specific_read(*drive, record)) : cli_result::refused;
}

cli_result cli_show_bandwidth(int argc, char **argv)
{
    drive_specific_record record;
    const cli_result result = read_record(argc, argv, "show_bandwidth", &record);
    // The controller measures no bandwidth, so there is nothing to show below the title.
    if (result == cli_result::done)
        UART_Print(0, "Drive Specific RIS: \n");
    return result;
}

cli_result cli_show_drive_specific(int argc, char **argv)
{
    drive_specific_record record;
    const cli_result result = read_record(argc, argv, "show_drive_specific", &record);
    if (result == cli_result::done)
        dump_data_struct(&record, sizeof(record), drive_specific_fields);
    return result;
}

cli_result cli_set_bandwidth(int argc, char **argv)
{
    if (argc != 4)
        return cli_refuse("   Usage: ris set_bandwidth <drive> <bandwidth> <test_state> <link_limiting_rate>\n");
    if (cli_check_invalid_mode())
        return cli_result::refused;
    const std::optional<u32> drive = cli_value<u32>(argv[0], "Drive"), bandwidth = cli_value<u32>(argv[1], "Bandwidth"),
                             state = cli_value<u32>(argv[2], "State"), rate = cli_value<u32>(argv[3], "Rate");
    if (!drive || !bandwidth || !state || !rate)
        return cli_result::refused;
    return outcome("write", drive_specific_bw_write(*drive, {*bandwidth, *state, *rate}));
}

cli_result cli_clear_all_bandwidth(int, char **)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    cli_result result = cli_result::done;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drive_params[drive].drive_present && drive_specific_bw_write(drive, {}) == drive_specific_result::failed)
            result = outcome("write", drive_specific_result::failed);
    return result;
}

// ---- Statistics, predictions and erasing

void show_pms()
{
    UART_Print(0, "pms_running = %u\n", IoPathVars.pms_running.get());
    UART_Print(0, "PMS dump (INTERNAL DATA STRUCTURE FORMAT):\n");
    dump_data_struct(&pms_record, sizeof(pms_record), pms_fields);
    UART_Print(0, "percent_busy percentage = %u%%\n", pms_calculate_percent_busy());
}

cli_result cli_set_gas_gauge_timer(int argc, char **argv)
{
    if (argc != 1)
        return cli_refuse("   Usage: set gas_gauge_timer <# minutes>\n");
    u32 minutes = static_cast<u32>(std::min<u64>(aton(argv[0]), UINT32_MAX / TICKS_PER_MINUTE));
    if (minutes == 0) {
        minutes = DEFAULT_WEAR_CHECK_MINUTES;
        UART_Print(0, "Invalid time entered!  Using default value (%u minutes)\n", minutes);
    }
    set_gas_gauge_timer(minutes);
    return cli_result::done;
}

cli_result cli_set_predict_fail_drive(int argc, char **argv)
{
    const std::optional<unsigned> drive = argc == 1 ? cli_drive(argv[0]) : std::nullopt;
    if (!drive)
        return cli_refuse("  Usage: test set_predict_fail_drive <drive>\n");

    // The prediction is made up, so the drive's carrier is not to record it.
    mp_add(*drive, MP_SMART_ERRORS, 1);
    drive_params[*drive].predictive_failure_save_tray_data = 0;
    drive_params[*drive].predictive_failure_detected = 1;
    predictive_failure_service_needed = 1;
    return cli_result::done;
}

cli_result cli_clear_predict_fail_drive(int argc, char **argv)
{
    const std::optional<unsigned> drive = argc == 1 ? cli_drive(argv[0]) : std::nullopt;
    if (!drive)
        return cli_refuse("  Usage: test clear_predict_fail_drive <drive>\n");
    if (cli_check_invalid_mode())
        return cli_result::refused;

    mp_set(*drive, MP_SMART_ERRORS, false, 0);
    save_performance_data_locked(*drive);
    drive_params[*drive].predictive_failure_detected = 0;
    drive_params[*drive].predictive_failure_save_tray_data = 0;
    UART_Print(0, "reboot controller ....required\n");
    return cli_result::done;
}

cli_result erase_cli_handler(int argc, char **argv)
{
    constexpr u64 NOT_GIVEN = UINT64_MAX, LAST_PATTERN = 7;
    const u64 pattern = cli_named_number(argc, argv, "pattern=", NOT_GIVEN);
    const u64 drive = cli_named_number(argc, argv, "pdrive=", NOT_GIVEN);
    const u64 unit = cli_named_number(argc, argv, "unit=", NOT_GIVEN);
    if (cli_check_invalid_mode())
        return cli_result::refused;
    if (pattern > LAST_PATTERN || (drive == NOT_GIVEN) == (unit == NOT_GIVEN))
        return cli_refuse("   Usage:  test erase pattern=<pattern> {pdrive=<pdrive#> | unit=<unit#>}\n");
    if (unit != NOT_GIVEN)
        return cli_refuse("logical unit erase is not supported by this FW\n");
    if (drive >= MAX_DRIVES || !drive_params[drive].drive_present) {
        sob_alert("   Invalid drive number D%03lu\n", drive);
        return cli_result::refused;
    }
    if (!may_start_erase(static_cast<unsigned>(drive)))
        return cli_result::refused;

    // The higher patterns would say that the drive is sanitizing itself. Here they are one pass like the lowest.
    queue_erase(static_cast<unsigned>(drive),
                erase_word{}.with_pattern(pattern < ERASE_PATTERN_SANITIZE ? static_cast<unsigned>(pattern) : 0));
    UART_Print(0, "   Note this CLI command doesn't (yet) exercise the BMIC Erase command.\n");
    return cli_result::done;
}

}  // namespace

const field_description pms_fields[] = {
    FIELD(pms_reply, sample_interval),
    FIELD(pms_reply, structure_version),
    FIELD(pms_reply, volume_mask),
    FIELD(pms_reply, percent_busy),
    FIELD(pms_reply, command_count),
    FIELD(pms_reply, command_latency),
    FIELD(pms_reply, percent_active),
    FIELD(pms_reply, logical_request_count),
    FIELD(pms_reply, max_outstanding_comm_lists),
    FIELD(pms_reply, free_physical_reqs),
    FIELD(pms_reply, free_logical_reqs),
    FIELD(pms_reply, free_total_xbuf_sectors),
    FIELD(pms_reply, free_largest_xbuf_sectors),
    FIELD(pms_reply, free_total_heap_space),
    FIELD(pms_reply, locked_stripes),
    FIELD(pms_reply, locked_stripe_waiting),
    FIELD(pms_reply, max_dma_xfer_queue_depth),
    FIELD(pms_reply, percent_waiting_for_dma),
    FIELD(pms_reply, total_structure_length),
    FIELD(pms_reply, max_unit_counts),
    FIELD(pms_reply, offset_to_volume_data),
    FIELD(pms_reply, offset_to_physical_data),
    FIELD(pms_reply, fixed_fields_length),
    FIELD_ARRAY(pms_reply, VolumeData, pms_vol_fields),
    FIELD_ARRAY(pms_reply, PhysicalDriveData, pms_phys_fields),
    {},
};

void drive_specific_init()
{
    cli_register("ris", nullptr, "show_bandwidth", cli_show_bandwidth, "Show the bandwidth for drive");
    cli_register("ris", nullptr, "show_drive_specific", cli_show_drive_specific,
                 "Show the Drive Specific section for drive");
    cli_register("ris", nullptr, "set_bandwidth", cli_set_bandwidth,
                 "Set bandwidth for drive: <drive> [reading] [test_state] [link_limiting_rate]");
    cli_register("ris", nullptr, "clear_all_bandwidth", cli_clear_all_bandwidth,
                 "Clear the drive specific bandwidth for all drives");
}

void health_console_init()
{
    cli_register("show", nullptr, "pms", without_arguments<show_pms>,
                 "Show pms - (same as bmic pms_read except it works when interrupts are disabled)");
    cli_register("set", nullptr, "gas_gauge_timer", cli_set_gas_gauge_timer, "Usage: set gas_gauge_timer <# minutes>");
    cli_register("test", nullptr, "erase", erase_cli_handler, "Test Erase");
    cli_register("test", nullptr, "set_predict_fail_drive", cli_set_predict_fail_drive, " Predictive fail a drive");
    cli_register("test", nullptr, "clear_predict_fail_drive", cli_clear_predict_fail_drive,
                 "Clear predictive fail a drive");
}

}  // namespace tarvo
