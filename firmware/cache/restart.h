// The cache's start: what the memory has preserved, and whether it may be written to these drives.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// Any other value is a failure, and the start prints its number.
enum class [[nodiscard]] cache_start_result : u32{CACHE_STARTED = 0, CACHE_HOLDS_DISABLE_STARTUP = 232};
using enum cache_start_result;

// Lays out the cache's memory, and looks whether it holds anything.
cache_start_result Cache_PreInit();

// Takes over what the memory has preserved, once the configuration is loaded.
void cache_init(bool run_memory_test);

// Forgets all that the start has found and every reason to stay off.
void clear_cache_findings();

// The record says that the cache is in use.
bool cache_configured();

// Makes the record's cache block that of a cache that is not configured.
void reset_cache_config();

}  // namespace tarvo
