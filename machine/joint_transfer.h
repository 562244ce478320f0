// Several transfers between files and memory in one call to the system, which costs more than moving a few blocks does.
#pragma once
#include <span>
#include <sys/uio.h>

#include "platform/types.h"

namespace tarvo::machine {

struct file_transfer {
    int file;
    bool writes;
    u64 offset;
    std::span<const iovec> memory;
    bool must_not_wait;  // rather leave it undone
    bool done = false;   // all of it
};

// Returns when none of them is under way any more. Those that aren't done are left to the caller: one may have failed
// or stopped half-way, and a system need not offer this at all.
void transfer_together(std::span<file_transfer> transfers);

}  // namespace tarvo::machine
