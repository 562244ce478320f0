// Giving a volume more room or another layout, with its data.
#pragma once
#include "firmware/protocol/bmic/expand_ability.h"
#include "host/management.h"

namespace tarvo::host {

expand_ability_reply sense_expand_ability();

// A move that is queued, and can't begin here.
bool waits_for_cache_module(const volume_info &volume);

// One that can't begin because a failed backup keeps the cache off, until that is set.
bool waits_for_set_cache(const volume_info &volume);

// One that can't begin because the cache module has to keep what it holds for another volume.
bool waits_for_failed_volume(const volume_info &volume);

// What is left out stays as it is.
struct volume_change {
    std::optional<raid_level> level;
    std::optional<std::vector<unsigned>> drives;  // in the order of the layout
    std::optional<unsigned> strip_blocks;
    std::optional<u64> offset;
    u64 blocks = 0;  // 0: all that there is room for
};

// Returns when the change is made or queued. Whatever would empty the volume is thrown as a management_error.
void change_volume(unsigned unit, const volume_change &change);

}  // namespace tarvo::host
