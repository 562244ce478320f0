// XOR of one range of memory into another, as fast as the processor can.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Any alignment and length. The ranges don't overlap.
void xor_into(u8 *destination, const u8 *source, size_t bytes);

}  // namespace tarvo
