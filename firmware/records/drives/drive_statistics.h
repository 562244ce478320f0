// Monitor-and-performance data: the counters of each drive's life.
#pragma once
#include "firmware/base/shared.h"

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

// Any context. Adds to the live and the saved copy; a counter stops one below all ones.
void mp_add(unsigned drive, mp_field field, u32 amount);
u64 mp_get(unsigned drive, mp_field field, bool live);

}  // namespace tarvo
