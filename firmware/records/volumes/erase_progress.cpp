// The erase words in memory, and their copies in the configuration record. Anybody may save that record at any time,
// so a word never claims more than a loss of power would leave.
#include "firmware/records/volumes/erase_progress.h"

#include <algorithm>
#include <cstring>

#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

struct erase_progress {
    u64 erased_blocks;
    erase_word word;
    char owner[sizeof(ris_device::identity)];
    bool has_been_spare;  // since it was erased, so its metadata area isn't zero
};

// Under the global lock.
erase_progress erase_progress_physical[MAX_DRIVES];

// These change under the global lock. The background task and the rules for the drives' caches read them without it.
shared<u32> erase_needed;  // a bit for each drive
shared<u16> erase_progress_logical[MAX_UNITS];

bool owner_has_left(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    const erase_progress &progress = erase_progress_physical[drive];
    const bool has_disk = params.drive_present || params.sanitize_type != SANITIZE_TYPE_NONE;
    if (!has_disk)
        return progress.word.is_under_way();
    return memcmp(progress.owner, params.serial_number, sizeof(progress.owner)) != 0;
}

// The drive belongs to a volume now, so its erase can't go on or its word stay. A member that is offline may keep its
// word: no request reaches it, and the host brings it back by clearing the word.
bool has_become_member(unsigned drive)
{
    const erase_word word = erase_progress_physical[drive].word;
    const bool overwriting = word.is_under_way() && !word.is_sanitize();
    return holds_volume_data(drive) &&
           (overwriting || (drive_params[drive].drive_present && !drive_params[drive].offline));
}

void disown(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    const erase_word word = erase_progress_physical[drive].word;
    params.sanitize_type = SANITIZE_TYPE_NONE;
    if (params.offline == OFFLINE_FOR_ERASE && !holds_volume_data(drive))
        params.offline = FAIL_NONE;
    erase_begin(drive, word.is_under_way() ? word.ended(erase_state::failed, ERASE_DRIVE_FAILED) : erase_word{});
    if (global_ris)
        save_ris_needed = true;
}

}  // namespace

erase_word erase_word_of(unsigned drive)
{
    interrupts_off lock;
    erase_follow_disk(drive);
    return erase_progress_physical[drive].word;
}

void erase_begin(unsigned drive, erase_word word, u64 first_block)
{
    interrupts_off lock;
    erase_progress &progress = erase_progress_physical[drive];
    memcpy(progress.owner, drive_params[drive].serial_number, sizeof(progress.owner));
    progress.erased_blocks = first_block;
    progress.has_been_spare = false;
    set_erase_word(drive, word);
}

void set_erase_word(unsigned drive, erase_word word)
{
    interrupts_off lock;
    erase_progress &progress = erase_progress_physical[drive];
    const bool overwriting = word.is_under_way() && !word.is_sanitize();

    // The area changes when the drive ceases to be a spare, so the percentage is worked out anew each time.
    if (overwriting)
        word = word.with_percent(
            static_cast<unsigned>(progress.erased_blocks * 100 / std::max<u64>(erase_area(drive), 1)));
    progress.word = word;
    erase_needed = overwriting ? erase_needed | drive_bit(drive) : erase_needed & ~drive_bit(drive);
    if (global_ris)
        global_ris->disk.erase[drive] = word.bits;
}

void erase_follow_disk(unsigned drive)
{
    interrupts_off lock;
    erase_progress &progress = erase_progress_physical[drive];
    const erase_word word = progress.word;

    // A scan has forgotten who the disks are until it has asked them again.
    if (word.state() == erase_state::none || is_device_scan_in_progress())
        return;
    progress.has_been_spare |= word.state() == erase_state::complete && configured(drive);
    if (owner_has_left(drive) || (word.state() != erase_state::failed && has_become_member(drive)) ||
        (progress.has_been_spare && !configured(drive)))
        disown(drive);
    else
        set_erase_word(drive, word);
}

bool holds_volume_data(unsigned drive)
{
    return drive_in_unit(drive, ANY_UNIT) || drive_in_old_unit(drive, ANY_UNIT);
}

u64 erase_area(unsigned drive)
{
    const u64 blocks = drive_params[drive].blocks;
    return configured(drive) ? blocks - std::min<u64>(blocks, METADATA_BLOCKS) : blocks;
}

u64 erased_blocks(unsigned drive)
{
    interrupts_off lock;
    return erase_progress_physical[drive].erased_blocks;
}

void set_erased_blocks(unsigned drive, u64 blocks)
{
    interrupts_off lock;
    erase_progress_physical[drive].erased_blocks = blocks;
    set_erase_word(drive, erase_progress_physical[drive].word);
}

bool is_erase_needed()
{
    return erase_needed != 0;
}

bool drive_is_being_overwritten(unsigned drive)
{
    return erase_needed & drive_bit(drive);
}

bool drive_being_erased(unsigned drive)
{
    if (erase_word_of(drive).state() == erase_state::running)
        return true;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (erase_word_of_unit(unit).state() == erase_state::running && get_logical_volume_state(unit) != VOL_FAILED &&
            (drive_in_unit(drive, unit) || drive_in_old_unit(drive, unit)))
            return true;
    return false;
}

erase_word erase_word_of_unit(unsigned unit)
{
    return {erase_progress_logical[unit]};
}

void set_erase_word_of_unit(unsigned unit, erase_word word)
{
    interrupts_off lock;
    erase_progress_logical[unit] = word.bits;
    unit_cfg(unit)->erase = word.bits;
    if (expand_pending(unit))
        unit_old_cfg(unit)->erase = word.bits;
}

bool erase_pending(unsigned unit)
{
    for (unsigned each = 0; each < MAX_UNITS; each++)
        if ((each == unit || unit >= MAX_UNITS) && erase_word_of_unit(each).is_under_way())
            return true;
    return false;
}

}  // namespace tarvo
