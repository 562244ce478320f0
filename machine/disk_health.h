// How a SATA disk is, and the logs in which it says so.
#pragma once
#include "machine/sata_device.h"

namespace tarvo::machine {

struct disk_health {
    s8 temperature_c = 31;  // -128: it has no sensor
    s8 highest_temperature_c = 40;
    u16 power_on_hours = 42;
    u16 wear = 0;            // of a solid-state disk, in hundredths of a percent
    bool knows_wear = true;  // false: its workload log says that it has no estimate

    // SMART READ DATA, or the thresholds that go with it.
    sector smart_attributes(bool thresholds, bool solid_state) const;

    sector sct_status() const;
    sector workload_log() const;
};

}  // namespace tarvo::machine
