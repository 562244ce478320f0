// Deleting volumes, for the commands other than SET_CONFIG that do so.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Task context, with host requests quiesced and background work suspended. A signature of 0 keeps the present one.
// False when there is no such volume.
bool ris_delete_unit(unsigned unit, u32 new_signature, bool save);

// With the global lock held: only the changes to the record, and to what the firmware remembers of the volume.
void delete_unit(unsigned unit);

}  // namespace tarvo
