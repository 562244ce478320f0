// The whole machine: a board's PCI functions, the bays behind them, and the system firmware. It needs a scheduler.
#pragma once
#include <map>
#include <memory>
#include <optional>

#include "machine/ahci_adapter.h"
#include "machine/backplane.h"
#include "machine/cache_module/cache_module.h"
#include "machine/companion.h"
#include "machine/drive_carrier.h"
#include "machine/management_processor.h"
#include "machine/system_firmware.h"

namespace tarvo::machine {

enum class board {
    split_6_4,   // the controller function, a 6-port and a 4-port AHCI function
    eight_port,  // the controller function and an 8-port AHCI function; its disks are in carriers
    lone_ahci6,  // a 6-port AHCI function and nothing else
};

std::optional<board> parse_board(std::string_view name);
unsigned bays_of(board kind);

struct server_options {
    board kind = board::split_6_4;
    std::string nvram_folder;  // empty: the NVRAMs and the cache module last only as long as the server
    system_firmware firmware;
    std::optional<cache_module_options> cache_module;

    // What the AHCI functions offer beside their legacy interrupt.
    bool msi = true;
    bool msix = false;
    ahci_traits adapters;

    std::array<backplane_options, MAX_BACKPLANES> backplanes;  // of the boards with the controller function
};

class server {
public:
    explicit server(server_options options);
    ~server();

    // Bay n is what the controller calls drive n. A device must outlive the server.
    unsigned bays() const { return bays_of(options_.kind); }
    void plug(unsigned bay, sata_device &device);
    sata_device *pull(unsigned bay);
    void restart_link(unsigned bay);  // as a disk may do that starts its new microcode
    sata_device *device(unsigned bay);

    // A disk that never gets a link: only the backplane sees it. pull() takes it out.
    void plug_dead_disk(unsigned bay) { fill_bay(bay, nullptr); }

    // A device gets a genuine carrier when it first needs one, and keeps it. It can be given another while it is out,
    // but only until the server goes.
    carrier &carrier_of(sata_device *device);
    void change_carrier(const sata_device &device, carrier_traits traits);

    // What the bay shows, as its backplane's or its carrier's register has it. Nothing for a bay without LEDs.
    std::optional<u8> leds(unsigned bay);

    // Null on a board without the controller function.
    companion *controller_function() { return companion_.get(); }

    // Null when none is fitted.
    cache_module *module() { return module_.get(); }

    management_processor &management() { return management_; }

    // Any thread. The devices stand still at once; stopping the kernel is the caller's business.
    void lose_power();

    // Clears memory, resets the devices and runs the system firmware. The kernel must not be running.
    void power_on();

private:
    struct socket {
        ahci_adapter *adapter;
        unsigned port;
    };

    ahci_adapter &add_adapter(pci_device_id id, unsigned ports, u8 devfn);
    bool has_backplane_controller(unsigned bay);
    void tell_backplane(unsigned bay, bool filled);
    std::optional<i2c_place> place_for_carrier(unsigned bay) const;
    void fill_bay(unsigned bay, sata_device *device);
    void empty_bay(unsigned bay);

    server_options options_;
    leaf_lock carriers_lock_;
    std::map<const sata_device *, carrier> carriers_;  // that of a dead disk under null
    std::unique_ptr<cache_module> module_;             // outlives the companion, whose bus has its devices
    std::unique_ptr<companion> companion_;
    std::deque<ahci_adapter> adapters_;
    std::vector<socket> sockets_;
    management_processor management_;
};

}  // namespace tarvo::machine
