// Which ports have a device: the scan, hot plug, and the handles by which the PAL knows the devices.
#pragma once
#include "firmware/ports/pal_ahci/ahci_records.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

// The port in which a handle's device is or was, or null. Needs no lock, and takes a null adapter.
AhciPortInfo *AhciPortOfHandle(AhciPalInfo *adapter, pal_handle handle);
void AhciReportUnknownHandle(pal_handle handle);

// Acknowledges the link changes among the bits of PxIS, and keeps them for AhciFollowLink. Lock held.
void AhciNoteLinkChanges(AhciPortInfo &port, u32 interrupt_status);

// Adds and removes the device as the noted changes demand. Lock held; it is released while the PAL is told.
void AhciFollowLink(AhciPortInfo &port);

// As if the port's device were pulled, and pushed in again. Lock not held.
void ahci_cli_fake_hot_remove(AhciPortInfo &port);
void ahci_cli_fake_hot_add(AhciPortInfo &port);

// The ScanDevice and RemoveDevHandle call-ins.
pal_status PAL_AHCI_ScanDevice(pal_root *root);
pal_status PAL_AHCI_RemoveDevHandle(pal_root *root, pal_handle handle);

}  // namespace tarvo
