// The cache module's PCI function. It is probed first, so the firmware finds its memory in the resource record.
#pragma once
#include "driver/controller.h"

namespace tarvo {

// Whether the function has the two windows of a cache module.
bool has_cache_memory(const pci_dev *pdev);

// False after a message, with nothing held.
bool claim_cache_function(pci_dev *pdev);
void release_cache_function(pci_dev *pdev);

// Maps the memory, for free_os_resources to unmap. All zero without a module.
cache_adapter_resource describe_cache_function();

// Returns when no handler that started before the call is running.
void synchronize_cache_interrupt();

}  // namespace tarvo
