// Whether the head of the queue may start, and the cache memory that it needs for that.
// `expand_update_status` is in bkgnd/hooks.h.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/records.h"

namespace tarvo {

// Why the head of the queue may not start; empty when it may. ID_CONTROLLER reads it without the global lock.
using expand_disable_bits = flag_set<struct expand_disable_bits_tag, u8>;
constexpr expand_disable_bits EXPAND_NOTHING_QUEUED{0x01};
constexpr expand_disable_bits EXPAND_NO_CACHE_BOARD{0x02};
constexpr expand_disable_bits EXPAND_CACHE_RAM_ERROR{0x04};
constexpr expand_disable_bits EXPAND_CACHE_DISABLED{0x08};
constexpr expand_disable_bits EXPAND_NO_BUFFER{0x10};
constexpr expand_disable_bits EXPAND_NOT_CHARGED{0x20};
constexpr expand_disable_bits EXPAND_NO_BACKUP_POWER{0x40};
extern shared_flags<expand_disable_bits> expand_disable_code;

// A chunk of this move fits into the memory that the cache can lend.
bool chunk_fits_buffer(const logical_data &from, const logical_data &to);

// Background task. False until the cache has emptied itself and lent its memory: ask again.
[[nodiscard]] bool borrow_buffer();

// Background task. False until the cache is off and empty: ask again.
[[nodiscard]] bool turn_cache_off();

// The cache is off for an expansion's sake.
bool buffer_is_claimed();

// Task context, while nothing is being moved. Undoes borrow_buffer() and turn_cache_off().
void expand_deallocate_ram();

}  // namespace tarvo
