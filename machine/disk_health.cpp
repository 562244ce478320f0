#include "machine/disk_health.h"

#include <algorithm>

namespace tarvo::machine {

// The wear attribute is the vendor's own: its value counts the percent used, up to a threshold of 100.
sector disk_health::smart_attributes(bool thresholds, bool solid_state) const
{
    constexpr size_t FIRST_ENTRY = 2, ENTRY_BYTES = 12;
    constexpr u8 POWER_ON_HOURS = 9, WEAR = 0xAD, FLAGS = 0x32;

    sector data{0x10};
    const auto put = [&](size_t number, u8 id, u8 threshold, u8 value, u16 raw) {
        const std::array<u8, 7> entry = thresholds
                                            ? std::array<u8, 7>{id, threshold}
                                            : std::array<u8, 7>{id, FLAGS, 0, value, value, u8(raw), u8(raw >> 8)};
        std::ranges::copy(entry, &data[FIRST_ENTRY + number * ENTRY_BYTES]);
    };
    put(0, POWER_ON_HOURS, 1, 100, power_on_hours);
    if (solid_state)
        put(1, WEAR, 100, std::min(wear / 100, 253), wear);
    seal(data);
    return data;
}

sector disk_health::sct_status() const
{
    sector status{3};
    status[200] = temperature_c;
    status[202] = status[204] = std::max(temperature_c, highest_temperature_c);
    return status;
}

// A SCSI log page of one parameter.
sector disk_health::workload_log() const
{
    sector data{0xB6, 0, 0, 28, 0, 0, 0, 24};
    data[18] = power_on_hours >> 8;
    data[19] = power_on_hours;
    data[26] = wear >> 8;
    data[27] = wear;
    data[28] = data[29] = knows_wear ? 0 : 0xFF;
    return data;
}

}  // namespace tarvo::machine
