// With which saves of the record the drives came to the controller, told in the record until a volume is written there.
//
// By a drive's last save the cache module of another server tells whether it has been used without that, and by the
// saves of them all a load tells whether one has missed writes. But a start saves the record, and so do many events
// that change no data. So until the first write to any volume each save also says with which ones the drives came.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// What a drive's copy of the record tells: the save that made it, and the last under which the drive may have been
// written, which can be an older one.
struct drive_saves {
    ris_save latest;
    ris_save in_service;
};

// For the load, by the drives' indexes. The saves from now on tell these.
void tell_arrivals(const drive_saves (&came_with)[MAX_DRIVES]);

// Global lock held, just before the live record is stored.
void renew_arrivals();

// Another disk may be at the index now.
void forget_arrival(unsigned drive);

// The drive has been rebuilt, and is as late as the other from now on.
void take_over_arrival(unsigned drive, unsigned source);

// Before any write to a volume, also one that is posted: waits until the drives have a save that doesn't tell them.
void end_arrivals();

// No volume has been written under this copy.
bool tells_arrivals(const ris *copy);

// The start that made this copy had found the drive at that index with another last save than this, under which it has
// been in service since.
bool has_been_used_since(const ris *copy, unsigned index, ris_save in_service);

// The last save under which a drive may have been written, by its own copy: by the bytes at `reserved_2376`, the save
// that made the copy, and the drive's index in it.
constexpr size_t ARRIVALS_BYTES = 264;
ris_save last_save_in_service(const u8 *arrivals_in_copy, ris_save own, unsigned drive_id);
ris_save last_save_in_service(const ris *copy, unsigned drive_id);

}  // namespace tarvo
