// The records in a drive's metadata area that tell of the drive itself.
#pragma once
#include "firmware/protocol/bmic/monitor_replies.h"
#include "firmware/protocol/drive_error_entry.h"

namespace tarvo {

// ---- The monitor block: the histories of a group of 16 drives. Each of them keeps the whole of it.

constexpr unsigned MONITOR_GROUP_DRIVES = 16;
constexpr char MONITOR_BLOCK_SIGNATURE[] = "MON_PERF";

enum : u16 {
    MONITOR_VERSION_OLDEST = 100,  // without a CRC, and its error logs are of no use
    MONITOR_VERSION_WITH_EXTENSION = 115,
    MONITOR_VERSION_NEWEST = 199,
};

// The numbers of `counters` and of `log` are big-endian here.
struct monitor_block_entry {
    u8 counters[168];  // each field at its offset in monitor_data
    u8 reserved_168;
    u8 next_error;
    u8 reserved_170[2];
    be32 errors_logged;
    drive_error_entry log[DRIVE_ERROR_LOG_ENTRIES];
};
static_assert(sizeof(monitor_block_entry) == 1456);

struct monitor_block_extension {
    be32 marked_bad_blocks;
    u8 reserved[40];
};

struct monitor_block {
    be32 crc;  // from the signature to the last entry
    char signature[8];
    be16 version;
    be16 blocks;
    be32 save_count;
    monitor_block_entry entries[MONITOR_GROUP_DRIVES];
    be32 extension_crc;
    monitor_block_extension extensions[MONITOR_GROUP_DRIVES];
    u8 reserved[40];
};
static_assert(offsetof(monitor_block, extension_crc) == 23316 && sizeof(monitor_block) == 0x5E00);

// ---- The record that a failed drive takes to the repair shop.

constexpr char FAILED_DRIVE_TAG[] = "FAILED DRIVE V1";

struct failed_drive_record {
    char tag[16];
    le32 all_ones;
    le32 board_id;
    char firmware_revision[4];
    char board_serial_number[16];
    char enclosure_product[16];
    char enclosure_revision[4];
    char enclosure_serial_number[16];
    u8 box_index;
    u8 bay;
    u8 reason;
    u8 reserved_83[3];
    u8 drives_in_box;
    u8 drive_temperature;
    u8 enclosure_temperature;
    u8 reserved_89[15];
    drive_error_log errors;
    monitor_reply counters;
    u8 reserved_1652[160];
    monitor_controls controls;
    u8 reserved_1900[239];
    u8 checksum;  // makes the bytes sum to 0
};
static_assert(offsetof(failed_drive_record, errors) == 104 && offsetof(failed_drive_record, controls) == 1812);
static_assert(sizeof(failed_drive_record) == 2140 && sizeof(FAILED_DRIVE_TAG) == sizeof(failed_drive_record::tag));

// A failed_drive_record as a SAS disk keeps it: cut into the parameters of the Application Client log page.
struct failed_drive_page {
    u8 page;
    u8 subpage;
    be16 length;
    struct {
        be16 code;
        u8 control;
        u8 length;
        u8 data[252];
    } parameters[9];
};
static_assert(sizeof(failed_drive_page) == 2308);

// ---- The per-drive record.

constexpr u32 DRIVE_SPECIFIC_MAGIC = 12345;
constexpr u32 DRIVE_SPECIFIC_VERSION = 2;
constexpr u32 DRIVE_SPECIFIC_BLOCKS = 8;  // zeros behind the record

struct drive_specific_header {
    le32 crc;  // of the rest of the record
    le32 magic;
    le32 version;
    le32 valid_length;
    le32 drive_id;
    u8 reserved[12];
};

struct stored_bandwidth {
    le32 reading;
    le32 test_state;
    le32 link_limiting_rate;
};

struct drive_specific_record {
    drive_specific_header header;
    stored_bandwidth bandwidth;
    u8 reserved[20];
};
static_assert(offsetof(drive_specific_record, bandwidth) == 32 && sizeof(drive_specific_record) == 64);

}  // namespace tarvo
