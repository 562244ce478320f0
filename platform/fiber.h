// A stack with a place to go on from, which any thread may do. Whoever calls these sees to it that one does at a time.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct fiber_stack {
    void *stack_pointer = nullptr;
    const void *bottom = nullptr;
    size_t size = 0;
    void *sanitizer_state = nullptr;
};

// The stack that the caller is running on.
void fiber_adopt_current(fiber_stack &fiber);

// `entry` runs at the first switch to the fiber, and leaves it by fiber_exit. False when there is no memory for it.
[[nodiscard]] bool fiber_create(fiber_stack &fiber, void (*entry)());

// Returns when somebody switches back to `from`.
void fiber_switch(fiber_stack &from, fiber_stack &to);

[[noreturn]] void fiber_exit(fiber_stack &from, fiber_stack &to);

}  // namespace tarvo
