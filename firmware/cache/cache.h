// The write cache, as the rest of the firmware sees it.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/cache/hooks.h"
#include "firmware/records/cache_state.h"

namespace tarvo {

extern shared<u32> total_flush_logical_retries;
extern u32 cli_cache_watch_interval;

// Start-up.

// Any other value is a failure, and the start prints its number.
enum class [[nodiscard]] cache_start_result : u32{CACHE_STARTED = 0, CACHE_HOLDS_DISABLE_STARTUP = 232};
using enum cache_start_result;

// Lays out the cache's memory.
cache_start_result Cache_PreInit();

// Takes over what the cache memory has preserved, once the configuration is loaded.
void cache_init(bool run_memory_test);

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

// Waits until the cache is idle and clean. False when lines are stuck.
[[nodiscard]] bool cease_cache_activity(bool send_retries);

// The host's flush command. False when dirty data is left.
[[nodiscard]] bool flush_write_cache(bool disable);

void invalidate_cache();
void invalidate_cache_for_volume(u8 unit);

// Notes in the request which lines it spans, and returns their number.
u32 fill_lreq_cache_info(logical_request *lreq);
// False when lines of the range hold data that could not be written.
[[nodiscard]] bool invalidate_cache_for_big_request(logical_request *lreq, u32 line_count);

// State.

u32 DirtyQLength();
bool cache_board_present();
bool is_read_cache_addr(u64 address);
void update_cache_status();
void adjust_vol_max_write_cache_lines();
void cli_cache_watch();

}  // namespace tarvo
