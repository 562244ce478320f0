// The manager of cache memory that is lent to other users. This controller lends none, so every answer is fixed.
// `cmm_alloc` is in hooks.h.
#pragma once
#include "firmware/cache/hooks.h"

namespace tarvo {

// clang-format off
inline void cmm_init() {}
inline void cmm_free() {}
inline u16 cmm_original_read_percent() { return 0; }
inline void cmm_update_original_read_percent() {}
inline bool cmm_config_preserved_needed() { return false; }
// clang-format on

}  // namespace tarvo
