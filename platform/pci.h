// PCI as a driver sees it: devices, drivers, interrupts and DMA. Failures are negative error numbers.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr unsigned PCI_CONFIG_BYTES = 256;
constexpr unsigned PCI_VENDOR_ID = 0x00;
constexpr unsigned PCI_DEVICE_ID = 0x02;
constexpr unsigned PCI_COMMAND = 0x04;
constexpr unsigned PCI_STATUS = 0x06;
constexpr unsigned PCI_CLASS_REVISION = 0x08;
constexpr unsigned PCI_BASE_ADDRESS_0 = 0x10;
constexpr unsigned PCI_SUBSYSTEM_VENDOR_ID = 0x2C;
constexpr unsigned PCI_SUBSYSTEM_ID = 0x2E;
constexpr unsigned PCI_CAPABILITY_LIST = 0x34;

constexpr u16 PCI_COMMAND_MEMORY = 0x02;
constexpr u16 PCI_COMMAND_MASTER = 0x04;
constexpr u16 PCI_STATUS_CAP_LIST = 0x10;

constexpr u8 PCI_CAP_ID_MSI = 0x05;
constexpr u8 PCI_CAP_ID_EXP = 0x10;
constexpr u8 PCI_CAP_ID_MSIX = 0x11;
constexpr unsigned PCI_MSIX_FLAGS = 2;  // from the start of the capability
constexpr u16 PCI_MSIX_FLAGS_QSIZE = 0x7FF;

constexpr unsigned PCI_NUM_RESOURCES = 12;
constexpr u32 IORESOURCE_MEM = 0x200;

// All zero when the function has no such window.
struct pci_resource {
    u64 start;
    u64 end;  // the last byte
    u32 flags;
};

struct pci_dev {
    u16 vendor;
    u16 device;
    u16 subsystem_vendor;
    u16 subsystem_device;
    u8 bus_number;
    u8 devfn;
    unsigned irq;  // the legacy interrupt, or the MSI vector while MSI is enabled
    pci_resource resource[PCI_NUM_RESOURCES];
    void *driver_data;
};

// A table of these ends with a vendor of 0.
struct pci_device_id {
    u16 vendor;
    u16 device;
    u16 subvendor;
    u16 subdevice;
};

struct pci_driver {
    const char *name;
    const pci_device_id *id_table;
    int (*probe)(pci_dev *, const pci_device_id *);
    void (*remove)(pci_dev *);
    void (*shutdown)(pci_dev *);
    int (*suspend)(pci_dev *);
    int (*resume)(pci_dev *);
};

// Probes every matching function before it returns. A probe that fails does not fail the registration.
int pci_register_driver(const pci_driver *driver);
void pci_unregister_driver(const pci_driver *driver);

pci_dev *pci_get_subsys(u16 vendor, u16 device, u16 subsystem_vendor, u16 subsystem_device);
int pci_domain_nr(const pci_dev *dev);

// A function that is still enabled, or whose regions, MSI or MSI-X are still held, fails the unload.
int pci_enable_device(pci_dev *dev);
void pci_disable_device(pci_dev *dev);
void pci_set_master(pci_dev *dev);
int pci_request_regions(pci_dev *dev, const char *owner);
void pci_release_regions(pci_dev *dev);

int pci_read_config_byte(pci_dev *dev, unsigned offset, u8 *value);
int pci_read_config_word(pci_dev *dev, unsigned offset, u16 *value);
int pci_write_config_word(pci_dev *dev, unsigned offset, u16 value);

// The capability's offset, or 0.
unsigned pci_find_capability(pci_dev *dev, u8 capability);

struct msix_entry {
    u16 vector;
    u16 entry;
};

// 0 with the vectors filled in, or a positive number when only so many can be had.
int pci_enable_msix(pci_dev *dev, msix_entry *entries, int count);
void pci_disable_msix(pci_dev *dev);
int pci_enable_msi(pci_dev *dev);
void pci_disable_msi(pci_dev *dev);

constexpr int IRQ_NONE = 0;
constexpr int IRQ_HANDLED = 1;
constexpr u32 IRQF_DISABLED = 32;
constexpr u32 IRQF_SAMPLE_RANDOM = 64;
constexpr u32 IRQF_SHARED = 128;

// The handler is called again and again for as long as the function asserts its interrupt.
using irq_handler_t = int (*)(int irq, void *cookie);
int request_irq(unsigned irq, irq_handler_t handler, u32 flags, const char *name, void *cookie);

// Waits out a running handler.
void free_irq(unsigned irq, void *cookie);
void synchronize_irq(unsigned irq);

constexpr u64 DMA_64BIT_MASK = ~u64{0};
constexpr u64 DMA_32BIT_MASK = 0xFFFFFFFF;
int vmklnx_pci_set_dma_mask(pci_dev *dev, u64 mask);

enum dma_data_direction { DMA_BIDIRECTIONAL, DMA_TO_DEVICE, DMA_FROM_DEVICE, DMA_NONE };

struct scatterlist {
    void *address;
    u32 length;
    dma_addr_t dma_address;  // set by dma_map_sg
};

// Zeroed, page-aligned and mapped.
void *dma_alloc_coherent(pci_dev *dev, size_t size, dma_addr_t *bus_address);
void dma_free_coherent(pci_dev *dev, size_t size, void *block, dma_addr_t bus_address);

// A device reaches only what is mapped, and the memory windows that the system firmware reserved.
dma_addr_t dma_map_single(pci_dev *dev, void *buffer, size_t size, dma_data_direction direction);
void dma_unmap_single(pci_dev *dev, dma_addr_t bus_address, size_t size, dma_data_direction direction);
bool dma_mapping_error(dma_addr_t bus_address);

// The number of elements mapped: all of them, or 0.
int dma_map_sg(pci_dev *dev, scatterlist *list, int count, dma_data_direction direction);
void dma_unmap_sg(pci_dev *dev, scatterlist *list, int count, dma_data_direction direction);

}  // namespace tarvo
