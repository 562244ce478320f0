// The PAL manager: gives each device that a port driver reports a stable index, and takes it away again.
// Every routine takes the global lock when the caller hasn't.
#pragma once
#include "firmware/records/drives/device_table.h"

namespace tarvo {

struct pal_mgr_parameters {
    u32 PALRootCount;
    u32 MaxDrivesOnCtlr;
    u32 MaxDirectAttachDevices;
    u8 MgmtDevRatioNum;  // the share of the indexes above the direct-attached ones that can hold an expander
    u8 MgmtDevRatioDen;
};

extern pal_mgr_parameters PALMGR_init;  // filled at start-up
extern u32 PALDevUpdateCntr;
extern u8 PALReservedIntBoxIndices;

// The first call allocates the expander records and the event ring; later ones empty the table for a new scan, but for
// the devices in `kept`, whose adapters don't report them again.
void PAL_MGR_Init(const pal_mgr_parameters *parameters, u32 kept = 0);

// Returns the index of the device, which may be a known one that has gained a path, or PAL_NO_DEVICE.
u32 PAL_MGR_AddDevice(pal_dev_base_info *description);

// Returns the number of the new path, or PAL_NO_PATH when the device has four.
u8 PAL_MGR_AddDevicePath(u32 index, const pal_dev_base_info *description);
void PAL_MGR_ImportDevPathInfo(u32 index, const pal_dev_base_info *description, u8 path);

// Removes one path, or PAL_ALL_PATHS. A device that isn't forgotten can return to its index.
void PAL_MGR_RemoveDevice(u32 index, u8 path, bool forget);

// Moves a device together with its drive_params entry.
void PAL_MGR_MoveDevice(u32 from, u32 to);

// Global lock held, and no request under way. Two drive indexes behind expanders, taken or not, change places.
void PAL_MGR_ExchangeDrives(u32 one, u32 other);

// Moves a hot-added drive to the free index that remembers its bay or its serial number. Returns where it is now.
u32 PAL_MGR_MoveHotAddedDevToPersistentPos(u32 index);

// Moves a device from its temporary index to its PersistentIndex, if that is free by now. Returns where it is.
u32 PAL_MGR_MoveToPersistentIndex(u32 index, u8 path);

}  // namespace tarvo
