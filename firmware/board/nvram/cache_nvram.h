// What a cache module remembers in its own NVRAM: its errors, its flags and the configuration it belongs to.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/board/nvram/nvram_access.h"
#include "firmware/protocol/nvram/nvram_layout.h"

namespace tarvo {

// Change it under the global lock.
extern cache_nvram_image cache_nvram_contents;
extern shared<u8> cache_nvram_contents_updated;

using cache_nvram_faults = flag_set<struct cache_nvram_faults_tag, u32>;
constexpr cache_nvram_faults CACHE_NVRAM_READ_ERROR{0x01};
constexpr cache_nvram_faults CACHE_NVRAM_CHECKSUM_ERROR{0x40};
extern shared_flags<cache_nvram_faults> cache_nvram_load_status;

// Task context. NVRAM_FAILED when the device can't be read; a damaged image loads as an empty one.
nvram_status cache_nvram_load();
cache_nvram_faults cache_nvram_load_status_get();

// Appends to the error log in memory, and returns the index after the new entry.
u32 cache_nvram_log_in(const cache_error_record *record);

void cache_nvram_copy_to_ris();
void cache_nvram_clear_error_log();

// Both do nothing for a module without NVRAM; the update also when the image is not marked as updated.
void cache_nvram_write();
void cache_nvram_update();

}  // namespace tarvo
