// The console's group "vc_test". Its reads and writes are raw: they ask no carrier to be authentic.
#include "firmware/commands/cli/bays/carrier_console.h"

#include <array>

#include "firmware/bkgnd/background.h"
#include "firmware/commands/cli/bays/backplane_console.h"
#include "firmware/commands/cli/bays/carrier_report.h"
#include "firmware/drives/encl/carrier/carrier_access.h"
#include "firmware/drives/encl/carrier/carrier_flash.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/rom_layout.h"

namespace tarvo {
namespace {

constexpr u32 MAX_COUNT = 256;
using transfer_buffer = std::array<u8, MAX_COUNT>;

// Registers of a carrier on I2C; in a shelf, bytes of its tray.
struct range {
    u32 offset;
    u32 count;
};

// ---- Arguments. A check that fails has printed its line.

bool may_run(int argc, int needed, const char *usage)
{
    if (argc < needed)
        UART_Print(0, "   Usage:  vc_test %s\n", usage);
    return argc >= needed && !cli_check_invalid_mode();
}

std::optional<carrier_route> by_handle(u32 handle)
{
    if (is_carrier_handle(handle))
        return carrier_at_handle(handle);
    UART_Print(0, "   Invalid device handle!\n");
    return std::nullopt;
}

std::optional<carrier_route> carrier_by_handle(const char *text)
{
    const std::optional<u32> handle = cli_value<u32>(text, "Handle");
    return handle ? by_handle(*handle) : std::nullopt;
}

std::optional<u32> drive_named(const char *text, bool must_be_installed = false)
{
    const std::optional<u32> drive = cli_value<u32>(text, "Drive");
    if (!drive || (*drive < MAX_DRIVES && (drive_params[*drive].drive_installed || !must_be_installed)))
        return drive;
    UART_Print(0, "   D%03u is not present\n", *drive);
    return std::nullopt;
}

std::optional<carrier_route> carrier_by_drive(const char *text)
{
    const std::optional<u32> drive = drive_named(text, true);
    if (!drive)
        return std::nullopt;
    const drive_parms &params = drive_params[*drive];
    return *drive < PALMGR.MaxDirectAttachDevices ? by_handle(params.i2c_device_id)
                                                  : carrier_in_bay(params.box_index, params.phys_bay_in_box);
}

std::optional<range> range_of(const char *offset, const char *count)
{
    const std::optional<u8> first = cli_value<u8>(offset, "Offset");
    const std::optional<u64> bytes = first ? cli_number(count, 1, MAX_COUNT, "Count") : std::nullopt;
    return bytes ? std::optional(range{*first, static_cast<u32>(*bytes)}) : std::nullopt;
}

// ---- Raw transfers.

cli_result short_transfer(u32 moved)
{
    return cli_refuse("   status = (0x%X)\n", moved);
}

cli_result read_and_show(carrier_route carrier, range wanted)
{
    transfer_buffer bytes = {};
    const bool on_i2c = carrier.kind == carrier_route::BY_I2C;
    if (!on_i2c && !get_tray_data(carrier, bytes.data(), wanted.offset, wanted.count))
        return short_transfer(0);
    if (on_i2c) {
        if (!write_vexal_carrier_register(carrier, VC_EEPROM_PAGE_REG, 0))
            return cli_refuse("can not send page value!\n");
        const u32 moved = i2c_backplane_read_device(carrier.device, wanted.offset, wanted.count, bytes.data());
        if (moved != wanted.count)
            return short_transfer(moved);
    }

    if (on_i2c && wanted.offset == 0 && wanted.count == sizeof(carrier_registers))
        display_carrier_registers(reinterpret_cast<const carrier_registers &>(bytes));
    else
        dump_hex(bytes.data(), wanted.count, DUMP_OFFSETS);
    return cli_result::done;
}

enum fill_pattern : u32 { ZEROS, ONES, OFFSETS, INVERTED_OFFSETS, INDEXES, INVERTED_INDEXES, FILL_PATTERNS };

// A single byte is the pattern's number itself.
transfer_buffer filled_with(u32 pattern, range wanted)
{
    transfer_buffer bytes = {static_cast<u8>(pattern)};
    for (u32 i = 0; i < wanted.count && wanted.count > 1; i++) {
        const u32 values[FILL_PATTERNS] = {0, ~0u, wanted.offset + i, ~(wanted.offset + i), i, ~i};
        bytes[i] = static_cast<u8>(values[pattern]);
    }
    return bytes;
}

cli_result write_pattern(carrier_route carrier, range wanted, u32 pattern)
{
    const transfer_buffer bytes = filled_with(pattern, wanted);
    u32 moved = 0;
    if (carrier.kind == carrier_route::BY_I2C)
        moved = i2c_backplane_write_device(carrier.device, wanted.offset, wanted.count, bytes.data());
    else if (put_tray_data(carrier, bytes.data(), wanted.offset, wanted.count))
        moved = wanted.count;
    if (moved != wanted.count)
        return short_transfer(moved);
    UART_Print(0, "Done. status = %u\n", moved);
    return cli_result::done;
}

cli_result read_command(std::optional<carrier_route> carrier, char **argv)
{
    const std::optional<range> wanted = carrier ? range_of(argv[1], argv[2]) : std::nullopt;
    return wanted ? read_and_show(*carrier, *wanted) : cli_result::refused;
}

cli_result write_command(std::optional<carrier_route> carrier, char **argv)
{
    const std::optional<range> wanted = carrier ? range_of(argv[1], argv[2]) : std::nullopt;
    const std::optional<u32> pattern = wanted ? cli_value<u32>(argv[3], "Pattern") : std::nullopt;
    if (!pattern)
        return cli_result::refused;
    return *pattern < FILL_PATTERNS ? write_pattern(*carrier, *wanted, *pattern)
                                    : cli_refuse("   Bad pattern value!\n");
}

// ---- The commands.

cli_result cli_readh(int argc, char **argv)
{
    if (!may_run(argc, 3, "readh <handle#> <offset>  <#bytes>"))
        return cli_result::refused;
    return read_command(carrier_by_handle(argv[0]), argv);
}

cli_result cli_readd(int argc, char **argv)
{
    if (!may_run(argc, 3, "readd <drive#>  <offset>  <#bytes>"))
        return cli_result::refused;
    return read_command(carrier_by_drive(argv[0]), argv);
}

cli_result cli_read_regsh(int argc, char **argv)
{
    if (!may_run(argc, 1, "read_regsh <handle#>"))
        return cli_result::refused;
    const std::optional<carrier_route> carrier = carrier_by_handle(argv[0]);
    return carrier ? read_and_show(*carrier, {0, sizeof(carrier_registers)}) : cli_result::refused;
}

cli_result cli_writeh(int argc, char **argv)
{
    if (!may_run(argc, 4, "writeh <handle#> <offset> <#bytes>  <pattern#>"))
        return cli_result::refused;
    return write_command(carrier_by_handle(argv[0]), argv);
}

cli_result cli_writed(int argc, char **argv)
{
    if (!may_run(argc, 4, "writed <drive#>  <offset> <#bytes>  <pattern#>"))
        return cli_result::refused;
    return write_command(carrier_by_drive(argv[0]), argv);
}

cli_result cli_write_byteh(int argc, char **argv)
{
    if (!may_run(argc, 3, "write_byteh <handle#> <offset> <value>"))
        return cli_result::refused;
    const std::optional<carrier_route> carrier = carrier_by_handle(argv[0]);
    const std::optional<u8> offset = carrier ? cli_value<u8>(argv[1], "Offset") : std::nullopt;
    const std::optional<u8> value = offset ? cli_value<u8>(argv[2], "Value") : std::nullopt;
    return value ? write_pattern(*carrier, {*offset, 1}, *value) : cli_result::refused;
}

cli_result cli_flash(int argc, char **argv)
{
    constexpr u32 IMAGES = 2;
    constexpr u64 MOST_PASSES = 1000;  // each wears the memory
    if (!may_run(argc, 3, "flash <handle#>  <0 | 1>  <times_to_flash>"))
        return cli_result::refused;
    const std::optional<carrier_route> carrier = carrier_by_handle(argv[0]);
    const std::optional<u32> selector = carrier ? cli_value<u32>(argv[1], "Selector") : std::nullopt;
    if (!selector)
        return cli_result::refused;
    if (*selector >= IMAGES)
        return cli_refuse("   Wrong selector!\n");

    const u8 *start = ROM_layout_get_pointer(ROM_IMAGE_CARRIER_PIC_FW + *selector);
    const u32 bytes = ROM_layout_get_size(ROM_IMAGE_CARRIER_PIC_FW + *selector);
    if (!start || bytes == ROM_SIZE_UNKNOWN)
        return cli_refuse("NULL pointer returned from ROM_layout_get_pointer()\n");
    const std::optional<u64> passes = cli_number(argv[2], 0, MOST_PASSES, "Number of times");
    if (!passes)
        return cli_result::refused;
    for (u32 pass = 0; pass < *passes && !cli_check_break_requested() && !background_task_is_awaited(); pass++)
        UART_Print(0, "flash_status = 0x%02X pass = %u\n",
                   vexal_carrier_flash(carrier->device, {reinterpret_cast<const char *>(start), bytes}, true), pass);
    return cli_result::done;
}

cli_result cli_reset_bus(int argc, char **argv)
{
    return cli_reset_i2c_bus(argc, argv, "vc_test");
}

cli_result cli_clear_wp(int argc, char **argv)
{
    const std::optional<u32> drive = may_run(argc, 1, "clear_wp <drive#>") ? drive_named(argv[0]) : std::nullopt;
    if (!drive)
        return cli_result::refused;
    UART_Print(0, "ret_val = %u\n", vexal_carrier_write_protect(carrier_of_drive(*drive), false));
    return cli_result::done;
}

cli_result cli_show_tray(int argc, char **argv)
{
    const std::optional<u32> drive = may_run(argc, 1, "show_tray <drive#>") ? drive_named(argv[0]) : std::nullopt;
    if (!drive)
        return cli_result::refused;
    display_tray_data(*drive);
    UART_Print(0, "Done\n");
    return cli_result::done;
}

cli_result cli_write_tray(int argc, char **argv)
{
    if (!may_run(argc, 3, "write_tray <drive#> <reason#> <data_type#>"))
        return cli_result::refused;
    const std::optional<u32> drive = drive_named(argv[0]);
    const std::optional<u8> reason = cli_value<u8>(argv[1], "Reason"), why = cli_value<u8>(argv[2], "Data type");
    if (!drive || !reason || !why)
        return cli_result::refused;
    if (*why != TRAY_SAVE_FAILURE && *why != TRAY_SAVE_PREDICTED_FAILURE && *why != TRAY_SAVE_INSTALLED)
        return cli_refuse("   The data type is 1, 2 or 4\n");

    save_vexal_carrier_tray_data(*drive, static_cast<failure_reason>(*reason), static_cast<tray_save_reason>(*why));
    write_noted_tray_records();
    UART_Print(0, "Done\n");
    return cli_result::done;
}

void show_handles()
{
    UART_Print(0, "Vexal Carrier Handles -- these are NOT HAL I2C handles\n");
    for (unsigned group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++) {
        UART_Print(0, "   I2C bus %u:\n", i2c_backplane_i2c_bus[group]);
        for (unsigned position = 0; position < CARRIER_HANDLES_PER_GROUP; position++) {
            const u8 handle = signal_group_to_handle_map[group][position];
            UART_Print(0, "     Bay %u (0x%02X) handle = %u\n", position, get_i2c_backplane_addr_from_handle(handle),
                       handle);
        }
    }
}

void show_bay_count()
{
    UART_Print(0, "VexalCarrier direct-attached bay count is %u\n", get_i2c_bay_count());
}

cli_result cli_bp_info(int argc, char **argv)
{
    if (argc != 0) {
        const std::optional<u32> box = cli_value<u32>(argv[0], "Box");
        if (box)
            vc_test_display_bp_info_single(*box);
        return box ? cli_result::done : cli_result::refused;
    }
    UART_Print(0, "   Usage:  vc_test bp_info <box_index>\n");
    for (u32 box = 0; box < MAX_BOXES; box++)
        vc_test_display_bp_info_single(box);
    return cli_result::done;
}

}  // namespace

void cli_vc_test_init()
{
    const auto add = [](const char *name, cli_handler handler, const char *help) {
        cli_register("vc_test", nullptr, name, handler, help);
    };
    add("readh", cli_readh, "read from a vexal carrier via it's handle");
    add("readd", cli_readd, "read from a vexal_carrier via it's BMIC device index");
    add("read_regsh", cli_read_regsh, "Print out the first 16 registers");
    add("writeh", cli_writeh, "write to a vexal carrier via it's handle");
    add("writed", cli_writed, "write to a vexal_carrier via it's BMIC device index");
    add("write_byteh", cli_write_byteh, "write a single byte");
    add("flash", cli_flash, "flash a vexal carrier with the image from ROM");
    add("reset_bus", cli_reset_bus, "reset a specified i2c bus which also causes the vexal carrier PICs to reset");
    add("clear_wp", cli_clear_wp, "clears the write-protect on a specified vexal carrier");
    add("show_tray", cli_show_tray, "pretty-print the vexal carrier tray data to SOB");
    add("write_tray", cli_write_tray, "write the tray data");
    add("show_handles", without_arguments<show_handles>, "show handles");
    add("bay_count", without_arguments<show_bay_count>, "prints the direct-attach (I2C) bay count to SOB");
    add("bp_info", cli_bp_info, "display bp info");
}

}  // namespace tarvo
