// The host's data, as a logical request's list describes it: a drive's share of it, and copies to and from it.
#pragma once
#include <span>

#include "firmware/drives/hooks.h"
#include "firmware/records/requests/dma_status.h"

namespace tarvo {

// Takes the bytes that the host doesn't want.
constexpr u32 BIT_BUCKET_BYTES = 64 * KiB;
extern u8 *bit_bucket;

// Writes in which the host left data out.
extern shared<u32> bit_bucket_writes_detected;

void sg_init();

// Background task. Says once that there have been such writes.
void check_for_bit_bucket_writes();

// Task context. Fills the request's list with bytes_to_transfer bytes of the host's data from sg_offset on: a first
// strip, then whole strips, with `skip_bytes` left out after each. With a skip of 0 the strips don't matter.
// A host list that is too short is a lock-up.
void build_sg(preq_struct *preq, u32 first_strip_blocks, u32 strip_blocks, u32 skip_bytes);

// The length of the host's buffer.
u32 sg_total_bytes(const logical_request *lreq);

// The number of elements that build_sg would make.
u32 count_sg(const logical_request *lreq, u32 offset, u32 bytes, u32 first_strip_blocks, u32 strip_blocks,
             u32 skip_bytes);

// Copies the host's data into `first`, and copies or XORs it into `second`. Of the flags only SGCOPY_ASYNC counts.
u16 MEM_SGHostMulticast(logical_request *lreq, void *first, void *second, u32 bytes, u32 offset, bool xor_second,
                        u8 flags, dma_status *record = nullptr);

// For a request with RT_HOST_ADDRESSES. Copies strips that follow each other in the host's data from `offset` on, one
// into each buffer, and stores their XOR in `parity`. The buffers, at most MAX_DRIVES, and the parity lie in XRRAM.
void copy_host_strips(const logical_request *lreq, u32 offset, u32 strip_bytes, std::span<u8 *const> buffers,
                      u8 *parity);

// Task context. Gives a request without a list a range of another's data. True when the list had to come from the heap.
// Only a test calls it.
[[nodiscard]] bool sg_copy_subset(logical_request *to, const logical_request *from, u32 offset, u32 bytes);

// An element before the last one ends inside a block.
bool any_sg_element_misaligned(const logical_request *lreq);  // nothing calls it

}  // namespace tarvo
