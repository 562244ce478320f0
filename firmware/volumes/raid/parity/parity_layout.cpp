// The rotation of parity over a group's members.
#include "firmware/volumes/raid/parity/parity_layout.h"

#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"

#include <algorithm>

namespace tarvo {

namespace {

// Bits of `parity_distribution_mode`.
constexpr u8 PARITY_STARTS_FIRST = 0x01;  // and moves up; otherwise it starts on the last member and moves down
constexpr u8 DATA_FOLLOWS_PARITY = 0x02;  // around the row; otherwise data fills the other members in order

// `parity_shift_factor` may be 64, but a processor takes a shift by 64 for one by 0. A shift by 63 does what is meant:
// the parity never moves.
constexpr u8 WIDEST_SHIFT = 63;

}  // namespace

unsigned parity_shift(const logical_data *ld)
{
    return std::min(ld->parity_shift_factor, WIDEST_SHIFT);
}

u32 get_parity_drive_index(const logical_data *ld, u64 group_row)
{
    const u64 turn = group_row >> parity_shift(ld);
    const u32 drives = ld->drives_per_parity_group;
    const bool starts_first = ld->parity_distribution_mode & PARITY_STARTS_FIRST;

    switch (ld->fault_tolerance_mode) {
    case FT_RAID4:
        return drives - 1;
    case FT_RAID5: {
        const u32 step = static_cast<u32>(turn % drives);
        return starts_first ? step : drives - 1 - step;
    }
    case FT_RAID51: {
        const u32 step = static_cast<u32>(turn % (ld->physical_drive_count / 2u));
        return starts_first ? step : ld->primary_drive_count - step;
    }
    case FT_RAID6:
        if (starts_first)
            return static_cast<u32>(turn % drives);
        return drives - 1 - static_cast<u32>((turn + drives - 1 - ld->primary_drive_count) % drives);
    default:
        LOCKUP(LU_UNEXPECTED_PROGRAM_ERROR, 0, nullptr);
        return 0;
    }
}

u32 next_parity_drive_index(const logical_data *ld, u32 parity_index, u32 nth)
{
    return (parity_index + nth) % ld->drives_per_parity_group;
}

u32 data_drive_index(const logical_data *ld, u32 position, u32 parity_index)
{
    const u32 drives = ld->drives_per_parity_group;
    const u32 parity_end = parity_index + ld->parity_drive_count;

    if (ld->parity_distribution_mode & DATA_FOLLOWS_PARITY)
        return (parity_end + position) % drives;
    if (parity_end > drives)
        return position + parity_end - drives;
    return position < parity_index ? position : position + ld->parity_drive_count;
}

u32 drive_index_to_data_position(const logical_data *ld, u32 parity_index, u32 index)
{
    for (u32 position = 0; position + ld->parity_drive_count < ld->drives_per_parity_group; position++)
        if (data_drive_index(ld, position, parity_index) == index)
            return position;
    return NO_DRIVE_INDEX;
}

u32 drive_index_to_parity_position(const logical_data *ld, u32 parity_index, u32 index)
{
    for (u32 nth = 0; nth < ld->parity_drive_count; nth++)
        if (next_parity_drive_index(ld, parity_index, nth) == index)
            return nth;
    return NO_DRIVE_INDEX;
}

bool are_all_parity_drives_ok(const logical_data *ld, u32 group, u32 parity_index)
{
    for (u32 nth = 0; nth < ld->parity_drive_count; nth++)
        if (!member_available(ld, group_member(ld, group, next_parity_drive_index(ld, parity_index, nth))))
            return false;
    return true;
}

u32 one_unreadable_data_drive(const logical_data *ld, u32 group, u32 parity_index)
{
    u32 found = NO_DRIVE_INDEX;
    for (u32 position = 0; position < ld->primary_drive_count; position++) {
        const u32 index = data_drive_index(ld, position, parity_index);
        if (member_available(ld, group_member(ld, group, index)))
            continue;
        if (found != NO_DRIVE_INDEX)
            return NO_DRIVE_INDEX;
        found = index;
    }
    return found;
}

u32 calc_lreq_block_count_on_drive(const logical_data *ld, u32 parity_index, u32 index, u32 count, u32 position,
                                   u32 strip_offset)
{
    for (; count != 0 && position < ld->primary_drive_count; position++, strip_offset = 0) {
        const u32 blocks = std::min(count, ld->distribution_factor - strip_offset);
        if (data_drive_index(ld, position, parity_index) == index)
            return blocks;
        count -= blocks;
    }
    return 0;
}

}  // namespace tarvo
