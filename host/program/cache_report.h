// What the program does with the cache, and says of it.
#pragma once
#include <string>

namespace tarvo::host {

// After the first volume is made. Only `forced` gives up what the module has preserved for other disks.
void configure_first_cache(bool forced);

// Lines for `devices`.
std::string cache_note();

}  // namespace tarvo::host
