// An erase runs with the drive's cache on, so a block counts as erased only once a flush has followed its write. That
// is done at least at each whole percent, and whatever casts doubt on the cache goes back to the last flush. Before
// every write the disk is checked to be the one that was meant.
#include "firmware/bkgnd/erase/erase.h"

#include <algorithm>
#include <cstdio>

#include "firmware/drives/drive/cache_epoch.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/failed_drive_record.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/retry.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/ris/destroy_ris.h"
#include "firmware/volumes/ris/replacement.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u32 STEP_BLOCKS = 256;
constexpr u32 MOST_UNFLUSHED_BLOCKS = 256 * STEP_BLOCKS;
constexpr u8 RETRIES = 10;
constexpr u32 LONGEST_PAUSE_S = 12;  // a second less for each retry that is left
constexpr u32 SAVE_PERIOD_TICKS = 10 * TICKS_PER_MINUTE;

// Only for the background task, or for whoever has suspended it.
struct erase_cursor {
    u64 next_block = 0;
    u32 cache_epoch = 0;  // of the writes since the last flush

    // The retries are given back only beyond the block that failed: after a failed flush the writes before it succeed.
    u8 EraseRetry = RETRIES;
    u64 failed_at = 0;
    u32 EraseRetryInterval = 0;  // when the pause ends, while fewer than RETRIES are left
} cursors[MAX_DRIVES];

bool is_running(unsigned drive)
{
    const erase_word word = erase_word_of(drive);
    return word.state() == erase_state::running && !word.is_sanitize() && !is_device_scan_in_progress();
}

// ---- At a start

void resume_unit(unsigned unit)
{
    const erase_word word = {unit_in_use(unit) ? get_logical_data(unit)->erase.get() : u16{0}};
    const bool known = erase_pending(unit);
    set_erase_word_of_unit(unit, word);
    if (!word.is_under_way() || known)
        return;
    UART_Print(0, "Resuming erase on U%02u\n", unit);
    for (unsigned drive : bits_in(member_mask(get_logical_data(unit))))
        pdd[drive].reset_seen = true;
}

bool is_recorded_disk(unsigned drive)
{
    interrupts_off lock;
    return is_same_disk(global_ris, drive, drive);
}

void resume_drive(unsigned drive)
{
    erase_word word = {global_ris->disk.erase[drive]};
    const erase_word known = erase_word_of(drive);

    // What identification has found out, or what was begun before there was a record, is the newer.
    if (known.state() != erase_state::none) {
        const bool same_sanitize = known.is_sanitize() && word.is_sanitize() && is_recorded_disk(drive);
        return set_erase_word(
            drive, {static_cast<u16>(known.bits | (same_sanitize ? word.bits & word.FAIL_DRIVE_AFTERWARDS : 0))});
    }
    if (!drive_params[drive].drive_present || !is_recorded_disk(drive) || holds_volume_data(drive))
        return erase_begin(drive,
                           word.is_under_way() ? word.ended(erase_state::failed, ERASE_DRIVE_FAILED) : erase_word{});

    // The disk's sanitize has ended while nobody looked. A poll that is due at once finishes it like any other.
    if (word.is_under_way() && word.is_sanitize()) {
        erase_begin(drive, word);
        set_drive_sanitizing(drive, SANITIZE_TYPE_RESUMED);
        drive_params[drive].last_sanitize_poll_time = OS_time_get() - TICKS_PER_MINUTE;
        return;
    }

    cursors[drive] = {std::min(word.percent(), 99u) * erase_area(drive) / 100 / STEP_BLOCKS * STEP_BLOCKS};
    erase_begin(drive, word, cursors[drive].next_block);
    if (word.is_under_way()) {
        UART_Print(0, "Resuming erase on D%03u\n", drive);
        pdd[drive].reset_seen = true;
    }
    if (word.is_under_way() || word.state() == erase_state::complete)
        drive_go_offline(drive, OFFLINE_FOR_ERASE);
}

// ---- The steps

void start_overwriting(unsigned drive)
{
    // Half erased, a disk must not pass for a member of the volumes that it had elsewhere. If either call fails, the
    // disk is erased all the same: one that takes no writes will fail the erase.
    if (!configured(drive) && drive_params[drive].disk_has_RIS_present)
        (void)corrupt_ris(drive);
    (void)save_failed_drive_acl_data(drive, OFFLINE_FOR_ERASE);
    configure_drive_cache(drive, nullptr);

    interrupts_off lock;
    if (const erase_word word = erase_word_of(drive); word.state() == erase_state::queued) {
        cursors[drive] = {};
        erase_begin(drive, word.with(erase_state::running).with_pass(0));
        update_drive_leds(drive);
        UART_Print(0, "Erase starting on D%03u\n", drive);
    }
}

// False when the erase has meanwhile been ended by somebody else.
bool end_erase(unsigned drive, erase_state how, erase_code code)
{
    {
        interrupts_off lock;
        if (!is_running(drive))
            return false;
        set_erase_word(drive, erase_word_of(drive).ended(how, code));
        save_ris_needed = global_ris != nullptr;
    }
    configure_drive_cache(drive, nullptr);
    update_drive_leds(drive);
    return true;
}

void end_pass(unsigned drive)
{
    const erase_word word = erase_word_of(drive);
    if (word.pass() + 1 < word.passes()) {
        interrupts_off lock;
        cursors[drive] = {};
        if (is_running(drive))
            erase_begin(drive, word.with_pass(word.pass() + 1));
        save_ris_needed = global_ris != nullptr;
    } else if (end_erase(drive, erase_state::complete, ERASE_DONE)) {
        if (word.fails_drive())
            fail_drive(drive, nullptr, FAIL_AFTER_ERASE);
        UART_Print(0, "D%03u Physical drive erase complete\n", drive);
    }
}

// The drive is asked whatever its cache is believed to be: a reset may have switched that on.
bool flush(const drive_commands &commands)
{
    return !status_failed(commands.send(SCSI_SYNCHRONIZE_CACHE_10)) ||
           (commands.refused() && !drive_params[commands.drive].write_cache_is_enabled);
}

// False when the drive has failed a command.
bool overwrite_next_blocks(const drive_commands &commands)
{
    const unsigned drive = commands.drive;
    const u64 area = erase_area(drive);
    u64 &next = cursors[drive].next_block;
    const u32 epoch = drive_cache_epoch(drive);
    if (!is_running(drive))
        return true;  // the disk has been exchanged while its cache was set up

    const bool disturbed = std::exchange(cursors[drive].cache_epoch, epoch) != epoch;
    if (disturbed)
        next = erased_blocks(drive);
    if (next < area) {
        const u32 count = static_cast<u32>(std::min<u64>(STEP_BLOCKS, area - next));
        internal_cmd write = commands.describe(write_opcode(next, count), count * BLOCK_BYTES);
        write.block = next;
        if (status_failed(internal_command_wait(write))) {
            cursors[drive].failed_at = std::max(cursors[drive].failed_at, std::exchange(next, erased_blocks(drive)));
            return false;
        }
        next += count;
    }

    // The flush after a disturbance gets the erase forward however often they come.
    const u64 erased = erased_blocks(drive);
    if (!disturbed && next < area && next - erased < MOST_UNFLUSHED_BLOCKS && next * 100 / area == erased * 100 / area)
        return true;

    if (!flush(commands)) {
        cursors[drive].failed_at = std::exchange(next, erased_blocks(drive));
        return false;
    }
    if (drive_cache_epoch(drive) != epoch)
        next = erased;
    else if (next < area)
        set_erased_blocks(drive, next);
    else
        end_pass(drive);
    return true;
}

void step(unsigned drive, u32 now, const sector_buffer &zeros, logical_request *lreq)
{
    erase_cursor &cursor = cursors[drive];
    if (erase_word_of(drive).state() == erase_state::queued)
        start_overwriting(drive);
    if (!is_running(drive) || (cursor.EraseRetry != RETRIES && static_cast<s32>(now - cursor.EraseRetryInterval) < 0))
        return;

    if (overwrite_next_blocks(drive_commands(drive, lreq, zeros))) {
        if (cursor.next_block > cursor.failed_at)
            cursor.EraseRetry = RETRIES;
        return;
    }
    UART_Print(0, "PHYSICAL ERASE ERROR; ERASE RETRY = %u\n", cursor.EraseRetry);
    cursor.EraseRetryInterval = now + (LONGEST_PAUSE_S - cursor.EraseRetry) * TICKS_PER_SECOND;
    if (cursor.EraseRetry != 0)
        cursor.EraseRetry--;
    else if (end_erase(drive, erase_state::failed, ERASE_WRITE_ERROR))
        UART_Print(0, "FAILED: D%03u Physical drive erase\n", drive);
}

void abort_word(erase_word &word, erase_code reason, const char *kind_and_number)
{
    if (word.state() != erase_state::complete)
        word = word.ended(erase_state::failed, reason);
    if (reason == ERASE_CLEARED || reason == ERASE_CONFIGURATION_CHANGED) {
        word = word.with(erase_state::none);
        UART_Print(0, "Erase state cleared (reason %u), %s\n", reason, kind_and_number);
    } else if (word.state() == erase_state::failed) {
        UART_Print(0, "FAILED: Erase (reason %u), %s\n", reason, kind_and_number);
    }
}

void abort_erase_of_unit(unsigned unit, erase_code reason)
{
    erase_word word = erase_word_of_unit(unit);
    if (word.state() == erase_state::none)
        return;
    char name[16];
    snprintf(name, sizeof(name), "U%02u", unit);
    abort_word(word, reason, name);
    set_erase_word_of_unit(unit, word);
    for (unsigned drive : bits_in(member_mask(unit_cfg(unit))))
        pdd[drive].reset_seen = true;
}

void abort_erase_of_drive(unsigned drive, erase_code reason)
{
    erase_word word = erase_word_of(drive);
    if (word.state() == erase_state::none)
        return;
    if (is_drive_sanitizing(drive))
        return sob_info("Cannot abort sanitize on D%03u\n", drive);

    char name[16];
    snprintf(name, sizeof(name), "D%03u", drive);
    abort_word(word, reason, name);
    set_erase_word(drive, word);
    save_ris_needed = global_ris != nullptr;
    pdd[drive].reset_seen = true;
    if (word.state() == erase_state::none)
        drive_go_online(drive);
}

}  // namespace

void erase_restart()
{
    if (!global_ris)
        return;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        resume_unit(unit);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        resume_drive(drive);
    if (is_erase_needed() || erase_pending(ANY_UNIT))
        update_drive_leds(ALL_DRIVE_LEDS);
}

bool may_start_erase(unsigned drive)
{
    if (drive_params[drive].sanitize_type != SANITIZE_TYPE_NONE)
        sob_error("D%03u already running sanitize\n", drive);
    else if (holds_volume_data(drive))
        sob_error("Erase not allowed to configured drive, D%03u\n", drive);
    else if (!drive_params[drive].drive_present)
        sob_error("Can't start erase on failed physical drive D%03u\n", drive);
    else
        return true;
    return false;
}

void queue_erase(unsigned drive, erase_word asked)
{
    {
        interrupts_off lock;
        erase_begin(drive, asked.with(erase_state::queued).with_pass(0));
        update_dev_tbl_in_ris(drive);
        UART_Print(0, "Erase queued, physical drive D%03u\n", drive);
        drive_go_offline(drive, OFFLINE_FOR_ERASE);
    }
    save_erase_words();
}

void stop_or_clear_erase(unsigned drive)
{
    {
        interrupts_off lock;
        const erase_word word = erase_word_of(drive);
        if (word.state() == erase_state::none)
            return;
        if (word.is_under_way()) {
            set_erase_word(drive, word.ended(erase_state::aborted, ERASE_ABORTED_BY_HOST));
            UART_Print(0, "Erase aborted by host, physical drive D%03u re-enabled\n", drive);
        } else {
            set_erase_word(drive, {});
            UART_Print(0, "Erase status cleared by host, physical drive D%03u re-enabled\n", drive);
        }
    }
    configure_drive_cache(drive, nullptr);
    drive_go_online(drive);
    update_drive_leds(drive);
    save_erase_words();
}

void keep_erased_disk_offline(unsigned drive)
{
    interrupts_off lock;
    if (drive_params[drive].drive_present && erase_word_of(drive).state() == erase_state::complete)
        drive_go_offline(drive, OFFLINE_FOR_ERASE);
}

void erase_abort(unsigned unit, unsigned drive, erase_code reason)
{
    interrupts_off lock;
    if (drive < MAX_DRIVES)
        abort_erase_of_drive(drive, reason);
    else if (unit < MAX_UNITS)
        abort_erase_of_unit(unit, reason);
}

void erase(u32 now)
{
    assert_in_task(TASK_BKGND);
    {
        const sector_buffer zeros = XRRAM_buffer(STEP_BLOCKS);
        const pooled_logical lreq;
        zeros.clear();
        for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
            if (drive_is_being_overwritten(drive))
                step(drive, now, zeros, lreq);
    }
    if (global_ris && (!is_erase_needed() || OS_time_get() - last_save_ris_time > SAVE_PERIOD_TICKS))
        save_ris();
}

}  // namespace tarvo
