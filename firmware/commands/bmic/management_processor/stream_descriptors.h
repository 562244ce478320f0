// The opening of the health stream: the name of every kind of record, and the name, size and kind of every field.
#pragma once
#include "firmware/commands/bmic/management_processor/stream_section.h"

namespace tarvo {

// Goes on where the last section ended. True when all have been sent.
[[nodiscard]] bool fill_bb_desc_records(stream_section &section);

}  // namespace tarvo
