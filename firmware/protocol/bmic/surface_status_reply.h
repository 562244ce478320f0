// The data of SENSE_SURFACE and SET_SURFACE_DELAY. The host's tools include this file too.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/wire.h"

namespace tarvo {

// A unit's status word is its surface flags and these.
constexpr u16 SURFACE_STATUS_WAITS_FOR_WRITE = 0x004;
constexpr u16 SURFACE_STATUS_PARITY = 0x008;
constexpr u16 SURFACE_STATUS_SCANNING = 0x100;
constexpr u16 SURFACE_STATUS_INITIALISING = 0x200;

constexpr u16 SURFACE_NO_CURRENT_VOLUME = 0xFFFF;

// The reply has grown twice: first came tables for 8 units, then for 32, then the extended ones.
constexpr unsigned SURFACE_OLDEST_UNITS = 8;
constexpr unsigned SURFACE_OLD_UNITS = 32;

struct surface_status_reply {
    u8 reserved_0[98];
    le16 timer_remaining;  // in tenths of a second, as the delay is
    le16 surface_delay;
    u8 reserved_102[128];
    u8 oldest_status[SURFACE_OLDEST_UNITS];
    u8 reserved_238[32];
    le32 old_pass_time[SURFACE_OLD_UNITS];
    le32 old_pass_count[SURFACE_OLD_UNITS];
    le16 old_controller_resets[SURFACE_OLD_UNITS];
    le32 old_blocks_reassigned[SURFACE_OLD_UNITS];
    le32 old_current_block[MAX_DRIVES];
    u8 reserved_846[384];
    u8 old_status[SURFACE_OLD_UNITS];
    le32 old_inconsistent_sector[SURFACE_OLD_UNITS];
    le16 current_volume;
    u8 initialization_percent_complete;
    u8 reserved_1393;

    le32 table_offsets[7];  // of `status` to `current_block`
    le32 length;
    le16 unit_entries;
    le16 drive_entries;
    le32 fixed_length;
    le32 more_table_offsets[3];
    u8 max_scan_limit;
    u8 scan_limit;

    le16 status[MAX_UNITS];
    le32 pass_time[MAX_UNITS];  // in seconds
    le32 pass_count[MAX_UNITS];
    le16 controller_resets[MAX_UNITS];
    le32 blocks_reassigned[MAX_UNITS];
    le64 inconsistent_sector[MAX_UNITS];
    le64 current_block[MAX_DRIVES];
    le32 volume_inconsistencies_repaired[MAX_UNITS];
    le32 drive_inconsistencies_repaired[MAX_DRIVES];
    u8 percent_initialised[MAX_UNITS];
};
static_assert(offsetof(surface_status_reply, old_pass_time) == 270 &&
              offsetof(surface_status_reply, old_status) == 1230);
static_assert(offsetof(surface_status_reply, length) == 1422 && offsetof(surface_status_reply, status) == 1448);
static_assert(offsetof(surface_status_reply, current_block) == 2984 && sizeof(surface_status_reply) == 3688);

struct surface_delay_request {
    le16 delay;  // tenths of a second of idle time before scanning; 0 never, 1 at once
    u8 scan_limit;
};

}  // namespace tarvo
