// Start-up: settles what each drive, here or absent, is to the volumes of the configuration.
#pragma once
#include "firmware/bkgnd/discovery/array_roaming.h"
#include "firmware/bkgnd/discovery/ris_copies.h"

namespace tarvo {

// What the load has found so far.
struct load_state {
    drive_ris_entry drive_ris_data[MAX_DRIVES];
    ris_copy_set copies;
    const ris *chosen;
    drives_behind behind;
    roamed_volumes roamed;
    u64 touched_units;  // a drive of theirs has changed its state
    bool changed;       // the drives no longer hold what the record says
    bool welcomed;      // a drive that holds its volumes' data has an older record
    bool wrong_drive;   // nothing may be saved
};

// After all roaming, and before anything is saved.
void reconcile_drives(load_state &load);

}  // namespace tarvo
