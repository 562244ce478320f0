// Some changes of the configuration must be on the drives before the host is told that a later write is done. If the
// power failed in between, the next start would believe a drive that has missed that write.
#pragma once
#include "firmware/base/records.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

// Global lock held, in the same section as a change that is about this volume. The writes of the others go on.
void require_save_before_writes(unsigned unit);

// Any context. No save that began after the volume's latest such change has ended yet. ANY_UNIT asks for all of them.
bool required_save_pending(unsigned unit);

// Error task. Tells a held write from a failed request, and gets the record saved for it. It is to be completed
// afterwards, and comes round again if it still has to wait.
bool is_held_write(const preq_struct *preq);
void save_for_held_write(preq_struct *write);

}  // namespace tarvo
