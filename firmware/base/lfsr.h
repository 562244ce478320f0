// The pseudo-random sequence of the memory tests.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Each half of the word is a shift register of its own, which takes the sum of its bits 0, 1, 2 and 22 in at the top.
constexpr u64 lfsr_step(u64 pair)
{
    constexpr u64 BOTTOM_BITS = 0x0000000100000001;
    constexpr u64 TOP_BITS = BOTTOM_BITS << 31;
    return (pair >> 1 & ~TOP_BITS) | ((pair ^ pair >> 1 ^ pair >> 2 ^ pair >> 22) & BOTTOM_BITS) << 31;
}

}  // namespace tarvo
