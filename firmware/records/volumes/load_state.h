// How far the load of the configuration has come, and what it has found wrong.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/protocol/bmic/import_reports.h"

namespace tarvo {

// What the load has to tell the host's tools: the IMPORT_* bits.
extern shared<u8> swapped_cables;
extern shared<u8> more_swapped_cables;
extern shared<u32> yet_more_swapped_cables;

// Drives whose volumes could not be taken in, or have failed and need them in another bay or with the record that they
// came with. Whatever the record has at their indexes counts as absent, so nothing is written to them. A drive leaves
// the set when it is pulled, or given to a volume by the host.
extern shared<u32> drives_left_alone;

// There, and not left alone.
bool is_at_hand(unsigned drive);

// Drives of one volume have each gone on without the others, and are here together. Either side needs the record that
// it came with, so the configuration can't be changed before a start finds only one of them, or the host overrules this
// with BYPASS_UNIT_STATE.
extern shared<bool> volume_is_disputed;

// Units that have been used without the write cache, as a load has found that serves nothing. What the cache holds for
// them is kept for a start with other drives, and has to go when the host overrules the load.
extern shared<u64> units_outdated_in_cache;

// The load of the configuration has ended. Until then a drive's failure doesn't save the record.
extern shared<bool> ris_load_complete;

// While it is set, a volume that lost data stays FAILED although replacements for its drives are there. The commands
// that bring such a volume back clear it for a moment, under the global lock.
extern shared<bool> latch_failed_drives;

}  // namespace tarvo
