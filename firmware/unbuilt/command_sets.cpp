// Stands in for the console's sets of commands: only those exist whose work another module does.
#include "firmware/commands/cli/command_sets.h"

#include <cstring>

#include "firmware/bkgnd/heartbeat.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/commands/cli/board/sensor_console.h"
#include "firmware/commands/cli/cache/cache_console.h"
#include "firmware/commands/cli/drives/device_report.h"
#include "firmware/commands/cli/drives/drive_console.h"
#include "firmware/commands/cli/memory_commands.h"
#include "firmware/commands/cli/volumes/background_status.h"
#include "firmware/commands/scsi_targets/report_luns.h"
#include "firmware/records/memory_pools.h"
#include "firmware/records/requests/request_dump.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/rom_layout.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/version.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "firmware/volumes/raid/state/fail_drive.h"

namespace tarvo {

namespace {

cli_result refuse(char **argv)
{
    UART_Print(0, "   %s is not available in this firmware\n", argv[0]);
    return cli_result::refused;
}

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

cli_result cli_test_lreq_sgl(int argc, char **argv)
{
    constexpr u64 ALL_LOGICALS = 2;

    if (argc != 1)
        return cli_refuse(" Usage: test lreq_sgl <type>.  type 1=free logicals, 2=all logicals\n");
    check_logicals(aton(argv[0]) != ALL_LOGICALS);
    return cli_result::done;
}

}  // namespace

void cli_show_init()
{
    constexpr struct {
        const char *name;
        cli_handler handler;
        const char *help;
    } displays[] = {
        {"preq_struct", cli_print_physical_req, "Display address of physical request"},
        {"sob_replay", without_arguments<sob_replay>, "Replay the contents of the serial output buffer"},
        {"version", without_arguments<print_fw_and_rom_info>, "Show the version"},
        {"devices", without_arguments<display_discovered_device_info>, "Show discovered device info"},
        {"dev_paths", without_arguments<show_pal_device_paths>, "Show device path information"},
        {"bkgnd", cli_show_bkgnd, "Show info on bkgnd task"},
        {"cache", cache_cli_show, "Show cache"},
        {"cache_check", cli_show_cache_check, "Check the cache"},
        {"cache_table", cli_show_cache_table, "Show cache table"},
        {"mem_info", without_arguments<MEM_Info>, "Show memory info"},
        {"chkblk", cli_show_chkblk, "Show media error log"},
        {"lreq_pool", without_arguments<show_logical_request_pool>, "Show logical request pool"},
        {"preq_pool", without_arguments<show_physical_request_pool>, "Show physical request pool"},
        {"xrram_pool", cli_show_xrram_pool, "Show xrram pool"},
        {"rpi_info", without_arguments<cli_show_RPI_info>, "Show rpi info for drive"},
        {"temperature", cli_sensor_show_temperature, "Show the temperature sensors"},
        {"power", cli_sensor_show_power, "Show the power sensors"},
        {"sensor", cli_sensor_show_all, "Show all of the sensors"},
        {"sensor_config", cli_sensor_config_show, "Display the config of the sensors"},
        {"rom_table", without_arguments<ROM_layout_dump_table>, "Show rom table"},
        {"report_physical_luns", cli_show_report_physical_luns, "Show the results of report physical luns"},
    };
    for (const auto &display : displays)
        cli_register("show", nullptr, display.name, display.handler, display.help);
}

void cli_set_init()
{
    cli_register("set", nullptr, "verbose_failure", cli_set_verbose_failure, "Usage: set verbose_failure <1|0>");
}

void cli_test_init()
{
    cli_register("test", nullptr, "lreq_sgl", cli_test_lreq_sgl, "Test logical request sgl");
    cli_register("test", nullptr, "lockup", cli_test_lockup, "Test lockup");
}

cli_result cli_bmic(int, char **argv)
{
    return refuse(argv);
}

void cli_queue_watch() {}

cli_result cli_ahci(int, char **argv)
{
    return refuse(argv);
}

}  // namespace tarvo
