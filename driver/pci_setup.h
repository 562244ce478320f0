// Taking a PCI function into use: its regions, its register window and its interrupts.
#pragma once
#include "driver/controller.h"

namespace tarvo {

// False after a message. What they have taken by then stays in the record for release_pci_function.
bool tarvo_ahci_pci_init(ctlr_info *h);
bool tarvo_t48ax_adapter_pci_init(ctlr_info *h);

// Lets the function reach memory, or stops it. Nothing calls it.
void tarvo_pci_set_master(pci_dev *pdev, bool on);

// Gives back whatever is held, and may be called again.
void release_pci_function(ctlr_info *h);

// Returns when no handler that started before the call is running.
void synchronize_interrupts(const ctlr_info *h);

// Lets the mid-layer poll the first vector of the host's function.
void register_poll_handler(ctlr_info *h);

}  // namespace tarvo
