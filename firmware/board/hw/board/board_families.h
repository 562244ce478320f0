// The boards that the firmware runs on, told apart by their PCI subsystem ids.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct board_info;

// Subsystem device id << 16 | subsystem vendor id.
enum board_id : u32 {
    BOARD_KZT = 0x3381F1A7,  // the companion function, with the chipset's AHCI functions as secondary adapters
    BOARD_LSI_EMBEDDED = 0x0045F1A8,
    BOARD_LSI_BLADE = 0x0047F1A8,
    BOARD_VARKEL_AHCI_A = 0x0048F1A8,
    BOARD_VARKEL_AHCI_B = 0x006CF1A8,
    BOARD_VARKEL_AHCI_C = 0x0084F1A8,
    BOARD_DRUNE_6_PORT_AHCI = 0x009CF1A8,
    BOARD_DRUNE_4_PORT_AHCI = 0x009DF1A8,
    BOARD_DRUNE_8_PORT_AHCI = 0x00C0F1A8,
};

// How the ports are spread over the AHCI functions.
enum board_architecture : u32 {
    ARCH_NOT_CHOSEN,
    ARCH_6_4_SPLIT,
    ARCH_8_0_SPLIT,
    ARCH_8_6_SPLIT,
    ARCH_6_SINGLE,
    ARCH_4_SINGLE,
};
extern u32 g_sw_raid_arch;

// These look at a board id.
bool this_board_is_kzt(u32 id);
bool this_board_is_lsi(u32 id);
bool this_board_is_varkel_ahci(u32 id);
bool this_board_is_drune_6_port_ahci(u32 id);
bool this_board_is_drune_4_port_ahci(u32 id);
bool this_board_is_drune_8_port_ahci(u32 id);
bool this_board_is_drune_primary_ahci(u32 id);
bool this_board_is_drune_ahci(u32 id);
bool this_board_is_6_port_ahci(u32 id);
bool this_board_is_4_port_ahci(u32 id);
bool this_board_is_any_ahci(u32 id);

// These look at the controller's own id, and need HAL_API_Init.
bool board_arch_is_virtual();
bool board_arch_is_drune_virtual();
bool board_arch_is_physical_ahci();
bool board_arch_contains_ahci();  // nothing calls it
bool board_arch_is_any_varkel();
bool board_arch_is_any_drune();

// These need board_api_init.
bool board_arch_is_drune_6_4_split();
bool board_arch_is_drune_8_0_split();

const char *sw_raid_decode_board_architecture(u32 architecture);
void sw_raid_print_board_architecture();

// Chooses the architecture and has the board's family fill the descriptor.
void board_api_init_sw_raid(board_info *board);
void set_board_to_unknown(board_info *board);

// Describes a plain board of no family, without connectors. It needs the heap.
void board_api_init_unknown(board_info *board);  // nothing calls it

// The rule of board_set_i2c_backplane_bus_nums, for `bus_count` buses numbered from `first_bus`.
u32 list_backplane_buses(u8 *buses, u32 *count, u8 first_bus, u32 bus_count);

}  // namespace tarvo
