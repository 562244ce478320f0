// The memory that the cache lives in, and the module that carries its backed part.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// Set by the hardware start-up.
extern u64 wcxc_ram_start;  // backed memory
extern u32 wcxc_ram_size;
extern u64 rc_ram_start;  // memory for reads only
extern u64 rc_ram_phys_start;
extern u32 rc_ram_size;
extern u64 cache_meta_start;
extern u32 cache_meta_size;
extern char *cache_name;
extern bool unsupported_cache_module;

constexpr u32 MEMORY_MODULE_BACKED = 1;
constexpr u32 MEMORY_MODULE_NOT_BACKED = 2;
extern shared<u32> memory_module;

constexpr u16 CACHE_ERROR_FATAL = 0x0001;
extern shared<u16> wcxc_cache_error_status;
extern shared<u8> ecc_error_needs_logging;  // asks the background task to save the configuration record

// The configuration area at the start of backed memory.

constexpr u32 CACHE_SAVE_COUNT_OFFSET = 52;

// Copies 32-bit words between an area of backed memory and a buffer, and tells whether it could.
[[nodiscard]] bool local_cache_move(u64 area, u32 byte_offset, void *buffer, u32 word_count, bool to_buffer);

[[nodiscard]] bool check_cache_id();
[[nodiscard]] bool configuration_sig_match();
[[nodiscard]] bool write_config_signature();

// Whether data restored after a brown-out is still waiting to be taken over.
bool check_fbwc_restore_brownout_state();

constexpr u8 CACHE_ERROR_ON_READ = 0x80;
void log_parity_error(u64 address, u32 length, u8 direction);

// The module.

void cache_module_init();
[[nodiscard]] bool cache_module_start();
u32 cache_module_size_MiB();
bool cache_module_has_nvram();
bool cache_module_fbwc_solution();

// Its memory manager, for pools that live in cache memory.
void cmm_init();
void *cmm_alloc(u32 count);
void cmm_free();

}  // namespace tarvo
