// The ioctls of the controller's character device and of its SCSI devices.
#pragma once
#include "firmware/protocol/ciss.h"

namespace tarvo {

enum ciss_ioctl_code : u32 {
    CISS_GET_PCI_INFO = 0x80084201,
    CISS_GET_INT_INFO = 0x80084202,
    CISS_SET_INT_INFO = 0x40084203,
    CISS_GET_NODE_NAME = 0x80104204,
    CISS_SET_NODE_NAME = 0x40104205,
    CISS_GET_HEARTBEAT = 0x80044206,
    CISS_GET_BUS_TYPES = 0x80044207,
    CISS_GET_FIRMWARE_VERSION = 0x80044208,
    CISS_GET_DRIVER_VERSION = 0x80044209,
    CISS_GET_LUN_INFO = 0x800C4211,

    // All three bring the list of SCSI devices up to date.
    CISS_REVALIDATE_VOLUMES = 0x420A,
    CISS_DISK_REMOVED = 0x420C,
    CISS_DISK_ADDED = 0x420E,

    // Known, and not served.
    CISS_REGISTER_DISK = 0x4004420D,
    CISS_RESCAN_DISK = 0x4210,

    CISS_PASSTHRU = 0xC058420B,
    CISS_BIG_PASSTHRU = 0xC0604212,
    CISS_PASSTHRU32 = 0xC054420B,
    CISS_BIG_PASSTHRU32 = 0xC0584212,
};

constexpr unsigned MAX_CONCURRENT_PASSTHRUS = 6;
constexpr u32 BIG_PASSTHRU_MAX_CHUNK_BYTES = 128000;
constexpr u32 BIG_PASSTHRU_MAX_CHUNKS = 32;

struct ciss_pci_info {
    u8 bus;
    u8 device_function;
    le16 reserved;
    le32 board_id;
};

struct ciss_coalescing {
    le32 delay;
    le32 count;
};

struct ciss_node_name {
    char text[16];
};

struct ciss_lun_info {
    le32 host_number;
    le32 opens;
    le32 partitions;
};

// The head of an ErrorInfo.
struct passthru_error_info {
    u8 ScsiStatus;
    u8 SenseLength;
    le16 CommandStatus;
    le32 ResidualCnt;
    ciss_more_error_info MoreErrorInfo;
    u8 SenseData[32];
};

// What all four forms of the pass-through begin with.
struct passthru_command {
    ciss_lun lun;
    u8 CdbLength;
    u8 TypeAttrDir;
    le16 Timeout;
    u8 Cdb[CISS_CDB_BYTES];
    passthru_error_info error_info;  // filled on return
};
static_assert(offsetof(passthru_command, error_info) == 28 && sizeof(passthru_command) == 76);

struct passthru_request {
    passthru_command command;
    le16 buffer_bytes;
    u8 unused[2];
    le64 buffer;
};
static_assert(sizeof(passthru_request) == 88);

struct big_passthru_request {
    passthru_command command;
    le32 chunk_bytes;  // the largest piece of kernel memory to use
    le32 buffer_bytes;
    u8 unused[4];
    le64 buffer;
};
static_assert(sizeof(big_passthru_request) == 96);

struct passthru_request32 {
    passthru_command command;
    le16 buffer_bytes;
    u8 unused[2];
    le32 buffer;
};
static_assert(sizeof(passthru_request32) == 84);

struct big_passthru_request32 {
    passthru_command command;
    le32 chunk_bytes;
    le32 buffer_bytes;
    le32 buffer;
};
static_assert(sizeof(big_passthru_request32) == 88);

}  // namespace tarvo
