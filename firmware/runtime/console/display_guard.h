// For displays that walk the firmware's lists, which they must be able to do after a lock-up too.
#pragma once
#include <optional>

#include "firmware/runtime/lockup.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

// No list is longer, unless it is damaged and has no end.
constexpr unsigned LONGEST_LIST_SHOWN = 4096;

// Takes the lock while the firmware runs. After a lock-up somebody may hold it for ever.
class display_guard {
public:
    explicit display_guard(OS_SpinLock &lock)
    {
        if (!locked_up())
            guard_.emplace(lock);
    }

private:
    std::optional<spin_guard> guard_;
};

}  // namespace tarvo
