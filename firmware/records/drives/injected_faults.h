// The faults that a management tool has asked for, and the drives that are to get one next.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/protocol/bmic/fault_buffers.h"
#include "firmware/records/io_path.h"

namespace tarvo {

constexpr injected_errors INJECT_DRIVE_ERROR{INJECT_COMMAND_ERROR};

// Under the global lock.
inline inject_faults_buffer fault_injection_buffer;

// Bit n of word w: drive 16w + n gets the injected error next. Whoever delivers it clears the bit.
inline shared<u16> fault_injection_drives[2];

}  // namespace tarvo
