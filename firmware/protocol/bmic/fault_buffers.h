// The data of INJECT_FAULTS and MARK_BAD_SECTOR.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

// fault_flags
enum : u32 { INJECT_HANG = 0x1, INJECT_LOCKUP = 0x2 };

// error_types
enum injected_fault : u32 {
    INJECT_PORT_RESET = 1u << 0,
    INJECT_DEVICE_RESET = 1u << 1,
    INJECT_COMMAND_ERROR = 1u << 2,  // the next good completion of each drive is reported with the iop_ values instead
    INJECT_UNIT_RESET = 1u << 4,
    INJECT_ABORT_TASK = 1u << 6,
    INJECT_ABORT_TASK_SET = 1u << 7,
    INJECT_BAD_BLOCKS = 1u << 8,
    INJECT_NEXUS_RESET = 1u << 10,
    INJECT_QUERY_TASK = 1u << 11,
    INJECT_QUERY_TASK_SET = 1u << 12,
    INJECT_CLEAR_TASK_SET = 1u << 13,
};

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

    bool asks_for(injected_fault fault) const { return error_types & fault; }
    bool selects(unsigned drive) const { return drive_bitmap[drive / 16] >> drive % 16 & 1; }
};
static_assert(offsetof(inject_faults_buffer, iop_error) == 38 && sizeof(inject_faults_buffer) == 56);

constexpr u8 MARK_BAD_LONG_BLOCK = 0x01;  // in byte 2 of the CDB; without it only the low half of `pblock` counts

struct mark_bad_buffer {
    u8 drive;
    u8 bytes;  // to invert, on a drive that lets its raw sectors be written
    le16 first_byte;
    le64 pblock;
};
static_assert(sizeof(mark_bad_buffer) == 12);

}  // namespace tarvo
