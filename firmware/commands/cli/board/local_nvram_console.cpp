// The console group "local_nvram".
#include "firmware/commands/cli/board/local_nvram_console.h"
#include "firmware/board/nvram/boot_volumes.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/console_output.h"

#include <cstring>

namespace tarvo {
namespace {

constexpr size_t HAL_SECTION_BYTES = 32;

constexpr field_description hal_local_nvram_fields[] = {
    {"version", 1, sizeof(u32), offsetof(local_nvram_image, format_major)},
    FIELD(local_nvram_image, nvram_flags),
    FIELD(local_nvram_image, misc_flags),
    FIELD(local_nvram_image, more_nvram_flags),
    FIELD(local_nvram_image, tdp_level),
    {},
};

constexpr field_description pci_info_fields[] = {
    FIELD(nvram_pci_info, slot),
    FIELD(nvram_pci_info, bus),
    FIELD(nvram_pci_info, device),
    FIELD(nvram_pci_info, function),
    {},
};

constexpr field_description nvram_lockup_context_fields[] = {
    FIELD_ARRAY_NAMED("Registers", nvram_lockup_context, registers),
    FIELD_ARRAY_NAMED("Call Stack", nvram_lockup_context, call_stack),
    FIELD_NAMED("Code", nvram_lockup_context, code),
    {},
};

constexpr field_description nvram_phy_map_fields[] = {
    FIELD(nvram_phy_map, enable), FIELD(nvram_phy_map, disable_map), {}};
constexpr field_description nvram_bandwidth_fields[] = {FIELD(nvram_bandwidth, flags), {}};
constexpr field_description nvram_power_mode_fields[] = {FIELD(nvram_power_mode, mode), {}};
constexpr field_description nvram_ctrlr_mode_fields[] = {
    FIELD(nvram_ctrlr_mode, controller_mode),
    FIELD_ARRAY(nvram_ctrlr_mode, connector_mode),
    {},
};

constexpr field_description local_nvram_fields[] = {
    {"HAL", 1, HAL_SECTION_BYTES, 0, hal_local_nvram_fields},
    FIELD(local_nvram_image, version),
    FIELD(local_nvram_image, global_config_sig),
    FIELD_ARRAY(local_nvram_image, config_sigs),
    FIELD(local_nvram_image, incarnation_number),
    FIELD(local_nvram_image, primary_boot_unit_id),
    FIELD(local_nvram_image, secondary_boot_unit_id),
    FIELD(local_nvram_image, ram_drive_mb_bak),
    FIELD(local_nvram_image, ram_drive_number_bak),
    FIELD(local_nvram_image, service_flags),
    FIELD(local_nvram_image, bridge_revision),
    FIELD(local_nvram_image, access_id),
    FIELD(local_nvram_image, host_serial_number),
    FIELD(local_nvram_image, old_host_serial_numbers),
    FIELD(local_nvram_image, pci, pci_info_fields),
    FIELD(local_nvram_image, obel_addr_l),
    FIELD(local_nvram_image, obel_addr_h),
    FIELD(local_nvram_image, ocsd_addr_l),
    FIELD(local_nvram_image, ocsd_addr_h),
    FIELD_ARRAY(local_nvram_image, error_log),
    FIELD(local_nvram_image, clp_flags),
    FIELD(local_nvram_image, phy_enable),
    FIELD_ARRAY(local_nvram_image, clpdefined_boot_unit_id),
    FIELD_ARRAY(local_nvram_image, clp_wwid_number),
    FIELD_ARRAY(local_nvram_image, sas_phy_settings),
    FIELD(local_nvram_image, last_lockup_context, nvram_lockup_context_fields),
    FIELD(local_nvram_image, phy_map, nvram_phy_map_fields),
    FIELD(local_nvram_image, bandwidth, nvram_bandwidth_fields),
    FIELD(local_nvram_image, power_mode, nvram_power_mode_fields),
    FIELD(local_nvram_image, zhl_crash_dump_log_time),
    FIELD(local_nvram_image, zhl_crash_dump_lockup, nvram_lockup_context_fields),
    FIELD(local_nvram_image, ctrlr_mode, nvram_ctrlr_mode_fields),
    {},
};

// The displays are too long for the global lock to be held across them, and show a copy.
local_nvram_image snapshot()
{
    local_nvram_image copy;
    local_nvram_read(&copy, 0, sizeof(copy));
    return copy;
}

template <typename Field, typename Value>
void store(const Field &field, Value value)
{
    const Field stored = value;
    const auto offset = reinterpret_cast<const u8 *>(&field) - reinterpret_cast<const u8 *>(&local_nvram_contents);
    // The setting takes effect from the image in memory, even if the device refuses it.
    (void)local_nvram_write(&stored, static_cast<u32>(offset), sizeof(stored));
}

const char *on_or_off(more_nvram_flag_set flag)
{
    return local_nvram_contents.more_nvram_flags & flag ? "ON" : "OFF";
}

// Tells whether the argument is a number.
bool switch_flag(more_nvram_flag_set flag, const char *argument)
{
    const std::optional<u64> on = cli_value<u64>(argument, "Switch");
    const more_nvram_flag_set others = local_nvram_contents.more_nvram_flags & ~flag;
    if (on)
        store(local_nvram_contents.more_nvram_flags, *on == 1 ? others | flag : others);
    return on.has_value();
}

// Stores the only argument.
template <typename Value, typename Stored = Value, typename Field>
bool set_field(const Field &field, int argc, char **argv, const char *usage)
{
    const std::optional<Value> value =
        cli_argument_count(argc, 1, usage) ? cli_value<Value>(argv[0], "Value") : std::nullopt;
    if (value)
        store(field, Stored{*value});
    return value.has_value();
}

cli_result show_hex(int argc, char **argv)
{
    const local_nvram_image image = snapshot();
    UART_Print(0, "   last_lockup               = 0x%X\n", image.last_lockup_context.code);
    dump_hex(&image, sizeof(image), DUMP_OFFSETS);
    return cli_result::done;
}

cli_result show_hal(int argc, char **argv)
{
    const local_nvram_image image = snapshot();
    UART_Print(0, "HAL Local NVRAM:\n");
    dump_data_struct(&image, HAL_SECTION_BYTES, hal_local_nvram_fields);
    return cli_result::done;
}

cli_result show_override_sas_speed(int argc, char **argv)
{
    UART_Print(0, " Override SAS Speed Limiting is %s.\n", on_or_off(MORE_NVRAM_OVERRIDE_SAS_SPEED));
    return cli_result::done;
}

cli_result set_override_sas_speed(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, "local_nvram set_override_sas_speed <0|1>") ||
        !switch_flag(MORE_NVRAM_OVERRIDE_SAS_SPEED, argv[0]))
        return cli_result::refused;
    return show_override_sas_speed(0, nullptr);
}

cli_result show_nvram_flags(int argc, char **argv)
{
    UART_Print(0, "   nvram_flags=0x%02X\n", local_nvram_contents.nvram_flags.get().bits);
    return cli_result::done;
}

cli_result set_nvram_flags(int argc, char **argv)
{
    if (!set_field<u8, nvram_flag_set>(local_nvram_contents.nvram_flags, argc, argv,
                                       "local_nvram set_nvram_flags <value>"))
        return cli_result::refused;
    return show_nvram_flags(0, nullptr);
}

cli_result show_more_nvram_flags(int argc, char **argv)
{
    UART_Print(0, "   more_nvram_flags=0x%08X\n", local_nvram_contents.more_nvram_flags.get().bits);
    return cli_result::done;
}

cli_result set_more_nvram_flags(int argc, char **argv)
{
    if (!set_field<u32, more_nvram_flag_set>(local_nvram_contents.more_nvram_flags, argc, argv,
                                             "local_nvram set_more_nvram_flags <value>"))
        return cli_result::refused;
    return show_more_nvram_flags(0, nullptr);
}

cli_result show_forced_zmr_mode(int argc, char **argv)
{
    UART_Print(0, "   Force ZMR Mode is %s.\n", on_or_off(MORE_NVRAM_FORCE_ZMR));
    return cli_result::done;
}

cli_result set_forced_zmr_mode(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, "local_nvram set_forced_zmr_mode <1|0>") ||
        !switch_flag(MORE_NVRAM_FORCE_ZMR, argv[0]))
        return cli_result::refused;
    return show_forced_zmr_mode(0, nullptr);
}

cli_result clear_bandwidth(int argc, char **argv)
{
    store(local_nvram_contents.bandwidth, nvram_bandwidth{});
    return cli_result::done;
}

cli_result clear_phy_map(int argc, char **argv)
{
    store(local_nvram_contents.phy_map, nvram_phy_map{});
    return cli_result::done;
}

cli_result show_tdp_level(int argc, char **argv)
{
    if (const u8 level = local_nvram_contents.tdp_level)
        UART_Print(0, "  Controller is a TDP card with level %u\n", level);
    else
        UART_Print(0, "  Controller is not a TDP card\n");
    return cli_result::done;
}

cli_result set_tdp_level(int argc, char **argv)
{
    if (!set_field<u8>(local_nvram_contents.tdp_level, argc, argv, "local_nvram set_tdp_level <value>"))
        return cli_result::refused;
    return show_tdp_level(0, nullptr);
}

cli_result moved_pci_slot(int argc, char **argv)
{
    UART_Print(0, "Controller has %smoved PCI slots\n", local_nvram_moved_pci_slot() ? "" : "not ");
    return cli_result::done;
}

cli_result show_power_mode(int argc, char **argv)
{
    const nvram_power_mode mode = snapshot().power_mode;
    dump_data_struct(&mode, sizeof(mode), nvram_power_mode_fields);
    return cli_result::done;
}

cli_result clear_power_mode(int argc, char **argv)
{
    store(local_nvram_contents.power_mode, nvram_power_mode{});
    return show_power_mode(0, nullptr);
}

void show_boot_id(const char *title, bool valid, const u8 *id)
{
    UART_Print(0, "%s%s%016lX%016lX\n", title, valid ? "" : "Unspecified: ", load_be64(id),
               load_be64(id + sizeof(u64)));
}

void store_boot_id(u8 *id, const char *digits)
{
    u8 parsed[BOOT_UNIT_ID_BYTES];
    for (unsigned i = 0; i < BOOT_UNIT_ID_BYTES; i++) {
        const char pair[] = {digits[2 * i], digits[2 * i + 1], '\0'};
        parsed[i] = static_cast<u8>(atoh(pair));
    }

    interrupts_off lock;
    memcpy(id, parsed, sizeof(parsed));
    // The lock is held, so the write is only noted for later.
    (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
}

cli_result set_boot_id(int argc, char **argv, const char *which, u8 *id)
{
    const bool well_formed = argc == 1 && strlen(argv[0]) == 2 * BOOT_UNIT_ID_BYTES;
    if (well_formed)
        store_boot_id(id, argv[0]);
    else
        UART_Print(
            0, "  Usage:  local_nvram %s_boot_vol_id <vol_unique_id>\n         (vol_unique_id must be 32 hex digits)\n",
            which);
    local_nvram_cli_show_boot_unit_id();
    return well_formed ? cli_result::done : cli_result::refused;
}

cli_result pri_boot_vol_id(int argc, char **argv)
{
    return set_boot_id(argc, argv, "pri", local_nvram_contents.primary_boot_unit_id);
}

cli_result sec_boot_vol_id(int argc, char **argv)
{
    return set_boot_id(argc, argv, "sec", local_nvram_contents.secondary_boot_unit_id);
}

// For one that changes the image. After a lock-up the device would never get it.
template <cli_handler Handler>
cli_result writer(int argc, char **argv)
{
    return cli_check_invalid_mode() ? cli_result::refused : Handler(argc, argv);
}

constexpr struct {
    const char *name;
    cli_handler handler;
    const char *help;
} commands[] = {
    {"show_all", local_nvram_cli_show_all, "Show the local nvram"},
    {"show_hex", show_hex, "Show the local nvram in hex"},
    {"show_hal", show_hal, "Show the HAL section of the local nvram"},
    {"show_override_sas_speed", show_override_sas_speed, "Show the Override SAS Speed Limiting mode"},
    {"set_override_sas_speed", writer<set_override_sas_speed>, "Usage: local_nvram set_override_sas_speed <0|1>"},
    {"show_nvram_flags", show_nvram_flags, "Show nvram flags0"},
    {"set_nvram_flags", writer<set_nvram_flags>, "Set nvram flags <value>"},
    {"show_more_nvram_flags", show_more_nvram_flags, "Show more nvram flags"},
    {"set_more_nvram_flags", writer<set_more_nvram_flags>, "Set more nvram flags <value>"},
    {"show_forced_zmr_mode", show_forced_zmr_mode, "Show the forced ZMR mode status"},
    {"set_forced_zmr_mode", writer<set_forced_zmr_mode>, "Usage: local_nvram set_forced_zmr_mode <0|1>"},
    {"clear_bandwidth", writer<clear_bandwidth>, "Clear bandwidth section in local nvram"},
    {"clear_phy_map", writer<clear_phy_map>, "Clear phy_map section in local nvram"},
    {"show_tdp_level", show_tdp_level, "Show the TDP level"},
    {"set_tdp_level", writer<set_tdp_level>, "Usage: local_nvram set_tdp_level <value>"},
    {"moved_pci_slot", moved_pci_slot, "Show whether the controller moved"},
    {"show_power_mode", show_power_mode, "Show the nvram power mode struct"},
    {"clear_power_mode", writer<clear_power_mode>, "Clear the nvram power mode struct"},
    {"pri_boot_vol_id", writer<pri_boot_vol_id>, "Set the Primary boot volume id"},
    {"sec_boot_vol_id", writer<sec_boot_vol_id>, "Set the Secondary boot volume id"},
};

}  // namespace

void local_nvram_cli_init()
{
    for (const auto &command : commands)
        cli_register("local_nvram", nullptr, command.name, command.handler, command.help);
}

cli_result local_nvram_cli_show_all(int argc, char **argv)
{
    const local_nvram_image image = snapshot();
    UART_Print(0, "Local NVRAM:\n");
    dump_data_struct(&image, sizeof(image), local_nvram_fields);
    return cli_result::done;
}

void local_nvram_cli_show_most()
{
    UART_Print(0, "\n### 'local_nvram show_override_sas_speed' ###\n");
    (void)show_override_sas_speed(0, nullptr);  // it never refuses
}

void local_nvram_cli_show_boot_unit_id()
{
    interrupts_off lock;
    show_boot_id(" Primary boot LUN unique_ID        = ", valid_primary_boot_vol(),
                 local_nvram_contents.primary_boot_unit_id);
    show_boot_id(" Secondary boot LUN unique_ID      = ", valid_secondary_boot_vol(),
                 local_nvram_contents.secondary_boot_unit_id);
}

}  // namespace tarvo
