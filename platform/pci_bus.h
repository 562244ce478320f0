// The bus as a device sees it. The machine derives its PCI functions from pci_function and plugs them in.
#pragma once
#include <array>
#include <atomic>

#include "platform/memory.h"
#include "platform/pci.h"

namespace tarvo {

class pci_function {
public:
    static constexpr unsigned BARS = 6;

    pci_function(pci_device_id id, u32 class_code);
    virtual ~pci_function() = default;
    pci_function(const pci_function &) = delete;

    // An access of 1, 2 or 4 bytes inside a window. It comes from any context, also several at once and with
    // spinlocks held: it must not sleep.
    virtual u32 read(unsigned bar, u32 offset, unsigned width) = 0;
    virtual void write(unsigned bar, u32 offset, unsigned width, u32 value) = 0;

    // What the function looks like. Set before it is plugged in.
    void add_window(unsigned bar, u32 bytes);
    void add_memory(unsigned bar, u64 address, u32 bytes);  // a window that is plain memory, at a fixed place
    unsigned add_capability(u8 id, unsigned bytes);         // returns its offset in `config`
    void add_msi();
    void add_msix(unsigned vectors);

    std::array<u8, PCI_CONFIG_BYTES> config{};
    std::array<u32, BARS> window_bytes{};
    std::array<pci_resource, BARS> memory_windows{};

    // The interrupt is a level, on the function's first vector. The handler runs in interrupt context, never
    // inside this call, which may be made under a leaf_lock or a spinlock.
    void set_interrupt(bool asserted);
    bool interrupt_asserted() const { return asserted_; }

    // The kernel's: the context that serves the interrupt, and whether the function may reach memory.
    std::atomic<struct task_struct *> interrupt_context{nullptr};
    std::atomic<bool> bus_master{false};

    // Where a DMA of the function lands. Null, after a kernel fault, when the range is not mapped.
    void *dma_target(dma_addr_t address, size_t bytes) const;

private:
    std::atomic<bool> asserted_{false};
    unsigned capabilities_end_ = 0x40;
};

// Before kernel_start(), which enumerates the bus in this order.
void pci_plug(pci_function &function, u8 bus_number, u8 devfn);
void pci_unplug_all();

// Machine memory: one mapping, in which an address is the same number for the processor and for a device. The kernel
// allocates from the first part; the second is for what the system firmware reserves; PCI windows lie in the third.
constexpr u64 MACHINE_MEMORY_START = 0x10000000;
constexpr u64 RESERVED_MEMORY_START = 0x40000000;
constexpr u64 PCI_WINDOWS_START = 0x7F000000;
constexpr u64 MACHINE_MEMORY_END = 0x7FFF0000;

// Gives the machine its memory, all zero.
void machine_memory_power_on();
void set_efi(bool enabled, u64 smbios_address);

// Puts a device's own memory, which is a file, in the place of a reserved range. Losing power doesn't clear it.
void map_device_memory(u64 address, size_t bytes, int file);
void unmap_device_memory(u64 address, size_t bytes);

// Memory that is told of a read beforehand, so that it can have faults.
class device_memory {
public:
    device_memory(u64 start, size_t bytes) : start_(start), bytes_(bytes) {}

    // A device calls it before it takes data by DMA, and must not use data that is uncorrectable.
    static memory_error announce_read(u64 address, size_t bytes, bool by_device = true);

protected:
    ~device_memory() = default;

    // before_read is called only while this is on. It must not sleep.
    void watch_reads(bool on);
    virtual memory_error before_read(u64 address, size_t bytes, bool by_device) = 0;

private:
    const u64 start_;
    const size_t bytes_;
};

}  // namespace tarvo
