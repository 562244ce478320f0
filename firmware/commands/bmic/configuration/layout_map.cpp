// The map of a volume's strips that the host can ask for.
#include "firmware/commands/bmic/configuration/layout_map.h"

#include "firmware/commands/bmic/handler.h"
#include "firmware/protocol/bmic/layout_map_format.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/parity/parity_layout.h"

namespace tarvo {

namespace {

struct map_shape {
    u16 data_disks;
    u16 parity_disks;
    u16 rows;
    u16 maps;

    u32 entries() const { return u32{maps} * rows * (data_disks + parity_disks); }
};

// All zeros for a unit that has no map.
map_shape shape_of(u8 unit)
{
    if (!unit_in_use(unit))
        return {};

    const logical_data *ld = unit_cfg(unit);
    const u16 data = ld->primary_drive_count;
    switch (ld->fault_tolerance_mode) {
    case FT_RAID0:
        return {data, 0, 1, 1};
    case FT_RAID1:
        return {data, 0, 1, 2};
    case FT_NWAY_MIRROR:
        return {data, 0, 1, ld->raid1};
    case FT_RAID4:
        return {data, ld->parity_drive_count, 1, 1};
    case FT_RAID5:
    case FT_RAID6:
        return {data, ld->parity_drive_count, ld->drives_per_parity_group, ld->num_parity_groups};
    case FT_RAID51:
        return {data, 1, static_cast<u16>(data + 1), 2};
    default:
        UART_Print(0, "FAILED: CISS get_raid_layout_map unsupported fault tolerance mode (%d)\n",
                   ld->fault_tolerance_mode);
        return {};
    }
}

void fill_header(raid_layout_map *header, const logical_data *ld, map_shape shape, u32 bytes)
{
    header->structure_size = bytes;
    header->volume_block_size = BLOCK_BYTES;
    header->volume_block_count = ld->blocks_on_volume;
    header->physical_block_shift = ld->blk_size_shift_factor;
    header->parity_rotation_shift = ld->parity_shift_factor;
    header->strip_size = ld->distribution_factor;
    header->disk_starting_block = ld->offset_to_data;
    header->disk_block_count = ld->blocks_per_drive;
    header->data_disks_per_row = shape.data_disks;
    header->parity_disks_per_row = shape.parity_disks;
    header->row_count = shape.rows;
    header->map_count = shape.maps;
    header->flags = ld->unit_encryption_flags & CRYPT_ENCRYPTED ? LAYOUT_MAP_ENCRYPTED : 0;
}

// A row of the map stands for all the rows that keep their parity on one drive.
u8 member_at(const logical_data *ld, u32 map, u32 row, u32 column)
{
    const u32 data_disks = ld->primary_drive_count;
    if (!has_parity(ld))
        return ld->drive_map[map * data_disks + column];

    const u32 parity = get_parity_drive_index(ld, u64{row} << parity_shift(ld));
    return group_member(ld, map,
                        column < data_disks ? data_drive_index(ld, column, parity)
                                            : next_parity_drive_index(ld, parity, column - data_disks));
}

void fill_entries(raid_layout_entry *entry, const logical_data *ld, map_shape shape)
{
    for (u32 map = 0; map < shape.maps; map++) {
        for (u32 row = 0; row < shape.rows; row++) {
            for (u32 column = 0; column < u32{shape.data_disks} + shape.parity_disks; column++, entry++) {
                const u32 drive = ld->spare_map[member_at(ld, map, row, column)];
                if (drive < MAX_DRIVES)
                    entry->device_handle =
                        static_cast<u32>(pal_device(drive).Path[PAL_API_GetDevicePath(drive)].Handle);
            }
        }
    }
}

}  // namespace

handler_result bmic_get_raid_layout_map(logical_request *lreq)
{
    const map_shape shape = shape_of(lreq->unit);
    const u32 bytes = static_cast<u32>(sizeof(raid_layout_map) + shape.entries() * sizeof(raid_layout_entry));
    const owned_buffer map = heap_buffer(bytes);

    if (shape.entries() != 0) {
        const logical_data *ld = unit_cfg(lreq->unit);
        fill_header(&map.as<raid_layout_map>(), ld, shape, bytes);
        fill_entries(reinterpret_cast<raid_layout_entry *>(map + sizeof(raid_layout_map)), ld, shape);
    }

    return finish_with_bytes(lreq, map, bytes);
}

void print_layout_info(const raid_layout_map *header)
{
    const struct {
        const char *label;
        u64 value;
    } fields[] = {
        {"struct size", header->structure_size},
        {"logical block size", header->volume_block_size},
        {"logical block count", header->volume_block_count},
        {"physical block shift", header->physical_block_shift},
        {"physical rotation shift", header->parity_rotation_shift},
        {"strip size", header->strip_size},
        {"disk starting block", header->disk_starting_block},
        {"disk block count", header->disk_block_count},
        {"data disks per row", header->data_disks_per_row},
        {"parity disks per row", header->parity_disks_per_row},
        {"row count", header->row_count},
        {"map count", header->map_count},
    };
    UART_Print(0, "RAID Layout Map\n");
    for (const auto &field : fields)
        UART_Print(0, "   %-23s = 0x%lx\n", field.label, field.value);

    UART_Print(0, "   disk info                     \n");
    const auto *entry = reinterpret_cast<const raid_layout_entry *>(header + 1);
    for (int map = 0; map < header->map_count; map++) {
        UART_Print(0, "      map %d\n", map);
        for (int row = 0; row < header->row_count; row++) {
            UART_Print(0, "        row %d\n", row);
            UART_Print(0, "           \n");
            for (int disk = 0; disk < header->data_disks_per_row; disk++)
                UART_Print(0, "0x%x(D) ", entry++->device_handle.get());
            for (int disk = 0; disk < header->parity_disks_per_row; disk++)
                UART_Print(0, "0x%x(P) ", entry++->device_handle.get());
            UART_Print(0, "\n");
        }
    }
}

}  // namespace tarvo
