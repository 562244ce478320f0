// Several transfers between a file and memory in two calls to the system.
#pragma once
#include <span>
#include <sys/uio.h>

#include "platform/types.h"

namespace tarvo::machine {

struct joint_transfer {
    size_t index;  // the caller's own number
    bool writes;
    u64 offset;
    std::span<const iovec> memory;
    bool done = false;  // all of it
};

// Each costs the system a little more than alone, so this pays only for three or more, and where calls to it are dear.
bool joint_transfers_pay(size_t count);

// Returns when none is under way any more. Any may be left undone: one that fails or stops half-way, one that would
// have to wait when it may not, and all of them where the system doesn't offer this.
void transfer_together(int file, std::span<joint_transfer> transfers, bool may_wait);

}  // namespace tarvo::machine
