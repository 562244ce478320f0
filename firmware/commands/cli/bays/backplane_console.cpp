// The console's group "tully_test", for backplanes and their microcontrollers.
#include "firmware/commands/cli/bays/backplane_console.h"

#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/i2c_backplane/tully.h"
#include "firmware/runtime/console/arguments.h"

namespace tarvo {
namespace {

void show_bay_leds(unsigned bay, bay_leds leds)
{
    const auto state = [leds](bay_leds which) { return leds.has(which) ? "On" : "Off"; };
    UART_Print(0, "Bay %d LED\n", bay);
    UART_Print(0, "      Locate ............. %s\n", state(BAY_LED_IDENTIFY));
    UART_Print(0, "      Fault .............. %s\n", state(BAY_LED_FAULT));
    UART_Print(0, "      Predictive Fault ... %s\n", state(BAY_LED_PREDICTED_FAILURE));
    UART_Print(0, "      Online ............. %s\n", state(BAY_LED_ONLINE));
    UART_Print(0, "      Rebuilding ......... %s\n", state(BAY_LED_REBUILD));
}

void show_registers(const tully_pic_registers &registers)
{
    UART_Print(0, "Application Version ...... 0x%X\n", registers.application_version);
    UART_Print(0, "Boot Loader Version ...... 0x%X\n", registers.bootloader_version);
    UART_Print(0, "Type ..................... 0x%X\n", registers.type);
    UART_Print(0, "Status ................... 0x%X\n", registers.status);
    UART_Print(0, "Control 1 ................ 0x%X\n", registers.control_1);
    UART_Print(0, "Control 2 ................ 0x%X\n", registers.control_2);
    UART_Print(0, "Box Number ............... 0x%X\n", registers.box_number);
    UART_Print(0, "Box Strap ................ 0x%X\n", registers.box_strap);
    UART_Print(0, "Drive Install Bits ....... 0x%X\n", registers.drive_install_bits);
    UART_Print(0, "Activity One Shot Bits ... 0x%X\n", registers.activity_one_shot_bits);
    for (unsigned bay = 0; bay < BAYS_PER_GROUP; bay++)
        show_bay_leds(bay, registers.led[bay]);
    UART_Print(0, "ID String: %.16s\n", registers.id_string);
}

cli_result cli_show_regs(int argc, char **argv)
{
    if (argc == 0)
        return cli_refuse("   Usage:  tully_test show_regs <box_index>\n");
    const std::optional<u32> box = cli_value<u32>(argv[0], "Box");
    if (!box)
        return cli_result::refused;
    if (*box >= MAX_I2C_SIGNAL_GROUPS)
        return cli_refuse("\nInvalid box index. box_index = %d\n", *box);
    if (const box_protocol protocol = sas_enclosure[*box].protocol; protocol != BOX_I2C_BACKPLANE_CONTROLLER)
        return cli_refuse("\nInvaid box protocol. box protocol = %d\n", protocol);
    if (cli_check_invalid_mode())
        return cli_result::refused;

    tully_pic_registers registers;
    if (!get_tully_pic_registers(tully_signal_group_to_handle_map[*box], &registers))
        return cli_refuse("\nError reading PIC.\n");
    show_registers(registers);
    return cli_result::done;
}

cli_result cli_reg_write(int argc, char **argv)
{
    if (argc < 3)
        return cli_refuse("   Usage:  tully_test reg_write <handle#> <register> <value>\n");
    const std::optional<u32> handle = cli_value<u32>(argv[0], "Handle");
    const std::optional<u8> number = cli_value<u8>(argv[1], "Register"), value = cli_value<u8>(argv[2], "Value");
    if (!handle || !number || !value || cli_check_invalid_mode())
        return cli_result::refused;
    if (!write_backplane_register(*handle, *number, *value))
        return cli_refuse("   register write failed\n");
    return cli_result::done;
}

void show_handles()
{
    for (unsigned group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++)
        UART_Print(0, "For signal group %d PIC handle = %d\n", group, tully_signal_group_to_handle_map[group]);
}

void show_bus_numbers()
{
    for (unsigned group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++)
        UART_Print(0, "For signal group %d PIC bus number  = %d\n", group, i2c_backplane_i2c_bus[group]);
}

cli_result cli_reset_bus(int argc, char **argv)
{
    return cli_reset_i2c_bus(argc, argv, "tully_test");
}

cli_result cli_bp_info(int argc, char **argv)
{
    if (argc == 0)
        return cli_refuse("   Usage:  tully_test bp_info <box_index>\n");
    const std::optional<u32> box = cli_value<u32>(argv[0], "Box");
    if (!box)
        return cli_result::refused;
    if (*box >= MAX_I2C_SIGNAL_GROUPS)
        return cli_refuse("\nInvalid box value. box = %d\n", *box);
    vc_test_display_bp_info_single(*box);
    return cli_result::done;
}

void show_ports(const backplane_nvram &image)
{
    UART_Print(0, " Port descriptor info:\n");
    for (unsigned position = 0; position < count_of(image.port); position++) {
        const backplane_port &port = image.port[position];
        UART_Print(0, "  0x%02X port descriptor:\n", I2C_ADDRESS_BACKPLANE_NVRAM + 2 * position);
        UART_Print(0, "    bay count: %u\n", port.bay_count);
        UART_Print(0, "    features : %02X\n", port.features);
        UART_Print(0, "    logical phy-to-bay numbering [0-3]: %u, %u, %u, %u\n", port.bay_of_phy[0],
                   port.bay_of_phy[1], port.bay_of_phy[2], port.bay_of_phy[3]);
    }
}

}  // namespace

// No I2C device can be reached during the reset, the NVRAMs neither, so it has a limit.
cli_result cli_reset_i2c_bus(int argc, char **argv, const char *group)
{
    constexpr u64 LONGEST_RESET_MS = 5000;
    if (argc < 2)
        return cli_refuse("   Usage:  %s reset_bus <bus#> <duration_ms>\n", group);
    const std::optional<u64> bus = cli_number(argv[0], I2C_BUS_CARRIER_0, I2C_BUS_CARRIER_2, "Bus");
    const std::optional<u64> duration_ms = cli_number(argv[1], 0, LONGEST_RESET_MS, "Duration");
    if (!bus || !duration_ms || cli_check_invalid_mode())
        return cli_result::refused;

    UART_Print(0, "Start reset\n");
    HAL_API_I2C_Reset_Bus(static_cast<u8>(*bus), static_cast<u32>(*duration_ms));
    UART_Print(0, "End reset\n");
    return cli_result::done;
}

void vc_test_display_bp_info_single(u32 box)
{
    constexpr u8 NO_SAS_BAYS = 255;
    if (box >= MAX_I2C_SIGNAL_GROUPS || !present_box(box) || !sas_enclosure[box].is_backplane())
        return;

    const backplane_nvram &image = bp_data_cache[box].image;
    UART_Print(0, "Box %u Backplane Info (valid = %s)\n", box, bp_data_cache[box].valid ? "true" : "false");
    UART_Print(0, " record_type: %02X, nvram_version: %02X, bp_type: %02X\n", image.record_type, image.nvram_version,
               image.bp_type);
    UART_Print(0, " BP_ID: %04X, %.20s\n", image.BP_ID.get(), image.name);
    UART_Print(0, " server gen: %02X, SAS speed: %02X\n", image.server_gen, image.sas_speed);
    if (image.sas_speed != NO_SAS_BAYS) {
        UART_Print(0, " SAS bay info (legacy):\n");
        UART_Print(0, "   total bay count: %u\n", image.total_bay_count);
        UART_Print(0, "    0xA0 bay count: %u\n", image.bay_count[0]);
        UART_Print(0, "    0xA2 bay count: %u\n", image.bay_count[1]);
    }
    if (image.pcie_bay_info) {
        UART_Print(0, " PCIe bay info:\n");
        UART_Print(0, "    bay link_width: %02X\n", image.link_width);
        UART_Print(0, "    hotplug type  : %02X\n", image.hotplug_type);
    }
    if (image.bp_type != BACKPLANE_LEGACY)
        show_ports(image);
}

void cli_tully_test_init()
{
    const auto add = [](const char *name, cli_handler handler, const char *help) {
        cli_register("tully_test", nullptr, name, handler, help);
    };
    add("show_regs", cli_show_regs, "gets the register values from the specified Tully PIC");
    add("reg_write", cli_reg_write, "writes data to specified i2c backplane device");
    add("show_handles", without_arguments<show_handles>, "displays the i2c handles for the Tully PICs");
    add("show_tully_bus_numbers", without_arguments<show_bus_numbers>,
        "displays the i2c bus numbers for all of the Tully PICs");
    add("reset_bus", cli_reset_bus, "Causes a reset to be asserted on the specified I2C bus");
    add("bp_info", cli_bp_info, "display_bp_info");
}

}  // namespace tarvo
