// How far a rebuild has come. The configuration record keeps a copy, so that a rebuild outlives a restart.
#pragma once
#include <cstddef>

#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

constexpr u8 REBUILD_NO_DRIVE = 255;

// In the 32-bit copies of the position: look at the 64-bit fields.
constexpr u32 REBUILD_BLOCKS_TOO_LARGE = 0xFFFFFFFF;

// Only the background task writes it; the dispatcher reads the shared fields for every read of a rebuilding drive.
struct rebuild_progress_record {
    shared<u8> unit;
    shared<u8> drive_rebuilding;  // the drive being written, or REBUILD_NO_DRIVE
    shared<u8> source_drive;      // the one drive it is copied from, or REBUILD_NO_DRIVE when it is computed
    u8 member_drive;              // the member that the level looked at last
    u8 reserved4;
    u8 spare_entry;  // that member's entry in spare_map
    u8 reserved6;
    shared<u8> spare_copy;      // the drive being written is a spare that stands in for replaced_drive
    shared<u8> replaced_drive;  // meaningful only with spare_copy
    u8 read_error;              // the drive whose read failed last
    u16 hot_plugs;              // of the drive when the rebuild began: a change means it has been out
    u32 iteration_block_count;
    shared<u32> current_block;
    shared<u32> blocks_left_to_rebuild;
    u32 reserved24;
    u32 compare_mode;  // 1: the next iteration compares, and writes only if the drive differs
    u32 copy_iterations;
    u32 consistent_iterations;
    u32 start_time;
    u32 reserved44;
    shared<u64> large_current_block;         // the next drive block; all below it is rebuilt
    shared<u64> big_blocks_left_to_rebuild;  // 0: no rebuild in progress
};
static_assert(sizeof(rebuild_progress_record) == 64);
static_assert(offsetof(rebuild_progress_record, hot_plugs) == 10);
static_assert(offsetof(rebuild_progress_record, current_block) == 16);
static_assert(offsetof(rebuild_progress_record, compare_mode) == 28);
static_assert(offsetof(rebuild_progress_record, large_current_block) == 48);

// The running rebuild, or the unit that the search has reached, and the layout it works on. A level's rebuild_init
// fills in the drives.
extern rebuild_progress_record rp;
extern shared<logical_data *> rp_logical;

// A bit for each zone that the running rebuild has skipped. There the old parity may not fit what its drive holds.
extern shared<u32> zones_skipped_by_rebuild;

extern shared<u8> rebuild_needed;  // some unit may need one; anybody may set it

// Drives whose rebuild has ended on a read error. They aren't chosen again before the search moves on.
extern u32 rebuild_aborted_map;

// The drive has left the volume since the rebuild began, if only for a moment, and may have missed writes.
extern shared<bool> target_has_been_away;

bool drive_being_rebuilt(unsigned drive);

// For a level's rebuild_init: the drive waits for a rebuild in rp_logical, and this search has not given up on it.
bool rebuildable_replacement(unsigned drive);

// For a read of a drive that is to be rebuilt. Mind the sense: *true* means that the drive must NOT serve the read.
bool reading_from_rebuilt_blocks(const preq_struct *preq, unsigned drive);

// Whether the drive that is being rebuilt for a member of this layout already has its blocks before `end`.
bool rebuild_has_passed(const logical_data *ld, unsigned member, unsigned drive, u64 end);

void rebuild_set_read_error(u8 drive);

}  // namespace tarvo
