// The two ways in which the AHCI port driver is bound to a root.
#pragma once
#include "firmware/pal/pal_root.h"

namespace tarvo {

// As one of the children of the virtual root.
void PALInit_AHCI_VPAL(pal_root *root, void *host_adapter);

// As root 0 itself, when a lone AHCI function is the disk adapter.
void PALInit_AHCI_Single(pal_root *root, void *unused);

// The console's hooks for simulated hot plug and for statistics. This driver has neither.
void ahci_cli_fake_hot_add(u32 drive);
void ahci_cli_fake_hot_remove(u32 drive);
void ahci_cli_reset_counts();
void ahci_cli_show_stats();

}  // namespace tarvo
