// How far the load of the configuration has come, and what it has found wrong.
#include "firmware/records/volumes/load_state.h"

namespace tarvo {

shared<u8> swapped_cables;
shared<u8> more_swapped_cables;
shared<u32> yet_more_swapped_cables;
shared<u32> drives_left_alone;
shared<bool> volume_is_disputed;
shared<u64> units_outdated_in_cache;
shared<bool> ris_load_complete;
shared<bool> latch_failed_drives;

}  // namespace tarvo
