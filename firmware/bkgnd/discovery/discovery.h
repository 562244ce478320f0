// Device discovery: finds and identifies the devices, then starts the back end or, on a topology that the controller
// doesn't support, shuts it down.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/records/drives/discovery_state.h"

namespace tarvo {

extern shared<u8> dual_domain_supported;

// False on every board: an expander or an enclosure processor that is there at the start then disables all devices.
extern shared<bool> shelves_supported;

// At start-up, in the Parse task: the first keeps a controller that is unfit from looking for drives at all; the second
// scans, checks the topology, loads the configuration and restores the cache.
void check_for_disabled_discovery();
void do_device_discovery();

// Task context. Builds the device table anew. False when the scan failed, and then discovery has been aborted.
[[nodiscard]] bool scan_devices();

// Forgets every device and the configuration, and stops the adapter.
void abort_device_discovery();

bool invalid_dual_domain_was_detected();

}  // namespace tarvo
