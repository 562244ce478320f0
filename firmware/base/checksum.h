// Plain sums. Each answers 0, or false, for a null or empty buffer.
#pragma once
#include "platform/types.h"

namespace tarvo {

u32 byte_checksum(const void *buffer, size_t bytes);

// Modulo 256. A record that it protects sums to 0.
u8 calculate_byte_checksum(const void *buffer, size_t bytes);

bool is_buffer_zero(const void *buffer, size_t bytes);

}  // namespace tarvo
