// Which drives and volumes are being erased, or wait for it. Any context; the global lock is taken where it is needed.
//
// An erase belongs to a disk, not to its bay. Its word counts only while the disk at that index has the serial number
// that it had at the start, and holds no volume's data.
#pragma once
#include "firmware/protocol/bmic/erase_buffer.h"

namespace tarvo {

// ---- A drive's erase or sanitize.

// The word, after erase_follow_disk.
erase_word erase_word_of(unsigned drive);

// Makes the disk that is at the index now the word's owner. `first_block` is where its erase goes on.
void erase_begin(unsigned drive, erase_word word, u64 first_block = 0);

// The one way in which a word changes afterwards. It goes into the configuration record too, but that is not saved.
void set_erase_word(unsigned drive, erase_word word);

// Ends an erase whose disk has been exchanged or has become a member: one under way fails, one that has ended is
// cleared, also when the disk ceases to be a spare. Brings the record's copy of the word up to date, too.
void erase_follow_disk(unsigned drive);

// A member, or a spare that stands in for one, before or after an expansion.
bool holds_volume_data(unsigned drive);

// The blocks that an erase overwrites: all, but a spare keeps its metadata area.
u64 erase_area(unsigned drive);

// Everything before this block is zero and past the drive's cache. The percentage follows from it.
u64 erased_blocks(unsigned drive);
void set_erased_blocks(unsigned drive, u64 blocks);

// Some drive waits for the background task to overwrite it.
bool is_erase_needed();

// The first is only for the firmware's own erase. The second, for the LEDs, is also for a sanitize and a volume's.
bool drive_is_being_overwritten(unsigned drive);
bool drive_being_erased(unsigned drive);

// ---- A volume's. This firmware starts none and carries none out, but a record from another may have one.

erase_word erase_word_of_unit(unsigned unit);
void set_erase_word_of_unit(unsigned unit, erase_word word);

// MAX_UNITS: for any unit.
bool erase_pending(unsigned unit);

}  // namespace tarvo
