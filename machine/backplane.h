// The backplane behind up to four bays: an NVRAM that describes it, and a microcontroller that works its LEDs.
#pragma once
#include <array>
#include <optional>
#include <string>

#include "machine/boot_loader.h"
#include "machine/i2c_device.h"

namespace tarvo::machine {

class companion;
struct i2c_place;

constexpr unsigned BAYS_PER_BACKPLANE = 4;
constexpr unsigned MAX_BACKPLANES = 3;

// Backplane n has the bays from 4n on.
i2c_place backplane_nvram_place(unsigned backplane, bool alternate = false);
i2c_place backplane_controller_place(unsigned backplane);
i2c_place carrier_place(unsigned bay, bool alternate = false);

// With the first, each disk brings the LEDs along in its carrier.
constexpr u8 BACKPLANE_FOR_CARRIERS = 1;
constexpr u8 BACKPLANE_WITH_MICROCONTROLLER = 2;

// What is left empty is as the board is built.
struct backplane_options {
    bool fitted = true;

    bool alternate_address = false;  // the NVRAM answers at 0xA2
    u16 id = 0x0120;
    std::optional<u8> type;
    std::optional<u8> bay_count;
    std::array<u8, BAYS_PER_BACKPLANE> bay_numbers = {1, 2, 3, 4};
    bool bad_checksum = false;

    bool has_controller = true;
    std::optional<u8> box_number;
    bool has_application = true;  // else it sits in its boot loader
};

void fit_backplane(companion &board, unsigned backplane, unsigned bays, const backplane_options &options);

class backplane_controller : public i2c_registers {
public:
    backplane_controller(u8 bus, u8 address, u8 box_number);

    bool answers() const override { return clock_ns() >= back_from_reset_ns_; }
    void start() override;
    bool stop() override { return loader.end_record(); }
    void bus_reset() override;
    void lose_power() override;

    // A bit for each bay. Activity stays until it has been read.
    u8 filled = 0;
    u8 activity = 0;

    std::array<u8, BAYS_PER_BACKPLANE> leds{};
    std::string id_string = "Tully Backplane";
    boot_loader loader;

private:
    u8 read_register(unsigned number) override;
    void write_register(unsigned number, u8 value) override;

    const u8 box_number_;
    u64 back_from_reset_ns_ = 0;
    bool in_record_ = false;
};

}  // namespace tarvo::machine
