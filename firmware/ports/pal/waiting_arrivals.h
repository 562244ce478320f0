// Devices that have arrived while the table was still full of their predecessors.
//
// A cable that is pulled and pushed in again brings whole shelves back before their departure has been handled. What
// finds no room then waits here until all that has left is out of the table, and so gets its old index.
#pragma once
#include "firmware/records/drives/device_table.h"

namespace tarvo {

// All of these under the global lock.

// For a device that hangs on an expander that waits, or for which the table is full. False when nothing is leaving, so
// that waiting wouldn't help, or when too many wait already.
[[nodiscard]] bool keep_for_later(const pal_dev_base_info &description);

bool is_waiting_for_room(u8 root_index, pal_handle handle);

// The device has left again.
void forget_waiting_device(u8 root_index, pal_handle handle);

// A scan will report everything.
void forget_waiting_devices();

// A link of an expander has changed. Does nothing unless that waits. Nothing that runs calls it.
void update_waiting_expander(u8 root_index, pal_handle handle, const pal_phy_status &status);

// Reports the devices again, in their order, unless something is still leaving.
void post_waiting_arrivals();

}  // namespace tarvo
