// The SCSI commands that a SATA disk has no counterpart of, answered from its IDENTIFY data and its SMART verdict.
#include "firmware/ports/pal_ahci/sat_pages.h"

#include <algorithm>
#include <cstring>

#include "firmware/ports/pal_ahci/sat_command.h"
#include "firmware/ports/pal_ahci/sat_outcome.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// ---- The request's buffer

// Answers and parameter lists are short, and lie in the first element.
std::span<u8> buffer_of(preq_struct *preq)
{
    const transfer_description &transfer = preq->physical_transfer;
    if (transfer.sg_count == 0)
        return {};
    return {bytes_at(transfer.sg[0].address), transfer.sg[0].length};
}

// Copies as much as fits, and returns the size of the buffer.
template <typename Answer>
size_t copy_answer(preq_struct *preq, const Answer &answer)
{
    const std::span<u8> buffer = buffer_of(preq);
    if (!buffer.empty())
        memcpy(buffer.data(), &answer, std::min(buffer.size(), sizeof(answer)));
    return buffer.size();
}

// Copies the answer and records how the buffer differed from it. A 36-byte answer in a 96-byte
// buffer gives an underrun with a residual of 60; in a 20-byte buffer it gives an overrun, with
// the first 20 bytes delivered. When the sizes are equal, iop_error stays as it was.
template <typename Answer>
void copy_answer_noting_misfit(preq_struct *preq, const Answer &answer)
{
    const size_t room = copy_answer(preq, answer);
    if (room < sizeof(answer)) {
        preq->iop_error = IOP_DATA_OVERRUN;
    } else if (room > sizeof(answer)) {
        preq->iop_error = IOP_DATA_UNDERRUN;
        preq->iop_residual = static_cast<u32>(room - sizeof(answer));

        // The host learns the residual only from a request that did not end quite well.
        if (preq->originator_code == ORIG_PASS_THROUGH)
            preq->driver_status = STATUS_RECOVERED;
    }
}

// Unlike copy_answer_noting_misfit, this ends a misfit as recovered for every originator. It reads
// iop_error after the copy, so a request must come here with IOP_GOOD in it, or a perfect fit
// would be reported as recovered too.
template <typename Answer>
void CopyDataAndSetStatus(preq_struct *preq, const Answer &answer)
{
    copy_answer_noting_misfit(preq, answer);
    if (preq->iop_error != IOP_GOOD)
        preq->driver_status = STATUS_RECOVERED;
}

// For an answer of which a part is of no use.
template <typename Answer>
void copy_whole_answer(preq_struct *preq, const Answer &answer)
{
    // Too small a buffer gets an error and no bytes at all. A longer one is filled and noted as an
    // underrun.
    if (buffer_of(preq).size() < sizeof(answer))
        set_port_error(preq, IOP_DATA_OVERRUN);
    else
        copy_answer_noting_misfit(preq, answer);
}

// ---- INQUIRY

struct standard_inquiry {
    u8 device_type = SCSI_TYPE_DISK;
    u8 removable = 0;
    u8 version = 5;
    u8 response_format = 2;
    u8 additional_length = 0x38;  // more than is ever returned
    u8 flags[3] = {};
    char vendor[8] = {'A', 'T', 'A', ' ', ' ', ' ', ' ', ' '};
    u8 product[16];
    u8 revision[4];
};
static_assert(sizeof(standard_inquiry) == 36);

// A vital product data page: a four-byte header and the body. The length counts only the body and
// follows from its type: for the list of four supported pages it is 4, and the whole answer is 8
// bytes.
template <u8 Page, typename Body>
struct vpd_page {
    u8 device_type = SCSI_TYPE_DISK;
    u8 page = Page;
    be16 length = sizeof(Body);
    Body body = {};
};

struct naa_designator {
    u8 code_set = 1;  // binary
    u8 type = 3;      // an NAA name of the logical unit
    u8 reserved = 0;
    u8 length = sizeof(name);
    u8 name[8] = {};
    u8 unused[16] = {};
};

struct ata_information {
    u8 reserved_4[4] = {};
    char sat_vendor[8] = "QV";
    char sat_product[16] = "AHCI VX";
    char sat_revision[4] = "1.0";
    u8 signature[20] = {};
    u8 command = ATA_IDENTIFY_DEVICE;
    u8 reserved_57[3] = {};
    identify_data identify = {};
};
static_assert(sizeof(vpd_page<VPD_ATA_INFORMATION, ata_information>) == 572);

// ATA text keeps the first of each two characters in the high byte of a little-endian word, so
// each pair is swapped on the way out: i ^ 1 reads bytes 1, 0, 3, 2 and so on. Bytes must be even,
// or the last step would read beyond the field.
template <size_t Bytes>
void copy_ata_text(u8 (&to)[Bytes], const u8 *words)
{
    for (size_t i = 0; i < Bytes; i++)
        to[i] = words[i ^ 1];
}

// Refuses an INQUIRY because of its page. The field pointer names byte 2 of the CDB, and is
// written after set_invalid_request so that nothing in there can replace it.
void refuse_page_code(preq_struct *preq)
{
    constexpr u8 PAGE_CODE_BYTE = 2;
    set_invalid_request(preq);
    preq->sense.iop_sense_field_pointer = PAGE_CODE_BYTE;
}

void learn_abilities(AhciPortInfo &port, const identify_data &identify)
{
    port.device.identified = true;
    port.device.write_cache = identify.enabled_85 & ID_WRITE_CACHE;
    memcpy(port.device.serial_number, identify.serial_number, sizeof(identify.serial_number));
    port.device.read_log_dma =
        identify.supported_119 & ID_READ_LOG_DMA && identify.sata_capabilities & ID_LOG_DMA_EQUIVALENT;

    // Queueing takes both ends: the disk must offer NCQ and the adapter must support it. The disk
    // reports its depth less one, so a field of 31 means 32 commands; an adapter with 8 slots cuts
    // that to 8. A depth of 0 means that nothing is queued.
    const bool ncq = identify.sata_capabilities & ID_NCQ && port.adapter->capabilities & CAP_SNCQ;
    const u32 depth = std::min<u32>((identify.queue_depth & ID_QUEUE_DEPTH_MASK) + 1, port.adapter->slot_count);
    port.device.queue_depth = ncq ? static_cast<u8>(depth) : 0;
}

void HandleStandardInquiry(const identify_data &identify, preq_struct *preq)
{
    standard_inquiry answer;
    copy_ata_text(answer.product, identify.model_number);

    // Of the eight characters of the revision the last four say most, unless they are blank.
    const u8 *second_half = identify.firmware_revision + sizeof(answer.revision);
    // Blanks can be compared before the bytes are swapped, as swapping two blanks changes nothing.
    // A revision that reads AB12CD34 is reported as CD34, and AB12 followed by four blanks as
    // AB12.
    const bool blank = memcmp(second_half, "    ", sizeof(answer.revision)) == 0;
    copy_ata_text(answer.revision, blank ? identify.firmware_revision : second_half);
    copy_answer_noting_misfit(preq, answer);
}

// This list must be kept in step with the switch in CompleteATAInquiry, which answers just these
// four pages.
void HandleInquirySupportedPages(preq_struct *preq)
{
    CopyDataAndSetStatus(
        preq, vpd_page<VPD_SUPPORTED_PAGES, u8[4]>{
                  .body = {VPD_SUPPORTED_PAGES, VPD_SERIAL_NUMBER, VPD_DEVICE_IDENTIFICATION, VPD_ATA_INFORMATION}});
}

void HandleInquirySerialNumber(const identify_data &identify, preq_struct *preq)
{
    vpd_page<VPD_SERIAL_NUMBER, u8[sizeof(identify.serial_number)]> answer;
    copy_ata_text(answer.body, identify.serial_number);
    CopyDataAndSetStatus(preq, answer);
}

void HandleInquiryDeviceIdPg83(const identify_data &identify, preq_struct *preq)
{
    // The name counts only if the disk both supports it and has it enabled, so both words must
    // carry the bit. Without it the page is refused in the same way as an unknown one.
    if (!(identify.supported_84 & identify.enabled_87 & ID_WORLD_WIDE_NAME)) {
        UART_Print(0, "%s:  Unhandled version of HandleInquiryDeviceIdPg83. WWN not supported on this drive.\n",
                   PAL_DRIVER_NAME);
        DBGBREAKPOINT();
        return refuse_page_code(preq);
    }
    vpd_page<VPD_DEVICE_IDENTIFICATION, naa_designator> answer;
    copy_ata_text(answer.body.name, identify.world_wide_name);
    CopyDataAndSetStatus(preq, answer);
}

void HandleInquiryAtaPageInfoPg89(const identify_data &identify, preq_struct *preq)
{
    vpd_page<VPD_ATA_INFORMATION, ata_information> answer;
    answer.body.identify = identify;
    CopyDataAndSetStatus(preq, answer);
}

// ---- READ CAPACITY

constexpr u8 CDB_PMI = 0x01;

// IDENTIFY gives a count of sectors and SCSI wants the address of the last one, so 1,000 sectors
// give 999. The 48-bit count is used only where that feature is enabled; the 28-bit field can't
// hold the size of a larger disk.
u64 last_block_of(const identify_data &identify)
{
    return (identify.enabled_86 & ID_48_BIT ? identify.sectors_48.get() : identify.sectors_28.get()) - 1;
}

// ---- Mode pages

constexpr u8 CDB_DBD = 0x08;
constexpr u8 CDB_PF = 0x10;
constexpr u8 CACHING_WCE = 0x04;
constexpr u8 CONTROL_D_SENSE = 0x04;
constexpr u8 ENABLE_WRITE_CACHE = 0x02, DISABLE_WRITE_CACHE = 0x82;  // of SET FEATURES

// A mode parameter header, one block descriptor, and the start of a page. The rest of both pages is zero.
struct mode_parameters {
    u8 data_length;
    u8 medium_type;
    u8 device_specific;
    u8 descriptor_length;
    u8 density_and_blocks[5];
    be24 block_bytes;
    u8 page;
    u8 page_length;
    u8 page_flags;
};
// 4 bytes of header, 8 of block descriptor and the first 3 of the page. AhciHandleModeSelect lays
// this over the host's bytes, so padding would shift each field after it.
static_assert(sizeof(mode_parameters) == 15);

constexpr u8 BLOCK_DESCRIPTOR_BYTES = 8;
constexpr u8 CACHING_PAGE_LENGTH = 0x12;
constexpr u8 CONTROL_PAGE_LENGTH = 0x0A;
constexpr u8 MAX_MODE_DATA_BYTES = 66;

bool AhciHandleModeSenseControlPage(const AhciPortInfo &port, preq_struct *preq)
{
    const size_t room = buffer_of(preq).size();
    // Takes a single element of 1 to 66 bytes. Within that range a short buffer gets the beginning
    // of the answer without an error.
    if (room == 0 || room > MAX_MODE_DATA_BYTES || preq->physical_transfer.sg_count != 1)
        return set_invalid_request(preq);

    // The page's length leaves out its own two leading bytes, and mode_parameters already holds
    // the first of the 10 that follow, so 9 remain. The answer is 15 + 9 = 24 bytes, and its
    // data_length of 23 leaves out the length byte itself.
    struct {
        mode_parameters start;
        u8 rest[CONTROL_PAGE_LENGTH - 1];
    } answer = {};
    answer.start.data_length = sizeof(answer) - 1;
    answer.start.descriptor_length = BLOCK_DESCRIPTOR_BYTES;
    answer.start.page = MODE_PAGE_CONTROL;
    answer.start.page_length = CONTROL_PAGE_LENGTH;
    answer.start.page_flags = port.device.descriptor_sense ? CONTROL_D_SENSE : 0;
    copy_answer(preq, answer);
    return false;
}

// ---- Log pages

constexpr u8 LOG_CUMULATIVE_VALUES = 0x40;
constexpr u8 LOG_PAGE_SUPPORTED = 0x00;
constexpr u8 LOG_PAGE_EXCEPTIONS = 0x2F;

constexpr u8 SMART_RETURN_STATUS = 0xDA;
constexpr u16 SMART_HEALTHY = 0xC24F;  // also the key without which a disk refuses a SMART command
constexpr u16 SMART_THRESHOLD_EXCEEDED = 0x2CF4;
constexpr u8 ASCQ_GENERAL_DRIVE_FAILURE = 0x10;

struct supported_log_pages {
    u8 page = LOG_PAGE_SUPPORTED;
    u8 subpage = 0;
    be16 length = 1;
    u8 pages[256] = {LOG_PAGE_EXCEPTIONS};
};

struct exceptions_log_page {
    u8 page = LOG_PAGE_EXCEPTIONS;
    u8 subpage = 0;
    be16 length = 12;
    be16 parameter = 0;
    u8 control = 0;
    u8 parameter_length = 8;
    u8 asc = 0;
    u8 ascq = 0;
    u8 rest[14] = {};
};
static_assert(sizeof(exceptions_log_page) == 24);

// Asks the disk for its own verdict. The cylinder registers carry the key on the way out; a
// healthy disk leaves it there, a failing one puts the other value in its place, and
// CompleteLogSense reads which it was.
bool SubmitATASmartReturnStatus(AhciCmdSlot &slot)
{
    command_fis &fis = begin_ata_command(slot, ATA_SMART);
    fis.features = SMART_RETURN_STATUS;
    fis.address.set_cylinder(SMART_HEALTHY);
    return true;
}

}  // namespace

bool SubmitATAIdentify(AhciCmdSlot &slot)
{
    constexpr u8 DEVICE_OBSOLETE_BIT = 0x20;
    begin_ata_command(slot, ATA_IDENTIFY_DEVICE).address.device = DEVICE_OBSOLETE_BIT;
    // The host asked for something else than these data, so a completion routine first turns them
    // into its answer.
    receive_into_table(slot);
    return true;
}

void CompleteATAInquiry(AhciPortInfo &port, const identify_data &identify, preq_struct *preq)
{
    const u8 page = preq->cdb[2];
    // With byte 1 at zero this is a standard INQUIRY, in which a page code has no place. Only this
    // branch teaches the port, so a host that asks just for VPD pages leaves the queue depth as it
    // was.
    if (preq->cdb[1] == 0) {
        if (page != 0) {
            set_invalid_request(preq);
            return;
        }
        learn_abilities(port, identify);
        return HandleStandardInquiry(identify, preq);
    }

    switch (page) {
    case VPD_SUPPORTED_PAGES:
        return HandleInquirySupportedPages(preq);
    case VPD_SERIAL_NUMBER:
        return HandleInquirySerialNumber(identify, preq);
    case VPD_DEVICE_IDENTIFICATION:
        return HandleInquiryDeviceIdPg83(identify, preq);
    case VPD_ATA_INFORMATION:
        return HandleInquiryAtaPageInfoPg89(identify, preq);
    default:
        UART_Print(0, "%s:  Unhandled Inquiry Page Code 0x%x in Scsi to ATA Translation layer.\n", PAL_DRIVER_NAME,
                   page);
        DBGBREAKPOINT();
        return refuse_page_code(preq);
    }
}

bool AhciHandleReadCapacity10(preq_struct *preq, AhciCmdSlot &slot)
{
    const u8 *cdb = preq->cdb;
    if (load_be32(&cdb[2]) != 0 || cdb[8] & CDB_PMI)
        return set_invalid_request(preq);
    return SubmitATAIdentify(slot);
}

void CompleteATAReadCapacity(const identify_data &identify, preq_struct *preq)
{
    // A last block that doesn't fit is reported as 0xFFFFFFFF, which tells the host to ask with
    // READ CAPACITY(16).
    const u32 last_block = identify.sectors_48 > UINT32_MAX ? UINT32_MAX : static_cast<u32>(last_block_of(identify));
    copy_whole_answer(preq, capacity_10{last_block, ATA_SECTOR_BYTES});
}

bool AhciHandleReadCapacity16(preq_struct *preq, AhciCmdSlot &slot)
{
    const u8 *cdb = preq->cdb;
    if ((cdb[1] & SCSI_SERVICE_ACTION_MASK) != SCSI_SA_READ_CAPACITY_16 || load_be64(&cdb[2]) != 0 || cdb[14] & CDB_PMI)
        return set_invalid_request(preq);
    return SubmitATAIdentify(slot);
}

void CompleteATAReadCapacity16(const identify_data &identify, preq_struct *preq)
{
    capacity_16 answer = {};
    answer.last_block = last_block_of(identify);
    // The disk counts its logical sector in 16-bit words, so 2,048 words are 4,096 bytes. A field
    // of zero stands for the usual size.
    answer.block_bytes = identify.words_per_sector ? 2 * identify.words_per_sector : ATA_SECTOR_BYTES;
    answer.physical_exponent = identify.sector_sizes & ID_PHYSICAL_EXPONENT_MASK;

    // ATA says where block 0 lies in its physical sector; SCSI asks for the first block that begins one.
    const u32 blocks_per_sector = 1u << answer.physical_exponent;
    // With an exponent of 3 there are 8 blocks to a physical sector. If block 0 is the second of
    // them, at offset 1, the first aligned block is 8 - 1 = 7. An offset of zero leaves the field
    // at zero.
    if (const u32 offset = identify.alignment & ID_ALIGNMENT_MASK)
        answer.lowest_aligned_block = (blocks_per_sector - offset % blocks_per_sector) & ID_ALIGNMENT_MASK;
    copy_answer_noting_misfit(preq, answer);
}

bool AhciHandleModeSense(const AhciPortInfo &port, preq_struct *preq, AhciCmdSlot &slot)
{
    // Byte 2 is compared whole, so its upper two bits must be zero: a request for default, saved
    // or changeable values is refused. So is one that wants no block descriptor, since both
    // answers contain one.
    const bool with_descriptor = !(preq->cdb[1] & CDB_DBD);
    if (with_descriptor && preq->cdb[2] == MODE_PAGE_CACHING)
        return SubmitATAIdentify(slot);
    if (with_descriptor && preq->cdb[2] == MODE_PAGE_CONTROL)
        return AhciHandleModeSenseControlPage(port, preq);
    return set_invalid_request(preq);
}

void CompleteATAModeSense(const identify_data &identify, preq_struct *preq)
{
    const std::span<u8> buffer = buffer_of(preq);
    // Only 15 bytes are copied below. Clearing the buffer first makes the remainder read as zero
    // instead of whatever the memory held.
    std::fill(buffer.begin(), buffer.end(), 0);

    mode_parameters answer = {};
    answer.data_length = MAX_MODE_DATA_BYTES - 1;
    answer.descriptor_length = BLOCK_DESCRIPTOR_BYTES;
    answer.block_bytes = ATA_SECTOR_BYTES;
    answer.page = MODE_PAGE_CACHING;
    answer.page_length = CACHING_PAGE_LENGTH;
    if (identify.enabled_85 & ID_WRITE_CACHE)
        answer.page_flags = CACHING_WCE;
    copy_answer(preq, answer);
}

bool AhciHandleModeSelect(AhciPortInfo &port, preq_struct *preq, AhciCmdSlot &slot)
{
    const std::span<u8> buffer = buffer_of(preq);
    // The list ends at the shorter of the CDB's length and the buffer. The size test must come
    // before the cast, through which fields of all 15 bytes can be read.
    const size_t length = std::min<size_t>(preq->cdb[4], buffer.size());
    if (!(preq->cdb[1] & CDB_PF) || length < sizeof(mode_parameters))
        return set_invalid_request(preq);

    const auto &parameters = *reinterpret_cast<const mode_parameters *>(buffer.data());
    if (parameters.medium_type != 0)
        return set_invalid_request(preq);
    if (parameters.page == MODE_PAGE_CACHING)
        return SubmitATASetFeatures(slot, parameters.page_flags & CACHING_WCE);
    if (parameters.page != MODE_PAGE_CONTROL)
        return set_invalid_request(preq);

    if (parameters.page_flags & CONTROL_D_SENSE)
        port.device.descriptor_sense = true;
    return false;
}

bool SubmitATASetFeatures(AhciCmdSlot &slot, bool write_cache)
{
    begin_ata_command(slot, ATA_SET_FEATURES).features = write_cache ? ENABLE_WRITE_CACHE : DISABLE_WRITE_CACHE;
    return true;
}

void CompleteATASetFeatures(AhciPortInfo &port, const AhciCmdSlot &slot)
{
    // The setting is taken from the command that the slot still holds, so the slot must not be
    // reused before this has run.
    port.device.write_cache = slot.pAhciCmd->CFIS.features == ENABLE_WRITE_CACHE;
}

bool AhciHandleLogSense(preq_struct *preq, AhciCmdSlot &slot)
{
    if (preq->cdb[2] == (LOG_CUMULATIVE_VALUES | LOG_PAGE_EXCEPTIONS))
        return SubmitATASmartReturnStatus(slot);
    if (preq->cdb[2] != (LOG_CUMULATIVE_VALUES | LOG_PAGE_SUPPORTED))
        return set_invalid_request(preq);
    copy_answer(preq, supported_log_pages{});
    return false;
}

void CompleteLogSense(const ata_outcome &smart_status, preq_struct *preq)
{
    exceptions_log_page answer;
    const u16 verdict = smart_status.address.cylinder();
    if (verdict == SMART_THRESHOLD_EXCEEDED) {
        answer.asc = ASC_FAILURE_PREDICTED;
        answer.ascq = ASCQ_GENERAL_DRIVE_FAILURE;
    } else if (verdict != SMART_HEALTHY) {
        UART_Print(0, "%s:  Complete Log Sense unsupported response in Received FIS.\n", PAL_DRIVER_NAME);
        set_invalid_request(preq);
    }
    copy_answer(preq, answer);
}

}  // namespace tarvo
