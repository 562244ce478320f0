// What the program does with the cache, and says of it.
#pragma once
#include <string>

namespace tarvo::host {

// After a volume is made: the first gets a cache. Only `forced` gives up what the module has preserved for other disks.
void configure_cache_for_new_volume(bool forced);

// Empty, or whole lines about writes that the cache has lost or can't get rid of.
std::string cache_troubles_at_load();

// Lines for `devices`.
std::string cache_note();

}  // namespace tarvo::host
