// What the health stream samples at intervals: drives and their errors, volumes, temperatures, memory and processor.
#pragma once
#include "firmware/commands/bmic/management_processor/stream_section.h"

namespace tarvo {

// Global lock held; reading a sensor gives it up. The first calls announce the samples, which are then due at once.
void send_due_samples(stream_section &section);

}  // namespace tarvo
