// A drive carrier: the tray that a disk is screwed into, with a microcontroller that has LEDs and a small EEPROM.
#pragma once
#include <array>

#include "machine/boot_loader.h"
#include "machine/i2c_device.h"
#include "machine/sata_device.h"

namespace tarvo::machine {

struct carrier_traits {
    u8 type = 3;  // the boot loader of type 1 doesn't tell the type
    u8 version = 0x10;
    bool genuine = true;
    bool mute = false;
    bool stops_when_challenged = false;  // until it is reset
};

// What travels with the disk from bay to bay. While it is in one, its bus's lock guards it.
struct carrier {
    // With a device it has what it kept there in another machine.
    explicit carrier(carrier_traits how = {}, sata_device *its_device = nullptr);

    // Follows each transfer that has changed the tray or its protection.
    void keep() const;

    sata_device *const device;
    const carrier_traits traits;
    boot_loader loader;
    std::array<u8, 256> tray;
    u8 write_protect = 0;

    // Transfers that wrote to the tray, and bytes written to any register but those of the challenge and its key.
    unsigned tray_writes = 0;
    unsigned register_writes = 0;
};

// A carrier in its bay, with all that it forgets when it is pulled.
class seated_carrier : public i2c_registers {
public:
    seated_carrier(u8 bus, u8 address, carrier &itself, u8 box_number);

    bool answers() const override;
    void start() override;
    bool stop() override;
    void bus_reset() override;
    void lose_power() override;

    // As they were last written.
    std::array<u8, 32> registers{};

    u8 leds() const;
    bool activity_seen = false;

private:
    u8 read_register(unsigned number) override;
    void write_register(unsigned number, u8 value) override;
    void take_key_byte(u8 byte);
    u8 *tray_byte(unsigned number);

    carrier &carrier_;
    const u8 box_number_;
    u64 answers_from_ns_;
    bool in_record_ = false;
    bool has_stored_ = false;  // in this transfer: the tray, or its protection

    unsigned key_bytes_matched_ = 0;
    std::array<u8, 16> response_{};
    u64 response_ready_ns_ = NO_DEADLINE;
};

}  // namespace tarvo::machine
