// What the server's own firmware leaves in memory before the kernel starts: the SMBIOS tables, the memory windows that
// they name, and the block of the controller's option ROM.
#pragma once
#include "platform/pci_bus.h"

namespace tarvo::machine {

constexpr u64 SMBIOS_ENTRY_ADDRESS = 0x4F000000;
constexpr u64 SMBIOS_TABLE_ADDRESS = 0x4F001000;
constexpr u64 MANAGEMENT_WINDOW_ADDRESS = 0x4F010000;
constexpr u64 SENSOR_WINDOW_ADDRESS = 0x4F020000;
constexpr u64 TRANSFER_BUFFER_ADDRESS = 0x50000000;
constexpr u64 CACHE_MEMORY_ADDRESS = 0x68000000;

struct system_firmware {
    bool efi = true;
    u32 transfer_buffer_bytes = 64 * MiB;  // 0: the tables name none
    u32 cache_memory_bytes = 32 * MiB;     // likewise
    bool option_rom = true;

    // What the option ROM says of the management processor. By default it is not polled.
    u32 management_window_bytes = 16 * KiB;
    u32 sampling_control = 0;

    // The option ROM tells the controller how much memory it has seen on a cache module.
    void run(u32 module_bytes = 0) const;
};

}  // namespace tarvo::machine
