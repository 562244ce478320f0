// What the host and the console can have done to the cache. Task context, without the global lock.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/records/volumes/controller_flags.h"

namespace tarvo {

struct cache_configuration {
    u8 disable_flag;  // 0 configures the cache, 1 takes it out of use
    u16 read_MiB;     // both sizes are only checked: the cache always uses all the memory that there is
    u16 write_MiB;
    u64 uncached_units;
    cache_cfg_bits cache_cfg_flags;
    more_cache_cfg_bits more_cache_cfg_flags;
};

// The Parse task, with a configuration record. Configuring also gives up data that the start has not taken over, and
// forgets every saved reason to be off. A refusal leaves the record as it was.
[[nodiscard]] request_status cache_set_configuration(const cache_configuration &wanted);

// Drains the cache, which stays off until the next call if `disable` is set. False when dirty data is left.
[[nodiscard]] bool flush_write_cache(bool disable);

// Leaves the cache drained and off until config_reenable_cache. False after a message.
[[nodiscard]] bool config_stop_cache_activity();  // nothing calls it

// gb_program_pic with the cache drained and off. It fails when data is stuck, which the bootloader wouldn't preserve.
hal_status reflash_backup_controller(bool force);

}  // namespace tarvo
