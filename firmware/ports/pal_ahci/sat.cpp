// SCSI-to-ATA translation: the table of opcodes, and the commands that move data or act on the medium.
#include "firmware/ports/pal_ahci/sat.h"

#include <cstring>

#include "firmware/ports/pal_ahci/sat_command.h"
#include "firmware/ports/pal_ahci/sat_outcome.h"
#include "firmware/ports/pal_ahci/sat_pages.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

bool refuse_fields(preq_struct *preq)
{
    UART_Print(0, "%s:  Unable to create ATA command.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    return set_invalid_request(preq);
}

bool refuse_buffers(preq_struct *preq)
{
    set_port_error(preq, IOP_NOT_SENT);
    return false;
}

bool data_goes_to_device(const preq_struct *preq)
{
    return preq->physical_transfer.flags.has(XFER_WRITE);
}

// ---- Blocks

struct block_range {
    u64 first;
    u32 count;

    bool fits_ata() const { return first <= ATA_MAX_LBA && count != 0 && count <= ATA_MAX_COUNT; }
};

block_range blocks_of(const u8 *cdb)
{
    constexpr u8 FIRST_16_BYTE_OPCODE = 0x80;
    if (cdb[0] >= FIRST_16_BYTE_OPCODE)
        return {load_be64(&cdb[2]), load_be32(&cdb[10])};
    return {load_be32(&cdb[2]), load_be16(&cdb[7])};
}

command_fis &begin_block_command(AhciCmdSlot &slot, u8 command, block_range blocks)
{
    command_fis &fis = begin_ata_command(slot, command);
    fis.address.set_lba(blocks.first);
    fis.address.device = ATA_DEVICE_LBA;
    fis.count = static_cast<u16>(blocks.count);
    return fis;
}

bool submit_transfer(const AhciPortInfo &port, preq_struct *preq, AhciCmdSlot &slot, bool write)
{
    constexpr u8 CDB_FUA = 0x08;
    const block_range blocks = blocks_of(preq->cdb);
    if (preq->cdb[1] & CDB_FUA || !blocks.fits_ata())
        return refuse_fields(preq);

    if (port.device.queue_depth) {
        // The count moves to the features, to make room for the tag.
        command_fis &fis = begin_block_command(slot, write ? ATA_WRITE_FPDMA_QUEUED : ATA_READ_FPDMA_QUEUED, blocks);
        fis.features = static_cast<u8>(blocks.count);
        fis.features_high = static_cast<u8>(blocks.count >> 8);
        slot.queued = true;
    } else {
        begin_block_command(slot, write ? ATA_WRITE_DMA_EXT : ATA_READ_DMA_EXT, blocks);
    }
    return SetPRDT(slot, preq, write) || refuse_buffers(preq);
}

bool AhciHandleRead(const AhciPortInfo &port, preq_struct *preq, AhciCmdSlot &slot)
{
    return submit_transfer(port, preq, slot, false);
}

bool AhciHandleWrite(const AhciPortInfo &port, preq_struct *preq, AhciCmdSlot &slot)
{
    return submit_transfer(port, preq, slot, true);
}

bool SubmitATAFlush(AhciCmdSlot &slot)
{
    begin_ata_command(slot, ATA_FLUSH_CACHE_EXT);
    return true;
}

bool SubmitATACheckPowerMode(AhciCmdSlot &slot)
{
    begin_ata_command(slot, ATA_CHECK_POWER_MODE);
    return true;
}

bool SubmitATAReadVerifySectors(preq_struct *preq, AhciCmdSlot &slot)
{
    const block_range blocks = blocks_of(preq->cdb);

    // A SATA disk can tell whether its blocks are readable, but can't compare them with anything.
    if (!blocks.fits_ata() || (preq->cdb[1] & VERIFY_BYTE_CHECK_MASK))
        return refuse_fields(preq);
    begin_block_command(slot, ATA_READ_VERIFY_SECTORS_EXT, blocks);
    return true;
}

bool SubmitATAWriteUncorrectableExt(AhciCmdSlot &slot, u64 block, bool flagged)
{
    constexpr u8 FLAGGED_ERROR = 0xAA, PSEUDO_UNCORRECTABLE = 0x55;
    command_fis &fis = begin_block_command(slot, ATA_WRITE_UNCORRECTABLE_EXT, {block, 1});
    fis.features = flagged ? FLAGGED_ERROR : PSEUDO_UNCORRECTABLE;
    return true;
}

// WRITE LONG is served only as the order to make a block unreadable.
bool AhciHandleWriteLong(preq_struct *preq, AhciCmdSlot &slot)
{
    constexpr u8 COR_DIS = 0x80, WR_UNCOR = 0x40, PBLOCK = 0x20;
    const u8 *cdb = preq->cdb;
    const block_range blocks = blocks_of(cdb);
    if ((cdb[1] & (WR_UNCOR | PBLOCK)) != WR_UNCOR || blocks.count != 0 || blocks.first > ATA_MAX_LBA)
        return set_invalid_request(preq);
    return SubmitATAWriteUncorrectableExt(slot, blocks.first, cdb[1] & COR_DIS);
}

bool AhciHandleServiceActionOut(preq_struct *preq, AhciCmdSlot &slot)
{
    if ((preq->cdb[1] & SCSI_SERVICE_ACTION_MASK) != SCSI_SA_WRITE_LONG_16)
        return set_invalid_request(preq);
    return AhciHandleWriteLong(preq, slot);
}

// ---- Microcode

constexpr struct microcode_mode {
    u8 scsi_mode;
    u8 ata_subcommand;
    bool has_data;
    bool has_offset;
    bool deferred;
} microcode_modes[] = {
    {0x05, 0x07, true, false, false},   // the whole image, saved
    {0x07, 0x03, true, true, false},    // a piece of it
    {0x0E, 0x0E, true, true, true},     // a piece, with the activation put off
    {0x0F, 0x0F, false, false, false},  // that activation
};

const microcode_mode *find_microcode_mode(const preq_struct *preq)
{
    constexpr u8 MODE_MASK = 0x1F;
    const u8 wanted = preq->cdb[1] & MODE_MASK;
    const drive_support_flags support = drive_params[preq->actual_drive].support_flags;
    for (const microcode_mode &mode : microcode_modes)
        if (mode.scsi_mode == wanted && (!mode.deferred || support & SUPPORTS_DEFERRED_DOWNLOAD))
            return &mode;

    UART_Print(0, "HandleATADownloadMicrocode: Not supported.  Mode[0x%x], support_flags[0x%x]\n", wanted,
               support.bits);
    return nullptr;
}

bool SubmitATADownloadMicrocode(preq_struct *preq, AhciCmdSlot &slot, const microcode_mode &mode, u32 offset,
                                u32 blocks)
{
    if (offset == 0)
        UART_Print(0, "ATA DL Microcode: drive[%d] mode[%x] offset[%x] nsect[%x]\n", preq->actual_drive, mode.scsi_mode,
                   offset, blocks);

    command_fis &fis = begin_ata_command(slot, ATA_DOWNLOAD_MICROCODE);
    fis.features = mode.ata_subcommand;
    if (!mode.has_data)
        return true;

    fis.count = static_cast<u8>(blocks);
    fis.address.low[0] = static_cast<u8>(blocks >> 8);
    fis.address.set_cylinder(static_cast<u16>(offset / ATA_SECTOR_BYTES));
    if (SetPRDT(slot, preq, true))
        return true;
    UART_Print(0, "SubmitATADownloadMicrocode: Unable to create PRDT entry.\n");
    return refuse_buffers(preq);
}

bool AhciHandleATADownloadMicrocode(preq_struct *preq, AhciCmdSlot &slot)
{
    const u8 buffer_id = preq->cdb[2];
    const u32 length = load_be24(&preq->cdb[6]);
    if (buffer_id != 0 || length % ATA_SECTOR_BYTES) {
        UART_Print(0, "HandleATADownloadMicrocode: Error: buff_id[0x%x] len[0x%x]\n", buffer_id, length);
        return set_invalid_request(preq);
    }
    const microcode_mode *mode = find_microcode_mode(preq);
    if (!mode)
        return set_invalid_request(preq);
    const u32 offset = mode->has_offset ? load_be24(&preq->cdb[3]) : 0;
    if (offset % ATA_SECTOR_BYTES) {
        UART_Print(0, "HandleATADownloadMicrocode: Invalid buffer offset [0x%x]\n", offset);
        return set_invalid_request(preq);
    }
    return SubmitATADownloadMicrocode(preq, slot, *mode, offset, length / ATA_SECTOR_BYTES);
}

// ---- ATA PASS-THROUGH: only PIO transfers whose length is in the count field, and no registers come back.

// Byte 1.
constexpr u8 PROTOCOL_PIO_IN = 4 << 1;
constexpr u8 PROTOCOL_PIO_OUT = 5 << 1;

// A queued command that went out as PIO would have no tag, and its refusal would make the disk abort all that follow.
bool may_pass_through(u8 command)
{
    return command < ATA_READ_FPDMA_QUEUED || command > ATA_RECEIVE_FPDMA_QUEUED;
}

bool SubmitATAPassthru12(preq_struct *preq, AhciCmdSlot &slot)
{
    const u8 *cdb = preq->cdb;
    command_fis &fis = begin_ata_command(slot, cdb[9]);
    fis.features = cdb[3];
    fis.count = cdb[4];
    fis.address = {{cdb[5], cdb[6], cdb[7]}, cdb[8], {}};
    return may_pass_through(fis.command) && SetPRDT(slot, preq, data_goes_to_device(preq));
}

bool SubmitATAPassthru16(preq_struct *preq, AhciCmdSlot &slot)
{
    const u8 *cdb = preq->cdb;
    command_fis &fis = begin_ata_command(slot, cdb[14]);
    fis.features_high = cdb[3];
    fis.features = cdb[4];
    fis.count = load_be16(&cdb[5]);
    fis.address = {{cdb[8], cdb[10], cdb[12]}, cdb[13], {cdb[7], cdb[9], cdb[11]}};
    return may_pass_through(fis.command) && SetPRDT(slot, preq, data_goes_to_device(preq));
}

bool AhciHandleAtaPassthru12(preq_struct *preq, AhciCmdSlot &slot)
{
    const u8 *cdb = preq->cdb;
    const bool protocol_served =
        cdb[1] == PROTOCOL_PIO_IN || (cdb[1] == PROTOCOL_PIO_OUT && !(cdb[2] & ATA_PASS_THROUGH_FROM_DEVICE));
    if (!protocol_served ||
        (cdb[2] & ~ATA_PASS_THROUGH_FROM_DEVICE) != (ATA_PASS_THROUGH_IN_BLOCKS | ATA_PASS_THROUGH_LENGTH_IN_COUNT))
        return refuse_fields(preq);
    return SubmitATAPassthru12(preq, slot) || refuse_fields(preq);
}

bool AhciHandleAtaPassthru16(preq_struct *preq, AhciCmdSlot &slot)
{
    constexpr u32 REFUSALS_PRINTED = 9;
    static shared<u32> refusals;

    const u8 *cdb = preq->cdb;
    const u8 protocol = cdb[1] & ~ATA_PASS_THROUGH_EXTEND;
    const u8 transfer =
        cdb[2] & (ATA_PASS_THROUGH_CK_COND | ATA_PASS_THROUGH_FROM_DEVICE | ATA_PASS_THROUGH_LENGTH_MASK);
    if ((protocol != PROTOCOL_PIO_IN && protocol != PROTOCOL_PIO_OUT) ||
        transfer != (ATA_PASS_THROUGH_FROM_DEVICE | ATA_PASS_THROUGH_LENGTH_IN_COUNT)) {
        if (const u32 number = ++refusals; number <= REFUSALS_PRINTED)
            UART_Print(0, "Unable to submit ATA Passthru16 (0x85). Byte1=0x%x, Byte2=0x%x. Num=%d\n", cdb[1], cdb[2],
                       number);
        return refuse_fields(preq);
    }
    return SubmitATAPassthru16(preq, slot) || refuse_fields(preq);
}

// ---- Packet devices speak SCSI themselves.

void begin_packet_command(AhciCmdSlot &slot, const u8 (&cdb)[SCSI_MAX_CDB_BYTES], u32 data_bytes)
{
    constexpr u8 PACKET_USES_DMA = 0x01;
    command_fis &fis = begin_ata_command(slot, ATA_PACKET);
    if (data_bytes) {
        fis.features = PACKET_USES_DMA;
        fis.address.set_cylinder(static_cast<u16>(data_bytes));
    }
    memcpy(slot.pAhciCmd->ACMD, cdb, sizeof(cdb));
    slot.header_flags |= HEADER_ATAPI;
}

// The adapter moves no odd number of bytes, and many a page has one. Such an answer comes by way of the command table.
bool has_odd_answer(const preq_struct *preq)
{
    const transfer_description &transfer = preq->physical_transfer;
    return transfer.sg_count == 1 && transfer.sg[0].length % 2 != 0 && !data_goes_to_device(preq) &&
           transfer.sg[0].length <= sizeof(ahci_command_table::buffer);
}

bool SubmitATAPIRequest(preq_struct *preq, AhciCmdSlot &slot)
{
    const transfer_description &transfer = preq->physical_transfer;
    begin_packet_command(slot, preq->cdb, transfer.sg_count ? transfer.bytes_to_transfer : 0);
    if (has_odd_answer(preq)) {
        memset(slot.pAhciCmd->buffer, 0, sizeof(slot.pAhciCmd->buffer));
        receive_into_table(slot);
        return true;
    }
    if (transfer.sg_count == 0 || SetPRDT(slot, preq, data_goes_to_device(preq)))
        return true;

    UART_Print(0, "%s:  Rejecting BAD ATAPI request 0x%x.\n", PAL_DRIVER_NAME, preq->cdb[0]);
    return set_invalid_request(preq);
}

void CompleteATAPIRequest(const AhciCmdSlot &slot)
{
    const preq_struct *preq = slot.pOriginalCmd;
    const sg_element &element = preq->physical_transfer.sg[0];
    if (has_odd_answer(preq))
        memcpy(bytes_at(element.address), slot.pAhciCmd->buffer, element.length);
}

void CompleteATAPISense(const AhciCmdSlot &slot)
{
    set_check_condition(slot.pOriginalCmd);
    memcpy(slot.pOriginalCmd->sense.bytes(), slot.pAhciCmd->buffer, sizeof(fixed_sense));
}

}  // namespace

bool AhciTranslateRequest(AhciPortInfo &port, preq_struct *preq, AhciCmdSlot &slot)
{
    if (port.device.atapi)
        return SubmitATAPIRequest(preq, slot);

    switch (preq->cdb[0]) {
    case SCSI_READ_10:
    case SCSI_READ_16:
        return AhciHandleRead(port, preq, slot);
    case SCSI_WRITE_10:
    case SCSI_WRITE_16:
        return AhciHandleWrite(port, preq, slot);
    case SCSI_VERIFY_10:
    case SCSI_VERIFY_16:
        return SubmitATAReadVerifySectors(preq, slot);
    case SCSI_SYNCHRONIZE_CACHE_10:
    case SCSI_SYNCHRONIZE_CACHE_16:
        return SubmitATAFlush(slot);
    case SCSI_TEST_UNIT_READY:
        return SubmitATACheckPowerMode(slot);
    case SCSI_START_STOP_UNIT:
        return false;
    case SCSI_REQUEST_SENSE:
        // Sense always comes with the command that failed. The firmware only asks in order to see the drive answer.
        return preq->originator_code != ORIG_INTERNAL_COMMAND && set_invalid_request(preq);
    case SCSI_WRITE_LONG_10:
        return AhciHandleWriteLong(preq, slot);
    case SCSI_SERVICE_ACTION_OUT:
        return AhciHandleServiceActionOut(preq, slot);
    case SCSI_WRITE_BUFFER:
        return AhciHandleATADownloadMicrocode(preq, slot);
    case SCSI_ATA_PASS_THROUGH_12:
        return AhciHandleAtaPassthru12(preq, slot);
    case SCSI_ATA_PASS_THROUGH_16:
        return AhciHandleAtaPassthru16(preq, slot);
    case SCSI_INQUIRY:
        return SubmitATAIdentify(slot);
    case SCSI_READ_CAPACITY_10:
        return AhciHandleReadCapacity10(preq, slot);
    case SCSI_SERVICE_ACTION_IN:
        return AhciHandleReadCapacity16(preq, slot);
    case SCSI_MODE_SENSE_6:
        return AhciHandleModeSense(port, preq, slot);
    case SCSI_MODE_SELECT_6:
        return AhciHandleModeSelect(port, preq, slot);
    case SCSI_LOG_SENSE:
        return AhciHandleLogSense(preq, slot);
    default:
        PAL_API_DebugPrint("%s:  Unrecognized SCSI cmd received in SAT layer. Opcode: %x.\n", PAL_DRIVER_NAME,
                           preq->cdb[0]);
        return set_invalid_request(preq);
    }
}

void AhciCompleteRequest(AhciPortInfo &port, AhciCmdSlot &slot)
{
    if (slot.fetching_sense)
        return CompleteATAPISense(slot);
    if (slot.header_flags & HEADER_ATAPI)
        return CompleteATAPIRequest(slot);

    if (is_microcode_download(slot.pAhciCmd->CFIS.command) && port.device.identified) {
        port.device.has_new_microcode = true;
        port.device.last_microcode_time = OS_time_get();
    }

    preq_struct *preq = slot.pOriginalCmd;
    const auto &identify = *reinterpret_cast<const identify_data *>(slot.pAhciCmd->buffer);
    switch (preq->cdb[0]) {
    case SCSI_INQUIRY:
        return CompleteATAInquiry(port, identify, preq);
    case SCSI_READ_CAPACITY_10:
        return CompleteATAReadCapacity(identify, preq);
    case SCSI_SERVICE_ACTION_IN:
        return CompleteATAReadCapacity16(identify, preq);
    case SCSI_MODE_SENSE_6:
        return CompleteATAModeSense(identify, preq);
    case SCSI_MODE_SELECT_6:
        return CompleteATASetFeatures(port, slot);
    case SCSI_LOG_SENSE:
        return CompleteLogSense(port.pReceiveFIS->register_fis, preq);
    }
}

void SubmitATAPISense(AhciCmdSlot &slot)
{
    constexpr u8 SENSE_BYTES_ASKED = 0x40;
    begin_packet_command(slot, {SCSI_REQUEST_SENSE, 0, 0, 0, SENSE_BYTES_ASKED}, SENSE_BYTES_ASKED);
    memset(slot.pAhciCmd->buffer, 0, sizeof(fixed_sense));
    receive_into_table(slot);
    slot.fetching_sense = true;
}

void SubmitATAReadErrorLog(const AhciPortInfo &port, AhciCmdSlot &slot)
{
    command_fis &fis = begin_ata_command(slot, port.device.read_log_dma ? ATA_READ_LOG_DMA_EXT : ATA_READ_LOG_EXT);
    fis.address.set_lba(NCQ_ERROR_LOG);
    fis.count = 1;
    receive_into_table(slot);
}

}  // namespace tarvo
