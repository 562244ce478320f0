// Monitor-and-performance data: the counters of each drive's life, in memory. The live copy counts since the start or
// the last clearing; the saved copy goes on from what the drives have kept.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/protocol/bmic/monitor_replies.h"
#include "firmware/protocol/drive_error_entry.h"

namespace tarvo {

struct monitor_block_entry;

// The counters of monitor_data, by the ids that the host knows them under.
enum mp_field : u8 {
    MP_SERVICE_MINUTES = 3,
    MP_SECTORS_READ = 4,
    MP_SECTORS_WRITTEN = 5,
    MP_READ_ERRORS_HARD = 6,
    MP_READ_ERRORS_RETRIED = 7,
    MP_READ_ERRORS_CORRECTED = 8,
    MP_WRITE_ERRORS_HARD = 9,
    MP_WRITE_ERRORS_RECOVERED = 10,
    MP_SPIN_UP_CYCLES = 11,
    MP_REALLOCATED_SECTORS = 13,
    MP_TIMEOUTS = 14,
    MP_REBUILDS = 15,
    MP_REBUILD_READ_ERRORS = 16,
    MP_REBUILD_WRITE_ERRORS = 17,
    MP_REMAP_FAILURES = 18,
    MP_MEDIA_FAILURES = 19,
    MP_NOT_READY_FAILURES = 20,
    MP_BUS_FAULTS = 21,
    MP_HOT_PLUGS = 22,
    MP_REMAP_WRITE_ERRORS = 24,
    MP_HARDWARE_ERRORS = 25,
    MP_BAD_TARGETS = 26,
    MP_ABORT_FAILURES = 27,
    MP_SPIN_UP_FAILURES = 28,
    MP_SPIN_UP_TIME = 29,
    MP_SMART_ERRORS = 31,
    MP_MARKED_BAD_BLOCKS = 32,
};

enum : u16 { MP_STATUS_BROADCAST_EVENT = 0x01 };
extern shared<u16> mp_status;

// Requests to the background task.
extern shared<u8> mp_save_needed_due_to_drive_errors;
extern shared<u8> predictive_failure_service_needed;
extern shared<u8> mon_perf_after_hotplug_delayed;  // seconds until the heartbeat asks for a pass

// Everything here may be called in any context, and takes the global lock where it needs it.

// ---- Counters.

// Adds to both copies. A counter stops one below all ones, and one that is all ones, so not supported, stays so.
void mp_add(unsigned drive, mp_field field, u32 amount);
u64 mp_get(unsigned drive, mp_field field, bool live);
void mp_set(unsigned drive, mp_field field, bool live_only, u64 value);

// The road of a read or write counts sectors in a cheaper place. This moves them into the counters.
void mp_collect_sectors(unsigned drive);

// MP_SMART_ERRORS, or 0 when the drive doesn't keep that count.
u32 mp_failure_predictions(unsigned drive, bool live);
void mp_set_prediction_support(unsigned drive, bool supported);

// Has the background task act on a failure that the drive has predicted.
void flag_predicted_failure(unsigned drive);

// ---- Whose they are.

// The saved copy carries the serial number of the disk that is at this index now.
bool mp_data_is_drives_own(unsigned drive);

// Copies what describes the drive rather than counts (identity, spin-up time) from the live copy to the saved one.
void mp_update_factory(unsigned drive);

// ---- Starting again. Only the first forgets what the host has set in the control words.

void reset_monitor_data(unsigned drive);
void clear_monitor_data(unsigned drive, bool with_error_log);
void mp_zero_counters(unsigned drive, bool live_only);
void mp_clear_error_log(unsigned drive);

// ---- The forms in which they leave the firmware and come back.

monitor_reply mp_to_host(unsigned drive, bool live);
void mp_from_host(unsigned drive, bool live, const monitor_reply &values);

monitor_controls mp_controls_to_host(unsigned drive);
void mp_controls_from_host(unsigned drive, const monitor_controls &controls);

drive_error_log mp_error_log_to_host(unsigned drive);

// The saved copy. MP_MARKED_BAD_BLOCKS has no room in the entry.
void mp_to_stored(unsigned drive, monitor_block_entry &entry);
void mp_from_stored(unsigned drive, const monitor_block_entry &entry, u32 marked_bad_blocks);

}  // namespace tarvo
