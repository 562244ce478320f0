// Memory that lies on a device, and may have errors of its own.
#include "platform/pci_bus.h"

namespace tarvo {
namespace {

// Only a faulty memory is watched, so that reading a sound one costs nothing. A machine has one at most.
std::atomic<device_memory *> watched;

}  // namespace

void device_memory::watch_reads(bool on)
{
    watched = on ? this : nullptr;
}

memory_error device_memory::announce_read(u64 address, size_t bytes, bool by_device)
{
    device_memory *memory = watched;
    if (!memory || address >= memory->start_ + memory->bytes_ || address + bytes <= memory->start_)
        return {};
    return memory->before_read(address, bytes, by_device);
}

memory_error check_memory_read(u64 address, size_t bytes)
{
    return device_memory::announce_read(address, bytes, false);
}

}  // namespace tarvo
