// The management tool's side of erasing a disk.
#pragma once
#include "firmware/protocol/bmic/erase_buffer.h"
#include "host/transport.h"

namespace tarvo::host {

// `how` has the pattern, the method of a sanitize, and what is to become of the drive.
reply start_erase(unsigned drive, erase_word how = {});
reply stop_or_clear_erase(unsigned drive);

erase_word sense_erase(unsigned drive);

}  // namespace tarvo::host
