// The memory that the system firmware has reserved for the controller, as its SMBIOS table lists it.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct reserved_range {
    u64 address;  // 0 when there is none
    u32 bytes;
};

// `name` has four characters: "$XFB" is the transfer buffer and "$RAC" the cache RAM.
reserved_range tarvo_smbios_get_raid_resources(const char *name);

// Whether the server has a place for a cache module. Nothing calls it.
bool tarvo_smbios_check_cache_module_support();

}  // namespace tarvo
