// With which saves of the record the drives came to the controller that loads it.
//
// By a drive's last save the cache module of another server tells whether it has been used without that, and by the
// saves of them all a load tells whether one has missed writes. The load itself saves the record twice before any
// volume takes a write, and the power may go meanwhile. So the first of these saves says with which ones the drives
// came, and the second, with which service begins, no longer does.
#pragma once
#include "firmware/cache/data_owners.h"
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// For the load: the live record's next save tells these, by the drives' indexes. When it has ended they are to be
// forgotten, so that no other save does.
void tell_arrivals(const drive_saves (&came_with)[MAX_DRIVES]);
void forget_arrivals();

// Nothing has been written to the volumes under this copy yet.
bool tells_arrivals(const ris *copy);

// The last save under which a drive may have been written, by its own copy: by the bytes at `reserved_2376`, the save
// that made the copy, and the drive's index in it.
constexpr size_t ARRIVALS_BYTES = 264;
ris_save last_save_in_service(const u8 *arrivals_in_copy, ris_save own, unsigned drive_id);
ris_save last_save_in_service(const ris *copy, unsigned drive_id);

}  // namespace tarvo
