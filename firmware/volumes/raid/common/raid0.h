// Striping without redundancy.
#pragma once
#include "firmware/volumes/raid/common/raid_api.h"

namespace tarvo {

void init_raid_0(raid_operations *operations);

}  // namespace tarvo
