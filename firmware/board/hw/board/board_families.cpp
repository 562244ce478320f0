// Recognising the board, and what each family puts into its descriptor.
#include "firmware/board/hw/board/board_families.h"

#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/board/hal_varkel/hal_resources.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/board_configuration.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/protocol/nvram/bootstrap_layout.h"
#include "firmware/records/drives/pal_types.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>

namespace tarvo {

// Recognises the board from its PCI ids and fills the descriptor to match. board_api_init_sw_raid
// sets the common defaults, settles g_sw_raid_arch, then installs a family's callbacks and one
// board_model; if that fails, the board becomes unknown. The callbacks capture nothing and find
// the chosen model through the file's `model` pointer, so one model is in force at a time.
// Connector tables aren't built during recognition: install_model stores an init callback that
// builds them when called. The split predicates read g_sw_raid_arch, so they are meaningful only
// after choose_architecture.
u32 g_sw_raid_arch;

namespace {

constexpr u8 PCIE_SSC_REQUIREMENT = 2;
// With two buses, these boards use numbers 4 and 5.
constexpr u8 LSI_FIRST_BACKPLANE_BUS = 4;
// Comes to 0x3.
constexpr u32 VARKEL_RESTRICTIONS = 0x1 | RESTRICT_PARITY_NEEDS_WRITE_CACHE;

// The address alone decides whether the device is present. With I2C_ADDRESS_NONE the row stays in
// the table, but get_nv_params passes over it.
constexpr nv_device board_device(u32 handle, u8 address, u8 offset_bytes, u32 timeout_ms, u32 size, u32 page_size)
{
    const bool present = address != I2C_ADDRESS_NONE;
    return {.kind = NV_KIND_MEMORY,
            .bus = present ? I2C_BUS_MAIN : I2C_BUS_NONE,
            .address = address,
            .offset_bytes = offset_bytes,
            .attr = 1,
            .param = timeout_ms,
            .size = size,
            .page_size = page_size,
            .attr2 = 1,
            .nv_present = present,
            .handle = handle};
}

// The NVRAMs and sensors, which are the same on the boards of both families.
constexpr nv_device i2c_localnvram_devices[] = {
    board_device(I2C_DEV_BOOTSTRAP, I2C_ADDRESS_BOOTSTRAP, 2, 1000, 8192, 32),
    board_device(I2C_DEV_HOST_NVRAM, I2C_ADDRESS_NONE, 1, 1000, 256, 8),
    board_device(I2C_DEV_CACHE_NVRAM, I2C_ADDRESS_CACHE_NVRAM, 1, 1000, 256, 8),
    board_device(I2C_DEV_SPD_INFO, I2C_ADDRESS_SPD, 1, 50, 256, 8),
    board_device(I2C_DEV_ASIC_TEMP_SENSOR, I2C_ADDRESS_NONE, 1, 750, 32, 1),
    board_device(I2C_DEV_BOARD_TEMP_SENSOR, I2C_ADDRESS_NONE, 1, 750, 32, 1),
    board_device(I2C_DEV_LOCAL_NVRAM, I2C_ADDRESS_LOCAL_NVRAM, 2, 1000, 8192, 32),
    board_device(I2C_DEV_FBWC_REGISTERS, I2C_ADDRESS_BACKUP_CONTROLLER, 1, 5000, 64, 32),
    board_device(I2C_DEV_DDR_VREF_ASIC, I2C_ADDRESS_VREF_ASIC, 1, 1000, 256, 8),
    board_device(I2C_DEV_DDR_VREF_DRAM, I2C_ADDRESS_VREF_DRAM, 1, 1000, 256, 8),
    board_device(I2C_DEV_CACHE_MODULE_SENSOR, I2C_ADDRESS_CACHE_SENSOR, 1, 1000, 256, 1),
    board_device(I2C_DEV_MUX, I2C_ADDRESS_MUX, 1, 1000, 1, 1),
};

// Fields not named here are 0, so there are no external connectors. 0x0F is phys 0 to 3 and 0xF0
// is phys 4 to 7, 8 in all.
constexpr phy_to_connector_map lsi_embedded_phy_to_connector_map = {
    .internal_count = 2,
    .internal_signal_group_count = 2,
    .internal_names = {{'1', 'I'}, {'2', 'I'}},
    .internal_phy_masks = {0x0F, 0xF0},
};

constexpr phy_to_connector_map lsi_blade_phy_to_connector_map = {
    .internal_count = 1,
    .internal_signal_group_count = 1,
    .internal_names = {{'1', 'I'}},
    .internal_phy_masks = {0x0F},
};

// Six connectors of one phy each, yet only two signal groups: the group count is independent of
// the connector count.
constexpr phy_to_connector_map pch_phy_to_connector_map = {
    .internal_count = 6,
    .internal_signal_group_count = 2,
    .internal_names = {{'1', 'I'}, {'2', 'I'}, {'3', 'I'}, {'4', 'I'}, {'5', 'I'}, {'6', 'I'}},
    .internal_phy_masks = {0x01, 0x02, 0x04, 0x08, 0x10, 0x20},
};

// Two connectors of four phys and two of one, 10 phys in all. The masks must not overlap, because
// the parser adds up their bits and a shared phy would count twice.
constexpr phy_to_connector_map drune_6_4_phy_to_connector_map = {
    .internal_count = 4,
    .internal_signal_group_count = 3,
    .internal_names = {{'1', 'I'}, {'2', 'I'}, {'3', 'I'}, {'4', 'I'}},
    .internal_phy_masks = {0x00F, 0x0F0, 0x100, 0x200},
};

constexpr phy_to_connector_map drune_8_0_phy_to_connector_map = lsi_embedded_phy_to_connector_map;
// Parsing this gives a board with no connectors and no phys, but still with a sideband entry.
constexpr phy_to_connector_map empty_phy_to_connector_map = {};

// What tells the boards of a family apart.
struct board_model {
    const char *product_id;
    const phy_to_connector_map *connectors;
    u8 first_backplane_bus;
    u8 backplane_buses;  // one for each backplane that it may have
};

constexpr board_model lsi_embedded = {"T46ax", &lsi_embedded_phy_to_connector_map, LSI_FIRST_BACKPLANE_BUS, 2};
constexpr board_model lsi_blade = {"T46ax", &lsi_blade_phy_to_connector_map, LSI_FIRST_BACKPLANE_BUS, 2};
constexpr board_model brintal = {"T42ax", &pch_phy_to_connector_map, I2C_BUS_CARRIER_0, 2};
constexpr board_model drune_6_4 = {"T48ax", &drune_6_4_phy_to_connector_map, I2C_BUS_CARRIER_0, 3};
constexpr board_model drune_8_0 = {"T48ax", &drune_8_0_phy_to_connector_map, I2C_BUS_CARRIER_0, 2};
// Shares the connectors of the 6-4 split but has no backplane buses, so its presence map is 0 and
// its bus list is empty.
constexpr board_model drune_6_alone = {"T48ax-6*", &drune_6_4_phy_to_connector_map, I2C_BUS_NONE, 0};

// Null until install_model runs. The callbacks that read it are installed by that same function,
// so they don't meet the null.
const board_model *model;

template <size_t Width>
void set_text(char (&field)[Width], const char *text)
{
    // The width is deduced from the array, so the padding matches the field's real size.
    copy_and_pad_string(field, text, Width);
}

const nv_device *get_nv_params(u32 handle)
{
    // A device marked as not present gives null, just like an unknown handle. The pointer returned
    // is into the constant table, so it stays valid.
    for (const nv_device &device : i2c_localnvram_devices)
        if (device.handle == handle && device.nv_present)
            return &device;
    return nullptr;
}

// The part of a family that holds even for a model that it doesn't know.
void install_family(board_info *board, u32 (*restrictions)(u32))
{
    // These callbacks outlive a failed model choice, because set_board_to_unknown clears only the
    // summary. NVRAM reads thus still work on a board of a known family.
    board->start = [](board_info *) { return cache_module_start() ? HAL_OK : HAL_UNAVAILABLE; };
    board->set_marketing_restrictions = restrictions;
    board->get_nv_params = get_nv_params;
}

void install_model(board_info *board, const board_model &chosen)
{
    model = &chosen;
    set_text(board->summary.product_id, model->product_id);
    // Parsing allocates tables, so the heap must exist by the time this callback is called.
    board->init = [](board_info *self) { parse_phy_to_connector_map(self, model->connectors); };
    // One bit for each possible backplane, from bit 0: 2 buses give 0x3, 3 give 0x7 and 0 give 0.
    board->get_int_bp_presence_map = [] { return (1u << model->backplane_buses) - 1; };
    board->set_i2c_backplane_bus_nums = [](u8 *buses, u32 *count) {
        return list_backplane_buses(buses, count, model->first_backplane_bus, model->backplane_buses);
    };
}

void give_up(board_info *board, const char *message)
{
    UART_Print(0, "%s", message);
    set_board_to_unknown(board);
}

void board_api_init_varkel(board_info *board)
{
    // The requested restrictions are ignored; the family's fixed set is the answer.
    install_family(board, [](u32) { return VARKEL_RESTRICTIONS; });
    if (board->subsystem_id == BOARD_LSI_EMBEDDED)
        install_model(board, lsi_embedded);
    else if (board->subsystem_id == BOARD_LSI_BLADE)
        install_model(board, lsi_blade);
    else if (this_board_is_varkel_ahci(board->subsystem_id))
        install_model(board, brintal);
    else
        give_up(board, "Unknown Varkel Board ID!!!\n");
}

void board_api_init_drune(board_info *board)
{
    install_family(board, [](u32) { return 0u; });
    // The splits are judged by architecture and only the last case by id. A lone 6-port controller
    // is ARCH_6_SINGLE, misses both splits and ends at drune_6_alone; a lone 4-port one matches
    // nothing and is given up.
    if (board_arch_is_drune_6_4_split())
        install_model(board, drune_6_4);
    else if (board_arch_is_drune_8_0_split())
        install_model(board, drune_8_0);
    else if (this_board_is_drune_6_port_ahci(board->subsystem_id))
        install_model(board, drune_6_alone);
    else
        give_up(board, "Unknown Drune Board ID!!!\n");
}

bool has_secondary(bool (*is_of_kind)(u32 id))
{
    const u32 *ids = raid_resource_inf.secondary_ssid;
    // The count is capped at the array's size, so a larger one can't lead the search past the
    // recorded ids.
    return std::any_of(ids, ids + std::min<u32>(raid_resource_inf.secondary_adapter_count, MAX_RECORDED_SECONDARIES),
                       is_of_kind);
}

board_architecture recognise_architecture(u32 id)
{
    // Other boards are known by their own id alone. This one is told apart by its secondary
    // adapters.
    if (!this_board_is_kzt(id))
        return this_board_is_6_port_ahci(id)   ? ARCH_6_SINGLE
               : this_board_is_4_port_ahci(id) ? ARCH_4_SINGLE
                                               : ARCH_NOT_CHOSEN;
    // Both kinds must be found for a 6-4 split. This test comes first, so it wins if an 8-port
    // adapter is recorded as well.
    if (has_secondary(this_board_is_6_port_ahci) && has_secondary(this_board_is_4_port_ahci))
        return ARCH_6_4_SPLIT;
    return has_secondary(this_board_is_drune_8_port_ahci) ? ARCH_8_0_SPLIT : ARCH_NOT_CHOSEN;
}

void choose_architecture(u32 id)
{
    // Relies on ARCH_NOT_CHOSEN being zero. An id that isn't recognised keeps an architecture
    // chosen earlier, and the default applies only when there is none.
    if (const board_architecture recognised = recognise_architecture(id)) {
        g_sw_raid_arch = recognised;
    } else if (g_sw_raid_arch == ARCH_NOT_CHOSEN) {
        UART_Print(0, "\nUnknown Architecture!  Defaulting to 6-4 split for now!\n");
        g_sw_raid_arch = ARCH_6_4_SPLIT;
    }
    sw_raid_print_board_architecture();
}

// What isn't set here or by the family stays 0.
void set_common_defaults(board_info *board)
{
    set_text(board->summary.vendor_id, "QV");
    board->summary.min_sas_link_rate = LINK_RATE_1_5G;
    board->summary.max_sas_link_rate = LINK_RATE_6G;
    // Without backed memory the type stays as it came in.
    if (hal_backed_memory_bytes() != 0)
        board->summary.data_preservation_type = PRESERVATION_FIXED_FLASH;
    board->has_compatible_cache_module = true;
    board->has_redundant_local_nvram = true;
    board->pcie_ssc_requirements = PCIE_SSC_REQUIREMENT;
    board->is_sig_group_internal = [](u32) { return true; };
    // These two sizes also give the place of the configuration block in the bootstrap NVRAM, which
    // setup_board_configuration works out from them.
    set_bootnvram_bootloader_size(BOOTSTRAP_BOOTLOADER_BYTES);
    board_set_platform_image_size(BOOTSTRAP_PLATFORM_IMAGE_BYTES);
}

}  // namespace

void board_api_init_sw_raid(board_info *board)
{
    // The defaults come first so that a family can override them. A board that is given up loses
    // those in the summary, link rates included.
    set_common_defaults(board);
    DEBUG_ASSERT(board->subsystem_id);
    choose_architecture(board->subsystem_id);

    // The family is chosen from the PCI subsystem id, the architecture above from the descriptor's
    // copy, so the two must agree.
    if (board_arch_is_any_varkel())
        board_api_init_varkel(board);
    else if (board_arch_is_any_drune())
        board_api_init_drune(board);
    else
        give_up(board, "Board ID unknown!!!\n");
}

void set_board_to_unknown(board_info *board)
{
    // Clears the counts along with the names. The tables and callbacks aren't touched.
    board->summary = {};
    set_text(board->summary.vendor_id, "Unknown");
    set_text(board->summary.product_id, "Unknown");
}

void board_api_init_unknown(board_info *board)
{
    // Bits 0 and 1, one for each cable.
    constexpr u32 TWO_CABLES = 0x3;
    set_text(board->summary.product_id, "SW RAID");
    parse_phy_to_connector_map(board, &empty_phy_to_connector_map);
    board->get_ext_cable_presence_map = [] { return TWO_CABLES; };
}

u32 list_backplane_buses(u8 *buses, u32 *count, u8 first_bus, u32 bus_count)
{
    // Worked out before `*count` is overwritten. With room for 2 and 3 buses, it writes 2, returns
    // 2 and leaves 3 in `*count`, so the caller can tell that the list was cut.
    const u32 written = std::min(*count, bus_count);
    for (u32 i = 0; i < written; i++)
        buses[i] = static_cast<u8>(first_bus + i);
    *count = bus_count;
    return written;
}

const char *sw_raid_decode_board_architecture(u32 architecture)
{
    // Indexed by the architecture's value, so the order must follow board_architecture. Values
    // past the end use the entry for ARCH_NOT_CHOSEN.
    static constexpr const char *names[] = {"Unknown", "6-4 Split", "8-0 Split", "8-6 Split", "6 Single", "4 Single"};
    return names[architecture < count_of(names) ? architecture : u32{ARCH_NOT_CHOSEN}];
}

void sw_raid_print_board_architecture()
{
    UART_Print(0, "Board mode is: %s\n", sw_raid_decode_board_architecture(g_sw_raid_arch));
}

bool this_board_is_varkel_ahci(u32 id)
{
    return id == BOARD_VARKEL_AHCI_A || id == BOARD_VARKEL_AHCI_B || id == BOARD_VARKEL_AHCI_C;
}

bool board_arch_is_any_varkel()
{
    return this_board_is_lsi(GetPCISubsystemID()) || this_board_is_varkel_ahci(GetPCISubsystemID());
}

bool board_arch_is_any_drune()
{
    // The virtual kind counts as Drune too, so a KZT id leads to board_api_init_drune.
    return board_arch_is_drune_virtual() || this_board_is_drune_ahci(GetPCISubsystemID());
}

// clang-format off
bool this_board_is_kzt(u32 id) { return id == BOARD_KZT; }
bool this_board_is_lsi(u32 id) { return id == BOARD_LSI_EMBEDDED || id == BOARD_LSI_BLADE; }
bool this_board_is_drune_6_port_ahci(u32 id) { return id == BOARD_DRUNE_6_PORT_AHCI; }
bool this_board_is_drune_4_port_ahci(u32 id) { return id == BOARD_DRUNE_4_PORT_AHCI; }
bool this_board_is_drune_8_port_ahci(u32 id) { return id == BOARD_DRUNE_8_PORT_AHCI; }
bool this_board_is_drune_primary_ahci(u32 id) { return id == BOARD_DRUNE_6_PORT_AHCI || id == BOARD_DRUNE_8_PORT_AHCI; }
bool this_board_is_drune_ahci(u32 id) { return this_board_is_drune_primary_ahci(id) || id == BOARD_DRUNE_4_PORT_AHCI; }
// Takes in the Varkel controllers as well, which is why they are recognised as ARCH_6_SINGLE. For
// Drune alone, use this_board_is_drune_6_port_ahci.
bool this_board_is_6_port_ahci(u32 id) { return id == BOARD_DRUNE_6_PORT_AHCI || this_board_is_varkel_ahci(id); }
bool this_board_is_4_port_ahci(u32 id) { return id == BOARD_DRUNE_4_PORT_AHCI; }
bool this_board_is_any_ahci(u32 id) { return this_board_is_varkel_ahci(id) || this_board_is_drune_ahci(id); }

bool board_arch_is_drune_virtual() { return this_board_is_kzt(GetPCISubsystemID()); }
bool board_arch_is_virtual() { return board_arch_is_drune_virtual(); }
bool board_arch_is_physical_ahci() { return this_board_is_any_ahci(GetPCISubsystemID()); }
// Holds for every board, whatever its id.
bool board_arch_contains_ahci() { return true; }
bool board_arch_is_drune_6_4_split() { return g_sw_raid_arch == ARCH_6_4_SPLIT; }
bool board_arch_is_drune_8_0_split() { return g_sw_raid_arch == ARCH_8_0_SPLIT; }
// clang-format on

}  // namespace tarvo
