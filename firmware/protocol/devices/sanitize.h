// SANITIZE, and the three ways in which a drive says that it has the command.
#pragma once
#include "firmware/protocol/devices/scsi_pages.h"

namespace tarvo {

// Byte 1 of the CDB.
enum : u8 {
    SANITIZE_OVERWRITE = 0x01,
    SANITIZE_BLOCK_ERASE = 0x02,
    SANITIZE_CRYPTO_ERASE = 0x03,
    SANITIZE_EXIT_FAILURE_MODE = 0x1F,
    SANITIZE_IMMED = 0x80,
};

constexpr u8 ASCQ_SANITIZE_FAILED = 0x03;  // with ASC_MEDIUM_FORMAT_CORRUPTED

// One pass of zeros.
struct sanitize_overwrite_list {
    u8 passes = 1;
    u8 reserved = 0;
    be16 pattern_length = sizeof(pattern);
    u8 pattern[4] = {};
};

// The part of VPD_DRIVE_VENDOR that tells how the drive can be sanitized.
struct vpd_sanitize_offer {
    static constexpr u8 OVERWRITE = 0x02, BLOCK_ERASE = 0x04, CRYPTO_ERASE = 0x08;

    page_header header;
    u8 reserved_4[24];
    be16 time_estimates[3];
    u8 reserved_34[21];
    u8 methods;
};
static_assert(sizeof(vpd_sanitize_offer) == 56);

// REPORT SUPPORTED OPERATION CODES, for one service action of one command.
struct report_opcode_cdb {
    u8 opcode = SCSI_MAINTENANCE_IN;
    u8 service_action = 0x0C;
    u8 reporting_option = 2;
    u8 requested_opcode;
    be16 requested_action;
    be32 allocation_length;
    u8 reserved[6] = {};
};
static_assert(sizeof(report_opcode_cdb) == SCSI_MAX_CDB_BYTES);

struct command_support {
    u8 reserved;
    u8 support;
    be16 cdb_length;
    u8 usage[10];

    bool is_supported() const { return (support & 7) == 3; }
};

// A word of IDENTIFY DEVICE, and its bits.
constexpr unsigned ID_SANITIZE = 59;
enum : u16 { ID_CRYPTO_SCRAMBLE = 1 << 13, ID_OVERWRITE = 1 << 14, ID_BLOCK_ERASE = 1 << 15 };

}  // namespace tarvo
