// How far the surface scan of each unit has come. The scan and the levels that read for it both keep this record.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/volume_codes.h"

namespace tarvo {

// After this many good operations in a row a scan that builds redundancy compares first, and writes only what differs.
constexpr u32 SCAN_TRUSTED_OPERATIONS = 100;
constexpr u32 MAX_REPORTED_INCONSISTENCIES = 10;

// The scan of one unit. The last completion of a non-blocking iteration advances it, in whatever context that is.
// The global lock guards the plain fields. The shared ones are also used without it: by the background task while it
// chooses and runs an iteration, and by the levels' scans and their completions.
struct scan_entry {
    shared<u8> scanning;
    shared<u8> selected;  // at least once since the restart, for a whole pass

    // The volume blocks being compared, and whether the cache has flushed into them meanwhile.
    shared<u8> new_dirt;
    shared<u32> window_blocks;
    shared<u64> window_start;

    u64 blocks_to_save;
    u32 iteration_blocks;
    u32 pass_start_time;
    shared<u32> select_time;
    u32 complete_time;
    u32 read_error_sum;                              // of the members, at selection
    shared_flags<surface_flag_bits> flags_at_start;  // the unit's surface flags at selection

    // Kept by the levels.
    shared<u8> inconsistency_seen;
    shared<u32> good_operations;  // in a row
    shared<u32> reported_inconsistencies;
    shared<u64> inconsistent_block;
    shared<u8> retry_blocking;  // a non-blocking operation failed: its range is done again, blocking

    u8 in_flight;
    u32 pending_blocks;  // becomes iteration_blocks at the next strip boundary
    shared<u32> operations_left;
};

// `drive_repaired` and the two memory figures are guarded by the global lock.
struct surface_analysis_state {
    unsigned last_unit;
    u8 pass_mode;            // 0 only new volumes, 1 every volume once, 2 and 3 those that are due
    shared<u8> quick_start;  // scanning starts on shorter idle times
    u32 drive_repaired[MAX_DRIVES];
    shared<u64> drive_block[MAX_DRIVES];  // of the latest read
    shared<u32> last_complete_time;
    u32 memory_demand;     // blocks of transfer memory for a whole strip of every scan
    u32 memory_shortfall;  // how much less they were granted
    scan_entry unit[MAX_UNITS];
};

extern surface_analysis_state sa;

}  // namespace tarvo
