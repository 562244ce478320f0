// What the firmware knows of every SCSI opcode, whoever executes it. Any context.
#pragma once
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/requests/physical_request.h"

namespace tarvo {

void scsi_init();

enum scsi_direction : u8 {
    SCSI_DIRECTION_UNKNOWN = 0,
    SCSI_DIRECTION_NONE = 1,
    SCSI_DIRECTION_IN = 2,  // from the device to the host
    SCSI_DIRECTION_OUT = 4,
};

// What scsi_opcode_to_smgr_flags answers.
constexpr xfer_flags SMGR_DATA_OUT = XFER_WRITE;
constexpr xfer_flags SMGR_DATA_IN = XFER_READ;

constexpr u32 SCSI_OPCODE_COUNT = 256;

const char *scsi_opcode_to_ascii(u32 opcode);  // "" when it has no name
u32 scsi_ascii_to_opcode(const char *name);    // SCSI_OPCODE_COUNT when there is none
u8 scsi_opcode_to_data_direction(u32 opcode);
u8 scsi_opcode_to_CDB_length(u8 opcode);  // 0 when it isn't known
xfer_flags scsi_opcode_to_smgr_flags(u32 opcode);
bool scsi_opcode_is_atapi_data_out(u32 opcode);

// What the CDB says that it sends to the device; 0 for a command that has no field for it.
u64 scsi_cdb_data_out_bytes(const u8 *cdb);

constexpr bool is_ata_pass_through(const u8 *cdb)
{
    return cdb[0] == SCSI_ATA_PASS_THROUGH_12 || cdb[0] == SCSI_ATA_PASS_THROUGH_16;
}

constexpr u8 passed_ata_command(const u8 *cdb)
{
    return cdb[cdb[0] == SCSI_ATA_PASS_THROUGH_12 ? 9 : 14];
}

// True when the command must reach the drive even for a block that is known to be bad.
bool scsi_short_circuit_disable_opcode(u32 opcode);

// False, with zeros, for a command that names no blocks, so a caller to whom that is an empty range need not ask.
// Either output may be null.
bool scsi_cdb_to_lba(const u8 *cdb, u64 *lba, u32 *count);

}  // namespace tarvo
