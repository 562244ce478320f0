// The two ways in which the AHCI port driver is bound to a root.
#pragma once
#include "firmware/records/drives/pal_root.h"

namespace tarvo {

// As one of the children of the virtual root.
void PALInit_AHCI_VPAL(pal_root *root, void *host_adapter);

// As root 0 itself, when a lone AHCI function is the disk adapter.
void PALInit_AHCI_Single(pal_root *root);

}  // namespace tarvo
