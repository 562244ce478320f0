// How far the search for devices has come.
#include "firmware/records/drives/discovery_state.h"

namespace tarvo {

shared<bool> discovering_topology;
shared<bool> device_discovery_complete;

bool is_device_scan_in_progress()
{
    return discovering_topology;
}

bool is_device_discovery_complete()
{
    return device_discovery_complete;
}

}  // namespace tarvo
