// The group "test": commands that provoke faults, and that look behind the volumes.
#include <algorithm>
#include <cstring>

#include "driver/entry_points.h"
#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/discovery/hot_plug.h"
#include "firmware/bkgnd/discovery/unfail_drive.h"
#include "firmware/bkgnd/fault_injection.h"
#include "firmware/bkgnd/heartbeat.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/commands/cli/line_reader.h"
#include "firmware/commands/cli/sets/command_sets.h"
#include "firmware/commands/cli/sets/test_memory.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/injected_faults.h"
#include "firmware/records/hooks.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/request_dump.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/hooks.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/common/reverse_lookup.h"
#include "firmware/volumes/raid/recovery/mark_bad.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// For a command that sleeps and takes at least so many arguments.
bool may_run(int argc, int least, const char *usage)
{
    if (cli_check_invalid_mode())
        return false;
    if (argc < least)
        UART_Print(0, "   Usage:  %s\n", usage);
    return argc >= least;
}

std::optional<unsigned> present_drive(const char *word)
{
    const std::optional<unsigned> drive = cli_drive(word);
    if (!drive || drive_params[*drive].drive_present)
        return drive;
    UART_Print(0, "D%03u is not present\n", *drive);
    return std::nullopt;
}

// ---- The firmware itself

cli_result cli_test_lockup(int argc, char **argv)
{
    if (argc != 0 && strcmp(argv[0], "int") == 0) {
        force_controller_lockup_in_ISR = 1;
    } else {
        UART_Print(0, "Controller lockup requested via CLI command\n");
        LOCKUP(LU_CLI_FORCED_LOCKUP, 0, nullptr);
    }
    return cli_result::done;
}

// No board has keys, so the next line that is sent counts as one. An unload can't wait for that.
cli_result cli_test_hang(int argc, char **argv)
{
    constexpr u32 POLL_US = 1000;
    const bool heartbeat = argc != 0;
    if (heartbeat && !cli_after(argv[0], "heart"))
        return cli_refuse("   Usage: test hang [heartbeat]\n");

    UART_Print(0, "Heartbeat %s; Press a key to resume operation...\n", heartbeat ? "running" : "stopped");
    interrupts_off lock;
    while (cli_read_key() == CLI_NO_KEY && !cli_further_text_waits() && !raid_shutting_down) {
        if (heartbeat)
            host_transport_heartbeat();
        OS_StallExecution(POLL_US);
    }
    return cli_result::done;
}

// Ends early for whoever needs the background task, and would otherwise wait for the whole time.
cli_result cli_test_sleep(int argc, char **argv)
{
    if (!may_run(argc, 1, "test sleep <seconds>"))
        return cli_result::refused;
    const std::optional<u64> seconds = cli_number(argv[0], 0, UINT32_MAX / TICKS_PER_SECOND, "Seconds");
    if (!seconds)
        return cli_result::refused;

    UART_Print(0, "Sleeping for %lu seconds...", *seconds);
    const bool woken = wait_until(background_task_is_awaited, static_cast<u32>(*seconds * TICKS_PER_SECOND));
    UART_Print(0, woken ? " woken for a pause\n" : " OK\n");
    return cli_result::done;
}

cli_result cli_test_set_event_flag(int argc, char **argv)
{
    if (argc == 0)
        return cli_refuse("   Usage:  test set_event_flag <event_flag_value>\n");
    const std::optional<u64> event = cli_number(argv[0], 0, OS_num_thread_events - 1, "Event flag");
    if (!event)
        return cli_result::refused;

    OS_event_flags_set(static_cast<u32>(*event));
    UART_Print(0, "OS_event_flags_set returned status=0x%X\n\n", OS_SUCCESS);
    return cli_result::done;
}

// The kernel schedules the tasks, and keeps the heap.
void leave_threads_alone() {}

void cli_test_mem_defrag()
{
    UART_Print(0, "   OK\n");
}

cli_result cli_test_lreq_sgl(int argc, char **argv)
{
    constexpr u64 ALL_LOGICALS = 2;

    if (argc != 1)
        return cli_refuse(" Usage: test lreq_sgl <type>.  type 1=free logicals, 2=all logicals\n");
    check_logicals(number_in(argv[0]) != ALL_LOGICALS);
    return cli_result::done;
}

// ---- Failing and rebuilding drives

cli_result cli_test_fail_drive(int argc, char **argv)
{
    if (!may_run(argc, 1, "test fail_drive <drive number> <reason code>"))
        return cli_result::refused;
    const std::optional<unsigned> drive = present_drive(argv[0]);
    const std::optional<u8> reason = argc > 1 ? cli_value<u8>(argv[1], "Reason code") : FAIL_WITHOUT_SELF_TEST;
    if (!drive || !reason)
        return cli_result::refused;

    fail_drive(*drive, nullptr, failure_reason{*reason});
    return cli_result::done;
}

cli_result cli_test_unfail_drive(int argc, char **argv)
{
    const std::optional<unsigned> drive =
        may_run(argc, 1, "test unfail_drive <drive number>") ? cli_drive(argv[0]) : std::nullopt;
    return drive && !status_failed(unfail_drive(*drive)) ? cli_result::done : cli_result::refused;
}

// Null, or why a volume would not get the drive's data back.
const char *obstacle_to_rebuild(unsigned drive)
{
    assert_interrupts_off();
    for (unsigned unit : units_in_use()) {
        const logical_data *volume = unit_cfg(unit);
        if (!(drive_in_unit(drive, unit) || drive_in_old_unit(drive, unit)) || volume->volume_state == VOL_FAILED)
            continue;
        if (!valid_unit_state_for_io(volume) || expand_pending(unit))
            return "in an anomalous state";
        if (!raid_api[volume->fault_tolerance_mode].drive_redundancy(drive, volume))
            return "that has no other copy of the drive's data";
    }
    return nullptr;
}

bool take_out_of_volumes(unsigned drive)
{
    interrupts_off lock;
    if (const char *obstacle = obstacle_to_rebuild(drive)) {
        UART_Print(0, "Cannot force a rebuild for a LUN %s\n", obstacle);
        return false;
    }

    rebuild_forget_progress(drive, nullptr);
    for (unsigned unit : units_in_use()) {
        if (!drive_in_unit(drive, unit) && !spare_for_unit(drive, unit))
            continue;
        require_save_before_writes(unit);
        unit_cfg(unit)->set_member_state(drive, MEMBER_FAILED);
        if (unit_cfg(unit)->volume_state != VOL_LOOSE_CABLE)
            update_logical_unit_state(unit);
    }
    return true;
}

cli_result cli_test_force_rebuild(int argc, char **argv)
{
    constexpr u32 BUFFER_BYTES = 4096;
    const std::optional<unsigned> drive =
        may_run(argc, 1, "test force_rebuild <drive number>") ? present_drive(argv[0]) : std::nullopt;
    if (!drive || !configured(*drive))
        return cli_result::refused;

    const owned_buffer buffer = SHRAM_buffer(BUFFER_BYTES, MEM_NO_WAIT);
    if (!buffer)
        return cli_refuse("Failed to allocate memory\n");
    if (!take_out_of_volumes(*drive))
        return cli_result::refused;

    logical_request *own = get_thread_logical();
    insert_configured_drive_into_ris(*drive, get_physical_from_logical(own), buffer);
    finished_with_physical(own);
    return cli_result::done;
}

cli_result cli_test_start_rpi(int argc, char **argv)
{
    if (argc != 1)
        return cli_refuse("  Usage:  test start_rpi <unit>\n");
    const std::optional<unsigned> unit = cli_unit(argv[0]);
    if (!unit || cli_check_invalid_mode() || !unit_in_use(*unit))
        return cli_result::refused;

    unit_cfg(*unit)->progress_data = unit_cfg(*unit)->offset_to_data;
    UART_Print(0, "Starting RPI for U%02u\n", *unit);
    RPI_handle_unit_request();
    save_ris();
    return cli_result::done;
}

cli_result cli_test_mark_ure(int argc, char **argv)
{
    if (argc < 2)
        return cli_refuse("Missing parameter\nsyntax - test mark_ure (drive) (block)\n");
    const std::optional<u64> drive = hex_number_in(argv[0]), block = hex_number_in(argv[1]);
    if (cli_check_invalid_mode())
        return cli_result::refused;

    const auto index = static_cast<unsigned>(std::min<u64>(drive.value_or(MAX_DRIVES), MAX_DRIVES));
    if (index == MAX_DRIVES || !block || *block >= drive_params[index].blocks || status_failed(mark_ure(index, *block)))
        return cli_refuse("failed to mark URE to D%03u\n", index);
    UART_Print(0, "mark_ure succeed to drive D%03u \n", index);
    return cli_result::done;
}

// ---- Resets

cli_result reset_usage()
{
    return cli_refuse("   Usage:  test reset [drive=<bmic drive #>] or [all_drives] interval=<# in seconds>\n");
}

// A bit for each device that the word names; none when it is not understood.
u32 devices_to_reset(const char *word)
{
    const char *number = cli_after(word, "drive=");
    u32 devices = 0;
    for (unsigned index = 0; index < MAX_DRIVES; index++) {
        const bool is_disk = drive_params[index].drive_present;
        const bool is_processor = device_is_present(index) && pal_device(index).DeviceType == PAL_DEV_SES;
        if (number ? (is_disk || is_processor) && number_in(number) == index : is_disk && !strcmp(word, "all_drives"))
            devices |= drive_bit(index);
    }
    if (number && devices == 0)
        UART_Print(0, "   Invalid drive number!\n");
    return devices;
}

void arm_resets(u32 devices, u32 interval_s)
{
    constexpr u32 FIRST_DELAY_S = 30;
    arm_fault_injection({.time_to_first_error = FIRST_DELAY_S,
                         .time_between_errors = interval_s,
                         .error_types = INJECT_DEVICE_RESET,
                         .drive_bitmap = {static_cast<u16>(devices), static_cast<u16>(devices >> 16)}});
}

cli_result cli_test_reset(int argc, char **argv)
{
    if (argc != 0 && strcmp(argv[0], "stop") == 0) {
        arm_fault_injection({});
        return cli_result::done;
    }
    const u32 devices = argc != 0 ? devices_to_reset(argv[0]) : 0;
    const char *number = argc > 1 ? cli_after(argv[1], "interval=") : "0";
    const std::optional<u32> interval_s = number ? cli_value<u32>(number, "Interval") : std::nullopt;
    if (devices == 0 || !interval_s)
        return reset_usage();
    if (cli_check_invalid_mode())
        return cli_result::refused;

    if (*interval_s != 0) {
        arm_resets(devices, *interval_s);
        return cli_result::done;
    }
    for (unsigned device : bits_in(devices))
        if (PAL_API_ResetDevice(device, PAL_ACTIVE_PATH) != PAL_SUCCESS)
            sob_error("Attempt to reset device D%03u failed\n", device);
    display_link_rates();
    return cli_result::done;
}

// ---- Blocks

cli_result map_to_drives(u64 unit, u64 block, u64 count)
{
    if (unit >= MAX_UNITS)
        return cli_refuse("lun # out of range!\n");
    if (!unit_in_use(static_cast<unsigned>(unit)))
        return cli_refuse("U%02lu not configured - invalid mapper request!\n", unit);

    interrupts_off lock;
    const logical_data *volume = unit_cfg(static_cast<unsigned>(unit));
    if (volume->miscellaneous_unit_flags.has(UNIT_NOT_SUPPORTED) ||
        !cli_in_range(block, 0, volume->blocks_on_volume - 1, "LBA") ||
        !cli_in_range(count, 1, std::min<u64>(volume->blocks_on_volume - block, UINT16_MAX), "Block count"))
        return cli_result::refused;

    const drive_extent_map map =
        raid_api[volume->fault_tolerance_mode].no_req_mapper(volume, block, static_cast<u32>(count));
    UART_Print(0, "\tMapper Results: (offset to volume data: 0x%lX)\n", volume->offset_to_data);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (map.block_count[drive] != 0)
            UART_Print(0, "\t      D%03u LBA: 0x%09lX\tblocks: %u\n", drive, map.start_block[drive],
                       map.block_count[drive]);
    return cli_result::done;
}

cli_result cli_test_mapper(int argc, char **argv)
{
    const bool reverse = argc == 3 && argv[2][0] == 'r';
    const std::optional<u64> number = argc == 3 ? number_in(argv[0]) : std::nullopt;
    const std::optional<u64> block = number ? number_in(argv[1]) : std::nullopt;
    const std::optional<u64> count = !block ? std::nullopt : reverse ? 0 : number_in(argv[2]);
    if (!count) {
        UART_Print(0, "   Log to phys Usage:  test mapper <unit #> <logical drive LBA> <block count>\n");
        return cli_refuse("   Phys to log Usage:  test mapper <phys drive> <physical drive LBA> r\n");
    }
    if (!global_ris)
        return cli_refuse("No volumes configured - invalid mapper request!\n");
    if (!reverse)
        return map_to_drives(*number, *block, *count);

    const std::optional<unsigned> drive = cli_drive(argv[0]);
    if (!drive)
        return cli_result::refused;
    interrupts_off lock;
    print_pba_to_lba(*drive, *block);
    return cli_result::done;
}

cli_result cli_read_physical_block(unsigned drive, u64 block, u32 bytes_to_print)
{
    if (!drive_params[drive].drive_present)
        return cli_refuse("  D%03u block=0x%lX not present\n", drive, block);
    if (!cli_in_range(block, 0, drive_params[drive].blocks - 1, "Block"))
        return cli_result::refused;
    const owned_buffer buffer = SHRAM_buffer(BLOCK_BYTES, MEM_NO_WAIT);
    if (!buffer)
        return cli_refuse("  Malloc error\n");

    const drive_commands commands(drive, get_thread_logical(), buffer);
    internal_cmd read = commands.describe(block > UINT32_MAX ? SCSI_READ_16 : SCSI_READ_10, BLOCK_BYTES);
    read.block = block;
    if (const request_status status = commands.fetch(read, retry::never); status_failed(status))
        return cli_refuse("  D%03u block=0x%lX read error! status=0x%X iop_error=0x%X\n", drive, block, status.bits,
                          commands.iop_error());

    UART_Print(0, "  D%03u block=0x%lX: %s", drive, block, bytes_to_print <= 16 ? "" : "\n");
    dump_hex(buffer, bytes_to_print, bytes_to_print <= 32 ? DUMP_DWORDS : DUMP_DWORDS | DUMP_OFFSETS);
    return cli_result::done;
}

cli_result cli_test_read_phys_block(int argc, char **argv)
{
    if (!may_run(argc, 2, "test read_phys_block <physical_drive> <physical_block> [bytes_to_print]"))
        return cli_result::refused;
    const std::optional<unsigned> drive = cli_drive(argv[0]);
    const std::optional<u64> block = cli_value<u64>(argv[1], "Block");
    const std::optional<u64> bytes = argc > 2 ? cli_value<u64>(argv[2], "Byte count") : BLOCK_BYTES;
    if (!drive || !block || !bytes)
        return cli_result::refused;
    return cli_read_physical_block(*drive, *block, static_cast<u32>(std::min<u64>(*bytes, BLOCK_BYTES)));
}

}  // namespace

void cli_test_init()
{
    static constexpr cli_command commands[] = {
        {"lockup", cli_test_lockup, "Test lockup"},
        {"hang", cli_test_hang, "Hang heartbeat"},
        {"reset", cli_test_reset, "Reset a drive"},
        {"sleep", cli_test_sleep, " Sleep for X seconds"},
        {"fail_drive", cli_test_fail_drive, "Fail a drive"},
        {"unfail_drive", cli_test_unfail_drive, "Unfail a drive"},
        {"force_rebuild", cli_test_force_rebuild, "Force a rebuild of drive"},
        {"set_event_flag", cli_test_set_event_flag, "sets the same event bit in all event groups -- EXCEPT SIO_Events"},
        {"set_thread_priority", without_arguments<leave_threads_alone>, "Set a priority thread"},
        {"thread_suspend", without_arguments<leave_threads_alone>, "Suspend thread"},
        {"thread_resume", without_arguments<leave_threads_alone>, "Resume thread"},
        {"thread_wake", without_arguments<leave_threads_alone>, "Wake thread"},
        {"mapper", cli_test_mapper, "Test Mapper"},
        {"mem_defrag", without_arguments<cli_test_mem_defrag>, "Run memory defrag"},
        {"read_phys_block", cli_test_read_phys_block, "Read physical blocks"},
        {"lreq_sgl", cli_test_lreq_sgl, "Test logical request sgl"},
        {"start_rpi", cli_test_start_rpi, "Start RPI"},
        {"mark_ure", cli_test_mark_ure, "Generate ure"},
        {"alloc", cli_test_alloc, "Test alloc"},
        {"free", cli_test_free, "Test free"},
    };
    cli_register("test", nullptr, commands);
}

}  // namespace tarvo
