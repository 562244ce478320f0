// Whether the cache is on, and if not, why.
#pragma once
#include <optional>

#include "firmware/protocol/bmic/cache_status.h"

namespace tarvo {

// Asks the backup hardware and decides anew. Task context but the Complete task; it gives the global lock up.
void update_cache_status();

// `update_cache_status` for whoever may not wait: a reason to be off takes effect at once, and the background task does
// the rest. Any context, and it keeps the global lock.
void request_cache_status_update();

// The background task: on every pass for what that has left over and for a running erase, and now and then.
void serve_cache_status_request();
void check_batteries();

// A configuration command brackets its work with these. Like update_cache_status.
void config_disable_cache_temporarily();
void config_reenable_cache();

// The code that the configuration record has saved. Any context.
std::optional<u16> saved_disable_code();

// The host has allowed write-back whether or not the memory can be preserved. Any context, like all that follow.
bool allow_caching_despite_fbwc_state();

// The cache's memory isn't preserved when the power goes, and posted writes with it.
bool write_back_lacks_backup();

// The memory or its backup has failed.
bool cache_permanently_disabled();

// The cache's memory is not fit to carry an expansion.
bool cache_problem();

}  // namespace tarvo
