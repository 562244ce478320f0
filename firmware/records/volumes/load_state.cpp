// How far the load of the configuration has come, and what it has found wrong.
#include "firmware/records/volumes/load_state.h"

#include "firmware/base/bit_set.h"
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

shared<u8> swapped_cables;
shared<u8> more_swapped_cables;
shared<u32> yet_more_swapped_cables;
shared<u32> drives_left_alone;
shared<bool> volume_is_disputed;
shared<u64> units_outdated_in_cache;
shared<bool> ris_load_complete;
shared<bool> latch_failed_drives;

bool is_at_hand(unsigned drive)
{
    return drive_params[drive].drive_present && !(drives_left_alone & drive_bit(drive));
}

}  // namespace tarvo
