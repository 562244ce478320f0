// How far the search for devices has come. Only discovery writes this; any context may ask, without a lock.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

extern shared<bool> discovering_topology;
extern shared<bool> device_discovery_complete;

bool is_device_scan_in_progress();
bool is_device_discovery_complete();

}  // namespace tarvo
