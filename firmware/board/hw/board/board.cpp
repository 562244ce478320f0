// The board descriptor: its start-up and the questions that are put to it.
#include "firmware/board/hw/board/board.h"

#include "firmware/board/hw/board/board_families.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/sensors/sensor_report.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/records/io_path.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

#include <bit>
#include <cstring>

namespace tarvo {

// Holds the single board descriptor and answers questions from it. board_api_init has the
// descriptor filled and must come first; board_init then runs the descriptor's set-up hooks, and
// board_start registers the sensors and runs its start hook. Answers come straight from a field or
// through an optional hook, with a fallback where the hook is null. Connectors and expanders are
// reached through two lookups that give null for a number outside the table, and the search loops
// use that null as their end.
board_info info;

namespace {

constexpr unsigned PHY_MASK_BITS = 32;

bool board_api_is_initialized;
u32 bootnvram_bootloader_size;
u32 platform_image_size;

// A descriptor that was read without its tables has counts and no entries.
const board_connector *connector_at(u32 number, bool external)
{
    // The table pointer is tested as well as the count, since a count alone doesn't prove that
    // there are entries to read.
    if (external)
        return info.external_connectors && number < info.summary.external_connector_count
                   ? &info.external_connectors[number]
                   : nullptr;
    return info.internal_connectors && number < info.summary.internal_connector_count
               ? &info.internal_connectors[number].connector
               : nullptr;
}

const board_expander *expander_at(u32 number)
{
    return info.onboard_expanders && number < info.summary.onboard_expander_count ? &info.onboard_expanders[number]
                                                                                  : nullptr;
}

u32 logical_phys(const board_connector *connector)
{
    // A missing connector has an empty map, so the public getters can pass on an unchecked number
    // and answer 0.
    return connector ? connector->l_phy_map.get() : 0;
}

u32 physical_phys(const board_connector *connector)
{
    u32 mask = 0;
    // Moves the map over one phy at a time: if phy_map[0] is 5, logical bit 0 becomes physical bit
    // 5. The modulo binds tighter than the shift and keeps the shift below 32, whatever number the
    // phy map holds.
    for (u32 phy = 0; phy < PHY_MASK_BITS; phy++)
        if (logical_phys(connector) >> phy & 1)
            mask |= 1u << board_logical_to_physical_phy(phy) % PHY_MASK_BITS;
    return mask;
}

u8 default_mode(const board_connector *connector)
{
    // A number without a connector gets the controller's default mode, not 0.
    return connector ? connector->mode : info.summary.default_controller_mode;
}

bool is_wired_to(const board_connector *connector, const board_expander *expander)
{
    // Id 0 means that the connector isn't wired to an expander, so two zero ids must not count as
    // a match.
    return connector->onboard_expander_id != 0 && connector->onboard_expander_id == expander->id;
}

bool any_connector_wired_to(const board_expander *expander, bool external)
{
    for (u32 number = 0; const board_connector *connector = connector_at(number, external); number++)
        if (is_wired_to(connector, expander))
            return true;
    return false;
}

bool connector_on_onboard_expander(u32 wanted, bool external)
{
    // The expander count itself serves as a wildcard. With two expanders, 0 and 1 ask about that
    // one, 2 asks about any of them, and 3 or more gives false. With no expanders the answer is
    // false for every number.
    const bool any = wanted == info.summary.onboard_expander_count;
    for (u32 number = 0; const board_expander *expander = expander_at(number); number++)
        if ((any || number == wanted) && any_connector_wired_to(expander, external))
            return true;
    return false;
}

board_sideband sideband()
{
    // A board without a sideband description gets a default one, so the callers need no null
    // check.
    return info.sideband ? *info.sideband : board_sideband{};
}

bool has_external_cables()
{
    return info.summary.external_connector_count != 0;
}

// ---- The console.

const char *internal_sideband_name()
{
    // SGPIO is tested before I2C, so a board with both is named by its SGPIO type.
    if (sideband().sgpio_type == SGPIO_SIDEBAND_IBPI)
        return "SGPIO IBPI";
    if (sideband().sgpio_type == SGPIO_SIDEBAND_QV)
        return "SGPIO QV";
    return sideband().i2c_type == I2C_SIDEBAND_QV ? "I2C QV" : "Unknown";
}

void print_connectors()
{
    // Used as the precision of the name, which stops the print at the end of the field even if the
    // name fills it without a terminator.
    constexpr int width = CONNECTOR_NAME_BYTES;
    for (u32 i = 0; const board_connector *it = connector_at(i, false); i++)
        UART_Print(
            0,
            " Internal Connector %u: name=%.*s l_phy_map=0x%08X p_phy_map=0x%08X mode=%u onboard_expander_id=%u group_id=%u\n",
            i, width, it->name, logical_phys(it), physical_phys(it), it->mode, it->onboard_expander_id,
            info.internal_connectors[i].group_id);
    for (u32 i = 0; const board_connector *it = connector_at(i, true); i++)
        UART_Print(
            0, " External Connector %u: name=%.*s l_phy_map=0x%08X p_phy_map=0x%08X mode=%u onboard_expander_id=%u\n",
            i, width, it->name, logical_phys(it), physical_phys(it), it->mode, it->onboard_expander_id);
}

}  // namespace

void board_api_init(u32 subsystem_id, u32 hal_param)
{
    // Both values go in before board_api_init_sw_raid, which is handed nothing but the descriptor.
    info.subsystem_id = subsystem_id;
    info.hal_param = hal_param;
    board_api_init_sw_raid(&info);
    board_api_is_initialized = true;
}

void board_init()
{
    if (!board_api_is_initialized) {
        LOCKUP(LU_ASSERTION_ERROR, 0, "board_api_is_initialized");
        // If LOCKUP comes back, the hooks of a descriptor that was never filled are still not run.
        return;
    }
    if (info.init)
        info.init(&info);
    // The interface is read after `init` has run, so a change that `init` makes to the sideband is
    // what the connector management sees.
    if (info.init_connector_mgmt)
        info.init_connector_mgmt(&info, board_get_cable_management_interface());
}

hal_status board_start()
{
    // Sensors don't decide the outcome of the start. If their set-up fails, none is registered,
    // but the start hook still runs and its result alone is returned.
    if (sensor_register_init(info.summary.sensor_count) == HAL_OK)
        for (u32 i = 0; info.sensors && i < info.summary.sensor_count; i++)
            // A sensor that is refused doesn't keep the others out.
            (void)sensor_register(&info.sensors[i], i);
    return info.start ? info.start(&info) : HAL_OK;
}

void copy_and_pad_string(char *destination, const char *source, size_t length)
{
    if (!destination || !source || length == 0)
        return;
    // Fills a fixed-width text field whose `length` includes the terminator: "AB" with a length of
    // 5 becomes "AB", two spaces and a zero. A longer source is cut to length - 1 characters, and
    // strnlen doesn't read beyond that many, so the source needs no terminator if it is that long.
    // The two buffers must not overlap.
    memset(destination, ' ', length - 1);
    memcpy(destination, source, strnlen(source, length - 1));
    destination[length - 1] = '\0';
}

// ---- Phys and connectors.

u32 board_logical_to_physical_phy(u32 phy)
{
    // Without a map, or for a phy beyond the board's count, the number is returned unchanged.
    return info.phy_map && phy < info.summary.number_of_phys ? info.phy_map[phy] : phy;
}

u32 board_physical_to_logical_phy(u32 phy)
{
    // Searches the forward map, so there is no second table to keep in step with it. If two
    // logical phys share a physical one, the lower wins. A number that nothing maps to comes back
    // unchanged, so the result alone doesn't show whether a match was found.
    for (u32 logical = 0; logical < info.summary.number_of_phys; logical++)
        if (board_logical_to_physical_phy(logical) == phy)
            return logical;
    return phy;
}

const char *board_get_connector_name(u32 connector, bool external)
{
    const board_connector *entry = connector_at(connector, external);
    return entry ? entry->name : nullptr;
}

void board_connector_name_to_qv_format(void *two_characters, const char *name)
{
    // Copies two bytes, from the second character on, and writes no terminator. The name must
    // therefore have at least three readable bytes.
    if (two_characters)
        memcpy(two_characters, name ? name + 1 : "??", 2);
}

void board_convert_qv_connector_format(char *name, const void *two_characters)
{
    if (!name)
        return;
    // Goes the other way from board_connector_name_to_qv_format: "1I" becomes "P1I". The whole
    // field is cleared first, which also ends the string, so `name` must have room for
    // CONNECTOR_NAME_BYTES. Without the two characters the result is just "P".
    memset(name, 0, CONNECTOR_NAME_BYTES);
    name[0] = 'P';
    if (two_characters)
        memcpy(name + 1, two_characters, 2);
}

// The groups are numbered from the high phys down.
u32 board_get_connector_from_sgpio_groupid(u32 group)
{
    constexpr u32 GROUPS = 4;
    constexpr u32 PHYS_PER_GROUP = 4;
    constexpr u32 FIRST_GROUP_PHYS = 0xF000;

    // The multiplication is done before the shift: group 0 gives 0xF000, group 1 gives 0x0F00 and
    // group 3 gives 0x000F. A group of 4 or more gets an empty mask, which no connector matches,
    // and so ends in the error below.
    const u32 phys = group < GROUPS ? FIRST_GROUP_PHYS >> group * PHYS_PER_GROUP : 0;
    // One shared phy is enough, and the first such connector wins. A connector with the map 0xFF00
    // thus answers for groups 0 and 1.
    for (u32 number = 0; const board_connector *connector = connector_at(number, false); number++)
        if (connector->l_phy_map & phys)
            return number;
    sob_error("%s group_id=%u phy_map_mask=0x%08X no connector found\n", __func__, group, phys);
    return UINT32_MAX;
}

u32 board_get_onboard_expander_phy_map(u32 expander)
{
    return expander_at(expander) ? expander_at(expander)->phy_map.get() : 0;
}

u32 board_get_connector_onboard_expander(u32 connector, bool external)
{
    const board_connector *entry = connector_at(connector, external);
    for (u32 number = 0; const board_expander *expander = expander_at(number); number++)
        if (entry && is_wired_to(entry, expander))
            return number;
    return NO_ONBOARD_EXPANDER;
}

u8 board_get_onboard_expander_config(u32 expander)
{
    return expander_at(expander) ? expander_at(expander)->config : 0;
}

u8 board_get_total_connector_count()
{
    // The sum is narrowed to a u8, so both counts together must not exceed 255.
    return board_get_internal_connector_count() + board_get_external_connector_count();
}

u32 board_get_internal_connector_physical_phy_map(u32 connector)
{
    return physical_phys(connector_at(connector, false));
}

u32 board_get_external_connector_physical_phy_map(u32 connector)
{
    return physical_phys(connector_at(connector, true));
}

u32 board_get_internal_connector_phy_count(u32 connector)
{
    return std::popcount(logical_phys(connector_at(connector, false)));
}

bool board_internal_connector_on_onboard_expander(u32 expander)
{
    return connector_on_onboard_expander(expander, false);
}

bool board_external_connector_on_onboard_expander(u32 expander)
{
    return connector_on_onboard_expander(expander, true);
}

// ---- Backplanes and cables.

u8 board_get_reserved_int_box_count()
{
    const u8 groups = info.summary.internal_signal_group_count;
    // The extra boxes count only on a board with at least one internal group: 2 groups and 1 extra
    // give 3, while 0 groups and 1 extra give 0.
    return groups ? groups + info.summary.extra_internal_box_count : 0;
}

bool board_is_sig_group_internal(u32 group)
{
    return info.is_sig_group_internal && info.is_sig_group_internal(group);
}

u32 board_get_int_bp_presence_map()
{
    // The hook isn't called on a board without internal connectors; the map is then 0.
    return info.summary.internal_connector_count && info.get_int_bp_presence_map ? info.get_int_bp_presence_map() : 0;
}

u32 board_set_i2c_backplane_bus_nums(u8 *buses, u32 *count)
{
    // A board with its own hook decides alone which buses are listed; the shared list is used only
    // without one.
    if (info.set_i2c_backplane_bus_nums)
        return info.set_i2c_backplane_bus_nums(buses, count);
    return list_backplane_buses(buses, count, I2C_BUS_CARRIER_0, 2);
}

u32 board_get_ext_cable_presence_map()
{
    return has_external_cables() && info.get_ext_cable_presence_map ? info.get_ext_cable_presence_map() : 0;
}

u32 board_get_ext_cable_interrupt_map()
{
    return has_external_cables() && info.get_ext_cable_interrupt_map ? info.get_ext_cable_interrupt_map() : 0;
}

void board_enable_power_for_ext_cable(u32 cable)
{
    // Without external connectors or without the hook this does nothing, and the caller isn't
    // told.
    if (has_external_cables() && info.enable_power_for_ext_cable)
        info.enable_power_for_ext_cable(cable);
}

void board_disable_power_for_ext_cable(u32 cable)
{
    if (has_external_cables() && info.disable_power_for_ext_cable)
        info.disable_power_for_ext_cable(cable);
}

// ---- Features.

u32 board_set_marketing_restrictions(u32 restrictions)
{
    // Without a hook the answer is 0 and the stored restrictions stay as they were. With one, what
    // the hook returns is stored and returned, which need not be what was asked for.
    if (!info.set_marketing_restrictions)
        return 0;
    return info.marketing_restrictions = info.set_marketing_restrictions(restrictions);
}

bool board_requires_SAS_phys_to_remain_enabled()
{
    // SSP-initiator mode outranks the descriptor here and in the next two answers: while it is on,
    // all three are true.
    return is_ssp_initiator_mode() || info.requires_SAS_phys_to_remain_enabled;
}

bool board_reports_switch_connector_instead_of_board_connector()
{
    return is_ssp_initiator_mode() || info.reports_switch_connector;
}

bool board_reports_switch_group_instead_of_box_on_port()
{
    return is_ssp_initiator_mode() || info.reports_switch_group;
}

bool board_supports_encryption()
{
    // The descriptor's flag isn't enough: while all connectors are in HBA mode the answer is
    // false, so it can change with the mode.
    return !IoPathVars.all_connectors_hba && info.summary.encryption_supported;
}

bool board_is_fvb_board()
{
    // Either source is enough, so a board can count as an FVB board through its local NVRAM
    // although the descriptor doesn't say so.
    return info.fvb_board || local_nvram_contents.more_nvram_flags & MORE_NVRAM_FVB_BOARD;
}

bool board_has_compatible_cache_module()
{
    // On an FVB board the answer is true without a look at the module's own flag.
    return board_is_fvb_board() || info.has_compatible_cache_module;
}

bool board_supports_data_preservation()
{
    // An FVB board gives false even if its descriptor names a type of preservation.
    return info.summary.data_preservation_type != PRESERVATION_NONE && !board_is_fvb_board();
}

bool board_has_removeable_flash_memory()
{
    const u8 type = info.summary.data_preservation_type;
    return type == PRESERVATION_FLASH_MODULE || type == PRESERVATION_FLASH_CARD;
}

bool board_has_valid_pu_image()
{
    // A missing hook means yes here, unlike board_is_sig_group_internal, where it means no.
    return !info.has_valid_pu_image || info.has_valid_pu_image();
}

u32 board_get_ocsd_location(u32 sensor)
{
    return info.get_ocsd_location ? info.get_ocsd_location(sensor) : OCSD_LOCATION_NONE;
}

// ---- Answers that need no more than a line.

// clang-format off
const char *board_vendor_id() { return info.summary.vendor_id; }
const char *board_product_id() { return info.summary.product_id; }

u8 board_get_number_of_phys() { return info.summary.number_of_phys; }
u32 board_get_max_da_devices() { return info.max_da_devices; }
u32 board_get_max_non_da_devices() { return info.summary.max_non_da_devices; }
u8 board_get_min_sas_link_rate() { return info.summary.min_sas_link_rate; }
u8 board_get_max_sas_link_rate() { return info.summary.max_sas_link_rate; }

u8 board_get_internal_connector_count() { return info.summary.internal_connector_count; }
u8 board_get_external_connector_count() { return info.summary.external_connector_count; }
u32 board_get_internal_connector_logical_phy_map(u32 connector) { return logical_phys(connector_at(connector, false)); }
u32 board_get_external_connector_logical_phy_map(u32 connector) { return logical_phys(connector_at(connector, true)); }
u8 board_get_default_controller_mode() { return info.summary.default_controller_mode; }
u8 board_get_default_internal_connector_mode(u32 connector) { return default_mode(connector_at(connector, false)); }
u8 board_get_default_external_connector_mode(u32 connector) { return default_mode(connector_at(connector, true)); }
bool board_is_dual_domain_capable() { return has_external_cables(); }

u8 board_get_onboard_expander_count() { return info.summary.onboard_expander_count; }

u8 board_get_internal_signal_group_count() { return info.summary.internal_signal_group_count; }
// Each external connector counts as a signal group of its own, so the connector count is the
// answer.
u8 board_get_external_signal_group_count() { return info.summary.external_connector_count; }
u8 board_get_sgpio_sideband_type() { return sideband().sgpio_type; }
u8 board_get_i2c_sideband_type() { return sideband().i2c_type; }
u8 board_get_cable_management_interface() { return sideband().cable_management_interface; }
bool board_is_managed_cable_supported() { return info.manages_cables; }

u32 board_get_marketing_restrictions() { return info.marketing_restrictions; }
u32 board_get_state() { return info.state; }
void board_set_state(u32 state) { info.state = state; }
bool board_requires_host_to_configure_SAS_phys() { return info.requires_host_to_configure_SAS_phys; }
bool board_has_external_ports_routed_via_midplane() { return info.external_ports_routed_via_midplane; }
bool board_is_in_storage_blade() { return info.in_storage_blade; }
bool board_is_merlo_mezz() { return info.merlo_mezz; }
bool board_supports_right_phy_ena_dis() { return info.supports_right_phy_ena_dis; }
bool board_requires_signed_firmware() { return info.requires_signed_firmware; }
// Clears the flag in the descriptor itself, so board_supports_encryption then gives false whatever
// the connectors' mode.
void board_disable_encryption_support() { info.summary.encryption_supported = 0; }
u32 get_encryption_LED_status() { return 0; }
u32 enc_get_idctrl_status() { return 0; }
bool board_has_redundant_copy_of_local_nvram() { return info.has_redundant_local_nvram; }
bool board_power_mode_enabled() { return info.power_mode_enabled; }
u8 board_get_pcie_ssc_requirements() { return info.pcie_ssc_requirements; }
u32 board_static_power() { return info.static_power; }

const board_gpio_handle *board_get_gpio_handle_map() { return info.gpio_handle_map; }
u8 board_get_gpio_count() { return info.summary.gpio_count; }
u8 board_sensor_count() { return info.summary.sensor_count; }
// The loops over info.sensors in board_start and board_show_info take this count as their bound,
// so it must not exceed the number of entries in that table.
void set_board_sensor_count(u8 count) { info.summary.sensor_count = count; }

u32 board_get_cache_start_address() { return info.cache_start_address; }
u32 board_get_lpram_start_address_cached() { return info.lpram_start_address_cached; }
// The end is exclusive: it is the first address after the LPRAM.
u32 board_get_lpram_end_address_cached() { return info.lpram_start_address_cached + info.lpram_size_bytes; }
u32 board_get_lpram_size_bytes() { return info.lpram_size_bytes; }
u32 board_get_xrram_size_bytes() { return info.xrram_size_bytes; }
u32 board_get_debug_trace_log_size_bytes() { return info.debug_trace_log_size_bytes; }
// This size and the platform image size are kept outside the descriptor and read as 0 until they
// are set.
u32 get_bootnvram_bootloader_size() { return bootnvram_bootloader_size; }
void set_bootnvram_bootloader_size(u32 bytes) { bootnvram_bootloader_size = bytes; }
u32 board_get_platform_image_size() { return platform_image_size; }
void board_set_platform_image_size(u32 bytes) { platform_image_size = bytes; }
// clang-format on

u8 cpld_revision()
{
    // Nothing is read from the hardware; the revision is this constant on every call.
    constexpr u8 NO_CPLD = 15;
    return NO_CPLD;
}

void board_show_info()
{
    const board_summary &board = info.summary;
    UART_Print(0, "Subsystem ID:     0x%08X\n", info.subsystem_id);
    // The cast keeps only the low byte of the id, although the format shows eight digits: an id of
    // 7 prints 0x00000007.
    UART_Print(0, "Platform ID:      0x%08X\n", static_cast<u8>(getPlatformId()));
    // The precision limits the read to 8 characters, so an id that fills its field needs no
    // terminator. The product id below is treated alike with 16.
    UART_Print(0, "Vendor ID:        %-8.8s\n", board.vendor_id);
    UART_Print(0, "Product ID:       %-16.16s\n", board.product_id);
    UART_Print(0, "Phys: %u\n", board.number_of_phys);
    UART_Print(0, "Max direct-attached: %u\n", info.max_da_devices);
    UART_Print(0, "Connectors: %u internal (%s), %u external (I2C)\n", board.internal_connector_count,
               internal_sideband_name(), board.external_connector_count);
    print_connectors();

    UART_Print(0, " Logical-Physical Phy Map\n");
    // On a board without a phy map both columns show the same number.
    for (int phy = 0; phy < board.number_of_phys; phy++)
        UART_Print(0, "%7d %5u\n", phy, board_logical_to_physical_phy(phy));

    UART_Print(0, "Sensor Count:%u\n", board.sensor_count);
    // A descriptor with a sensor count but no table prints the count and no sensors.
    for (u32 i = 0; info.sensors && i < board.sensor_count; i++) {
        UART_Print(0, "Board Sensor Index:%u\n", i);
        show_sensor_board_config_info(&info.sensors[i]);
    }
}

}  // namespace tarvo
