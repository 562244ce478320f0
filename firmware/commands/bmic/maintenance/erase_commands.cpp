// ERASE and SENSE_ERASE.
#include "firmware/commands/bmic/maintenance/erase_commands.h"

#include "firmware/base/checksum.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/erase/sanitize_watch.h"
#include "firmware/commands/bmic/disks_meant.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/drives/hooks.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Fetches one of the request's two lists.
template <size_t Most>
bool fetch_words(logical_request *lreq, le16 (&words)[Most], u32 offset, u16 count, const char *kind, const char *array,
                 const char *devices)
{
    const u64 end = u64{offset} + count * sizeof(le16);
    if (count > Most) {
        sob_error("max %s devices invalid (%u > %zu)\n", kind, count, Most);
        return false;
    }
    if (end > command_data_bytes(lreq)) {
        sob_error("offset to %s array + max %s devices index bigger than buffer (idx=%lu, buff_sz=%lu)\n", array,
                  devices, end, command_data_bytes(lreq));
        return false;
    }
    if (count != 0)
        MEM_SGHostCopy(lreq, words, count * u32{sizeof(le16)}, offset, SGCOPY_FROM_HOST | SGCOPY_DIRECT);
    return true;
}

bool fetch_request(logical_request *lreq, erase_buffer &request)
{
    if (command_data_bytes(lreq) <= sizeof(erase_header)) {
        sob_error("buffer from host is too small (%lu <= %zu)\n", command_data_bytes(lreq), sizeof(erase_header));
        return false;
    }
    const auto header = fetch_command_data<erase_header>(lreq);
    if (!fetch_words(lreq, request.drives, header.drives_offset, header.drive_count, "phys", "PDES", "physical") ||
        !fetch_words(lreq, request.units, header.units_offset, header.unit_count, "logical", "LDES", "logical"))
        return false;
    if (!is_buffer_zero(request.units, sizeof(request.units))) {
        sob_error("logical unit erase is not supported by this FW\n");
        return false;
    }
    return true;
}

// A method that a drive lacks refuses the whole request, before any other drive has been touched.
bool methods_are_supported(const erase_buffer &request)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const erase_word asked = {request.drives[drive]};
        if (asked.action() == erase_action::start && asked.is_sanitize() && !supports_sanitize(drive, asked))
            return false;
    }
    return true;
}

[[nodiscard]] request_status start(unsigned drive, erase_word asked)
{
    if (!may_start_erase(drive)) {
        const drive_parms &params = drive_params[drive];
        if (!params.drive_present && params.sanitize_type == SANITIZE_TYPE_NONE && !holds_volume_data(drive))
            erase_begin(drive, asked.ended(erase_state::failed, ERASE_DRIVE_FAILED));
        return STATUS_INVALID;
    }
    if (asked.is_sanitize())
        return start_sanitize(drive, asked);
    queue_erase(drive, asked);
    return STATUS_GOOD;
}

[[nodiscard]] request_status stop(unsigned drive)
{
    if (drive_params[drive].sanitize_type != SANITIZE_TYPE_NONE) {
        sob_error("D%03u already running sanitize -- cannot abort\n", drive);
        return STATUS_INVALID;
    }
    stop_or_clear_erase(drive);
    return STATUS_GOOD;
}

}  // namespace

handler_result bmic_erase_invoke(logical_request *lreq)
{
    erase_buffer request;
    if (!fetch_request(lreq, request) || !methods_are_supported(request))
        return finish_command(lreq, STATUS_INVALID);

    const disks_meant meant = disks_in_their_bays();
    background_suspend();
    wait_for_earlier_host_requests(lreq);  // later ones may go on: no volume has these drives
    request_status status = STATUS_GOOD;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const erase_word asked = {request.drives[drive]};
        if (asked.action() == erase_action::start)
            status = worse_status(status, is_still_there(meant, drive) ? start(drive, asked) : STATUS_INVALID);
        else if (asked.action() == erase_action::stop_or_clear)
            status = worse_status(status, stop(drive));
    }
    background_resume();
    return finish_command(lreq, status);
}

handler_result bmic_erase_sense(logical_request *lreq)
{
    erase_buffer reply;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        reply.drives[drive] = erase_adjust_percent_complete(erase_word_of(drive)).bits;
    return finish_with_reply(lreq, reply);
}

}  // namespace tarvo
