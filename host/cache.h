// The management tool's side of the cache and of the controller's parameters. A refusal is a management_error.
#pragma once
#include "firmware/protocol/bmic/cache_status.h"
#include "firmware/protocol/bmic/controller_parameters.h"
#include "host/management.h"

namespace tarvo::host {

cache_status_reply sense_cache();

inline cache_status_bits status_of(const cache_status_reply &cache)
{
    return {cache.status};
}

inline bool is_on(const cache_status_reply &cache)
{
    return status_of(cache).has(CACHE_STATUS_ENABLED);
}

// The controller remembers a backup or restore that has failed over every start, and leaves the cache off until
// set_cache makes it try again.
bool waits_for_set_cache(const cache_status_reply &cache);

// The module has preserved writes to disks that aren't here. set_cache gives them up.
bool holds_foreign_data(const cache_status_reply &cache);

struct cache_request {
    bool on = true;
    u64 uncached_units = 0;
    bool without_backup_power = false;  // write-back even if the memory can't be preserved
    u8 cache_cfg_flags = 0;             // these two tune it
    u32 more_cache_cfg_flags = 0;
};

// It needs a volume. On blank disks the cache is off until this, or the next start.
void set_cache(const cache_request &request = {});

// Writes everything to the media. The cache then stays off, or is allowed on again.
void flush_cache(bool stay_off = false);

// Those that hold data which is on no disk yet. Asks the console.
unsigned dirty_cache_lines();
constexpr unsigned CACHE_LINE_BLOCKS = 32;

controller_parameter_buffer sense_parameters();
void set_parameters(const controller_parameter_buffer &parameters);

// In a new configuration rebuilds and moves wait until the host is idle, which it may never be. This gives them a
// medium priority, unless somebody has set one.
void raise_initial_priorities();

}  // namespace tarvo::host
