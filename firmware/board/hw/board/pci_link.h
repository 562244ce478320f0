// The controller's PCI Express link, and the bandwidth that it gives.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Reports the link when it differs from the last report.
void pci_bandwidth_show();

// 0 before the first report.
u32 pci_bandwidth_get_MBs();

// 0 for unknown: no board tells it.
inline u32 get_memory_bandwidth_MBs()
{
    return 0;
}

void show_pci_settings(u32 revision, u32 lanes, u32 speed_code, bool de_emphasis);

// Console commands, which only pci_bandwidth_init adds. Nothing calls that.
void pci_show_link();
void pci_show_speed_table();

}  // namespace tarvo
