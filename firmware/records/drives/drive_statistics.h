// Monitor-and-performance data: the counters of each drive's life, and their copy on the drives.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/handler_result.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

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
    MP_SMART_ERRORS = 31,
    MP_MARKED_BAD_BLOCKS = 32,
};

enum : u16 { MP_STATUS_BROADCAST_EVENT = 0x01 };
extern shared<u16> mp_status;
extern shared<u8> mp_command_pending;

void mon_perf_init();

// Any context. Adds to the live and the saved copy; a counter stops one below all ones.
void mp_add(unsigned drive, mp_field field, u32 amount);
u64 mp_get(unsigned drive, mp_field field, bool live);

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
[[nodiscard]] request_status save_failed_drive_acl_data(unsigned drive, u8 reason);

// Management commands.
handler_result bmic_get_error_log(logical_request *lreq);
handler_result bmic_monitor_and_performance(logical_request *lreq);
handler_result bmic_mp_parameter_control(logical_request *lreq);
handler_result bmic_sense_mp_status(logical_request *lreq);
handler_result bmic_sense_threshold_status(logical_request *lreq);
handler_result bmic_set_mp_values(logical_request *lreq);
handler_result bmic_set_performance_delay(logical_request *lreq);

}  // namespace tarvo
