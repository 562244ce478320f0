// Shows and switches the controller's phys from the console.
#include "firmware/commands/cli/drives/phy_console.h"

#include "firmware/base/bit_set.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/commands/cli/drives/device_report.h"
#include "firmware/drives/drive/link_errors.h"
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/console_output.h"

#include <bit>

namespace tarvo {
namespace {

cli_result report_done(int result)
{
    UART_Print(0, "Done, %s\n", result == 0 ? "success" : "failed");
    return cli_result::done;
}

cli_result cli_set_rates(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, CLI_MAX_WORDS, "phy set_rates <rate> [external(1|0)] [internal(1|0)]"))
        return cli_result::refused;
    const std::optional<u8> rate = cli_value<u8>(argv[0], "Rate");
    const std::optional<u64> external = argc > 1 ? cli_value<u64>(argv[1], "Switch") : 1;
    const std::optional<u64> internal = argc > 2 ? cli_value<u64>(argv[2], "Switch") : 1;
    if (!rate || !external || !internal)
        return cli_result::refused;
    return report_done(set_SAS_phy_rates(*rate, *external != 0, *internal != 0));
}

cli_result cli_set_rates_min(int, char **)
{
    return report_done(set_SAS_phy_rates_min());
}

cli_result cli_set_rates_max(int, char **)
{
    return report_done(set_SAS_phy_rates_max());
}

// Phys are never turned off: the chipset's ports can't be, and so `phy_map_save` does nothing.
void change_phys(u32 turn_on, u32 turn_off)
{
    phy_map_save(turn_on, turn_off);
    if (turn_on != 0 && cli_check_invalid_mode())
        return;

    for (const unsigned phy : bits_in(turn_on))
        if (enable_sas_phy(phy) != PAL_SUCCESS)
            sob_error("enabling SAS phy %u failed\n", phy);
}

cli_result cli_enable_map(int argc, char **argv)
{
    const std::optional<u64> map =
        cli_argument_count(argc, 1, "phy enable_map <value>") ? cli_value<u64>(argv[0], "Map") : std::nullopt;
    if (!map)
        return cli_result::refused;

    const u32 wanted = static_cast<u16>(*map);
    const u32 enabled = PALRoot[0].PhyEnable;
    change_phys(board_phy_map() & wanted & ~enabled, board_phy_map() & enabled & ~wanted);
    return cli_result::done;
}

cli_result cli_enable_index(int argc, char **argv)
{
    if (!cli_argument_count(argc, 2, "phy enable_index <phy> <0/1>"))
        return cli_result::refused;
    const std::optional<u64> number = cli_number(argv[0], 0, board_get_number_of_phys() - 1u, "Phy number");
    const std::optional<u64> option = number ? cli_value<u64>(argv[1], "Enable option") : std::nullopt;
    if (!option)
        return cli_result::refused;
    const u64 enable = *option;
    if (enable > 1) {
        sob_error("Invalid parameter (%lu) for enable option\n", enable);
        return cli_result::refused;
    }

    const u32 phy = board_logical_to_physical_phy(static_cast<u32>(*number));
    if ((PALRoot[0].PhyEnable >> phy & 1) == enable) {
        sob_info("Ignoring request to %s SAS phy  %u.  It is already %s!\n", enable ? "enable" : "disable", phy,
                 enable ? "on" : "off");
        return cli_result::refused;
    }
    change_phys(enable ? 1u << phy : 0, enable ? 0 : 1u << phy);
    return cli_result::done;
}

void show_link_errors(unsigned phys_with_errors)
{
    UART_Print(0, "\n Link Errors   : ");
    for (unsigned i = 0; i < phys_with_errors; i++)
        UART_Print(0, "*");
    UART_Print(0, "\n");
}

void show_controller_phys()
{
    UART_Print(0, "ASIC Phy rates : ");
    for (const u8 rate : PALMGR.PhyNegLinkRate)
        UART_Print(0, "%1X", rate);
    show_link_errors(std::popcount(PALRoot[0].ErrorEventGeneratedMap.get()));
}

const char *route_letter(u8 route)
{
    constexpr u8 ROUTE_UNIVERSAL = 0x80;
    switch (route) {
    case ROUTE_DIRECT:
        return "D";
    case ROUTE_SUBTRACTIVE:
        return "S";
    case ROUTE_TABLE:
        return "T";
    case ROUTE_UNIVERSAL:
        return "U";
    case ROUTE_VACANT:
        return "V";
    case ROUTE_DISABLED:
        return "X";
    default:
        return "";
    }
}

void show_expander_phys(unsigned index)
{
    interrupts_off lock;
    const PALDeviceInfo &device = pal_device(index);
    const PALExpInfo &expander = pal_expander(index);
    unsigned errors = 0;

    UART_Print(0, "D%03u Routing   : ", index);
    for (unsigned phy = 0; phy < device.NumPhys; phy++)
        UART_Print(0, "%s", route_letter(expander.PhyRouteAttr[phy]));
    UART_Print(0, "\n        Rate   : ");
    for (unsigned phy = 0; phy < device.NumPhys; phy++) {
        UART_Print(0, "%1X", device.NegLinkRate[phy].get());
        errors += expander.ErrorPrintedPhyMap.has(phy);
    }
    show_link_errors(errors);
}

cli_result cli_throttled(int, char **)
{
    UART_Print(0, "Phy rates are %sthrottled\n", phy_rates_throttled() ? "" : "not ");
    show_controller_phys();
    return cli_result::done;
}

cli_result cli_check_errors(int, char **)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    check_all_phy_DWORD_errors(nullptr, nullptr);
    UART_Print(0, "Phy errors checked for all devices (see errors above)\n");
    return cli_result::done;
}

cli_result cli_show_bandwidth(int, char **)
{
    UART_Print(0, "Useful SAS Phy bandwidth = %uMB/s\n", phy_bandwidth_get_MBs());
    UART_Print(0, "Max SAS Phy bandwidth = %uMB/s\n", phy_bandwidth_get_max_MBs());
    return cli_result::done;
}

}  // namespace

void phy_test_init()
{
    cli_register("phy", nullptr, "set_rates", cli_set_rates, "Change SAS phy rates");
    cli_register("phy", nullptr, "set_rates_min", cli_set_rates_min, "Change SAS phy rates to their min setting");
    cli_register("phy", nullptr, "set_rates_max", cli_set_rates_max, "Change SAS phy rates to their max setting");
    cli_register("phy", nullptr, "test_error", cli_test_phy_error, "Injects a fake expander phy link error");
    cli_register("phy", nullptr, "enable_map", cli_enable_map, "Enable/Disable a phy map");
    cli_register("phy", nullptr, "enable_index", cli_enable_index, "Enable/Disable a phy index");
    cli_register("phy", nullptr, "show_info", cli_show_phy_info, "Show phy info");
    cli_register("phy", nullptr, "throttled", cli_throttled, "Are phys throttled?");
    cli_register("phy", nullptr, "check_errors", cli_check_errors, "Check the errors for all phys");
    cli_register("phy", nullptr, "show_bandwidth", cli_show_bandwidth, "Show the useful and max SAS Phy bandwidth");
}

cli_result cli_show_phy_info(int, char **)
{
    constexpr char margin[] = "                 ";
    print_phy_ruler(margin, margin);
    show_controller_phys();
    for (unsigned index = PAL_TOP_MGMT_INDEX; index >= PALMGR.ExpInfoStartIndex; index--)
        if (pal_device(index).DevPresStatus && is_expander(pal_device(index)))
            show_expander_phys(index);

    UART_Print(0, "\n");
    show_drive_phy_info();
    return cli_result::done;
}

void show_drive_phy_info()
{
    interrupts_off lock;
    UART_Print(0, "SAS device phy errors: ");
    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
        const PALDeviceInfo &device = pal_device(drive);
        if (!device.DevPresStatus || !is_sas_or_sata(device) || drive_params[drive].non_disk_device_present)
            continue;
        for (unsigned path = 0; path < PAL_MAX_PATHS; path++)
            for (const u32 phys_with_errors : device.Path[path].ErrorPrintedMap)
                if (phys_with_errors != 0 && path_is_present(device, path))
                    UART_Print(0, "D%03u p%1u, ", drive, path);
    }
    UART_Print(0, "\n\n");
}

cli_result cli_test_phy_error(int argc, char **argv)
{
    if (!cli_argument_count(argc, 2, "phy test_error <expander idx> <phy #>"))
        return cli_result::refused;
    const std::optional<u64> expander = cli_value<u64>(argv[0], "Expander"), phy = cli_value<u64>(argv[1], "Phy");
    if (!expander || !phy)
        return cli_result::refused;
    if (*expander >= PAL_MAX_DEVICES || *phy > PAL_MAX_EXPANDER_PHYS)
        return cli_refuse("Invalid expander and/or phy\n");
    if (!is_expander(pal_device(static_cast<u32>(*expander)))) {
        sob_error("invalid expander index - check 'show devices' output for valid indices.\n");
        return cli_result::refused;
    }
    note_error_in_box(static_cast<u32>(*expander));
    return cli_result::done;
}

}  // namespace tarvo
