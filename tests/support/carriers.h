// The 8-port board, and what its carriers hold.
#pragma once
#include <numeric>

#include "firmware/protocol/devices/tray_record.h"
#include "tests/support/bay_watch.h"
#include "tests/support/drive_queries.h"

namespace tarvo::test {

constexpr u8 DO_NOT_REMOVE = 0x20;

// Disk n is in a carrier with the nth traits.
class carrier_rig : public rig {
public:
    explicit carrier_rig(const std::vector<machine::carrier_traits> &carriers, u64 seed = 0, bool loaded = true)
        : rig({.disks = 0, .seed = seed, .server = {.kind = machine::board::eight_port}, .load = false})
    {
        for (unsigned bay = 0; bay < carriers.size(); bay++)
            plug(bay, disk_in_carrier(carriers[bay]));
        if (loaded)
            load();
    }

    machine::disk &disk_in_carrier(machine::carrier_traits traits = {})
    {
        machine::disk &made = new_disk(2048);
        server().change_carrier(made, traits);
        return made;
    }

    machine::carrier &carrier(unsigned disk_number) { return server().carrier_of(&disk(disk_number)); }
    machine::companion &buses() { return *server().controller_function(); }

    VC_TRAY_DATA record(unsigned disk_number)
    {
        VC_TRAY_DATA stored;
        memcpy(&stored, carrier(disk_number).tray.data(), sizeof stored);
        return stored;
    }

    // A whole record of that kind, and protected unless it is an inventory.
    [[nodiscard]] bool comes_to_hold(unsigned disk_number, tray_save_reason kind, double seconds = 30)
    {
        const machine::carrier &it = carrier(disk_number);
        return eventually(
            [&] {
                return record(disk_number).ctrl_info.save_reason == kind &&
                       std::accumulate(it.tray.begin(), it.tray.begin() + sizeof(VC_TRAY_DATA), 0) % 256 == 0 &&
                       it.write_protect == (kind != TRAY_SAVE_INSTALLED);
            },
            seconds);
    }
};

inline std::vector<machine::carrier_traits> genuine_carriers(unsigned count)
{
    return std::vector<machine::carrier_traits>(count);
}

}  // namespace tarvo::test
