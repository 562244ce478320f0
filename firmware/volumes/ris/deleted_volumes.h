// The record lists the volumes that were deleted last, so that none comes back from a disk that it had lost before.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// All with the global lock held, or during the load.

// For a volume that is about to go.
void list_deleted_volume(const logical_data &volume);

// Takes over what another record lists.
void list_deleted_volumes_of(const ris *copy);

bool lists_as_deleted(const ris *record, const logical_data &volume);

}  // namespace tarvo
