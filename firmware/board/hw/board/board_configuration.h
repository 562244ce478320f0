// Filling the descriptor's tables: from a family's connector map, or from a block in the bootstrap NVRAM.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

struct board_info;

constexpr unsigned MAX_MAPPED_CONNECTORS = 8;

struct phy_to_connector_map {
    u8 internal_count;
    u8 external_count;
    u8 internal_signal_group_count;
    u8 extra_internal_box_count;
    char internal_names[MAX_MAPPED_CONNECTORS][2];
    u32 internal_phy_masks[MAX_MAPPED_CONNECTORS];
    char external_names[MAX_MAPPED_CONNECTORS][2];
    u32 external_phy_masks[MAX_MAPPED_CONNECTORS];
};
static_assert(sizeof(phy_to_connector_map) == 100);

void parse_phy_to_connector_map(board_info *board, const phy_to_connector_map *map);

// Task context. A block that is missing or invalid leaves an unknown board.
void setup_board_configuration(board_info *board, bool header_only);  // nothing calls it

// Nothing that runs calls it.
hal_status parse_board_configuration(board_info *board, const u8 *block, u32 length, bool header_only);

u32 initialize_connector_mgmt_protocol();  // nothing calls it

}  // namespace tarvo
