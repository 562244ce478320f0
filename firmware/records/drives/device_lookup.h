// From handles to device indexes and back. No lock is taken: hold the global one for an answer that stays true.
#pragma once
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

u8 PAL_API_GetDevicePath(u32 index);

// The active path's handle. For a free entry PAL_NO_HANDLE, with the result PAL_NO_SUCH_DEVICE.
// Nothing calls it.
pal_status PAL_API_GetDeviceHandle(u32 index, pal_handle *handle);

// PAL_NO_DEVICE when no present path has the handle.
u32 PAL_API_DevHandleToIndex(pal_handle handle, u8 root_index);

// The path with the handle and its device, or PAL_NO_PATH and PAL_NO_DEVICE. The second looks only at expanders.
u8 PAL_API_DevHandleToPath(pal_handle handle, u8 root_index, u32 *index);
u8 PAL_API_ExpHandleToPath(pal_handle handle, u8 root_index, u16 *index);

// What is at the other end of a phy of a device or of PAL_ATTACHED_CONTROLLER: a device's handle, PAL_NO_HANDLE,
// PAL_CONTROLLER_HANDLE or PAL_UNKNOWN_DEVICE_HANDLE.
pal_handle PAL_API_GetAttachedDevHandle(u32 index, u32 phy, u32 path);

enum pal_match : u32 {
    MATCH_NONE = 0,
    MATCH_FREE_ENTRY = 1,      // a free entry remembers the device
    MATCH_SAME_DEVICE = 2,     // the device is present, and this is a further path to it
    MATCH_DEPARTING_ENTRY = 3  // the entry of its last visit hasn't been removed yet
};

// Looks for a newly reported device among the known ones, by SAS address.
pal_match PAL_API_MatchDevice(const pal_dev_base_info *description, u32 *index);

// The expander phy that a path begins at; the expander's number of phys when there is none. Global lock held.
u8 lowest_parent_phy(const pal_dev_path_info &path);

bool is_SES_end_device_connector(u8 connector_type);

}  // namespace tarvo
