// The memory that the cache lives in.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/cache/hooks.h"
#include "firmware/records/cache_state.h"

namespace tarvo {

// Asks the configuration area at the start of backed memory.
[[nodiscard]] bool configuration_sig_match();

// The memory manager, for pools that live in cache memory.
void cmm_init();
void cmm_free();

}  // namespace tarvo
