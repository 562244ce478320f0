// The commands with which a sanitize is offered, started and watched.
#include "firmware/drives/drive/sanitize.h"

#include "firmware/base/arithmetic.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/vendor_pages.h"
#include "firmware/protocol/devices/sanitize.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/events/health_log.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {
namespace {

constexpr unsigned READY_TESTS = 4;
constexpr u32 SUPPORT_BUFFER_BYTES = 2 * BLOCK_BYTES;

sanitize_method method_of(sanitize_kind type)
{
    switch (type) {
    case SANITIZE_TYPE_OVERWRITE:
        return sanitize_method::overwrite;
    case SANITIZE_TYPE_BLOCK_ERASE:
        return sanitize_method::block_erase;
    case SANITIZE_TYPE_CRYPTO_ERASE:
        return sanitize_method::crypto_erase;
    default:
        return sanitize_method::unknown;
    }
}

// Overwriting doesn't reach all cells of a solid-state drive, and a disk has no blocks to erase.
sanitize_flags methods_that_suit(unsigned drive, bool overwrite, bool block_erase, bool crypto_erase)
{
    return bit_if(overwrite && !drive_is_ssd(drive), SANITIZE_SUPPORT_OVERWRITE) |
           bit_if(block_erase && drive_is_ssd(drive), SANITIZE_SUPPORT_BLOCK_ERASE) |
           bit_if(crypto_erase, SANITIZE_SUPPORT_CRYPTO_ERASE);
}

// Nothing when the drive has no such page.
std::optional<sanitize_flags> update_sanitize_support_from_vpd(logical_request *lreq, unsigned drive, u8 *buffer)
{
    const auto &page = *reinterpret_cast<const vpd_sanitize_offer *>(buffer);
    if (!drive_read_vpd_page(lreq, drive, VPD_DRIVE_VENDOR, buffer, BLOCK_BYTES) ||
        sizeof(page.header) + page.header.length < sizeof(page))
        return std::nullopt;

    const sanitize_flags methods = methods_that_suit(drive, page.methods & page.OVERWRITE,
                                                     page.methods & page.BLOCK_ERASE, page.methods & page.CRYPTO_ERASE);
    for (size_t i = 0; methods && i < std::size(page.time_estimates); i++)
        drive_params[drive].sanitize_time_estimates[i] = page.time_estimates[i].get();
    return methods ? methods | SANITIZE_SUPPORT_FROM_VPD : methods;
}

bool drive_supports_sanitize_service_SAS(const drive_commands &commands, u8 action)
{
    const auto &reply = commands.as<command_support>();
    *reinterpret_cast<report_opcode_cdb *>(commands.physical->cdb) = {
        .requested_opcode = SCSI_SANITIZE, .requested_action = action, .allocation_length = sizeof(reply)};
    return status_succeeded(commands.fetch(SCSI_MAINTENANCE_IN, sizeof(reply))) && reply.is_supported() &&
           reply.usage[0] == SCSI_SANITIZE;
}

sanitize_flags sense_sanitize_support_SAS(const drive_commands &commands)
{
    const bool overwrite = drive_supports_sanitize_service_SAS(commands, SANITIZE_OVERWRITE);
    const bool block_erase = drive_supports_sanitize_service_SAS(commands, SANITIZE_BLOCK_ERASE);
    return methods_that_suit(commands.drive, overwrite, block_erase,
                             drive_supports_sanitize_service_SAS(commands, SANITIZE_CRYPTO_ERASE));
}

sanitize_flags sense_sanitize_support_SATA(const drive_commands &commands)
{
    const auto &page = commands.as<vpd_ata_information>();
    const bool read = status_succeeded(commands.fetch(op::vpd_page(VPD_ATA_INFORMATION), sizeof(page)));
    const u16 word = read ? page.word[ID_SANITIZE].get() : 0;
    return methods_that_suit(commands.drive, word & ID_OVERWRITE, word & ID_BLOCK_ERASE, word & ID_CRYPTO_SCRAMBLE);
}

}  // namespace

bool is_drive_sanitizing(unsigned drive)
{
    const sanitize_kind type =
        drive < PALMGR.MaxDrivesOnCtlr ? drive_params[drive].sanitize_type.get() : SANITIZE_TYPE_NONE;
    return type != SANITIZE_TYPE_NONE && type != SANITIZE_TYPE_FAILED && !drive_params[drive].non_disk_device_present;
}

bool erase_kcq_sanitize_in_progress(u8 key, u8 asc, u8 ascq)
{
    return key == SENSE_NOT_READY && asc == ASC_NOT_READY && ascq == ASCQ_SANITIZE_IN_PROGRESS;
}

void set_drive_sanitizing(unsigned drive, sanitize_kind type)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    drive_go_offline(drive, OFFLINE_FOR_ERASE);

    // A drive that is only arriving is not present yet, so it has been passed over. It must not be started either.
    params.offline = params.init_failure_reason = OFFLINE_FOR_ERASE;
    const erase_word kept = {static_cast<u16>(erase_word_of(drive).bits & erase_word::FAIL_DRIVE_AFTERWARDS)};
    params.sanitize_type = type;
    params.drive_present = 0;
    erase_begin(drive, kept.with(erase_state::running).with_pattern(ERASE_PATTERN_SANITIZE).with(method_of(type)));
}

void set_sanitize_failed(unsigned drive)
{
    interrupts_off lock;
    drive_params[drive].sanitize_type = SANITIZE_TYPE_FAILED;
    set_erase_word(drive, erase_word_of(drive).ended(erase_state::failed, ERASE_DRIVE_FAILED));
    UART_Print(0, "D%03u failed while sanitizing\n", drive);
    log_zhl_event(ZHL_SANITIZE, ZHL_CAUTION, "D%03u failed while sanitizing", drive);
}

void erase_clear_sanitize_params(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    if (params.sanitize_type.exchange(SANITIZE_TYPE_NONE) != SANITIZE_TYPE_NONE)
        params.drive_present = 1;
    params.last_sanitize_poll_time = 0;
    for (shared<u16> &estimate : params.sanitize_time_estimates)
        estimate = 0;
}

void check_drive_sanitizing(logical_request *lreq, unsigned drive)
{
    drive_parms &params = drive_params[drive];
    if (!is_sas_or_sata(pal_device(drive)))
        return;

    const sanitize_answer answer = ask_about_sanitize(lreq, drive);
    if (answer != sanitize_answer::in_progress && answer != sanitize_answer::failed)
        return;
    params.sanitize_support = SANITIZE_SUPPORT_UNKNOWN;
    set_drive_sanitizing(drive, SANITIZE_TYPE_RESUMED);
    if (answer == sanitize_answer::failed)
        return set_sanitize_failed(drive);
    UART_Print(0, "Sanitize resumed on D%03u\n", drive);
    log_zhl_event(ZHL_SANITIZE, ZHL_INFORMATION, "Sanitize resumed on D%03u", drive);
}

void update_sanitize_support(logical_request *lreq, unsigned drive)
{
    if (!is_sas_or_sata(pal_device(drive)))
        return;

    // From SHRAM, because host writes that wait for a scan may hold all of XRRAM.
    const owned_buffer buffer = SHRAM_buffer(SUPPORT_BUFFER_BYTES);
    std::optional<sanitize_flags> methods = update_sanitize_support_from_vpd(lreq, drive, buffer);
    if (!methods) {
        const drive_commands commands(drive, lreq, buffer);
        methods = pal_device(drive).DeviceType == PAL_DEV_SAS ? sense_sanitize_support_SAS(commands)
                                                              : sense_sanitize_support_SATA(commands);
    }
    drive_params[drive].sanitize_support = *methods ? *methods : SANITIZE_SUPPORT_NONE;
}

request_status invoke_scsi_sanitize(unsigned drive, sanitize_kind type)
{
    const owned_buffer buffer = SHRAM_buffer(sizeof(sanitize_overwrite_list));
    const drive_commands commands(drive, get_thread_logical(), buffer);
    switch (type) {
    case SANITIZE_TYPE_OVERWRITE:
        commands.as<sanitize_overwrite_list>() = {};
        return commands.send(op::sanitize(SANITIZE_IMMED | SANITIZE_OVERWRITE), sizeof(sanitize_overwrite_list));
    case SANITIZE_TYPE_BLOCK_ERASE:
        return commands.send(op::sanitize(SANITIZE_IMMED | SANITIZE_BLOCK_ERASE));
    case SANITIZE_TYPE_CRYPTO_ERASE:
        return commands.send(op::sanitize(SANITIZE_IMMED | SANITIZE_CRYPTO_ERASE));
    case SANITIZE_TYPE_FAILED:
        return commands.send(op::sanitize(SANITIZE_IMMED | SANITIZE_EXIT_FAILURE_MODE));
    default:
        UART_Print(0, "%s: unspecified sanitize type=%X to D%03u\n", __func__, type, drive);
        return STATUS_INVALID;
    }
}

// The errors that are looked for here would make the Error task fail the drive, so it is kept out.
sanitize_answer ask_about_sanitize(logical_request *lreq, unsigned drive)
{
    const drive_commands commands(drive, lreq);
    for (unsigned attempt = 0; attempt < READY_TESTS; attempt++) {
        lreq->request_type = RT_NO_RECOVERY;
        if (!status_failed(commands.send(internal_op(SCSI_TEST_UNIT_READY).with(INTERNAL_KEEP_REQUEST_TYPE))))
            return sanitize_answer::ready;

        const sense_info sense = commands.sense();
        if (erase_kcq_sanitize_in_progress(sense.key, sense.asc, sense.ascq))
            return sanitize_answer::in_progress;
        if (sense.key == SENSE_MEDIUM_ERROR && sense.asc == ASC_MEDIUM_FORMAT_CORRUPTED &&
            sense.ascq == ASCQ_SANITIZE_FAILED)
            return sanitize_answer::failed;
        if (sense.key == SENSE_NOT_READY || commands.iop_error() == IOP_COMMAND_TIMEOUT)
            break;
    }
    return sanitize_answer::none;
}

std::optional<unsigned> sanitize_percent(logical_request *lreq, unsigned drive)
{
    const owned_buffer buffer = SHRAM_buffer(sizeof(fixed_sense));
    const drive_commands commands(drive, lreq, buffer);
    const fixed_sense &sense = commands.as<fixed_sense>();
    if (status_failed(commands.fetch(SCSI_REQUEST_SENSE, sizeof(sense), retry::once)) ||
        !erase_kcq_sanitize_in_progress(sense.key & SENSE_KEY_MASK, sense.asc, sense.ascq))
        return std::nullopt;
    return load_be16(&sense.key_specific[1]) * 100u >> 16;
}

}  // namespace tarvo
