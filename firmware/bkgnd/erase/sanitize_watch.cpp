// A sanitize is complete only when its own disk answers that it is ready. After a restart a disk that is ready is
// believed if the record says that it was sanitizing, so a failure is saved before the disk is told to forget it.
#include "firmware/bkgnd/erase/sanitize_watch.h"

#include "firmware/bkgnd/discovery/hot_plug.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/identify.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/records/events/health_log.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/ris/replacement.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// By sanitize_method.
constexpr struct {
    const char *name;
    sanitize_flags support;
    sanitize_kind type;
} METHODS[] = {
    {"crypto erase", SANITIZE_SUPPORT_CRYPTO_ERASE, SANITIZE_TYPE_CRYPTO_ERASE},
    {"block erase", SANITIZE_SUPPORT_BLOCK_ERASE, SANITIZE_TYPE_BLOCK_ERASE},
    {"overwrite", SANITIZE_SUPPORT_OVERWRITE, SANITIZE_TYPE_OVERWRITE},
};

u32 poll_period_ticks(sanitize_kind type)
{
    if (type == SANITIZE_TYPE_CRYPTO_ERASE)
        return 1;
    return type == SANITIZE_TYPE_BLOCK_ERASE ? TICKS_PER_SECOND : TICKS_PER_MINUTE;
}

void announce(const char *what, unsigned drive)
{
    UART_Print(0, "%s on D%03u\n", what, drive);
    log_zhl_event(ZHL_SANITIZE, ZHL_INFORMATION, "%s on D%03u", what, drive);
}

void erase_post_sanitizing(unsigned drive)
{
    const erase_word word = erase_word_of(drive);
    erase_clear_sanitize_params(drive);
    if (!drive_params[drive].drive_present)
        return;

    restart_drive(drive, XRRAM_buffer(IDENTIFY_BUFFER_SECTORS));
    if (word.fails_drive()) {
        sob_info("Failing D%03u after sanitizing as per setting\n", drive);
        fail_drive(drive, nullptr, FAIL_AFTER_ERASE);
    } else {
        sob_info("Placing D%03u offline after sanitizing as per setting\n", drive);
        drive_go_offline(drive, OFFLINE_FOR_ERASE);
    }
    update_dev_tbl_in_ris(drive);
    save_ris_needed = global_ris != nullptr;
    if (word.state() == erase_state::complete)
        announce("Sanitize complete", drive);
}

void leave_failure(unsigned drive)
{
    save_erase_words();
    // A drive that stays in the state doesn't come through the restart that follows.
    (void)invoke_scsi_sanitize(drive, SANITIZE_TYPE_FAILED);
    UART_Print(0, "Sanitize exit failure state on D%03u\n", drive);
    erase_post_sanitizing(drive);
}

void poll(unsigned drive)
{
    const pooled_logical lreq;
    const sanitize_answer answer = ask_about_sanitize(lreq, drive);
    const std::optional<unsigned> percent =
        answer == sanitize_answer::in_progress ? sanitize_percent(lreq, drive) : std::nullopt;
    {
        // The disk may have left while it was asked.
        interrupts_off lock;
        const erase_word word = erase_word_of(drive);
        if (!is_drive_sanitizing(drive))
            return;
        if (percent)
            set_erase_word(drive, word.with_percent(*percent));
        else if (answer == sanitize_answer::failed)
            set_sanitize_failed(drive);
        else if (answer == sanitize_answer::ready)
            set_erase_word(drive, word.ended(erase_state::complete, ERASE_DONE));
    }
    if (answer == sanitize_answer::ready)
        erase_post_sanitizing(drive);
}

}  // namespace

bool supports_sanitize(unsigned drive, erase_word asked)
{
    if (asked.method() == sanitize_method::unknown)
        sob_error("Bad sanitize type selected (%02X)\n", code_of(asked.method()));
    else if (const auto &method = METHODS[code_of(asked.method())];
             !drive_params[drive].sanitize_support.has(method.support))
        sob_error("D%03u does not support %s sanitize\n", drive, method.name);
    else
        return true;
    return false;
}

request_status start_sanitize(unsigned drive, erase_word asked)
{
    // Offline first, so that no volume takes a spare that has begun.
    const sanitize_kind type = METHODS[code_of(asked.method())].type;
    erase_begin(drive, asked.ended(erase_state::failed, ERASE_DRIVE_FAILED));
    drive_go_offline(drive, OFFLINE_FOR_ERASE);
    update_dev_tbl_in_ris(drive);

    // Saving the record without the spare can take long: by now another disk may be in its place.
    if (!drive_params[drive].drive_present || erase_word_of(drive).state() == erase_state::none) {
        sob_error("D%03u has left before it was sanitized\n", drive);
        return STATUS_INVALID;
    }
    const request_status status = invoke_scsi_sanitize(drive, type);
    if (status_failed(status)) {
        announce("Failed to start sanitize", drive);
        sob_error("D%03u failed to start sanitizing\n", drive);
        drive_go_online(drive);
    } else {
        set_drive_sanitizing(drive, type);
        drive_params[drive].last_sanitize_poll_time = OS_time_get();
        announce("Sanitize started", drive);
    }
    save_erase_words();
    return status;
}

void watch_sanitizing_drives(u32 now)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        drive_parms &params = drive_params[drive];
        if (is_drive_sanitizing(drive) &&
            now - params.last_sanitize_poll_time > poll_period_ticks(params.sanitize_type)) {
            params.last_sanitize_poll_time = now;
            poll(drive);
        }
        if (params.sanitize_type == SANITIZE_TYPE_FAILED)
            leave_failure(drive);
    }
}

}  // namespace tarvo
