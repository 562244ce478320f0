// Keeps the counters of a drive's life on the drives, and times its spin-ups.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {

// Host commands for the monitor data that are under way. The background task begins no step of a pass meanwhile.
extern shared<u8> mp_command_pending;

// Passes, saves and the host's commands take turns, with a turn_guard on this.
extern shared<bool> do_performance_analysis;

void mon_perf_init();

// When a request goes to the drive, and when one has come back: they time a spin-up.
void read_performance_counter(unsigned drive);
void update_start_unit_time(preq_struct *preq);

// After the counters have been cleared: counts the spin-up that was last timed again.
void recount_last_spin_up(unsigned drive);

// Task context. A disk that is not the one that sat at its index before starts from what is stored about it, or from
// nothing.
void read_monitor_data_for_all_drives();
void read_hot_plugged_mp_data(unsigned drive, preq_struct *preq, logical_request *lreq);

// Task context. Writes to all configured drives, and to this one; MAX_DRIVES names none. The last two wait their turn.
void save_performance_data(unsigned drive);
void save_performance_data_locked(unsigned drive);
void save_mp_data_during_cache_flush_command();

// Task context. Destroys the drive's history, in memory and on the drive.
void erase_mp_stamp(unsigned drive);

// ---- The steps of a pass. Task context, with the turn.

// Asks the drive who it is, and with `count_defects` for its defects too.
void performance_task(unsigned drive, bool count_defects);

// Takes what the pass has found into the saved copies, and saves them.
void finish_monitor_pass();

}  // namespace tarvo
