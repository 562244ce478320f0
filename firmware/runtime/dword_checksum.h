// The sum of 32-bit words. It is not among the sums of base/checksum.h because it may print.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Of little-endian words. Complains about bytes beyond the last whole word, and leaves them out. 0 for a null buffer.
u32 calculate_dword_checksum(const void *buffer, size_t bytes);

}  // namespace tarvo
