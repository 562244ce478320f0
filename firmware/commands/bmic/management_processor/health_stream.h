// The health stream, which the management processor reads a section at a time and which is never rewound. It begins
// with its own description, goes on with an inventory, and then carries events, samples and the console for good.
#pragma once
#include "firmware/commands/bmic/management_processor/stream_section.h"

namespace tarvo {

// Task context; it may sleep. The section stays empty while another command is reading the stream.
void fill_bb_data(stream_section &section);

}  // namespace tarvo
