// Checking the configuration that the host asks for.
#include "firmware/commands/bmic/configuration/config_validation.h"

#include <algorithm>
#include <cstdarg>

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/ris/abilities.h"
#include "firmware/volumes/ris/replacement.h"

namespace tarvo {
namespace {

constexpr unsigned MIN_PARITY_GROUP_DRIVES = 3;
constexpr unsigned MAX_PARITY_SHIFT = 64;
constexpr unsigned NWAY_COPIES = 3;
constexpr u32 MAX_BLOCKS_PER_ROW = 0x7FFFFF;
constexpr u32 PARITY_CACHE_MODULE_MIB = 512;
constexpr unsigned BIOS_MAX_SECTORS_PER_TRACK = 63;
constexpr u8 TRANSLATED_TABLE_MASK = 0xF0;
constexpr u8 TRANSLATED_TABLE = 0xA0;

// The counts are the host's, and so wider than those of the geometry.
struct validation {
    config_buffer &buffer;
    volume_geometry &geometry;
    unsigned level;
    unsigned drives;
    unsigned groups = 1;
    unsigned parity_drives = 1;
    unsigned data_drives = 0;
    u64 smallest_member = 0;
    u32 physical_block_blocks = 1;  // the largest among the drives
    bool valid = true;

    PRINTF_LIKE(2, 3) void refuse(const char *format, ...)
    {
        va_list arguments;
        va_start(arguments, format);
        vUART_Print(0, format, arguments);
        va_end(arguments);
        valid = false;
    }
};

// Null when the bytes aren't all within the length that the buffer claims.
const u8 *bytes_in_buffer(const config_buffer &buffer, u32 offset, u32 bytes)
{
    const u32 length = std::min<u32>(buffer.total_structure_length, sizeof buffer);
    return offset != 0 && offset + bytes <= length ? reinterpret_cast<const u8 *>(&buffer) + offset : nullptr;
}

// ---- The drives.

void check_parity_groups(validation &check)
{
    if (check.level == FT_RAID6 || check.level == FT_NWAY_MIRROR)
        check.parity_drives = check.buffer.logical_unit_parity_drive_count;
    if (check.buffer.data_distribution_mode != DISTRIBUTION_PARITY_GROUPS)
        return;

    check.groups = check.buffer.num_parity_groups;
    if (check.level != FT_RAID6)
        check.parity_drives = check.groups;
    if (check.groups == 0 || check.parity_drives % check.groups != 0 || check.drives % check.groups != 0)
        check.refuse("set_cfg: invalid drive/parity_group counts! num_pg=%u, parity_dc=%u, phys_dc=%u\n", check.groups,
                     check.parity_drives, check.drives);
}

bool read_extended_maps(validation &check)
{
    const config_buffer &buffer = check.buffer;
    if (buffer.offset_to_eda_map == 0 || buffer.offset_to_esa_map == 0)
        return false;

    const u8 *members = bytes_in_buffer(buffer, buffer.offset_to_eda_map, sizeof(le32));
    const u8 *spares = bytes_in_buffer(buffer, buffer.offset_to_esa_map, sizeof(le32));
    if (!members || !spares || buffer.offset_to_eda_map < buffer.fixed_fields_length ||
        buffer.offset_to_esa_map < buffer.fixed_fields_length) {
        check.refuse("set_cfg: invalid extended drive/spare map!\n");
        return false;
    }

    check.geometry.drive_map = load_le32(members);
    check.geometry.spare_map = load_le32(spares);
    return (check.geometry.drive_map | check.geometry.spare_map) != 0;
}

void read_maps(validation &check)
{
    if (read_extended_maps(check))
        return;

    const config_buffer &buffer = check.buffer;
    check.geometry.drive_map = buffer.big_drive_assignment_map[0];
    check.geometry.spare_map = buffer.big_spare_assignment_map[0];
    for (unsigned word = 1; word < count_of(buffer.big_drive_assignment_map); word++) {
        if (const u32 beyond = buffer.big_drive_assignment_map[word] | buffer.big_spare_assignment_map[word]) {
            check.refuse("set_cfg: drive in map is not present! (D%03u)\n", word * MAX_DRIVES + *bits_in(beyond));
            return;
        }
    }
}

void check_counts_and_sizes(validation &check)
{
    const config_buffer &buffer = check.buffer;
    if (check.drives > MAX_DRIVES || buffer.controller_physical_drive_count < check.drives ||
        buffer.controller_physical_drive_count > MAX_DRIVES)
        check.refuse("set_cfg: invalid phys drive cnt (%u)\n", check.drives);

    if (buffer.block_size_in_bytes != 0 && buffer.block_size_in_bytes != BLOCK_BYTES)
        check.refuse("set_config buffer: invalid block size (%u)\n", buffer.block_size_in_bytes.get());

    // A direct volume has no strips, but the load refuses a record with an invalid size for them all the same.
    u16 &strip = check.geometry.distribution_factor;
    strip = buffer.distribution_factor;
    if (buffer.data_distribution_mode == DISTRIBUTION_DIRECT && strip == 0)
        strip = 1;

    // An unknown level sets no limit of its own here: check_level() refuses it.
    if (!valid_distribution_factor(strip, check.level < FAULT_TOLERANCE_CODES ? buffer.level() : FT_RAID0))
        check.refuse("set_cfg: invalid strip size (FT=%u, DF=%u blocks)\n", check.level, strip);
}

void check_drive(validation &check, unsigned drive, bool member)
{
    const drive_parms &params = drive_params[drive];
    if (member && (check.geometry.spare_map & drive_bit(drive)))
        check.refuse("set_cfg: data drive in spare map! (D%03u)\n", drive);

    if (!params.drive_present) {
        if (check.buffer.configuration_flags & CONFIG_ALLOW_ABSENT_DRIVES)
            return;
        if (member)
            check.refuse("set_cfg: drive in map is not present! (D%03u)\n", drive);
        else
            check.refuse("set_cfg: drive in spare map is not present! (D%03u)\n", drive);
        return;
    }

    if (get_connector_mode_for_device(drive) == CTRLR_MODE_HBA)
        check.refuse("set_cfg: D%03u is on connector which is not in RAID mode\n", drive);

    drive_type_rule &rule = check.buffer.drive_type_mix_flags;
    if (rule == DRIVE_RULE_NONE)
        rule = drive_type_rule_of(drive);
    if (rule > DRIVE_RULE_SATA || !DriveTypeCompatibilityCheck(drive, rule))
        check.refuse("set_cfg: check drive type (mix_flags=%u, D%03u, DevType=%u, rpm=%u)\n", code_of(rule), drive,
                     pal_device(drive).DeviceType.get(), params.rpm.get());

    check.physical_block_blocks = std::max(check.physical_block_blocks, 1u << params.physical_block_size_shift_factor);
}

// 0 when none of them is present.
u64 smallest_capacity(u32 drives)
{
    u64 smallest = 0;
    for (unsigned drive : bits_in(drives))
        if (drive_params[drive].drive_present && (smallest == 0 || drive_params[drive].blocks < smallest))
            smallest = drive_params[drive].blocks;
    return smallest;
}

void check_drives(validation &check)
{
    const u32 members = check.geometry.drive_map;
    for (unsigned drive : bits_in(members | check.geometry.spare_map))
        if (check.valid)
            check_drive(check, drive, members & drive_bit(drive));

    if (count_bits(members) != check.drives)
        check.refuse("set_cfg: drive bitmap count (%u) did not match phys drive count field (%u)\n",
                     count_bits(members), check.drives);

    check.smallest_member = smallest_capacity(members);
    const u64 smallest_spare = smallest_capacity(check.geometry.spare_map);
    if (smallest_spare != 0 && smallest_spare < check.smallest_member)
        check.refuse("set_cfg: spare not large enough! (bps=%lu, bpd=%lu)\n", smallest_spare, check.smallest_member);
}

// ---- The level.

void check_raid0(validation &check)
{
    check.data_drives = check.drives;

    // A spare can only take over from a member that announces its failure.
    if (check.geometry.spare_map != 0 &&
        !(global_ris && (global_ris->ctlr.drive_cfg_flags & DRIVE_CFG_PREDICTIVE_SPARES)))
        check.refuse("set_cfg: spare not allowed for RAID 0!\n");
}

void check_raid1(validation &check)
{
    check.data_drives = check.drives / 2;
    if (check.drives % 2 != 0)
        check.refuse("set_cfg: RAID 1/10 requires even drive count!\n");
}

// Every group has one parity drive, so the only way to have too many is to have no other.
void check_raid5(validation &check)
{
    const unsigned drives_per_group = check.drives / check.groups;
    check.data_drives = drives_per_group - std::min(drives_per_group, 1u);

    if (check.data_drives == 0) {
        check.refuse("set_cfg: parity drive count incorrect (pg=%u, pdc=%u, dppg=%u)\n", check.groups,
                     check.parity_drives, drives_per_group);
        check.refuse("set_cfg: multi-group but not enough parity disks! (pg=%u, pdc=%u, dppg=%u)\n", check.groups,
                     check.parity_drives, drives_per_group);
    }
    if (drives_per_group < MIN_PARITY_GROUP_DRIVES)
        check.refuse("set_cfg: insufficient drive count for parity volume! (pg=%u, pdc=%u)\n", check.groups,
                     check.drives);
    if (check.buffer.backed_out_write_drives > drives_per_group)
        check.refuse("set_cfg: too many backed-out write drives (%u)\n", check.buffer.backed_out_write_drives);
    if (check.buffer.parity_shift_factor > MAX_PARITY_SHIFT)
        check.refuse("set_cfg: parity shift factor too large (%u > 64)\n", check.buffer.parity_shift_factor);

    const u32 restrictions = board_get_marketing_restrictions();
    if (((restrictions & RESTRICT_PARITY_NEEDS_WRITE_CACHE) && !cache_board_present()) ||
        ((restrictions & RESTRICT_PARITY_NEEDS_512_MIB) && cache_module_size_MiB() < PARITY_CACHE_MODULE_MIB))
        check.valid = false;
}

void check_nway_mirror(validation &check)
{
    if (check.parity_drives >= check.drives) {
        check.refuse("set_cfg: N-Way Mirroring requires at least one primary drive\n");
        return;
    }

    check.data_drives = check.drives - check.parity_drives;
    if (check.parity_drives % check.data_drives != 0)
        check.refuse("set_cfg: N-Way Mirroring requires parity drives (%u) in multiples of primary drives (%u)\n",
                     check.parity_drives, check.data_drives);
    if (check.drives / check.data_drives != NWAY_COPIES)
        check.refuse("set_cfg: N-Way Mirroring only supports N between %u and %u\n", NWAY_COPIES, NWAY_COPIES);
    if (!controller_supports_fault_tolerance(FT_NWAY_MIRROR))
        check.refuse("set_cfg: unsupported configuration (fault tolerance = 0x%X\n", check.level);
}

void check_level(validation &check)
{
    switch (check.level) {
    case FT_RAID0:
        check_raid0(check);
        break;
    case FT_RAID1:
        check_raid1(check);
        break;
    case FT_RAID5:
        check_raid5(check);
        return;
    case FT_NWAY_MIRROR:
        check_nway_mirror(check);
        break;
    default:
        check.refuse("set_cfg: unknown fault tolerance! (%u)\n", check.level);
        return;
    }
    if (check.buffer.rapid_parity_init & CONFIG_RAPID_PARITY_INIT)
        check.refuse("set_cfg: RPI not supported on this fault mode\n");
}

void check_distribution(validation &check)
{
    const distribution_code mode = check.buffer.data_distribution_mode;
    const u32 strip = check.geometry.distribution_factor;
    const u32 row = check.geometry.blocks_per_row = check.data_drives * strip;

    if (mode == DISTRIBUTION_DIRECT) {
        if (check.data_drives != 1 || (check.level != FT_RAID0 && check.level != FT_RAID1))
            check.refuse("set_cfg: unsupported DIRECT_MAP configuration (FT=%u, DM=%u, DC=%u)\n", check.level,
                         code_of(mode), check.data_drives);
    } else if (mode != DISTRIBUTION_STRIPED) {
        check.refuse("set_cfg: invalid distribution mode! (%u)\n", code_of(mode));
    } else if (row > MAX_BLOCKS_PER_ROW) {
        check.refuse("set_cfg: blocks per row too large! (%u)\n", row);
    } else if (check.level == FT_RAID5) {
        const u32 stripe = parity_stripe_blocks(FT_RAID5, row, check.drives, check.data_drives, strip);
        if (stripe > get_max_safe_parity_stripe_blocks()) {
            sob_alert("set_cfg: FAILED - %u blocks per row exceeds maximum safe full stripe size of %u blocks!\n",
                      stripe, get_max_safe_parity_stripe_blocks());
            check.valid = false;
        }
    }
}

// ---- The size. From here on the counts and the strip are known to be sound, and there is one group.

// The last row may be incomplete, but only its first strip can be short.
u64 available_blocks(validation &check)
{
    const config_buffer &buffer = check.buffer;
    const u64 offset =
        buffer.offset_to_data == SEE_WIDE_FIELD ? buffer.extended_offset_to_data.get() : buffer.offset_to_data.get();
    if (check.smallest_member <= METADATA_BLOCKS || offset >= check.smallest_member - METADATA_BLOCKS) {
        check.refuse("set_cfg: not enough space on disks! (offset=0x%lX, bpd=0x%lX, rsv=0x%X)\n", offset,
                     check.smallest_member, METADATA_BLOCKS);
        return 0;
    }
    if (offset % check.physical_block_blocks != 0)
        UART_Print(0, "set_cfg: misaligned drive offset! (offset=0x%lX, %uKB drives)\n", offset,
                   check.physical_block_blocks / 2);

    check.geometry.drive_offset = offset;
    const u64 usable = check.smallest_member - METADATA_BLOCKS - offset;
    return usable + (check.data_drives - 1) * (usable - usable % check.geometry.distribution_factor);
}

// What the BIOS geometry covers.
u64 blocks_in_parameter_table(parameter_table &table, u64 wanted)
{
    if (table.sectors_per_track > BIOS_MAX_SECTORS_PER_TRACK)
        sob_alert("set_cfg: Invalid sectors_per_track (%u); must be <=63 for BIOS int 13 support!\n",
                  table.sectors_per_track);

    const u64 physical = u64{table.physical_cylinders_shuffled} * table.physical_heads * table.physical_sectors;
    if ((table.translation_sig & TRANSLATED_TABLE_MASK) == TRANSLATED_TABLE && physical != 0)
        return physical;

    const u64 cylinder = u64{table.heads} * table.sectors_per_track;
    if (table.cylinders_shuffled == 0)
        table.cylinders_shuffled = static_cast<u16>(std::min<u64>(wanted / cylinder, UINT16_MAX));
    return table.cylinders_shuffled * cylinder;
}

u64 volume_size(validation &check, u64 available)
{
    const u64 requested = check.buffer.big_blocks_on_volume;
    parameter_table &table = check.buffer.drive_parameter_table;
    const bool has_geometry = table.sectors_per_track != 0 && table.heads != 0;
    const u64 covered =
        has_geometry ? blocks_in_parameter_table(table, requested ? std::min(requested, available) : available) : 0;

    if (covered > available)
        check.refuse("set_cfg: C*H*S exceeds avail blocks! (CHS_blks=0x%lX, avail=0x%lX)\n", covered, available);
    if (requested > available || (requested != 0 && requested < covered))
        check.refuse("set_cfg: too many blocks (0x%lX > avail=0x%lX)\n", requested, available);

    if (requested != 0)
        return requested;
    return has_geometry ? covered : available;
}

void check_size(validation &check)
{
    const u64 available = available_blocks(check);
    if (!check.valid)
        return;

    volume_geometry &geometry = check.geometry;
    const u64 size = geometry.blocks_on_volume = volume_size(check, available);
    if (size == 0)
        check.refuse("set_cfg: zero size volume!\n");

    const u64 strip = geometry.distribution_factor;
    geometry.blocks_per_drive =
        size / geometry.blocks_per_row * strip + std::min(size % geometry.blocks_per_row, strip);
}

}  // namespace

bool configuration_buffer_valid(config_buffer *buffer, volume_geometry *geometry)
{
    *geometry = {};
    validation check{*buffer, *geometry, buffer->fault_tolerance_mode, buffer->logical_unit_physical_drive_count};
    if (check.drives == 0)
        return true;
    if (buffer->more_unit_flags & UNIT_RAID_OFFLOAD)
        UART_Print(0, "set_cfg: RAID offload unsupported on this controller!\n");

    check_parity_groups(check);
    if (check.groups == 0)
        return false;

    read_maps(check);
    check_counts_and_sizes(check);
    check_drives(check);
    check_level(check);
    check_distribution(check);
    if (check.valid)
        check_size(check);

    geometry->physical_drive_count = static_cast<u8>(check.drives);
    geometry->primary_drive_count = static_cast<u8>(check.data_drives);
    return check.valid;
}

bool check_overlapping_volumes(unsigned unit, const volume_geometry &geometry)
{
    const u64 first = geometry.drive_offset;
    const u32 in_use = drives_where([unit](unsigned drive) { return drive_in_unit(drive, unit); });
    const u32 serving = geometry.drive_map | (geometry.spare_map & in_use);
    for (unsigned other : units_in_use()) {
        if (other == unit)
            continue;
        if (overlapping_volumes(other, serving, first, geometry.blocks_per_drive)) {
            UART_Print(0, "set_cfg: new vol would overlap existing data (U%02u)\n", other);
            return false;
        }

        // Once active, such a spare would be written over the other volume, or make the next load reject them all.
        const logical_data *theirs = unit_cfg(other);
        const u32 both =
            (geometry.spare_map & member_mask(theirs)) | (geometry.drive_map & theirs->spare_assignment_map.mask());
        if (both != 0) {
            if (overlapping_sectors(theirs, first, geometry.blocks_per_drive))
                UART_Print(0, "TRM WARNING: U%02u, spare D%03u, LBA range 0x%lX-0x%lX overlaps unit U%02u data area!\n",
                           unit, *bits_in(both), first, first + geometry.blocks_per_drive - 1, other);
            UART_Print(0, "set_cfg: drive is a member of one volume and a spare of another! (U%02u, D%03u)\n", other,
                       *bits_in(both));
            return false;
        }
    }
    return true;
}

bool requested_drive_order(const config_buffer &buffer, const volume_geometry &geometry, u8 *order)
{
    const u8 *list = bytes_in_buffer(buffer, buffer.offset_to_epdl_array, geometry.physical_drive_count * sizeof(le16));
    u32 named = 0;
    for (unsigned slot = 0; list && slot < geometry.physical_drive_count; slot++) {
        const u16 drive = load_le16(list + slot * sizeof(le16));
        if (drive >= MAX_DRIVES)
            return false;
        order[slot] = static_cast<u8>(drive);
        named |= drive_bit(drive);
    }
    return named == geometry.drive_map;
}

}  // namespace tarvo
