// Arithmetic on a volume's layout.
#include "firmware/records/volumes/geometry.h"

#include "firmware/base/wire.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"

#include <bit>

namespace tarvo {

namespace {

// What the recovery buffer can hold.
constexpr u16 MAX_SINGLE_PARITY_STRIP_BLOCKS = 1024;

struct level_names {
    const char *striped;
    const char *grouped;
    const char *direct;
};

constexpr const char *UNKNOWN_LEVEL = "??";

// Indexed by the fault tolerance code, so the order of the entries must follow the codes: entry 3
// with parity groups reads "50".
constexpr level_names names_by_level[] = {
    {"0", UNKNOWN_LEVEL, "0-D"},           {"4", "40", UNKNOWN_LEVEL},
    {"1", UNKNOWN_LEVEL, "1-D"},           {"5", "50", UNKNOWN_LEVEL},
    {"5+1", UNKNOWN_LEVEL, UNKNOWN_LEVEL}, {"6", "60", UNKNOWN_LEVEL},
    {"1-N", UNKNOWN_LEVEL, UNKNOWN_LEVEL},
};

u64 stripe_row_blocks(const logical_data *ld)
{
    // One row across all parity groups. It is widened before the multiplication so that the
    // product can't overflow 32 bits.
    return u64{group_count(ld)} * ld->blocks_per_row;
}

}  // namespace

u8 serving_drive(const logical_data *ld, u32 member)
{
    const u8 spare = ld->spare_map[member];
    // A map entry equal to the member means that no spare stands in. Otherwise the spare serves,
    // unless it isn't OK while the member's own drive is. When neither is OK the spare is still
    // returned, so the caller has to check the state.
    if (spare != member && ld->drive_state[member] == MEMBER_OK && ld->drive_state[spare] != MEMBER_OK)
        return static_cast<u8>(member);
    return spare;
}

u8 readable_drive(const logical_data *ld, u32 member)
{
    // Held so that the state checked below belongs to the same moment as the choice of the drive.
    interrupts_off lock;
    const u8 drive = serving_drive(ld, member);
    return ld->drive_state[drive] == MEMBER_OK ? drive : NO_READABLE_DRIVE;
}

bool member_available(const logical_data *ld, u32 member)
{
    return ld->drive_state[member] == MEMBER_OK || ld->drive_state[ld->spare_map[member]] == MEMBER_OK;
}

u8 group_member(const logical_data *ld, u32 group, u32 index)
{
    // The map holds the groups one after another: with 4 drives per group, index 1 of group 2 is
    // entry 9.
    return ld->drive_map[group * ld->drives_per_parity_group + index];
}

int drive_from_physical_drive(u32 drive, const logical_data *ld)
{
    // A drive matches by its place in the map or as the present occupant of that place, so a spare
    // yields the index of the member it replaces.
    for (u8 index = 0; index < ld->physical_drive_count; index++)
        if (ld->drive_map[index] == drive || ld->occupant(index) == drive)
            return index;
    return -1;
}

parity_group_place map_drive_to_parity_group(u32 drive, const logical_data *ld)
{
    // With a single group the drive isn't looked up: one outside the volume gets group 0 too, and
    // the index is 0 for every drive.
    if (group_count(ld) == 1)
        return {0, 0};

    const int found = drive_from_physical_drive(drive, ld);
    if (found < 0)
        return {NO_PARITY_GROUP, 0};
    const u32 index = static_cast<u32>(found);
    // With 4 drives per group, index 6 is place 2 in group 1.
    return {index / ld->drives_per_parity_group, index % ld->drives_per_parity_group};
}

unsigned strip_shift(const logical_data *ld)
{
    // A strip of 128 blocks gives 7. The lowest bit is set so that a strip of 0 gives 0 instead of
    // wrapping below it.
    return static_cast<unsigned>(std::bit_width(ld->distribution_factor | 1u)) - 1;
}

u32 group_count(const logical_data *ld)
{
    return ld->num_parity_groups == 0 ? 1 : ld->num_parity_groups;
}

u64 map_physical_block_to_stripe_logical_block(u64 drive_block, const logical_data *ld)
{
    // The subtraction below would wrap for a block that lies before the data.
    if (drive_block < ld->offset_to_data)
        return NO_BLOCK;
    // Gives the start of the row and drops the offset within the strip. With strips of 128 and
    // rows of 384 in one group, block 300 of the data area is in row 2, which starts at volume
    // block 768.
    return ((drive_block - ld->offset_to_data) >> strip_shift(ld)) * stripe_row_blocks(ld);
}

u64 map_stripe_logical_block_to_physical_block(u64 volume_block, const logical_data *ld)
{
    // Rounds down to the row as well: with the same layout, volume block 800 gives drive block 256
    // plus the data offset.
    return volume_block / stripe_row_blocks(ld) * ld->distribution_factor + ld->offset_to_data;
}

u32 rows_spanned_blocks(const logical_data *ld, u32 strip_offset, u32 drive_blocks)
{
    // The group's next row lies behind the rows of all other groups, so each further row costs a
    // full round of groups. With strips of 128 and 2 groups, 60 blocks from offset 100 reach one
    // further row, which makes 3 group rows. Zero blocks still count as one row.
    const u32 further_rows = drive_blocks == 0 ? 0 : (strip_offset + drive_blocks - 1) >> strip_shift(ld);
    return (further_rows * group_count(ld) + 1) * ld->blocks_per_row;
}

u64 drive_to_lba_in_stripe(u32 drive, const logical_data *ld, u64 row_start, u32 strip_offset, u32 *count)
{
    const int index = drive_from_physical_drive(drive, ld);
    // An exact range is possible only within one strip of a known drive without parity. Otherwise
    // the range grows to whole rows, because parity ties the row's strips together and blocks in
    // successive strips of a drive aren't adjacent in the volume.
    if (strip_offset + *count > ld->distribution_factor || has_parity(ld) || index < 0) {
        *count = rows_spanned_blocks(ld, strip_offset, *count);
        return row_start;
    }
    // The modulo gives a mirror the same volume blocks as its primary: with 4 primaries and strips
    // of 128, index 5 at offset 10 is 138 blocks into the row.
    return row_start + static_cast<u32>(index) % ld->primary_drive_count * ld->distribution_factor + strip_offset;
}

u64 lock_range_of_drive_blocks(const logical_data *ld, u32 drive, u64 drive_block, u32 *count)
{
    // The block must not lie before the data area, as the difference is unsigned.
    const u64 offset = drive_block - ld->offset_to_data;

    // The direct mapper, too, locks by drive block.
    if (ld->data_distribution_mode == DISTRIBUTION_DIRECT)
        return offset;

    // The row's start covers all groups, so the drive's own group is added to reach its part of
    // the row.
    const u64 row_start = map_physical_block_to_stripe_logical_block(drive_block, ld) +
                          u64{map_drive_to_parity_group(drive, ld).group} * ld->blocks_per_row;
    return drive_to_lba_in_stripe(drive, ld, row_start, static_cast<u32>(offset % ld->distribution_factor), count);
}

bool is_redundant(const logical_data *ld)
{
    return ld->fault_tolerance_mode != FT_RAID0;
}

bool has_parity(const logical_data *ld)
{
    return is_parity_level(ld->fault_tolerance_mode);
}

bool keeps_copies(const logical_data *ld)
{
    return !is_redundant(ld) || ld->fault_tolerance_mode == FT_RAID1 || ld->fault_tolerance_mode == FT_NWAY_MIRROR;
}

bool is_parity_level(fault_tolerance_code fault_tolerance_mode)
{
    return fault_tolerance_mode == FT_RAID4 || fault_tolerance_mode == FT_RAID5 || fault_tolerance_mode == FT_RAID51 ||
           fault_tolerance_mode == FT_RAID6;
}

bool valid_distribution_factor(u16 strip, fault_tolerance_code fault_tolerance_mode)
{
    // RAID 6 is exempt from the limit. A strip of 0 is refused at every level, since it has no bit
    // set.
    const bool single_parity = is_parity_level(fault_tolerance_mode) && fault_tolerance_mode != FT_RAID6;
    return std::has_single_bit(strip) && (!single_parity || strip <= MAX_SINGLE_PARITY_STRIP_BLOCKS);
}

u32 parity_stripe_blocks(fault_tolerance_code fault_tolerance_mode, u32 blocks_per_row, u32 drives_per_group,
                         u32 data_drives, u32 strip)
{
    // An unknown code gives the largest value, to be told apart from the 0 of a level without
    // parity.
    if (fault_tolerance_mode >= FAULT_TOLERANCE_CODES)
        return ~u32{0};
    // Data and parity strips together: 3 data drives of 4 with strips of 128 give 384 + 128 = 512.
    return is_parity_level(fault_tolerance_mode) ? blocks_per_row + (drives_per_group - data_drives) * strip : 0;
}

bool unit_has_parity_drives(u8 unit)
{
    return unit_in_use(unit) && has_parity(unit_cfg(unit));
}

const char *raid_level_ascii(fault_tolerance_code fault_tolerance_mode, distribution_code data_distribution_mode)
{
    if (fault_tolerance_mode >= count_of(names_by_level))
        return UNKNOWN_LEVEL;

    const level_names &names = names_by_level[fault_tolerance_mode];
    switch (data_distribution_mode) {
    case DISTRIBUTION_STRIPED:
        return names.striped;
    case DISTRIBUTION_PARITY_GROUPS:
        return names.grouped;
    case DISTRIBUTION_DIRECT:
        return names.direct;
    default:
        return UNKNOWN_LEVEL;
    }
}

u32 get_block_count(const preq_struct *preq)
{
    // The length alone decides where the count is read, not the opcode, so the result is a block
    // count only for commands laid out like reads and writes.
    switch (preq->cdb_length) {
    case 6:
        return preq->cdb[4];
    case 10:
        return load_be16(&preq->cdb[7]);
    case 12:
        return load_be32(&preq->cdb[6]);
    case 16:
        return load_be32(&preq->cdb[10]);
    default:
        return 0;
    }
}

}  // namespace tarvo
