// Surface analysis: while the host is idle, reads every redundant volume from end to end, so that bad blocks and
// disagreeing copies are mended before a drive fails. On a new volume the first pass builds the redundancy.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/records/volumes/surface_progress.h"

namespace tarvo {

constexpr u8 DEFAULT_SCAN_LIMIT = 4;
constexpr u8 MAX_SCAN_LIMIT = 16;

extern shared<u8> sa_safe_to_run;
extern shared<u32> surface_analysis_countdown_timer;  // tenths of a second of idle time still missing
extern shared<u32> outstanding_non_blocking_ops;      // wait_for_surface_stop polls it without the global lock

// Background task.
void check_surface_analysis(u32 now, u32 idle_ticks);
void surface_analysis(u32 now);
void check_surface_analysis_pass_counts(u32 now);

// With background work paused, or from the background task: forgets the unit's scan.
void surface_refresh_unit(unsigned unit);

// The host write path: volumes that waited for a first write may be scanned now.
void surface_notify_write_occurred();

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
