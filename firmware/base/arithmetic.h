// Small arithmetic on sizes.
#pragma once
#include "platform/types.h"

namespace tarvo {

// The number of leading zero bits.
constexpr unsigned CLZQ(u64 value)
{
    return value == 0 ? 64 : static_cast<unsigned>(__builtin_clzll(value));
}

// For putting a word of flags together.
template <typename Bits>
constexpr Bits bit_if(bool condition, Bits bit)
{
    return condition ? bit : Bits{};
}

// All ones when `b` is 0.
constexpr u32 least_common_multiple(u32 a, u32 b)
{
    if (a == b)
        return a;
    if (b == 0)
        return 0xFFFFFFFF;

    u64 multiple = a;
    while (multiple % b != 0)
        multiple += a;
    return static_cast<u32>(multiple);
}

}  // namespace tarvo
