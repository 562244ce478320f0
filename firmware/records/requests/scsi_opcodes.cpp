// The table of SCSI opcodes, and the questions that are put to it.
#include "firmware/records/requests/scsi_opcodes.h"

#include <array>
#include <strings.h>

namespace tarvo {

namespace {

// The flags of a row: a scsi_direction, and whether the command changes the medium.
constexpr u8 DIRECTION_MASK = 0x07;
constexpr u8 WRITE_CLASS = 0x08;
constexpr u8 UNKNOWN = SCSI_DIRECTION_UNKNOWN;
constexpr u8 NO_DATA = SCSI_DIRECTION_NONE;
constexpr u8 DATA_IN = SCSI_DIRECTION_IN;
constexpr u8 DATA_OUT = SCSI_DIRECTION_OUT;
constexpr u8 WRITES = DATA_OUT | WRITE_CLASS;

// Where the CDB has the length of the data that it sends to the device.
enum length_unit : u8 { IN_BYTES, IN_BLOCKS };

struct length_field {
    u8 offset;
    u8 width;
    length_unit unit;
};

struct opcode_row {
    u8 opcode;
    const char *name = "";
    u8 flags;
    length_field length = {};
};

constexpr opcode_row known_opcodes[] = {
    {SCSI_TEST_UNIT_READY, "TEST_UNIT_READY", NO_DATA},
    {SCSI_REZERO_UNIT, "REZERO_UNIT", NO_DATA},
    {SCSI_REQUEST_SENSE, "REQ_SENSE", DATA_IN},
    {SCSI_FORMAT_UNIT, "FORMAT_UNIT", WRITES},
    {SCSI_REASSIGN_BLOCKS, "REASSIGN_BLOCKS", DATA_OUT},
    {SCSI_READ_6, "READ_6", DATA_IN},
    {SCSI_WRITE_6, "WRITE_6", WRITES},
    {SCSI_READ_REVERSE, "RD_REVERSE", DATA_IN},
    {SCSI_WRITE_FILEMARKS, "WR_FILEMARKS", DATA_OUT},
    {SCSI_INQUIRY, "INQUIRY", DATA_IN},
    {SCSI_VERIFY_6, "VERIFY_6", DATA_OUT},
    {SCSI_MODE_SELECT_6, "MODE_SELECT_6", DATA_OUT, {4, 1, IN_BYTES}},
    {SCSI_RESERVE, "RESERVE", NO_DATA},
    {SCSI_RELEASE, "RELEASE", NO_DATA},
    {SCSI_MODE_SENSE_6, "MODE_SENSE_6", DATA_IN},
    {SCSI_START_STOP_UNIT, "START_UNIT", NO_DATA},
    {SCSI_RECEIVE_DIAGNOSTIC_RESULTS, "RCV_DIAG_RESULTS", DATA_IN},
    {SCSI_SEND_DIAGNOSTIC, "SEND_DIAG", DATA_OUT, {3, 2, IN_BYTES}},
    {SCSI_PREVENT_REMOVAL, "PREVENT_REMOVAL", NO_DATA},
    {SCSI_READ_CAPACITY_10, "RD_CAPACITY_10", DATA_IN},
    {SCSI_BMIC_DATA_IN, "BMIC_DATA_IN", DATA_IN},
    {SCSI_BMIC_DATA_OUT, "BMIC_DATA_OUT", DATA_OUT},
    {SCSI_READ_10, "READ_10", DATA_IN},
    {SCSI_WRITE_10, "WRITE_10", WRITES, {7, 2, IN_BLOCKS}},
    {SCSI_SEEK_10, "SEEK_10", NO_DATA},
    {SCSI_WRITE_VERIFY_10, "WR_VERIFY_10", WRITES, {7, 2, IN_BLOCKS}},
    {SCSI_VERIFY_10, "VERIFY_10", DATA_OUT, {7, 2, IN_BLOCKS}},
    {SCSI_PREFETCH_10, "PREFETCH_10", NO_DATA},
    {SCSI_SYNCHRONIZE_CACHE_10, "SYNC_CACHE_10", NO_DATA},
    {SCSI_READ_DEFECTS_10, "RD_DEFECTS_10", DATA_IN},
    {SCSI_WRITE_BUFFER, "WR_BUFFER", DATA_OUT, {6, 3, IN_BYTES}},
    {SCSI_READ_BUFFER, "RD_BUFFER", DATA_IN},
    {SCSI_READ_LONG_10, "RD_LONG_10", DATA_IN},
    {SCSI_WRITE_LONG_10, "WR_LONG_10", DATA_OUT, {7, 2, IN_BYTES}},
    {SCSI_WRITE_SAME_10, "WR_SAME_10", WRITES},
    {SCSI_UNMAP, "UNMAP", WRITES, {7, 2, IN_BYTES}},
    {SCSI_SANITIZE, "SANITIZE", DATA_OUT, {7, 2, IN_BYTES}},
    {SCSI_LOG_SELECT, "LOG_SELECT", DATA_OUT, {7, 2, IN_BYTES}},
    {SCSI_LOG_SENSE, "LOG_SENSE", DATA_IN},
    {SCSI_XD_WRITE_10, "XD_WRITE_10", WRITES, {7, 2, IN_BLOCKS}},
    {SCSI_XP_WRITE_10, "XP_WRITE_10", WRITES, {7, 2, IN_BLOCKS}},
    {SCSI_XD_WRITE_READ_10, "XD_WR_RD_10", WRITES | DATA_IN},
    {SCSI_MODE_SELECT_10, "MODE_SELECT_10", DATA_OUT, {7, 2, IN_BYTES}},
    {SCSI_MODE_SENSE_10, "MODE_SENSE_10", DATA_IN},
    {SCSI_PERSISTENT_RESERVE_IN, "PERS_RESV_IN", DATA_IN},
    {SCSI_PERSISTENT_RESERVE_OUT, "PERS_RESV_OUT", DATA_OUT, {5, 4, IN_BYTES}},
    {SCSI_ATA_PASS_THROUGH_16, "ATA_PASSTHRU_16", UNKNOWN},
    {SCSI_ACCESS_CONTROL_IN, "ACCESS_CTL_IN", DATA_IN},
    {SCSI_ACCESS_CONTROL_OUT, "ACCESS_CTL_OUT", DATA_OUT, {10, 4, IN_BYTES}},
    {SCSI_READ_16, "READ_16", DATA_IN},
    {SCSI_WRITE_16, "WRITE_16", WRITES, {10, 4, IN_BLOCKS}},
    {SCSI_OR_WRITE_16, "OR_WRITE_16", WRITES, {10, 4, IN_BLOCKS}},
    {SCSI_WRITE_ATTRIBUTE, "WR_ATTR", DATA_OUT, {10, 4, IN_BYTES}},
    {SCSI_WRITE_VERIFY_16, "WR_VERIFY_16", WRITES, {10, 4, IN_BLOCKS}},
    {SCSI_VERIFY_16, "VERIFY_16", DATA_OUT, {10, 4, IN_BLOCKS}},
    {SCSI_SYNCHRONIZE_CACHE_16, "SYNC_CACHE_16", NO_DATA},
    {SCSI_WRITE_SAME_16, "WR_SAME_16", WRITES},
    {SCSI_SERVICE_ACTION_IN, "SRV_ACTION_IN", DATA_IN},
    {SCSI_SERVICE_ACTION_OUT, "SRV_ACTION_OUT", DATA_OUT, {12, 2, IN_BYTES}},
    {SCSI_REPORT_LUNS, "REPORT_LUNS", DATA_IN},
    {SCSI_ATA_PASS_THROUGH_12, "ATA_PASSTHRU_12", UNKNOWN},
    {SCSI_MAINTENANCE_IN, "MAINT_IN", DATA_IN},
    {SCSI_MAINTENANCE_OUT, "MAINT_OUT", DATA_OUT, {6, 4, IN_BYTES}},
    {SCSI_READ_12, "READ_12", DATA_IN},
    {SCSI_WRITE_12, "WRITE_12", WRITES, {6, 4, IN_BLOCKS}},
    {SCSI_WRITE_VERIFY_12, "WR_VERIFY_12", WRITES, {6, 4, IN_BLOCKS}},
    {SCSI_VERIFY_12, "VERIFY_12", DATA_OUT, {6, 4, IN_BLOCKS}},
    {SCSI_SECURITY_PROTOCOL_OUT, "SECURITY_OUT", DATA_OUT, {6, 4, IN_BYTES}},
    {SCSI_READ_DEFECTS_12, "RD_DEFECTS_12", DATA_IN},
    {SCSI_CISS_DATA_IN, "CISS_DATA_IN", DATA_IN},
    {SCSI_CISS_DATA_OUT, "CISS_DATA_OUT", DATA_OUT},
    {SCSI_CISS_REPORT_LOGICAL_LUNS, "CISS_REPORT_LOG_LUNS", DATA_IN},
    {SCSI_CISS_REPORT_PHYSICAL_LUNS, "CISS_REPORT_PHYS_LUNS", DATA_IN},
    {SCSI_PARAID_SCSI_PASSTHRU, "PARAID_SCSI_PASSTHRU", UNKNOWN},
    {SCSI_PARAID_SATA_PASSTHRU, "PARAID_SATA_PASSTHRU", UNKNOWN},
    {SCSI_PARAID_PASSTHRU_16, "PARAID_PASSTHRU_16", UNKNOWN},
    {SCSI_DROP_DEAD, "DROP_DEAD", NO_DATA},
    {SCSI_QV_ADAPTER_COMMAND, "QV_ADAPTER_COMMAND", UNKNOWN},
    {SCSI_QV_SEP_PASS_THRU_10, "QV_SEP_PASS_THRU_10", UNKNOWN},
};

constexpr std::array<opcode_row, SCSI_OPCODE_COUNT> opcode_table = [] {
    std::array<opcode_row, SCSI_OPCODE_COUNT> table = {};
    for (opcode_row &row : table)
        row = opcode_row{.opcode = 0};
    for (const opcode_row &row : known_opcodes)
        table[row.opcode] = row;
    return table;
}();

// Multimedia devices give some codes a meaning of their own.
enum : u8 {
    MMC_RESERVE_TRACK = 0x53,
    MMC_SEND_OPC_INFORMATION = 0x54,
    MMC_CLOSE_TRACK = 0x5B,
    MMC_SEND_CUE_SHEET = 0x5D,
    MMC_SEND_KEY = 0xA3,
    MMC_SET_STREAMING = 0xB6,
    MMC_SEND_DISC_STRUCTURE = 0xBF,
    MMC_VENDOR_WRITE = 0xE3,
};

constexpr u8 data_out_opcode_list_atapi[] = {
    SCSI_FORMAT_UNIT,   SCSI_WRITE_6,         SCSI_WRITE_10,           SCSI_WRITE_VERIFY_10, SCSI_VERIFY_10,
    SCSI_WRITE_12,      SCSI_WRITE_VERIFY_12, SCSI_VERIFY_12,          SCSI_WRITE_16,        SCSI_WRITE_VERIFY_16,
    SCSI_VERIFY_16,     SCSI_MODE_SELECT_6,   SCSI_MODE_SELECT_10,     SCSI_LOG_SELECT,      SCSI_WRITE_BUFFER,
    SCSI_WRITE_LONG_10, MMC_CLOSE_TRACK,      MMC_RESERVE_TRACK,       MMC_SEND_CUE_SHEET,   MMC_SEND_OPC_INFORMATION,
    MMC_SEND_KEY,       MMC_SET_STREAMING,    MMC_SEND_DISC_STRUCTURE, SCSI_SEND_DIAGNOSTIC, MMC_VENDOR_WRITE,
};

bool data_out_opcode_atapi[SCSI_OPCODE_COUNT];

// An opcode that doesn't exist has the row of an unknown one.
const opcode_row &row_of(u32 opcode)
{
    static constexpr opcode_row unknown = {.opcode = 0};
    return opcode < SCSI_OPCODE_COUNT ? opcode_table[opcode] : unknown;
}

struct block_range {
    u64 lba;
    u32 count;
    bool named = true;
};

block_range blocks_of(const u8 *cdb)
{
    constexpr u32 SHORT_LBA_MASK = 0x1FFFFF;

    switch (cdb[0]) {
    case SCSI_READ_6:
    case SCSI_WRITE_6:
    case SCSI_VERIFY_6:
        return {load_be24(cdb + 1) & SHORT_LBA_MASK, cdb[4]};
    case SCSI_READ_10:
    case SCSI_WRITE_10:
    case SCSI_VERIFY_10:
        return {load_be32(cdb + 2), load_be16(cdb + 7)};
    case SCSI_READ_12:
    case SCSI_WRITE_12:
    case SCSI_VERIFY_12:
        return {load_be32(cdb + 2), load_be32(cdb + 6)};
    case SCSI_READ_16:
    case SCSI_WRITE_16:
    case SCSI_WRITE_VERIFY_16:
    case SCSI_VERIFY_16:
    case SCSI_SYNCHRONIZE_CACHE_16:
        return {load_be64(cdb + 2), load_be32(cdb + 10)};
    default:
        return {0, 0, false};
    }
}

}  // namespace

void scsi_init()
{
    for (u8 opcode : data_out_opcode_list_atapi)
        data_out_opcode_atapi[opcode] = true;
}

const char *scsi_opcode_to_ascii(u32 opcode)
{
    return row_of(opcode).name;
}

u32 scsi_ascii_to_opcode(const char *name)
{
    for (const opcode_row &row : known_opcodes)
        if (strcasecmp(row.name, name) == 0)
            return row.opcode;
    return SCSI_OPCODE_COUNT;
}

u8 scsi_opcode_to_data_direction(u32 opcode)
{
    return row_of(opcode).flags & DIRECTION_MASK;
}

u8 scsi_opcode_to_CDB_length(u8 opcode)
{
    // The top three bits name a group, and the standard groups have a length each.
    constexpr unsigned GROUP_SHIFT = 5;
    constexpr u8 length_of_group[] = {6, 10, 10, 0, 16, 12, 0, 0};

    if ((opcode >= SCSI_CISS_DATA_IN && opcode <= SCSI_CISS_REPORT_PHYSICAL_LUNS) || opcode == SCSI_PARAID_PASSTHRU_16)
        return SCSI_MAX_CDB_BYTES;
    return length_of_group[opcode >> GROUP_SHIFT];
}

xfer_flags scsi_opcode_to_smgr_flags(u32 opcode)
{
    const u8 direction = scsi_opcode_to_data_direction(opcode % SCSI_OPCODE_COUNT);
    return (direction & SCSI_DIRECTION_IN ? SMGR_DATA_IN : xfer_flags{}) |
           (direction & SCSI_DIRECTION_OUT ? SMGR_DATA_OUT : xfer_flags{});
}

bool scsi_opcode_is_atapi_data_out(u32 opcode)
{
    return data_out_opcode_atapi[opcode % SCSI_OPCODE_COUNT];
}

u64 scsi_cdb_data_out_bytes(const u8 *cdb)
{
    const length_field field = row_of(cdb[0]).length;
    u64 length = 0;
    for (unsigned i = 0; i < field.width; i++)
        length = length << 8 | cdb[field.offset + i];
    return field.unit == IN_BLOCKS ? length * BLOCK_BYTES : length;
}

bool scsi_short_circuit_disable_opcode(u32 opcode)
{
    return scsi_opcode_to_data_direction(opcode) == SCSI_DIRECTION_UNKNOWN || row_of(opcode).flags & WRITE_CLASS;
}

bool scsi_cdb_to_lba(const u8 *cdb, u64 *lba, u32 *count)
{
    const block_range blocks = blocks_of(cdb);
    if (lba)
        *lba = blocks.lba;
    if (count)
        *count = blocks.count;
    return blocks.named;
}

}  // namespace tarvo
