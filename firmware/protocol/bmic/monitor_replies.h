// What the host sends and gets for a drive's monitor-and-performance data.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

// The parameter of MON_PERF, SET_MP_VALUES, MP_PARAM_CTL and DRV_ERRLOG.
constexpr u32 monitor_parameter(u8 drive, u8 copy, u8 subfunction, u8 operation = 0)
{
    return u32{drive} << 24 | u32{copy} << 16 | u32{subfunction} << 8 | operation;
}

enum monitor_copy : u8 { MONITOR_SAVED = 0, MONITOR_LIVE = 1 };

// The subfunctions of MON_PERF can be combined. MONITOR_CLEAR alone clears, also for DRV_ERRLOG.
enum : u8 {
    MONITOR_REFRESH = 0x01,
    MONITOR_REPLY = 0x02,
    MONITOR_ZERO_COUNTERS = 0x04,
    MONITOR_SAVE = 0x08,
    MONITOR_ERASE = 0x10,
    MONITOR_CLEAR = 0x80,  // the host's buffer must begin with the text below
};

enum : u8 { MONITOR_CONTROL_READ = 0, MONITOR_CONTROL_WRITE = 1 };

constexpr unsigned MONITOR_CLEARING_TEXT_BYTES = 80;
constexpr char MONITOR_CLEARING_TEXT[] =
    "Clear the statistics of this drive. I know that its history cannot be got back. ";
static_assert(sizeof(MONITOR_CLEARING_TEXT) == MONITOR_CLEARING_TEXT_BYTES + 1);

// All ones in a counter means that it is not kept, as in every field that is named unused here.
struct monitor_reply {
    char serial_number[20];
    char fw_version[8];
    char model[40];
    le32 service_minutes;
    le64 sectors_read;
    le32 rd_errs_hard;
    le32 rd_errs_retry_rec;
    le64 rd_errs_ecc_rec;
    le64 sectors_written;
    le32 wr_errs_hard;
    le32 wr_errs_rec;
    u8 unused_112[16];
    le32 spin_up_cycles;
    le16 last_spin_up_time;  // in tenths of a second
    le16 reserved_134;
    u8 unused_136[6];
    le32 field_12;
    le32 reallocated_sects;
    u8 unused_150[2];
    le16 timeouts;
    le16 rebuilds;
    le16 field_30;
    le16 rebuild_read_errs;
    le16 rebuild_write_errs;
    le16 remap_failures;
    u8 unused_164[2];
    le32 not_ready_failures;
    u8 unused_170[8];
    le32 bus_faults;
    le32 hot_plugs;
    le16 field_23;
    le16 remap_write_errs;
    u8 reserved_190[8];
    le16 media_failures;
    le16 hardware_errors;
    le16 abort_cmd_failures;
    le16 spin_up_failures;
    le16 bad_target_count;
    le32 smart_errors;
    le32 marked_bad_blocks;
    u8 reserved_216[40];
};
static_assert(offsetof(monitor_reply, field_12) == 142 && offsetof(monitor_reply, media_failures) == 198);
static_assert(sizeof(monitor_reply) == 256);

// A word for each field of the reply above, in its order.
constexpr unsigned MONITOR_HOST_CONTROL_WORDS = 44;
struct monitor_controls {
    le16 word[MONITOR_HOST_CONTROL_WORDS];
};

struct monitor_control_buffer {
    monitor_controls controls;
    u8 reserved[40];
};
static_assert(sizeof(monitor_control_buffer) == 128);

struct monitor_status_reply {
    le16 next_drive;    // of the running pass
    le16 minutes_left;  // until the next one
    le16 delay_minutes;
    le16 status;
};

// No thresholds are kept: only the reply's own shape is filled in.
struct threshold_status_reply {
    u8 violations[256];
    le16 offset_to_extended_map;
    le16 extended_map_count;
    le32 total_length;
    le32 fixed_length;
    u8 extended_map[32];
};
static_assert(sizeof(threshold_status_reply) == 300);

}  // namespace tarvo
