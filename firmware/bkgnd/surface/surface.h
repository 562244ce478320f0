// Surface analysis: while the host is idle, reads every redundant volume from end to end, so that bad blocks and
// disagreeing copies are mended before a drive fails. On a new volume the first pass builds the redundancy.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

constexpr u8 DEFAULT_SCAN_LIMIT = 4;
constexpr u8 MAX_SCAN_LIMIT = 16;

// After this many good operations in a row a scan that builds redundancy compares first, and writes only what differs.
constexpr u32 SCAN_TRUSTED_OPERATIONS = 100;
constexpr u32 MAX_REPORTED_INCONSISTENCIES = 10;

// The scan of one unit. The last completion of a non-blocking iteration advances it, in whatever context that is.
struct scan_entry {
    shared<u8> scanning;
    shared<u8> selected;  // at least once since the restart

    // The volume blocks being compared, and whether the cache has flushed into them meanwhile.
    shared<u8> new_dirt;
    shared<u32> window_blocks;
    shared<u64> window_start;

    shared<u64> blocks_to_save;
    shared<u32> iteration_blocks;
    shared<u32> pass_start_time;
    shared<u32> select_time;
    shared<u32> complete_time;
    shared<u32> read_error_sum;  // of the members, at selection
    shared<u8> flags_at_start;   // the unit's surface flags at selection

    // Kept by the levels.
    shared<u8> inconsistency_seen;
    shared<u32> good_operations;  // in a row
    shared<u32> reported_inconsistencies;
    shared<u64> inconsistent_block;
    shared<u8> retry_blocking;  // a non-blocking operation failed: its range is done again, blocking

    shared<u8> in_flight;
    shared<u32> pending_blocks;  // becomes iteration_blocks at the next strip boundary
    shared<u32> operations_left;
};

struct surface_analysis_state {
    unsigned last_unit;
    u8 pass_mode;            // 0 only new volumes, 1 every volume once, 2 and 3 those that are due
    shared<u8> quick_start;  // scanning starts on shorter idle times
    shared<u32> drive_repaired[MAX_DRIVES];
    shared<u64> drive_block[MAX_DRIVES];  // of the latest read
    shared<u32> last_complete_time;
    shared<u32> memory_demand;     // blocks of transfer memory for a whole strip of every scan
    shared<u32> memory_shortfall;  // how much less they were granted
    scan_entry unit[MAX_UNITS];
};

extern surface_analysis_state sa;
extern shared<u8> sa_safe_to_run;
extern shared<u32> surface_analysis_countdown_timer;  // tenths of a second of idle time still missing
extern shared<u32> outstanding_non_blocking_ops;

// Background task.
void check_surface_analysis(u32 now, u32 idle_ticks);
void surface_analysis(u32 now);
void check_surface_analysis_pass_counts(u32 now);

// With background work paused, or from the background task: forget every scan, or one unit's.
void surface_restart();
void surface_refresh_unit(unsigned unit);

// The volume's redundancy is no longer trusted, and is built again from the start.
void surface_reinitialize(logical_data *volume);

// The host write path: volumes that waited for a first write may be scanned now.
void surface_notify_write_occurred();

// For the levels: these volume blocks could not be read, nor regenerated.
void surface_note_unreadable(unsigned unit, u64 block, u32 count);

void notify_new_dirt_cleared(unsigned unit, u64 block, u32 count);

// Any context. A level calls it once for each of its num_surface_operations, also for those it could not start.
void handle_completing_non_blocking_surface_io(unsigned unit);

// Task context: until no non-blocking iteration is outstanding.
void wait_for_surface_stop();

bool is_volume_being_scanned(unsigned unit);
unsigned count_volumes_being_scanned();
unsigned count_volumes_being_initialized();
bool any_volumes_being_scanned();
bool does_unit_need_scan(unsigned unit);
u8 scan_percent_done(const logical_data *volume);

// Declare the redundancy built, on the host's word.
void surface_scan_force_complete_for_logical(unsigned unit);
void surface_force_scan_complete();

}  // namespace tarvo
