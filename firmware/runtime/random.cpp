// A linear congruential generator, mixed with the fine timer so that no two starts draw alike.
#include "firmware/runtime/random.h"

#include "firmware/base/shared.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

constexpr unsigned DRAW_BITS = 15;

shared<u32> state = 1;

// The low bits of the state repeat soon, so a draw takes high ones.
u32 draw()
{
    return (state = state * 1103515245 + 12345) >> 16 & ((1u << DRAW_BITS) - 1);
}

}  // namespace

u32 rand32()
{
    u32 value = 0;
    for (unsigned bits = 0; bits < 32; bits += DRAW_BITS)
        value = value << DRAW_BITS | draw();
    return value ^ OS_LP_Timer();
}

u64 rand64()
{
    const u64 high = rand32();
    return high << 32 | rand32();
}

}  // namespace tarvo
