// Sensor chips for the companion's main bus. No board has any.
#pragma once
#include <map>

#include "machine/i2c_device.h"

namespace tarvo::test {

// An EMC1053, with its own diode and two outside. Once it stands by, it measures only when it is told to.
class three_channel_thermometer : public machine::i2c_registers {
public:
    using i2c_registers::i2c_registers;

    int degrees[3] = {30, 30, 30};
    u8 product = 0x3C;

private:
    static constexpr u8 STAND_BY = 0x40;

    u8 read_register(unsigned number) override
    {
        if (!(configuration_ & STAND_BY))
            measure();
        const std::map<unsigned, u8> registers = {{0x00, measured_[0]},   {0x01, measured_[1]}, {0xF8, measured_[2]},
                                                  {0x03, configuration_}, {0xED, product},      {0xFE, 0x5D}};
        return registers.contains(number) ? registers.at(number) : 0;
    }

    void write_register(unsigned number, u8 value) override
    {
        if (number == 0x09)
            configuration_ = value;
        if (number == 0x0F)
            measure();
    }

    void measure() { std::copy_n(degrees, 3, measured_); }

    u8 configuration_ = 0;
    u8 measured_[3] = {};
};

// Any chip, as a table of registers of any width. Beyond a register's end the bus reads as all ones.
class register_table : public machine::i2c_device {
public:
    using table = std::map<u8, std::vector<u8>>;

    register_table(u8 on_bus, u8 at_address, table contents)
        : i2c_device(on_bus, at_address), registers_(std::move(contents))
    {}

    table written;

private:
    void start() override { bytes_moved_ = 0; }

    void take(u8 byte) override
    {
        if (bytes_moved_++ == 0)
            number_ = byte;
        else
            written[number_].push_back(byte);
    }

    u8 give() override
    {
        return bytes_moved_ < registers_[number_].size() ? registers_[number_][bytes_moved_++] : 0xFF;
    }

    table registers_;
    u8 number_ = 0;
    size_t bytes_moved_ = 0;
};

}  // namespace tarvo::test
