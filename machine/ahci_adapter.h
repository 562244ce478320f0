// A chipset's SATA function, as AHCI 1.3 describes it.
#pragma once
#include <deque>

#include "machine/ahci_port.h"
#include "platform/pci_bus.h"

namespace tarvo::machine {

class ahci_adapter : public pci_function {
public:
    static constexpr unsigned REGISTER_BAR = 5;

    ahci_adapter(pci_device_id id, unsigned ports, ahci_traits traits);

    u32 read(unsigned bar, u32 offset, unsigned width) override;
    void write(unsigned bar, u32 offset, unsigned width, u32 value) override;

    // Hot plug, from any thread. A device that is taken out loses its power; it is returned, or null for an empty port.
    void plug(unsigned port, sata_device &device);
    sata_device *pull(unsigned port);
    void restart_link(unsigned port);
    sata_device *device(unsigned port);

    // Without power the adapter stands still: it takes no command, finishes none and reaches no memory.
    void lose_power();
    void power_on();

private:
    friend class ahci_port;

    // These need the lock held.
    u32 read_register(u32 offset);
    void write_register(u32 offset, u32 value);
    void update_interrupt(unsigned port);
    void reset();

    const ahci_traits traits_;
    leaf_lock lock_;
    bool powered_ = true;
    bool interrupts_enabled_ = false;
    u32 interrupt_status_ = 0;
    u32 ports_implemented_ = 0;
    std::deque<ahci_port> ports_;
};

}  // namespace tarvo::machine
