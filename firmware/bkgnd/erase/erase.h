// The firmware's own erase, which overwrites a drive with zeros.
#pragma once
#include "firmware/bkgnd/hooks.h"
#include "firmware/records/volumes/erase_progress.h"

namespace tarvo {

// Takes up what the configuration record says, once that is loaded.
void erase_restart();

// Task context, with background work suspended or in that task. Takes the drive offline, and has it erased as the word
// says. False, after a message, when the drive is not free for that.
[[nodiscard]] bool may_start_erase(unsigned drive);
void queue_erase(unsigned drive, erase_word asked);

// Task context, with background work suspended or in that task. Stops an erase, or forgets one that has ended, and
// brings the drive back.
void stop_or_clear_erase(unsigned drive);

// A disk has been plugged in. If it is the one that was erased at this index, it is kept out of use again.
void keep_erased_disk_offline(unsigned drive);

// Background task: one write to each drive that is being erased.
void erase(u32 now);

}  // namespace tarvo
