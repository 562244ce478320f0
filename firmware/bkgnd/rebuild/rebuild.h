// Rebuild: writes a lost member's data onto its replacement or onto a spare, from the volume's redundancy.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"
#include "firmware/records/volumes/rebuild_progress.h"

namespace tarvo {

// The running rebuild, or the unit that the search has reached, and the layout it works on. A level's rebuild_init
// fills in the drives; its rebuild_iteration reads the range.
extern rebuild_progress_record rp;
extern shared<logical_data *> rp_logical;

extern shared<u8> rebuild_needed;  // some unit may need one; anybody may set it
extern shared<u8> rebuild_forced;  // the go signal of manual rebuild mode

// Background task. At start-up, before the first step: takes up the rebuild that the record has saved.
void rebuild_restart();

// Background task. Looks for a unit to rebuild, or advances the running rebuild for about two seconds.
void rebuild();

// Global lock held. The drive is leaving the volume (null: every volume) and will miss writes: whatever has been
// rebuilt on it no longer counts, now or after a restart.
void rebuild_forget_progress(unsigned drive, const logical_data *volume);

// `idle_ticks` since the host was last seen.
bool rebuild_iteration_needed(u32 idle_ticks);

bool drive_being_rebuilt(unsigned drive);

// For a level's rebuild_init: the drive waits for a rebuild in rp_logical, and this search has not given up on it.
bool rebuildable_replacement(unsigned drive);

// For a read of a drive that is to be rebuilt. Mind the sense: *true* means that the drive must NOT serve the read.
bool reading_from_rebuilt_blocks(const preq_struct *preq, unsigned drive);

// The range lies below the position that a restart would resume from.
bool rebuild_fua_check(unsigned unit, u64 block, u32 count);

void rebuild_set_read_error(u8 drive);

// Percent done.
unsigned rebuild_get_unit_progress(unsigned unit);

handler_result bmic_start_rebuild(logical_request *lreq);

}  // namespace tarvo
