// Starting, scanning and stopping the roots, and the operations that concern a whole adapter.
#pragma once
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

// Fills the root and lets its port driver bring the adapter up.
pal_status PAL_API_Init(u8 root_index, void *register_window);

// Has every root report its devices, and ends with PALMGR_SCAN_DONE. Task context. PAL_FAILURE when a root failed.
pal_status PAL_API_ScanDevices();
void PAL_API_DisableDiscovery(u8 root_index);

// Task context. They give up the global lock while the port driver runs.
void PAL_API_ShutdownAdapter(u8 root_index);
void PAL_API_DisableAdapter(u8 root_index);
void PAL_API_EnableAdapter(u8 root_index);  // nothing calls it

// These only pass the call on to the root's port driver.
pal_status PAL_API_ResetChip(u8 root_index);  // nothing calls it
pal_status PAL_API_DumpAdapterInfo(u8 root_index);
void PAL_API_OneSecTimer(u8 root_index);     // nothing calls it
void PAL_API_PLEventHandler(u8 root_index);  // nothing calls it

// No port can be reset by itself: PAL_INVALID.
pal_status PAL_API_ResetPort();  // nothing calls it

// Gives up on the adapter for good and fails its drives.
void PAL_API_FailAdapter(u8 root_index);  // nothing calls it

// A bus reset has ended.
void PAL_API_RestartAdapter(u8 root_index);

// No I/O goes from the host straight to a drive on this controller, and these say so.
u32 PAL_API_GetAccelAccess(u32 index);
u32 PAL_API_GetAllAccelPathIoCount(u32 unit);
u32 PAL_API_AccelIORcvd();

}  // namespace tarvo
