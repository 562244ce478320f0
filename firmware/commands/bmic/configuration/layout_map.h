// Tells the host which drive holds each strip of a volume.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

struct raid_layout_map;

// The handler of GET_RAID_LAYOUT_MAP. A unit that has no map gets a header of zeros.
handler_result bmic_get_raid_layout_map(logical_request *lreq);

void print_layout_info(const raid_layout_map *map);  // nothing calls it

}  // namespace tarvo
