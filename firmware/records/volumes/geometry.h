// The geometry that all striped levels share, and who serves each member of a volume.
//
// A strip is `distribution_factor` blocks on one drive. A row is one strip on each member of a parity group and holds
// `blocks_per_row` blocks of data. Rows are dealt to the groups in turn; a stripe row is one row of every group.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/volume_codes.h"

namespace tarvo {

constexpr u64 NO_BLOCK = ~u64{0};

// Members.

// The drive that holds a member's data: its spare when the member is not good or the spare is complete.
u8 serving_drive(const logical_data *ld, u32 member);

// serving_drive() if that drive can be read, else NO_READABLE_DRIVE. Takes the global lock, so that a spare is never
// seen half put in place: ask this before reading a drive directly.
constexpr u8 NO_READABLE_DRIVE = 255;
u8 readable_drive(const logical_data *ld, u32 member);

// Whether the member, or the spare that stands in for it, can be read.
bool member_available(const logical_data *ld, u32 member);

// The member at an index of a parity group.
u8 group_member(const logical_data *ld, u32 group, u32 index);

// The index in the drive map of the member that is this drive or that this drive stands in for; -1 when none.
int drive_from_physical_drive(u32 drive, const logical_data *ld);

constexpr u32 NO_PARITY_GROUP = ~u32{0};

struct parity_group_place {
    u32 group;  // NO_PARITY_GROUP for a stranger; volumes of one group answer 0 without looking
    u32 position;
};

parity_group_place map_drive_to_parity_group(u32 drive, const logical_data *ld);

// Addresses.

unsigned strip_shift(const logical_data *ld);

// `num_parity_groups`, but never 0.
u32 group_count(const logical_data *ld);

// The volume block at which a drive block's stripe row starts; NO_BLOCK below the volume.
u64 map_physical_block_to_stripe_logical_block(u64 drive_block, const logical_data *ld);

// The drive block at which a volume block's stripe row starts.
u64 map_stripe_logical_block_to_physical_block(u64 volume_block, const logical_data *ld);

// The volume blocks from the start of one row to the end of the row of the same group that holds the last of
// `drive_blocks` consecutive blocks, the first of which lies `strip_offset` into its strip.
u32 rows_spanned_blocks(const logical_data *ld, u32 strip_offset, u32 drive_blocks);

// The range to lock for work on `*count` blocks of one drive: returns its first block and leaves its length in
// `*count`.
u64 drive_to_lba_in_stripe(u32 drive, const logical_data *ld, u64 row_start, u32 strip_offset, u32 *count);

// Like drive_to_lba_in_stripe, for blocks that are known by their drive block alone, also on a concatenated volume.
u64 lock_range_of_drive_blocks(const logical_data *ld, u32 drive, u64 drive_block, u32 *count);

// Levels. Every floor may ask these; how a level works is in `raid_api`.

bool is_redundant(const logical_data *ld);
bool has_parity(const logical_data *ld);

// Whether the volume's redundancy, if any, is copies and not parity.
bool keeps_copies(const logical_data *ld);

bool is_parity_level(fault_tolerance_code fault_tolerance_mode);
bool valid_distribution_factor(u16 strip, fault_tolerance_code fault_tolerance_mode);

// The blocks of one row with its parity strips: 0 for levels without parity, all ones for an unknown level.
u32 parity_stripe_blocks(fault_tolerance_code fault_tolerance_mode, u32 blocks_per_row, u32 drives_per_group,
                         u32 data_drives, u32 strip);

bool unit_has_parity_drives(u8 unit);  // nothing calls it

const char *raid_level_ascii(fault_tolerance_code fault_tolerance_mode, distribution_code data_distribution_mode);

// The transfer length that a drive request's CDB asks for.
u32 get_block_count(const preq_struct *preq);

}  // namespace tarvo
