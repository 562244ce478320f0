// A managed cable's EEPROM and the CPLD that senses and powers it. No board has either.
#pragma once
#include <array>
#include <atomic>
#include <cstring>

#include "machine/i2c_device.h"

namespace tarvo::test {

// Sixteen one-bit registers, a bit for each of four signal groups in each of these.
struct cable_cpld {
    std::atomic<unsigned> external{0}, present{0}, interrupt{0}, power{0};
    std::atomic<void (*)()> callback{nullptr};

    // The cables that hold their own interrupt line low. It sets `interrupt` again as fast as that is acknowledged.
    std::atomic<unsigned> alarmed{0};

    u32 read_pin(u32 pin) const
    {
        const unsigned registers = external | present << 4 | (interrupt | alarmed) << 8 | power << 12;
        return pin == INTERRUPT_PIN ? (interrupt | alarmed) == 0 : pin == DATA_PIN && registers >> address() & 1;
    }

    void write_pin(u32 pin, u32 value)
    {
        const bool strobed = pin == STROBE_PIN && value && !(pins_ >> pin & 1);
        pins_ = (pins_ & ~(1u << pin)) | (value != 0) << pin;
        const unsigned group_bit = 1 << address() % 4;
        if (strobed && address() >= 12)
            power ^= group_bit;
        else if (strobed && address() >= 8)
            interrupt &= ~group_bit;
    }

    void raise(unsigned group)
    {
        interrupt |= 1 << group;
        if (callback)
            callback.load()();
    }

private:
    static constexpr u32 INTERRUPT_PIN = 18, FIRST_ADDRESS_PIN = 19, STROBE_PIN = 23, DATA_PIN = 24;

    unsigned address() const { return pins_ >> FIRST_ADDRESS_PIN & 0xF; }

    u32 pins_ = 0;
};

struct cable_traits {
    u8 technology = 0xA0;
    bool foreign = false;
    bool keeps_its_masks = false;
    u8 meters = 2;
    bool fast = false;  // 12 Gbit/s
};

// SFF-8636: a lower page, and the upper page that byte 127 names. A passive cable has page 0 alone and can't be
// written. An active one takes masks only while it has power.
class cable_plug : public machine::i2c_registers {
public:
    cable_plug(u8 on_bus, u8 at_address, cable_traits traits, cable_cpld &cpld)
        : i2c_registers(on_bus, at_address), traits_(traits), cpld_(cpld)
    {
        const auto put = [this](unsigned at, std::string_view text) { memcpy(&byte(0, at), text.data(), text.size()); };
        byte(0, 2) = is_passive() ? 0x04 : 0;
        byte(0, 133) = traits.fast ? 0x60 : 0x20;
        byte(0, 146) = traits.meters;
        byte(0, 147) = traits.technology;
        put(148, "Cable works     ");
        put(165, {traits.foreign ? "\x00\x11\x22" : "\x00\xF1\xA7", 3});
        put(168, "PART-0123456789XB1");
        put(196, "SERIAL-42       ");
        byte(0, 195) = is_passive() ? 0 : 0x80;
        byte(2, 128) = 'U';
        byte(3, 246) = 0x5A;
    }

    u8 &byte(unsigned page, unsigned number) { return memory_[number < 128 ? number : 128 * page + number]; }

private:
    bool is_passive() const { return traits_.technology >> 4 == 0xA || traits_.technology >> 4 == 0xB; }
    unsigned group_bit() const { return 1 << (bus - 5); }
    unsigned page() { return byte(0, 127) % 4; }

    u8 read_register(unsigned number) override
    {
        if (number == 3)
            cpld_.alarmed &= ~group_bit();
        return byte(page(), number % 256);
    }

    void write_register(unsigned number, u8 value) override
    {
        const bool is_mask = (number >= 100 && number <= 106) || (page() == 3 && number >= 242 && number <= 253);
        if (!is_passive() && (number == 127 || (is_mask && !traits_.keeps_its_masks && cpld_.power & group_bit())))
            byte(page(), number) = value;
    }

    const cable_traits traits_;
    cable_cpld &cpld_;
    std::array<u8, 640> memory_{};
};

}  // namespace tarvo::test
