// A drive firmware package: an image, and the commands that install it, kept on the drive until the next start.
// Every offset counts bytes from the start of the package.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/wire.h"

namespace tarvo {

constexpr u32 PACKAGE_MAGIC = 0x436C4272;
constexpr u32 PACKAGE_AREA_BLOCKS = 8704;

// The package's head and its commands lie within these bytes. Only the image may go on behind them.
constexpr u32 PACKAGE_HEAD_BYTES = 4096;

enum package_state : u32 {
    PACKAGE_STAGED = 0x01,
    PACKAGE_SCHEDULED = 0x02,
    PACKAGE_FLASHING = 0x04,
    PACKAGE_CANCELLED = 0x08,
    PACKAGE_COMPLETED = 0x10,
    PACKAGE_FAILED = 0x20,
    PACKAGE_HELD = 0x40,
};
constexpr u32 PACKAGE_STATE_MASK = 0x7F;

// SET_DRIVE_FW_STATUS takes a word of these and a new state for the drive that it names.
enum : u32 {
    PACKAGE_HOLD_ALL = 0x10000,
    PACKAGE_RELEASE_ALL = 0x20000,
    PACKAGE_CANCEL_ALL = 0x40000,
    PACKAGE_ALLOW_TOGETHER = 0x80000,
    PACKAGE_REFRESH_REVISION = 0x100000,
};

// The summary has these, the states of all packages, and the percentage of drives done.
enum : u32 { PACKAGES_FLASHING_NOW = 1 << 17, PACKAGES_HAD_FAILURE = 1 << 18, PACKAGES_TOGETHER = 1 << 19 };
constexpr unsigned PACKAGES_PERCENT_SHIFT = 24;

// package_descriptor::flags
enum : u32 {
    PACKAGE_LIST_ONLY = 0x01,  // its commands are printed, not sent
    PACKAGE_MAY_BE_OLDER = 0x02,
    PACKAGE_MAY_BE_SAME = 0x04,
    PACKAGE_TOGETHER = 0x08,  // without regard to the volumes, if all packages say so
    PACKAGE_IMMEDIATE = 0x10,
};

constexpr char NEWEST_PACKAGE_FORMAT[] = "0202";

struct package_region {
    le32 offset;
    le32 length;
    le32 crc;

    u64 end() const { return u64{offset} + length; }
};

struct package_header {
    le32 magic;
    le32 length;
    le32 crc;  // of the three regions' entries
    package_region status;
    package_region commands;  // a copy of the descriptor, and the commands behind it
    package_region image;
};

struct package_failure {
    le32 command_offset;  // within the list; just behind it, when the image is at fault
    u8 drive;
    u8 box_index;
    u8 unit;
    u8 reserved;
    u8 iop_error;
    u8 sense_key;
    u8 asc;
    u8 ascq;
};

struct package_status {
    le32 length;
    le32 summary;  // only in the reply to SENSE_DRIVE_FW_STATUS
    le32 state;
    u8 reserved[8];
    le32 date;  // when it was cancelled, completed or failed
    le32 time;
    char revision_before[4];
    package_failure failure;
};

struct package_descriptor {
    le32 length;
    le32 flags;
    u8 reserved[36];
    char new_revision[4];
    char format[4];

    // The one disk that it is for.
    char vendor[8];
    char product[16];
    char running_revision[4];
    char serial_number[20];

    le32 first_command;  // from the start of the command region
    le32 command_count;
    le32 command_bytes;
};

struct package_front {
    package_header header;
    package_status status;
    package_descriptor descriptor;
};
static_assert(offsetof(package_front, status) == 48 && offsetof(package_front, descriptor) == 92);
static_assert(offsetof(package_front, descriptor.new_revision) == 136 && sizeof(package_front) == 204);

struct package_status_reply {
    package_status status;
    package_descriptor descriptor;
};

enum : u8 { PACKAGE_DRIVE_COMMAND = 0x53, PACKAGE_CONTROLLER_STEP = 0x43 };
enum : u8 { PACKAGE_STEP_WAIT = 1, PACKAGE_STEP_RESET = 2 };

// How the last attempt at a command may fail without failing the package.
enum : u16 { ACCEPT_ANYTHING = 0x01, ACCEPT_KEY = 0x10, ACCEPT_KEY_AND_ASC = 0x20, ACCEPT_WHOLE_SENSE = 0x40 };

struct package_command {
    u8 kind;
    u8 timeout_s;
    le16 acceptance;
    u8 flags;
    u8 reserved[3];
    le32 data_offset;  // within the image
    le32 data_length;
    le16 attempts;
    le16 retry_wait_ms;
    u8 sense_key;
    u8 asc;
    u8 ascq;
    u8 cdb_length;
    u8 cdb[16];

    // A controller step has these in the place of the CDB.
    u8 step() const { return cdb[0]; }
    u16 wait_ms() const { return load_le16(&cdb[1]); }
};
static_assert(sizeof(package_command) == 40);

// The parameter of WRITE_DRIVE_FW_UPDATE and READ_DRIVE_FW_UPDATE. Segments count from 1.
constexpr u32 package_segment_parameter(u8 drive, u8 segment, u8 last_segment)
{
    return u32{drive} << 24 | u32{last_segment} << 16 | u32{segment} << 8;
}

}  // namespace tarvo
