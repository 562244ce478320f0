// The inventory in the health stream: the last lock-up, and what the controller is and has. It is sent once.
#pragma once
#include "firmware/commands/bmic/management_processor/stream_section.h"

namespace tarvo {

// One item a section, going on where the last ended. True when all have been sent.
[[nodiscard]] bool fill_bb_config_data(stream_section &section);

// Where a drive is, as the stream says it.
struct stream_drive_place {
    be16 connector;
    u8 box;
    u8 bay;
};
stream_drive_place stream_place_of(unsigned drive);

}  // namespace tarvo
