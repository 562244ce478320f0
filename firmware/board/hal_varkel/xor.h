// XOR of ranges of memory, as fast as the processor can.
#pragma once
#include <span>

#include "platform/types.h"

namespace tarvo {

// Any alignment and length. The ranges don't overlap.
void xor_into(u8 *destination, const u8 *source, size_t bytes);

struct strip_copy {
    u8 *destination;
    const u8 *source;  // may be the destination
};

// Copies every strip and stores the XOR of them all in `parity`. Each byte is read once, so the parity fits the copies
// even if a source changes meanwhile. Any length; the destinations and the parity begin equally far into a cache line.
void copy_with_parity(std::span<const strip_copy> strips, u8 *parity, size_t bytes);

}  // namespace tarvo
