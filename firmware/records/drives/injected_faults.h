// The faults that a management tool has asked for, and the drives that are to get one next.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/base/wire.h"
#include "firmware/records/io_path.h"

namespace tarvo {

// In error_types: the next good completion of each selected drive is reported with the values below instead.
constexpr injected_errors INJECT_DRIVE_ERROR{1u << 2};

struct inject_faults_buffer {
    le32 time_to_first_error;  // in heartbeats; 0 disarms
    le32 time_between_errors;
    le32 fault_flags;
    le32 error_types;
    le32 scsi_chip_bitmap;
    le16 drive_bitmap[8];
    u8 reserved_36[2];
    u8 iop_error;
    u8 iop_scsi_status;
    u8 iop_sense_key;
    u8 iop_sense_code;
    u8 iop_sense_qual;
    u8 iop_sense_byte_0;
    le32 iop_info_dword;
    u8 rom_fault_bitmap;
    u8 rom_fault_sector;
    u8 reserved_50[2];
    u8 ram_ecc_fault_bitmap;
    u8 reserved_53[3];
};
static_assert(offsetof(inject_faults_buffer, iop_error) == 38 && sizeof(inject_faults_buffer) == 56);

extern inject_faults_buffer fault_injection_buffer;

// Bit n of word w: drive 16w + n gets the injected error next. Whoever delivers it clears the bit.
extern shared<u16> fault_injection_drives[2];

}  // namespace tarvo
