// Holding a device's I/O back for a while, and choosing the path it takes.
// Every routine takes the global lock when the caller hasn't, and does nothing for an unknown handle.
#pragma once
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

// `reasons` are FREEZE_* bits. The release withdraws all of them, but FREEZE_RF_MODE only when the expanders on the way
// are ready.
void PAL_API_DeviceForceIoFreeze(u8 root_index, pal_handle handle, extended_state_flags reasons);
void PAL_API_DeviceForceIoUnfreeze(u8 root_index, pal_handle handle);

// While an expander reconfigures itself. Devices behind it that have another path go on over that.
void PAL_API_ExpanderForceIoFreeze(u8 root_index, pal_handle handle, extended_state_flags reasons);
void PAL_API_ExpanderForceIoUnFreeze(u8 root_index, pal_handle handle);

// Counts a frozen device's time down by a second, and releases it at the end.
void check_device_iofreeze_timeout(u32 index);

// Chooses the active path after a path has come or gone.
void PAL_API_SetDeviceActivePath(u32 index);

// Moves the I/O to another usable path, or freezes the device when there is none.
void PAL_API_DeviceSwapActivePath(u32 index, extended_state_flags reasons);

}  // namespace tarvo
