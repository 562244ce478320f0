// The fixed pool of logical requests.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

constexpr unsigned MAX_LOGICAL_REQUESTS = 1053;

// Intake and the Flush task leave this many to the work that has to finish before any are freed.
constexpr u32 LOGICALS_KEPT_FREE = 5;

// Taken at start-up by the hot-plug and the recovery code, and kept, so that their tasks never wait for the pool.
extern logical_request *hot_logical;
extern logical_request *recover_logical;

extern shared<u32> alloc_logical_stall_count;
extern shared<u32> lreq_sg_free_count;

// To be called after the physical pool's, from which each record takes its partner. False without memory.
[[nodiscard]] bool init_logical_request_pool();

// Task context: waits while the pool is empty, without the global lock.
logical_request *alloc_logical_request();

// Any context. Null when the pool is empty.
logical_request *alloc_logical_request_no_wait();

// Any context; null is allowed. The request's buffer and lists go with it.
void free_logical_request(logical_request *lreq);

// Like alloc_logical_request and free_logical_request, for code that the PAL_EVENT and Error tasks run too: these two
// tasks get their own reserved requests.
logical_request *get_logical_request();
void release_logical_request(logical_request *lreq);

// The calling task's reserved request. It is never freed.
logical_request *get_thread_logical();

// Marks the paired physical request as in use, clears its per-use fields and returns it.
preq_struct *get_physical_from_logical(logical_request *lreq);

// The paired one while it is idle, else one from the pool, for which it may wait.
preq_struct *alloc_or_get_physical_request(logical_request *lreq);

// The paired physical request is idle again. Null is allowed.
void finished_with_physical(logical_request *lreq);

// Empties the list, and frees it unless it is the embedded one.
void free_logical_sg(logical_request *lreq);

// Clears what a free clears: host part, callbacks, DMA flags, block, type, list and waiter. Null is allowed.
void sanitize_logical_request(logical_request *lreq);

// The request's place on the free stack, 1 being the top, or 0 when it is in use. Takes no lock.
unsigned logical_request_is_free(const logical_request *lreq);

// Record number `index` of the pool, for the console's displays.
logical_request *logical_request_at(unsigned index);

}  // namespace tarvo
