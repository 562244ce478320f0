// The copies of the configuration record that the drives hold, as the load at start-up sees them.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// What is known of the drive at one index.
struct drive_ris_entry {
    bool selected;           // its copy is the chosen configuration, or has been brought up to it
    bool lacks_second_copy;  // the last save was cut between its two copies
    u8 drive_id;             // the index that it had when its copy was written
    u8 box_move_source;      // the index that its bay had before its box moved
    const ris *copy;         // null: it has none
    const ris *older_copy;   // the one that it really has, when it counts as brought up to the chosen configuration
};

// The distinct copies. Drives whose copies are equal share one.
struct ris_copy_set {
    unsigned count;
    ris *copy[MAX_DRIVES];
};

// Task context. Fills the entry from the first valid copy on the drive. False when there is no memory for it.
[[nodiscard]] bool read_ris(unsigned drive, drive_ris_entry *entry, ris_copy_set *copies);
void free_all_valid_ris_structures(ris_copy_set *copies);

// Picks the configuration to run and selects the drives that hold it. Null when there is none.
const ris *choose_configuration(drive_ris_entry *drives);

// The save of `newer` was cut before it erased the copy of this drive, which belongs to the configuration no more.
bool was_leaving(const ris *newer, const drive_ris_entry &entry);

// The drives that the chosen copy's save failed to reach in full.
struct drives_behind {
    u32 joining;
    u32 others;
};

// Selects the drives behind, as if they held the chosen copy already.
drives_behind select_drives_behind(const ris *chosen, drive_ris_entry *drives);

// Task context. Writes the chosen copy to the drives behind.
void catch_up_drives(const ris *chosen, drives_behind behind, const drive_ris_entry *drives);

// The two are the same configuration: they differ at most in the drive id and the erase words.
bool consistent(const ris *a, const ris *b);

}  // namespace tarvo
