// Keeps the counters of a drive's life on the drive itself, and times its spin-ups.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

void mon_perf_init();

// When a request goes to the drive, and when one has come back: they time a spin-up.
void read_performance_counter(unsigned drive);
void update_start_unit_time(preq_struct *preq);

// Task context. A drive that is not the one that sat at this index before starts from nothing.
void read_monitor_data_for_all_drives();
void read_hot_plugged_mp_data(unsigned drive, preq_struct *preq, logical_request *lreq);

// Task context. MAX_DRIVES stands for all configured drives.
void save_performance_data(unsigned drive);
void save_performance_data_locked(unsigned drive);
void save_mp_data_during_cache_flush_command();

// Task context. Leaves a record of the failure on the drive, for whoever repairs it. Returns a driver_status.
[[nodiscard]] request_status save_failed_drive_acl_data(unsigned drive, failure_reason reason);

}  // namespace tarvo
