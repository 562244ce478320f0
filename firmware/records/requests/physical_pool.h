// The fixed pool of physical requests.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

constexpr unsigned MAX_PHYSICAL_REQUESTS = 2150;

extern preq_struct *physical_pool_start;
extern shared<u32> alloc_physical_stall_count;
extern shared<u32> preq_sg_free_count;

// False without memory.
[[nodiscard]] bool init_physical_request_pool();

// Task context: waits while the pool is empty, without the global lock.
preq_struct *alloc_physical_request();

// For requests that are kept for good. Never waits: an empty pool is a lock-up.
preq_struct *alloc_physical_startup();

// Any context; null is allowed. A request that is paired with a logical one only loses its overflow list.
void free_physical_request(preq_struct *preq);

// Task context. Gives the request an overflow list, so that it can hold this many elements in all.
void alloc_physical_sg(preq_struct *preq, u32 elements);

// Gives up the overflow list of a request that has one. Null is allowed.
void free_physical_sg(preq_struct *preq);

// Task context. Makes a fresh copy of a request a user of the overflow list, if there is one.
void share_physical_sg(preq_struct *copy);

// Clears what one use must not inherit from the last: the DMA record, the transfer's flags and buffers, the XOR work,
// the links of chain and sequence, request_type, q_type, priority and scsi_lun. Null is allowed.
void sanitize_physical(preq_struct *preq);

unsigned physical_requests_available();

// The request's place in the free list, 1 being the head, or 0 when it is in use. Takes no lock.
unsigned physical_request_is_free(const preq_struct *preq);

}  // namespace tarvo
