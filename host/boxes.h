// The management tool's side of the boxes: where a drive sits, and making its bay stand out.
#pragma once
#include <optional>
#include <string>

#include "firmware/protocol/bmic/box_replies.h"

namespace tarvo::host {

struct drive_place {
    std::string port;
    std::optional<unsigned> box;  // its number on the port
    unsigned bay;
};

// These throw a management_error when the controller refuses.
drive_place place_of(unsigned drive);
box_reply sense_box(unsigned box_index);

// Ends whatever blinked before; with 0 seconds that is all.
void locate_drive(unsigned drive, u32 seconds);

}  // namespace tarvo::host
