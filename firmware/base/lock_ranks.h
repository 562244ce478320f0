// The order of the module's spinlocks. A lock may be taken only while all that the caller holds have a lower rank, so
// two of one rank are never held together. The kernel checks it at every spin_lock.
#pragma once
#include "platform/types.h"

namespace tarvo {

enum lock_rank : u32 {
    RANK_GLOBAL = 1,    // selmo_lock
    RANK_STRIPES = 2,   // ST_Lock
    RANK_ELEVATOR = 3,  // Elevator_Lock
    RANK_POOLS = 4,     // of the two kinds of request
    RANK_INNER = 5,     // an adapter's, a heap's, preq_timeout_Lock, DMA_Lock, the inbound lock, the driver's
    RANK_CONSOLE = 6,   // uart_spinlock: anybody may print
};

}  // namespace tarvo
