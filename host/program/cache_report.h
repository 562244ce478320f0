// What the program does with the cache, and says of it.
#pragma once
#include <string>

namespace tarvo::host {

// Leaves it off as long as the module has preserved writes for other disks.
void configure_cache_for_first_volume();

// Empty, or whole lines about writes that the cache has lost or can't get rid of.
std::string cache_troubles_at_load();

// Lines for `devices`.
std::string cache_note();

}  // namespace tarvo::host
