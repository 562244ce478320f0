// The copies of the configuration record that the drives hold, as the load at start-up sees them.
#pragma once
#include "firmware/ris/ris.h"

namespace tarvo {

// What is known of the drive at one index.
struct drive_ris_entry {
    bool selected;            // its copy is the chosen configuration
    u8 drive_id;              // the index that it had when its copy was written
    u8 box_move_source;       // the index that its bay had before its box moved
    unit_bitmap spare_moved;  // the units whose spare has moved to this index
    ris *copy;                // null: it has none
};

// The distinct copies. Drives whose copies are equal share one.
struct ris_copy_set {
    unsigned count;
    ris *copy[MAX_DRIVES];
};

// Task context. Fills the entry from the first valid copy on the drive. False when there is no memory for it.
bool read_ris(unsigned drive, drive_ris_entry *entry, ris_copy_set *copies);
void free_all_valid_ris_structures(ris_copy_set *copies);

// The two are the same configuration: they differ at most in the drive id.
bool consistent(const ris *a, const ris *b);

}  // namespace tarvo
