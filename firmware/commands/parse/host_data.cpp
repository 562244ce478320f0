// Whether a command that takes data from the host has been sent that data.
//
// The host fills and maps a buffer by the direction in the command list. One that is meant for reading into holds
// zeros or leftovers, and so does whatever a handler fetches beyond the end of the list. To most commands zeros are
// an order: delete the volume, fail drive 0. So the parser refuses such a command here, and no handler has to ask.
#include "firmware/commands/parse/host_data.h"

#include <algorithm>
#include <optional>

#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/diags/request.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/protocol/bmic/component_buffers.h"
#include "firmware/protocol/bmic/csmi.h"
#include "firmware/protocol/bmic/monitor_replies.h"
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"

namespace tarvo {
namespace {

// The bytes that a command names. With 0 it may come without a list, but one that it brings must be for writing.
// Nothing: it takes no data.
using named_bytes = std::optional<u64>;

named_bytes if_it_takes(bool takes, u64 bytes)
{
    return takes ? named_bytes{bytes} : std::nullopt;
}

// ---- SCSI commands

named_bytes bytes_to_compare(const u8 *cdb)
{
    const u8 check = cdb[1] & VERIFY_BYTE_CHECK_MASK;
    const u64 all = scsi_cdb_data_out_bytes(cdb);
    return if_it_takes(check == VERIFY_COMPARE_ALL || check == VERIFY_COMPARE_WITH_ONE_BLOCK,
                       check == VERIFY_COMPARE_ALL ? all : std::min<u64>(all, BLOCK_BYTES));
}

// The lengths that stand in the features field or outside the CDB are not counted: no port driver serves those.
u64 bytes_of_ata_command(const u8 *cdb)
{
    if ((cdb[2] & ATA_PASS_THROUGH_LENGTH_MASK) != ATA_PASS_THROUGH_LENGTH_IN_COUNT)
        return 0;
    const u64 count = cdb[0] == SCSI_ATA_PASS_THROUGH_12 ? cdb[4]
                      : cdb[1] & ATA_PASS_THROUGH_EXTEND ? load_be16(&cdb[5])
                                                         : cdb[6];
    return cdb[2] & ATA_PASS_THROUGH_IN_BLOCKS ? count * BLOCK_BYTES : count;
}

// For a command whose data goes to a disk, a volume or the controller.
named_bytes bytes_of_scsi_command(const u8 *cdb)
{
    constexpr u32 WRITE_6_ZERO_COUNT = 256;
    constexpr u8 FORMAT_HAS_DATA = 0x10, WRITE_SAME_HAS_NO_DATA = 0x01;  // in byte 1
    constexpr u32 DEFECT_LIST_HEADER_BYTES = 4;

    switch (cdb[0]) {
    case SCSI_VERIFY_6:
        return std::nullopt;
    case SCSI_VERIFY_10:
    case SCSI_VERIFY_12:
    case SCSI_VERIFY_16:
        return bytes_to_compare(cdb);
    case SCSI_WRITE_6:
        return (cdb[4] ? cdb[4] : WRITE_6_ZERO_COUNT) * BLOCK_BYTES;
    case SCSI_WRITE_SAME_10:
        return BLOCK_BYTES;
    case SCSI_WRITE_SAME_16:
        return if_it_takes(!(cdb[1] & WRITE_SAME_HAS_NO_DATA), BLOCK_BYTES);
    case SCSI_FORMAT_UNIT:
        return if_it_takes(cdb[1] & FORMAT_HAS_DATA, DEFECT_LIST_HEADER_BYTES);
    case SCSI_REASSIGN_BLOCKS:
        return DEFECT_LIST_HEADER_BYTES;
    case SCSI_ATA_PASS_THROUGH_12:
    case SCSI_ATA_PASS_THROUGH_16:
        return bytes_of_ata_command(cdb);
    default:
        return scsi_cdb_data_out_bytes(cdb);
    }
}

named_bytes bytes_for_target(const u8 *cdb)
{
    const bool takes = scsi_target_opcode_supported(cdb[0]) && !scsi_opcode_is_read_or_write(cdb[0]) &&
                       scsi_opcode_to_data_direction(cdb[0]) == SCSI_DIRECTION_OUT;
    return takes ? bytes_of_scsi_command(cdb) : std::nullopt;
}

named_bytes bytes_for_device(const logical_request *lreq)
{
    const u32 device = extract_drive_from_lun_address(&lreq->host.parent->command->LunAddrBytes[CISS_LUN_TARGET_BYTE]);
    if (device >= MAX_DRIVES || !data_goes_to_device(device, lreq->cdb))
        return std::nullopt;

    // Tapes and optical drives count in blocks of their own, and give some opcodes another meaning.
    const u8 type = drive_params[device].inquiry_data.peripheral;
    return type == SCSI_TYPE_TAPE || type == SCSI_TYPE_OPTICAL ? 0 : bytes_of_scsi_command(lreq->cdb);
}

// ---- Management commands

// The length field holds a sub-code here.
named_bytes bytes_of_diagnostic_command(const logical_request *lreq)
{
    const diag_cdb &cdb = diag_cdb_of(lreq);
    const u8 function = cdb.function;
    const bool write = cdb.opcode != CISS_BMIC_READ;
    switch (lreq->block_count) {
    case DIAG_DEVICE_API:
        return if_it_takes(write || function == DEVICE_SET_ELEMENTS, function == DEVICE_SET_ELEMENTS);
    case DIAG_CARRIER_API:
        return if_it_takes(write, function == CARRIER_API_GENERATE_AUTHENTICATION ? sizeof(diag_carrier_challenge) : 0);
    case DIAG_QUEUE_TESTS:
        return if_it_takes(function != 0, function * sizeof(diag_test_cmd));
    case DIAG_I2C_ACCESS:
        return if_it_takes(write, std::max<u64>(cdb.parameter, 1));
    default:
        return std::nullopt;
    }
}

// True for the requests that ask about one phy or carry a frame.
bool csmi_request_has_input(u64 code)
{
    const u64 request = csmi_short_code(code);
    return request == CSMI_GET_LINK_ERRORS || request == CSMI_SMP_PASS_THROUGH || request == CSMI_GET_SATA_SIGNATURE;
}

named_bytes bytes_of_management_command(const logical_request *lreq)
{
    constexpr u32 RESET_DEVICE_BYTES = 4;

    const u64 announced = std::max<u32>(lreq->block_count, 1);
    switch (lreq->command) {
    // These three work with as much as has come.
    case BMIC_FLUSH_CACHE:
    case BMIC_SET_CTLR_PARAMS:
        return 1;
    case BMIC_I2C_NVRAM_PASSTHRU:
        return if_it_takes(lreq->block & NVRAM_PASSTHRU_WRITES, 1);

    // The table of commands can't tell whether these take data.
    case BMIC_RESET_DEVICE:
        return RESET_DEVICE_BYTES;
    case BMIC_DRV_ERRLOG:
        return if_it_takes(static_cast<u8>(lreq->block >> 8) == MONITOR_CLEAR, MONITOR_CLEARING_TEXT_BYTES);
    case BMIC_MP_PARAM_CTL:
        return if_it_takes(static_cast<u8>(lreq->block) == MONITOR_CONTROL_WRITE, announced);
    case BMIC_FIRMWARE_DEBUG:
        return if_it_takes(lreq->block == DEBUG_OVERRIDE_SENSOR || lreq->block == DEBUG_OVERRIDE_BANDWIDTH, announced);
    case BMIC_CSMI_PASS_THRU:
        return if_it_takes(csmi_request_has_input(lreq->block), announced);
    case BMIC_PAL_PASS_THRU:
        return if_it_takes(lreq->cdb[0] != CISS_BMIC_READ, 0);
    case BMIC_DIAGS_PASS_THRU:
        return bytes_of_diagnostic_command(lreq);

    default:
        return if_it_takes(bmic_get_data_direction(lreq->command) == BMIC_FROM_HOST, announced);
    }
}

// ---- Every command

named_bytes bytes_named_by(const logical_request *lreq)
{
    // The parser has compared the list of a read or write with its blocks.
    if (bmic_command_is_read_or_write(lreq->command))
        return if_it_takes(lreq->command != BMIC_READ, 0);
    if (lreq->request_type & RT_PHYSICAL_DEVICE)
        return bytes_for_device(lreq);
    return is_scsi_command(lreq->request_type) ? bytes_for_target(lreq->cdb) : bytes_of_management_command(lreq);
}

// Asked of a command that takes no data.
bool returns_data(const logical_request *lreq)
{
    if (bmic_command_is_read_or_write(lreq->command))
        return true;
    if (!(lreq->request_type & RT_PHYSICAL_DEVICE) && !is_scsi_command(lreq->request_type))
        return bmic_get_data_direction(lreq->command) == BMIC_TO_HOST;
    if (is_ata_pass_through(lreq->cdb))
        return lreq->cdb[2] & ATA_PASS_THROUGH_LENGTH_MASK;
    return scsi_opcode_to_data_direction(lreq->cdb[0]) == SCSI_DIRECTION_IN;
}

bool refuse(logical_request *lreq, const char *why, size_t offset, u8 width, u32 value)
{
    BuildInvalidCISSCmdInfo(why, lreq->host.parent, static_cast<u8>(offset), width, value);
    return false;
}

}  // namespace

bool host_data_is_sound(logical_request *lreq)
{
    // A command that returns data and claims to take some would change memory that was only lent for reading.
    const named_bytes named = bytes_named_by(lreq);
    const u8 needed = named ? CISS_XFER_WRITE : returns_data(lreq) ? CISS_XFER_READ : CISS_XFER_NONE;
    const u8 direction = ciss_direction_of(lreq->host.parent->command->TypeAttrDir);
    if (lreq->sg_count != 0 && (direction & needed) != needed)
        return refuse(lreq, "Invalid data direction", offsetof(CommandList_struct, TypeAttrDir), 1, direction);

    if (named.value_or(0) != 0 && command_data_bytes(lreq) < *named)
        return refuse(lreq, "SGL shorter than the command's data", offsetof(CommandList_struct, SgList), 0, 0);
    return true;
}

bool data_goes_to_device(unsigned device, const u8 *cdb)
{
    const u8 opcode = cdb[0];
    if (is_ata_pass_through(cdb))
        return !(cdb[2] & ATA_PASS_THROUGH_FROM_DEVICE);
    if (drive_params[device].inquiry_data.peripheral == SCSI_TYPE_OPTICAL)
        return scsi_opcode_is_atapi_data_out(opcode);
    return scsi_opcode_to_data_direction(opcode) == SCSI_DIRECTION_OUT;
}

}  // namespace tarvo
