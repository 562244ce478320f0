// The cache's state, and where its memory lies. The hardware start-up fills in the latter, and the I/O path reads both.
#pragma once
#include "firmware/base/list.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/logical_request.h"

namespace tarvo {

struct cache_record {
    shared<bool> enabled;
    shared<bool> write_cache_present;
    shared<bool> invalidate_pending;   // the PARSE task is to drain the cache and empty it
    shared<bool> restart_in_progress;  // from start-up until `cache_init` has run
    shared<bool> power_up_flush;       // data restored at power-up is being written out
    shared<bool> preserved_data_obsolete;
    shared<bool> wrong_configuration_signature;
    shared<bool> pic_flash_in_progress;
    shared<bool> letting_flush_run;
    shared<u8> retries_ready;
    shared<u16> flush_write_reqs_pending;
    shared<u32> lines_perm_locked;
    shared<u32> task_wait_status;
    shared<u32> flash_flush_total;

    // Flush writes to be tried again. Guarded by the global lock.
    list_queue<&logical_request::retry_link> Flush_Retry_Q;
};

extern cache_record cache;

// In `task_wait_status`: host requests are waiting for a flush to free write lines.
constexpr u32 CACHE_WAITING_FOR_LINES = 1u << 11;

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

}  // namespace tarvo
