// The write cache, as the rest of the firmware sees it.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/hooks.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/restart.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/tables.h"
#include "firmware/records/cache_state.h"

namespace tarvo {

extern shared<u32> total_flush_logical_retries;
extern u32 cli_cache_watch_interval;

void Flush_Task();

// Host requests.

// Bits in the result of `cache_process_host_request`. Without any, the request goes to the drives as it is.
using cache_op_status = flag_set<struct cache_op_status_tag, u8>;
constexpr cache_op_status CACHE_OP_BYPASSED{0x00};
constexpr cache_op_status CACHE_OP_FAILED{0x01};
constexpr cache_op_status CACHE_OP_COMPLETED{0x02};
constexpr cache_op_status CACHE_OP_PARKED{0x04};
constexpr cache_op_status CACHE_OP_USE_LINKED_REQUEST{0x08};

[[nodiscard]] cache_op_status cache_process_host_request(logical_request *lreq, logical_data *ld);
void dispatch_cache_retries();
void dispatch_flush_retries();

// Draining and dropping.

// The host's flush command. False when dirty data is left.
[[nodiscard]] bool flush_write_cache(bool disable);

// Notes in the request which lines it spans, and returns their number.
u32 fill_lreq_cache_info(logical_request *lreq);

// State.

void cli_cache_watch();

}  // namespace tarvo
