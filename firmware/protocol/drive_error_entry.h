// One entry of a drive's error log, as it is kept with the drive's monitor data.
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

}  // namespace tarvo
