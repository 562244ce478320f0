// Stand-in for the rules that turn the cache on.
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/status/preservation.h"

namespace tarvo {

void check_batteries() {}

void turn_batteries_off_if_cache_empty() {}

}  // namespace tarvo
