// The descriptor's tables, from a family's connector map or from the board's own configuration block.
#include "firmware/board/hw/board/board_configuration.h"

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/board_families.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/protocol/nvram/bootstrap_layout.h"
#include "firmware/records/drives/pal_types.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

// Fills a board's summary and tables by one of two routes. parse_phy_to_connector_map expands a
// constant connector map, while parse_board_configuration unpacks a stored block whose header
// carries the counts and whose tables follow one another without gaps. Both replace tables through
// renew_table, so a board can be filled again over an earlier filling. The block route copies
// first and checks afterwards, so a refused block has already changed the board;
// setup_board_configuration therefore falls back to set_board_to_unknown.
// initialize_connector_mgmt_protocol works from the finished counts and sideband types, so it
// belongs after either route.
constexpr u8 DEFAULT_CABLE_MANAGEMENT = 2;

// Replaces a table with a cleared one. An empty table is null.
template <typename Entry>
void renew_table(Entry *&table, size_t count)
{
    // The old table is released before the new one is allocated, so the pointer must be null or
    // come from an earlier MEM_LPRAM allocation; an uninitialised one would be freed.
    __mem_free(MEM_LPRAM, table);
    table = count ? mem_alloc_zeroed<Entry>(MEM_LPRAM, MEM_WAIT, count) : nullptr;
}

// Returns the number of its phys.
u32 fill_connector(board_connector *connector, const char *name, u32 phys, u8 mode)
{
    // `phys` is a mask with one bit for each logical phy: 0xF0 means phys 4 to 7, and the function
    // returns 4. The name is two characters without a terminator.
    board_convert_qv_connector_format(connector->name, name);
    connector->l_phy_map = phys;
    connector->mode = mode;
    return std::popcount(phys);
}

// ---- The configuration block: a header, then the tables in a fixed order.

constexpr u32 MAX_BLOCK_BYTES = 1536;
// The test is for equality. As this is 0 and the stored version is unsigned, a version that
// differs can only be greater, as the complaint says.
constexpr u8 BLOCK_VERSION = 0;

// Laid directly over the bytes read from the NVRAM, so the order and size of the fields are the
// stored format and can't change freely.
struct block_header {
    char signature[2];  // "BC"
    u8 version;
    u8 reserved;
    board_summary summary;
};
// Four bytes before the summary and 42 of summary. The first table starts right behind, at byte
// 46.
static_assert(sizeof(block_header) == 46);

// Six bytes in the block, but only the id and the value reach the handle map.
struct stored_gpio {
    le16 id;
    le16 value;
    u8 reserved[2];
};
constexpr u16 FIRST_UNUSED_GPIO_ID = 0xFFFE;

// These limits are inclusive: the largest value that is still accepted.
constexpr u8 MAX_CPLD_TYPE = 2;
constexpr u8 MAX_DATA_PRESERVATION_TYPE = 4;
constexpr u8 MAX_CABLE_MANAGEMENT = 3;
constexpr u8 MAX_SENSOR_TYPE = 17;
constexpr u8 MAX_SENSOR_LOCATION = 5;

using unread_bytes = std::span<const u8>;

// Takes `count` entries from the front of `rest` and moves `rest` past them. A count of 0 succeeds
// with a null table; a count that doesn't fit fails, also with a null table, and leaves `rest`
// where it was.
template <typename Entry>
bool copy_config_data(Entry *&table, size_t count, unread_bytes &rest)
{
    const bool fits = count * sizeof(Entry) <= rest.size();
    renew_table(table, fits ? count : 0);
    if (table) {
        memcpy(table, rest.data(), count * sizeof(Entry));
        rest = rest.subspan(count * sizeof(Entry));
    }
    return fits;
}

bool copy_gpio_entries(board_gpio_handle *&map, size_t count, unread_bytes &rest)
{
    const bool fits = count * sizeof(stored_gpio) <= rest.size();
    // One entry more than stored, for the end marker. With no stored entries there is no marker
    // either: the map is null.
    renew_table(map, fits && count ? count + 1 : 0);
    if (!map)
        return fits;

    // Unused entries are skipped, so the used ones stay adjacent and the marker follows the last
    // of them. Of 4 stored entries with 1 unused, 3 are copied, the marker is the fourth and the
    // fifth stays cleared.
    board_gpio_handle *next = map;
    for (const stored_gpio &entry : std::span(reinterpret_cast<const stored_gpio *>(rest.data()), count))
        if (entry.id < FIRST_UNUSED_GPIO_ID)
            *next++ = {entry.id, entry.value};
    next->id = GPIO_HANDLE_MAP_END;
    // Moves past all stored entries, the skipped ones included; otherwise the sensors would be
    // read from the wrong place.
    rest = rest.subspan(count * sizeof(stored_gpio));
    return true;
}

bool copy_tables(board_info *board, unread_bytes rest)
{
    // The order of the calls below is the order of the tables in the block, since each starts
    // where the one before it ended. The first that doesn't fit ends the chain, and the tables
    // after it aren't renewed.
    const board_summary &counts = board->summary;
    // Used as a count: one sideband entry when there is a connector of either kind, else none.
    const bool has_connectors = counts.internal_connector_count || counts.external_connector_count;
    return copy_config_data(board->phy_map, counts.number_of_phys, rest) &&
           copy_config_data(board->sideband, has_connectors, rest) &&
           copy_config_data(board->internal_connectors, counts.internal_connector_count, rest) &&
           copy_config_data(board->external_connectors, counts.external_connector_count, rest) &&
           copy_config_data(board->onboard_expanders, counts.onboard_expander_count, rest) &&
           copy_gpio_entries(board->gpio_handle_map, counts.gpio_count, rest) &&
           copy_config_data(board->sensors, counts.sensor_count, rest);
}

// Prints the complaint unless the value is valid.
PRINTF_LIKE(2, 3) bool check(bool valid, const char *complaint, ...)
{
    // The arguments are evaluated by the caller even when the value is valid, so they must be
    // readable in both cases.
    if (valid)
        return true;
    va_list arguments;
    va_start(arguments, complaint);
    vUART_Print(0, complaint, arguments);
    va_end(arguments);
    return false;
}

bool is_link_rate(u8 code)
{
    return code >= LINK_RATE_1_5G && code <= LINK_RATE_12G;
}

bool summary_is_valid(const board_summary &it)
{
    // The chain stops at the first bad value, so one call prints at most one complaint.
    return check(it.cpld_type <= MAX_CPLD_TYPE, "Invalid cpld type of 0x%X\n", it.cpld_type) &&
           check(it.data_preservation_type <= MAX_DATA_PRESERVATION_TYPE, "Invalid data preservation type of 0x%X\n",
                 it.data_preservation_type) &&
           check(it.default_controller_mode <= CTRLR_MODE_MIXED, "Invalid default controller mode of 0x%X\n",
                 it.default_controller_mode) &&
           check(is_link_rate(it.min_sas_link_rate), "Invalid min link rate of 0x%X\n", it.min_sas_link_rate) &&
           check(is_link_rate(it.max_sas_link_rate), "Invalid max link rate of 0x%X\n", it.max_sas_link_rate);
}

bool sideband_is_valid(const board_sideband &it)
{
    return check(it.sgpio_type <= SGPIO_SIDEBAND_QV, "Invalid sgpio sideband of 0x%X\n", it.sgpio_type) &&
           check(it.i2c_type <= I2C_SIDEBAND_QV, "Invalid i2c sideband of 0x%X\n", it.i2c_type) &&
           check(it.cable_management_interface <= MAX_CABLE_MANAGEMENT, "Invalid managed cable interface of 0x%X\n",
                 it.cable_management_interface);
}

bool tables_are_valid(const board_info *board)
{
    // A board without connectors has no sideband table, and that is valid. The loops index by the
    // summary's counts, so copy_tables must have succeeded first.
    bool valid = !board->sideband || sideband_is_valid(*board->sideband);
    for (u32 i = 0; valid && i < board->summary.internal_connector_count; i++) {
        const u8 mode = board->internal_connectors[i].connector.mode;
        valid = check(mode <= CTRLR_MODE_MIXED, "Invalid internal connector %u mode of 0x%X\n", i, mode);
    }
    for (u32 i = 0; valid && i < board->summary.external_connector_count; i++) {
        const u8 mode = board->external_connectors[i].mode;
        valid = check(mode <= CTRLR_MODE_MIXED, "Invalid external connector %u mode of 0x%X\n", i, mode);
    }
    for (u32 i = 0; valid && i < board->summary.sensor_count; i++) {
        const board_sensor_entry &sensor = board->sensors[i];
        valid =
            check(sensor.type <= MAX_SENSOR_TYPE, "Invalid sensor %u type of 0x%X\n", i, sensor.type) &&
            check(sensor.location <= MAX_SENSOR_LOCATION, "Invalid sensor %u location of 0x%X\n", i, sensor.location);
    }
    return valid;
}

bool header_is_readable(const block_header *header, u32 length)
{
    // The length is tested twice: 4 bytes are enough to judge the signature and version, and only
    // then are all 46 asked for. A block that is too short is refused without a message.
    return length >= offsetof(block_header, summary) &&
           check(memcmp(header->signature, "BC", sizeof(header->signature)) == 0,
                 "Invalid signature present in board config\n") &&
           check(header->version == BLOCK_VERSION, "Board config version is greater than supported\n") &&
           length >= sizeof(block_header);
}

}  // namespace

void parse_phy_to_connector_map(board_info *board, const phy_to_connector_map *map)
{
    // The map's arrays have room for 8 connectors of each kind, so a larger count would read past
    // them. The board is then left untouched.
    if (!board || !map || map->internal_count > MAX_MAPPED_CONNECTORS || map->external_count > MAX_MAPPED_CONNECTORS)
        return;

    // default_controller_mode is only read here, so it must be set beforehand to reach the
    // connectors.
    board_summary &summary = board->summary;
    summary.internal_connector_count = map->internal_count;
    summary.internal_signal_group_count = map->internal_signal_group_count;
    summary.external_connector_count = map->external_count;
    summary.extra_internal_box_count = map->extra_internal_box_count;

    u32 phys = 0;
    renew_table(board->internal_connectors, map->internal_count);
    for (unsigned i = 0; i < map->internal_count; i++)
        phys += fill_connector(&board->internal_connectors[i].connector, map->internal_names[i],
                               map->internal_phy_masks[i], summary.default_controller_mode);
    // Taken between the two loops so that only internal phys count. The masks 0x00F, 0x0F0, 0x100
    // and 0x200 give 4 + 4 + 1 + 1 = 10.
    board->max_da_devices = phys;

    renew_table(board->external_connectors, map->external_count);
    for (unsigned i = 0; i < map->external_count; i++)
        phys += fill_connector(&board->external_connectors[i], map->external_names[i], map->external_phy_masks[i],
                               summary.default_controller_mode);
    summary.number_of_phys = static_cast<u8>(phys);

    // Logical and physical numbers are the same on this route.
    renew_table(board->phy_map, summary.number_of_phys);
    for (u8 phy = 0; phy < summary.number_of_phys; phy++)
        board->phy_map[phy] = phy;

    renew_table(board->sideband, 1);
    *board->sideband = {SGPIO_SIDEBAND_NONE, I2C_SIDEBAND_QV, DEFAULT_CABLE_MANAGEMENT};
}

hal_status parse_board_configuration(board_info *board, const u8 *block, u32 length, bool header_only)
{
    const auto *header = reinterpret_cast<const block_header *>(block);
    if (!board || !header_is_readable(header, length))
        return HAL_UNAVAILABLE;
    // Stored before it is checked, because copy_tables takes its counts from the board's own
    // summary.
    board->summary = header->summary;
    if (header_only)
        return summary_is_valid(board->summary) ? HAL_OK : HAL_UNAVAILABLE;

    if (!copy_tables(board, unread_bytes(block, length).subspan(sizeof(*header))))
        return HAL_UNAVAILABLE;
    board->max_da_devices = 0;
    for (u32 i = 0; i < board->summary.internal_connector_count; i++)
        board->max_da_devices += std::popcount(board->internal_connectors[i].connector.l_phy_map.get());
    return summary_is_valid(board->summary) && tables_are_valid(board) ? HAL_OK : HAL_UNAVAILABLE;
}

void setup_board_configuration(board_info *board, bool header_only)
{
    assert_task_context();
    if (!board)
        return;

    // The block lies behind the bootloader, the WWID and the platform image, so both sizes must
    // have been set before this runs.
    const u32 offset = get_bootnvram_bootloader_size() + BOOTSTRAP_WWID_BYTES + board_get_platform_image_size();
    // The full read takes 1536 bytes however few the tables need, which leaves 1490 for them after
    // the header.
    const u32 length = header_only ? sizeof(block_header) : MAX_BLOCK_BYTES;
    const owned_buffer block = heap_buffer(length);
    // A short read is refused before parsing, so the parser doesn't see a partly filled buffer.
    if (board_get_bootstrap_nv_data(block, offset, length) == length &&
        parse_board_configuration(board, block, length, header_only) == HAL_OK)
        return;

    sob_alert("Unable to process board configuration or invalid configuration\n\n");
    set_board_to_unknown(board);
}

u32 initialize_connector_mgmt_protocol()
{
    enum : u32 { PROTOCOL_I2C = 1, PROTOCOL_SGPIO = 2 };

    // External connectors are numbered after the internal ones: with 2 internal connectors,
    // external connector 0 is number 2.
    const u32 internal_count = board_get_internal_connector_count();
    for (u32 i = 0; i < board_get_external_connector_count(); i++)
        HAL_API_SetConnectorMgmtProtocol(internal_count + i, PROTOCOL_I2C);

    const u8 sgpio_type = board_get_sgpio_sideband_type();
    const bool sgpio = sgpio_type == SGPIO_SIDEBAND_IBPI || sgpio_type == SGPIO_SIDEBAND_QV;
    // With neither sideband, the internal connectors are left alone and the result is the I2C type
    // instead of a count. When both apply, SGPIO wins.
    if (!sgpio && board_get_i2c_sideband_type() != I2C_SIDEBAND_QV)
        return board_get_i2c_sideband_type();
    for (u32 i = 0; i < internal_count; i++)
        HAL_API_SetConnectorMgmtProtocol(i, sgpio ? PROTOCOL_SGPIO : PROTOCOL_I2C);
    return internal_count;
}

}  // namespace tarvo
