// The reply to OBEL_INIT: a header, and a section each for the controller, the volumes, the boxes and the drives. The
// health stream may follow as a fifth. Every section begins with its length; one with nothing to say ends there.
#pragma once
#include "firmware/base/wire.h"
#include "firmware/protocol/volume_codes.h"

namespace tarvo {

constexpr u32 SAMPLE_MOST_BYTES = 12500;
constexpr u16 SAMPLE_FORMAT = 9;

enum : u16 { SAMPLE_WAS_CUT = 0x1, SAMPLE_BACKGROUND_PAUSED = 0x2 };

struct sample_header {
    le16 format;
    le16 flags;
    le32 parameter;
    le32 used_bytes;  // of the whole sample, even if it was cut
    le32 reserved;
};
static_assert(sizeof(sample_header) == 16);

struct sample_controller {
    le32 section_bytes;
    u8 pci[4];  // slot, bus, device, function
    le32 subsystem_id;
    char product_id[16];
    char serial_number[16];
    char firmware_version[4];
    le16 max_drives;
    le16 max_units;
    u8 last_lockup;
    u8 temperature;
    u8 caution_temperature;
    u8 max_temperature;
    char asic_revision;
    u8 reserved[7];
};
static_assert(sizeof(sample_controller) == 64 &&
              offsetof(sample_controller, last_lockup) == 68 - sizeof(sample_header));

// Opens a section of records.
struct sample_list {
    le32 section_bytes;
    le16 count;
    le16 record_bytes;
};

enum : u16 { SAMPLED_VOLUME_EXPANSION_PENDING = 0x1, SAMPLED_VOLUME_ENCRYPTED = 0x2 };

struct sample_volume {
    le16 unit;
    le16 flags;
    u8 unique_id[16];
    le16 array;
    fault_tolerance_code fault_tolerance_mode;
    distribution_code data_distribution_mode;
    volume_state_code state;
    volume_state_code raw_state;
    le32 state_bits;
    le16 block_bytes;
    le64 blocks;
};
static_assert(sizeof(sample_volume) == 40 && offsetof(sample_volume, state) == 24);

enum : u16 { SAMPLED_BOX_EXTERNAL = 0x1, SAMPLED_BOX_TOO_WARM = 0x2, SAMPLED_SOME_DRIVE_OVERHEATED = 0x4 };
enum : u8 { SAMPLED_SOME_FANS_FAILED = 0x1, SAMPLED_ALL_FANS_FAILED = 0x2 };

struct sample_box {
    le16 box;
    le16 flags;
    char product[16];  // these three are the enclosure processor's
    char serial_number[40];
    char revision[4];
    le16 bay_count;
    u8 highest_drive_temperature;
    u8 lowest_drive_threshold;
    char connector[2];
    u8 box_on_port;
    u8 valid_alarm_bits;
    u8 alarm_status;
    u8 temperature_status;
    u8 fan_status;
    le16 backplane_id;
    u8 reserved[3];
};
static_assert(sizeof(sample_box) == 80 && offsetof(sample_box, backplane_id) == 75);

enum : u16 {
    SAMPLED_DRIVE_PRESENT = 1 << 0,
    SAMPLED_DRIVE_NON_DISK = 1 << 1,
    SAMPLED_DRIVE_CONFIGURED = 1 << 2,
    SAMPLED_DRIVE_SPARE = 1 << 3,
    SAMPLED_DRIVE_EXPANDING = 1 << 4,
    SAMPLED_DRIVE_REBUILDING = 1 << 5,
    SAMPLED_DRIVE_REPLACED = 1 << 6,
    SAMPLED_DRIVE_OVERHEATED = 1 << 7,
    SAMPLED_DRIVE_NOT_SPINNING = 1 << 8,
    SAMPLED_DRIVE_PREDICTS_FAILURE = 1 << 9,
    SAMPLED_DRIVE_EXTERNAL = 1 << 10,
};

struct sample_drive {
    le16 drive;
    le16 status;
    char vendor[8];
    char product[16];
    char serial_number[40];
    char revision[4];
    le16 array;
    le16 box;
    le16 bay;
    u8 device_type;
    u8 temperature;
    u8 threshold_temperature;
    u8 max_temperature;
    u8 failure_reason;
    u8 i2c_box_number;
    le32 hard_read_errors;
    le32 hard_write_errors;
    le32 service_minutes;
    le64 blocks;
    le16 block_bytes;
    le16 erase_progress;
    u8 link_rate[2];
    le16 backplane_id;
};
static_assert(sizeof(sample_drive) == 112 && offsetof(sample_drive, hard_read_errors) == 84);

}  // namespace tarvo
