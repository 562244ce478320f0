// The cache's entry for the host's reads and writes, and what can become of them.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/records.h"

namespace tarvo {

using cache_op_status = flag_set<struct cache_op_status_tag, u8>;
constexpr cache_op_status CACHE_OP_BYPASSED{0x00};  // the request goes to the drives, perhaps widened into a fill
constexpr cache_op_status CACHE_OP_FAILED{0x01};
constexpr cache_op_status CACHE_OP_COMPLETED{0x02};
constexpr cache_op_status CACHE_OP_PARKED{0x04};              // the cache will have it executed again
constexpr cache_op_status CACHE_OP_USE_LINKED_REQUEST{0x08};  // a read-ahead is to be sent to the drives

// The upper half says where a request has failed.
constexpr cache_op_status CACHE_FAILED_LARGE_REQUEST{0x03};
constexpr cache_op_status CACHE_FAILED_HIT_ON_FAILED_VOLUME{0x13};
constexpr cache_op_status CACHE_FAILED_HIT_IN_BAD_MEMORY{0x23};
constexpr cache_op_status CACHE_FAILED_MISS{0x63};
constexpr cache_op_status CACHE_FAILED_READ_OVER_WRITE_LINES{0x83};
constexpr cache_op_status CACHE_FAILED_READ_WITHOUT_FILL{0x93};
constexpr cache_op_status CACHE_FAILED_WRITE_WITHOUT_LINES{0xC3};
constexpr cache_op_status CACHE_FAILED_WRITE_TO_FAILED_VOLUME{0xE3};
constexpr cache_op_status CACHE_FAILED_WRITE_THROUGH{0xF3};

// Parse task. For every read and write that its volume can take, whether the cache is on or not: a cache that is off
// may still hold dirty lines, which are newer than the drives' data and would later overwrite it.
[[nodiscard]] cache_op_status cache_process_host_request(logical_request *lreq);

// Parse task. For another command that reads the volume's drives. CACHE_OP_BYPASSED: they have what the host has
// written there. CACHE_OP_PARKED: the command will be executed again from its start.
[[nodiscard]] cache_op_status invalidate_cache_for_big_request(logical_request *lreq);

// ---- For the two halves. Global lock held.

// Past the cache, once the dirty blocks in the request's range are on the drives. Until then it is parked.
[[nodiscard]] cache_op_status bypass_or_park(logical_request *lreq, cache_op_status failure);

// The request would have been served by a memory that has failed.
[[nodiscard]] cache_op_status bypass_failed_memory(logical_request *lreq, cache_op_status volume_failed,
                                                   cache_op_status lines_stuck);

// One of the request's lines is being filled: its `blocking_line`.
bool wait_for_read_data(logical_request *lreq);

}  // namespace tarvo
