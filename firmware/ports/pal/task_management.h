// Aborts, queries and resets of a device, and what follows when the port driver reports their end.
//
// `path` is a path's number or PAL_ACTIVE_PATH. The result is PAL_SUCCESS when the function was accepted, and
// PAL_INVALID when the port driver has none. A caller that holds the global lock loses it while the port driver resets
// or aborts.
#pragma once
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

pal_status PAL_API_AbortTask(u32 index, u8 path, u16 tag, pal_phy_req *request);
pal_status PAL_API_ClearTaskSet(u32 index, u8 path, u16 lun);

// The device keeps its DEV_QUERYING_* bit until the response is there.
pal_status PAL_API_QueryTask(u32 index, u8 path, u16 tag, pal_phy_req *request, u8 *response);
pal_status PAL_API_QueryTaskSet(u32 index, u8 path, u16 lun, u8 *response);
pal_status PAL_API_QueryAsyncEvent(u32 index, u8 path, u16 lun, u8 *response, u8 *sense);

// A refused reset has the drive failed, and counts as an error only while commands are outstanding at it.
pal_status PAL_API_ResetDevice(u32 index, u8 path);

// For a SATA device each of these is a device reset.
pal_status PAL_API_AbortTaskSet(u32 index, u8 path, u16 lun);
pal_status PAL_API_ResetLU(u32 index, u8 path, u16 lun);
pal_status PAL_API_DeviceITNexusReset(u32 index, u8 path);

// Bus 0 only. When the port driver can't reset all its ports at once, each disk is reset in turn.
pal_status PAL_API_ResetAllPorts(u8 bus);

// Gives up on the device: the PAL_EVENT task will fail it.
void PAL_API_DeviceResetFailed(u32 index);

// What a port driver reports. Any other code is a set of DevState bits to raise, such as DEV_REMOVED.
enum : u32 {
    TM_CLEAR_STATE = 0x00,
    TM_FREEZE = 0x10,
    TM_RESET_FAILED = 0x20,
    TM_TASK_SET_CLEARED = 0x40,
    TM_UNFREEZE = 0xEF,
    TM_TASK_SET_ABORTED = 0xFB,
    TM_RESET_DONE = 0xFD,
    TM_QUERY_TASK_DONE = 0x200,
    TM_QUERY_TASK_SET_DONE = 0x800,
    TM_QUERY_ASYNC_EVENT_DONE = 0x2000,
    TM_NEXUS_RESET_FAILED = 0x4000,
};

// Any context. A report for an unknown handle is ignored.
void PAL_API_CompleteDeviceTaskMgmt(u8 root_index, pal_handle handle, u32 code);
void PAL_API_SetDeviceState(u8 root_index, pal_handle handle, u8 code);

}  // namespace tarvo
