// All that the firmware may call or read in the host driver.
#pragma once
#include "driver/raid_resources.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

struct ctlr_info;  // the driver's record of one PCI function
struct pci_dev;

// ---- Commands

// Any context. The end of every command that the host has submitted.
void ciss_cmd_completion(CommandList_struct *command);

enum ciss_buffer_type : u32 { CISS_BUFFER_DATA = 1, CISS_BUFFER_ERROR_INFO = 2 };

// Where the processor finds a data element, or the error information, of the command with this tag.
void *OS_GetCissBufferVirtAddr(u64 tag, u32 type, u32 element);

// Whether a command list may name these bytes.
bool is_host_memory(u64 address, u32 bytes);

// Once set, new commands end at once. The firmware sets it when it stops taking commands for good.
extern shared<u32> raid_shutting_down;

// ---- Adapters

extern shared<u32> found_sas_adapter;

constexpr unsigned MAX_SECONDARY_ADAPTERS = 6;

// The AHCI functions that the firmware takes over through the virtual PAL.
struct secondary_adapters {
    ctlr_info *adapter[MAX_SECONDARY_ADAPTERS];
    u32 count;
};
extern secondary_adapters adapters;

struct driver_callbacks {
    void (*pal_init)(pal_root *vm_root);  // adds a root for every secondary adapter
    void (*resource_info)();
    void (*cache_info)();
};

// Filled by initialize_pal.
extern driver_callbacks g_DrvrCallbackInterface;

// The function through which the firmware was started.
ctlr_info *get_disk_h_ptr();
u64 get_disk_paddr();  // of its register window
void *get_disk_vaddr();
u32 get_disk_board_id();
u32 get_disk_num_msix_vectors();

unsigned get_num_secondary_adapters();
u32 get_secondary_adapter_ssid(unsigned index);  // its board id

// Whether devices reach memory through a translation, so that host buffers have to be mapped for each adapter.
bool tarvo_get_iommu_enabled();

u32 get_controller_board_id(const ctlr_info *h);
pci_dev *get_controller_pcidev(const ctlr_info *h);
void *get_virtual_address(const ctlr_info *h);  // of its register window
void tarvo_fill_out_pci_config_space(const ctlr_info *h, u8 (&copy)[PCI_CONFIG_COPY_BYTES]);

constexpr u32 LEGACY_INTERRUPT_VECTOR = 255;

// An AHCI function's interrupts call its routine with its root, once both are stored. True: there was work.
using adapter_isr = bool (*)(pal_root *root, u32 vector);
void set_virtual_pal_root(ctlr_info *h, pal_root *root);

// A null routine takes the old one away, and sleeps until it has returned from its last call.
void tarvo_save_isr(ctlr_info *h, adapter_isr routine);

// Replace the addresses in a list by ones that the adapter can reach, and undo that. Memory that is the firmware's
// own needs neither. After an error nothing is mapped, and the list can be tried again.
struct sg_element;
int tarvo_map_sg_list(ctlr_info *h, sg_element *list, u32 count, bool to_device);
void tarvo_unmap_sg_list(ctlr_info *h, const sg_element *list, u32 count, bool to_device);

}  // namespace tarvo
