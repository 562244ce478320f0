// The life of an AHCI adapter: its memory, its registers, its interrupt. Task context, except for the interrupt.
#pragma once
#include "firmware/records/drives/pal_root.h"

namespace tarvo {

// Makes the root's adapter record and starts the adapter. A failure leaves the root without one.
void AhciInitializePal(pal_root *root);

// These do nothing for a root without an adapter. Only a disabled adapter can be enabled.
void AhciDisableAdapter(pal_root *root);
void AhciEnableAdapter(pal_root *root);
void AhciShutdownAdapter(pal_root *root);

// False when the interrupt wasn't this adapter's.
[[nodiscard]] bool PAL_AHCI_HwInterrupt(pal_root *root, u32 vector);

}  // namespace tarvo
