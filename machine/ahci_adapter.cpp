#include "machine/ahci_adapter.h"

#include <mutex>
#include <utility>

#include "platform/log.h"

namespace tarvo::machine {
namespace {

constexpr u32 CLASS_AHCI = 0x010601;
constexpr u32 WINDOW_BYTES = 0x800;
constexpr u32 FIRST_PORT = 0x100;
constexpr u32 PORT_BYTES = 0x80;
constexpr u32 PORT_COMMAND = 0x18;
constexpr u32 PORT_LINK_CONTROL = 0x2C;

enum adapter_register : u32 { CAP = 0x00, GHC = 0x04, IS = 0x08, PI = 0x0C, VS = 0x10 };
enum control_bits : u32 { GHC_HR = 1 << 0, GHC_IE = 1 << 1, GHC_AE = 1u << 31 };
enum capability_bits : u32 {
    CAP_SLOTS_SHIFT = 8,
    CAP_AHCI_ONLY = 1 << 18,
    CAP_6G = 3 << 20,
    CAP_OVERRIDE = 1 << 24,
    CAP_NCQ = 1 << 30,
    CAP_64_BIT = 1u << 31,
};
constexpr u32 VERSION_1_3 = 0x00010300;

// A PCI Express function whose link is four lanes of the third generation.
void add_express_capability(pci_function &function)
{
    constexpr unsigned BYTES = 0x3C, VERSION = 2, LINK_CAPABILITIES = 0x0C, LINK_STATUS = 0x12;
    const unsigned at = function.add_capability(PCI_CAP_ID_EXP, BYTES);
    function.config[at + VERSION] = 2;
    function.config[at + LINK_CAPABILITIES] = function.config[at + LINK_STATUS] = 4 << 4 | 3;
}

}  // namespace

ahci_adapter::ahci_adapter(pci_device_id id, unsigned ports, ahci_traits traits)
    : pci_function(id, CLASS_AHCI), traits_(traits)
{
    add_window(REGISTER_BAR, WINDOW_BYTES);
    add_express_capability(*this);
    for (unsigned number = 0; number < ports; number++)
        ports_.emplace_back(*this, number);
}

u32 ahci_adapter::read(unsigned, u32 offset, unsigned)
{
    std::unique_lock guard(lock_);
    const u32 value = read_register(offset & ~3);
    guard.unlock();

    // An engine that takes its time to stop has let go of memory by the time that software sees it stopped.
    const u32 port = (offset - FIRST_PORT) / PORT_BYTES;
    if (traits_.engine_stop_ns && port < ports_.size() && offset % PORT_BYTES == PORT_COMMAND)
        ports_[port].drain();
    return value >> 8 * (offset & 3);
}

void ahci_adapter::write(unsigned, u32 offset, unsigned width, u32 value)
{
    if (width != sizeof(u32))
        return kernel_fault("an AHCI register is written with %u bytes", width);

    std::unique_lock guard(lock_);
    if (!powered_)
        return;
    write_register(offset, value);
    guard.unlock();

    // Software that has stopped a port or reset it may take the memory of its commands back at once.
    const u32 port = (offset - FIRST_PORT) / PORT_BYTES;
    if (port < ports_.size() && (offset % PORT_BYTES == PORT_COMMAND || offset % PORT_BYTES == PORT_LINK_CONTROL))
        ports_[port].drain();
    if (offset == GHC && value & GHC_HR) {
        for (ahci_port &it : ports_)
            it.drain();
    }
}

u32 ahci_adapter::read_register(u32 offset)
{
    if (const u32 port = (offset - FIRST_PORT) / PORT_BYTES; port < ports_.size()) {
        ports_[port].catch_up();
        return ports_[port].read(offset % PORT_BYTES);
    }

    switch (offset) {
    case CAP:
        return CAP_64_BIT | (traits_.queues_commands ? u32{CAP_NCQ} : 0) | CAP_OVERRIDE | CAP_6G | CAP_AHCI_ONLY |
               (traits_.slots - 1) << CAP_SLOTS_SHIFT | (ports_.size() - 1);
    case GHC:
        return GHC_AE | (interrupts_enabled_ ? u32{GHC_IE} : 0);
    case IS:
        return interrupt_status_;
    case PI:
        return traits_.ports_left_blank ? ports_implemented_ : (1u << ports_.size()) - 1;
    case VS:
        return VERSION_1_3;
    default:
        return 0;
    }
}

void ahci_adapter::write_register(u32 offset, u32 value)
{
    if (const u32 port = (offset - FIRST_PORT) / PORT_BYTES; port < ports_.size())
        return ports_[port].write(offset % PORT_BYTES, value);

    if (offset == GHC && value & GHC_HR) {
        reset();
    } else if (offset == GHC) {
        interrupts_enabled_ = value & GHC_IE;
    } else if (offset == PI && !ports_implemented_) {
        ports_implemented_ = value;
    } else if (offset == IS) {
        // A port that still has a reason sets its bit again at once.
        interrupt_status_ &= ~value;
        for (unsigned port = 0; port < ports_.size(); port++)
            interrupt_status_ |= u32{ports_[port].wants_interrupt()} << port;
    }
    set_interrupt(interrupts_enabled_ && interrupt_status_);
}

void ahci_adapter::update_interrupt(unsigned port)
{
    interrupt_status_ |= u32{ports_[port].wants_interrupt()} << port;
    set_interrupt(powered_ && interrupts_enabled_ && interrupt_status_);
}

void ahci_adapter::reset()
{
    interrupts_enabled_ = false;
    for (ahci_port &port : ports_)
        port.reset();
    interrupt_status_ = 0;
}

void ahci_adapter::plug(unsigned port, sata_device &device)
{
    pull(port);
    std::lock_guard guard(lock_);
    ports_.at(port).attach(&device);
}

void ahci_adapter::restart_link(unsigned port)
{
    std::lock_guard guard(lock_);
    ports_.at(port).attach(ports_[port].device());
}

sata_device *ahci_adapter::pull(unsigned port)
{
    return ports_.at(port).lose_power(true);
}

sata_device *ahci_adapter::device(unsigned port)
{
    std::lock_guard guard(lock_);
    return ports_.at(port).device();
}

void ahci_adapter::lose_power()
{
    std::unique_lock guard(lock_);
    if (!std::exchange(powered_, false))
        return;
    set_interrupt(false);
    guard.unlock();

    for (ahci_port &port : ports_)
        port.lose_power(false);
}

void ahci_adapter::power_on()
{
    std::lock_guard guard(lock_);
    reset();
    powered_ = true;
}

}  // namespace tarvo::machine
