// Rebuild: writes a lost member's data onto its replacement or onto a spare, from the volume's redundancy.
#pragma once
#include "firmware/base/records.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/records/volumes/rebuild_progress.h"

namespace tarvo {

extern shared<u8> rebuild_forced;  // the go signal of manual rebuild mode

// Background task. At start-up, before the first step: takes up the rebuild that the record has saved.
void rebuild_restart();

// Background task. Looks for a unit to rebuild, or advances the running rebuild for about two seconds.
void rebuild();

// `idle_ticks` since the host was last seen.
bool rebuild_iteration_needed(u32 idle_ticks);

// The range lies below the position that a restart would resume from.
bool rebuild_fua_check(unsigned unit, u64 block, u32 count);  // nothing calls it

// Percent done.
unsigned rebuild_get_unit_progress(unsigned unit);  // nothing calls it

// The host asks for a rebuild. In manual mode that releases one that is needed.
void rebuild_start_for_host();

}  // namespace tarvo
