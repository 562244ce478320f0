// The tray record, which a carrier keeps for whoever gets the disk for repair: where it served, and why it failed.
#pragma once
#include "firmware/base/wire.h"
#include "firmware/protocol/failure_reason.h"

namespace tarvo {

enum tray_save_reason : u8 { TRAY_SAVE_FAILURE = 1, TRAY_SAVE_PREDICTED_FAILURE = 2, TRAY_SAVE_INSTALLED = 4 };

// The first has nothing beyond `server_serial_number`, the last neither volumes nor counters.
enum tray_controller_type : u8 {
    TRAY_CONTROLLER_INVENTORY = 0xEB,
    TRAY_CONTROLLER_RAID = 0xEC,
    TRAY_CONTROLLER_HBA = 0xED
};

constexpr u8 TRAY_BOOT_VOLUME = 0x01;  // in `ctrl_bit_field`
constexpr u8 TRAY_FULL_RECORD = 0x0C;

struct tray_controller_info {
    tray_controller_type info_type;
    tray_save_reason save_reason;
    be32 ctrl_id;
    char ctrl_firmware_version[4];
    char server_serial_number[16];
    u8 logical_drive_counter;
    u8 physical_drives_in_array;
    u8 ctrl_bit_field;
    u8 link_event_bit_field;  // 1: some link has reported errors
    be16 total_drives_present;
    char fault_tolerance[2];
    be16 unit_number_of_largest_ld;
    u8 reserved_38[2];
    be32 strip_size_of_largest_ld;  // in bytes
    u8 num_expanders;
    failure_reason drive_failure_reason_code;
    u8 connection_rate;
    be16 hot_plug_count;
    be32 mp_reference_time;
    be64 mp_sectors_read;
    be32 mp_recovered_read_errors;
    be64 mp_recovered_read_errors_with_ecc;
    be32 mp_hard_read_errors;
    be64 mp_number_of_writes;
    be32 mp_number_recoverd_writes;
    be32 mp_number_write_hard_errors;
    be16 mp_timeouts;
    u8 reserved_95[2];
    be16 mp_recovers_failed_reads;
    be16 mp_recovers_failed_writes;
    be32 mp_not_ready_failures;
    be16 mp_hardware_errors;
    be16 mp_aborted_command_failures;
    u8 reserved_109[12];
};

// Every type from TRAY_SHELF_LOG on is a shelf's own, and is stored as the shelf gives it.
enum tray_enclosure_type : u8 { TRAY_SHELF = 1, TRAY_BACKPLANE = 2, TRAY_SHELF_LOG = 3, TRAY_NO_ENCLOSURE = 0xFF };

struct tray_shelf_info {
    char pid[16];
    char sep_fw[2][4];  // of each I/O module

    // Not with TRAY_SHELF: only a shelf's own record has these.
    u8 valid_checks;
    be16 highest_fan_speed;
    u8 highest_temperature;
    u8 temperature_flags;
    u8 power_flags;
    u8 segment_display;
};

struct tray_enclosure_info {
    tray_enclosure_type info_type;
    union {
        tray_shelf_info shelf;
        be16 backplane_id;
    };
};

// The second has only the box, the bay and the time.
enum tray_target_type : u8 { TRAY_NO_TARGET = 0, TRAY_TARGET_NOT_FOUND = 3, TRAY_TARGET_STANDARD = 4 };

struct tray_time {
    u8 year;  // from 2000
    u8 month;
    u8 day;
    u8 hour;
    u8 minute;
};

struct tray_target_info {
    tray_target_type info_type;
    char drive_model_number[12];
    char firmware_version[4];
    char serial_number[20];
    u8 reserved_190[16];
    char controller_port_number[2];
    u8 box_number;
    u8 bay_number;
    u8 reserved_210;
    u8 num_hops_to_target;
    u8 reserved_212[8];
    u8 target_bit_field;  // 1: its write cache is on
    le32 power_on_minutes;
    tray_time time_of_failure;
    u8 last_temperature_read;
    u8 smart_trip_ascq;
    u8 reserved_232[3];
    u8 phy_link_rate;
    u8 reserved_236[13];
};

constexpr u8 TRAY_RECORD_VERSION = 1;

struct VC_TRAY_DATA {
    u8 record_version;
    u8 vc_firmware_version;
    tray_controller_info ctrl_info;
    tray_enclosure_info encl_info;
    tray_target_info target_info;
    u8 check_sum;  // makes all bytes sum to 0
};
static_assert(sizeof(VC_TRAY_DATA) == 250);
static_assert(offsetof(VC_TRAY_DATA, ctrl_info.drive_failure_reason_code) == 45);
static_assert(offsetof(VC_TRAY_DATA, encl_info) == 121 && offsetof(VC_TRAY_DATA, target_info) == 153);
static_assert(offsetof(VC_TRAY_DATA, target_info.bay_number) == 209);
static_assert(offsetof(VC_TRAY_DATA, target_info.time_of_failure) == 225);

}  // namespace tarvo
