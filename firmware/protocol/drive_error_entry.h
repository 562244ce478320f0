// A drive's error log, which is kept with the drive's monitor data.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

constexpr unsigned DRIVE_ERROR_LOG_ENTRIES = 64;

enum drive_error_type : u8 { DRIVE_ERROR_SCSI = 1, DRIVE_ERROR_TRANSPORT = 2 };

struct drive_error_entry {
    u8 error_type;
    u8 scsi_operation;
    u8 scsi_status;
    u8 cam_status;  // the port layer's completion code
    u8 sense_key;
    u8 qualifier;
    u8 sense_code;
    u8 block_valid;        // bit 0: the drive named the block; above it, the response code of a deferred error
    le32 block;            // bits 0 to 31
    le32 reference_time;   // the drive's service minutes; until the entry is stored, the drive's index
    le16 additional_info;  // bits 32 to 47 of the block
    u8 fru_code;
    u8 reserved;
};
static_assert(sizeof(drive_error_entry) == 20);

// A ring of the drive's last errors, and the reply to DRV_ERRLOG. The firmware's own copy has only the count and the
// entries.
struct drive_error_log {
    u8 error_parameter_length;  // of an entry
    le16 error_log_size;        // in entries
    u8 error_param_offset;      // the index of the next one
    le32 errors_logged;
    drive_error_entry log[DRIVE_ERROR_LOG_ENTRIES];
    le32 service_time;
};
static_assert(sizeof(drive_error_log) == 1292);

}  // namespace tarvo
