// The devices on an I2C bus, and the ways they can be told to misbehave. Their bus's lock guards them.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "platform/scheduler.h"

namespace tarvo::machine {

struct i2c_fault {
    static constexpr unsigned ALWAYS = ~0u;

    unsigned ignores = 0;  // so many times it doesn't acknowledge its address

    // So many times the device drops out of a transfer after `bytes_before_drop` bytes, those of the offset included.
    unsigned drops = 0;
    unsigned bytes_before_drop = 0;

    u64 delay_ns = 0;        // it holds the clock for this long on every byte
    u64 write_cycle_ns = 0;  // it is deaf for this long after it has stored a page
};

class i2c_device {
public:
    i2c_device(u8 on_bus, u8 at_address) : bus(on_bus), address(at_address) {}
    virtual ~i2c_device() = default;

    // False while it doesn't acknowledge its address.
    virtual bool answers() const { return true; }

    // The device has been addressed: whatever it was in the middle of is void.
    virtual void start() {}
    virtual void take(u8 byte) = 0;
    virtual u8 give() = 0;

    // True when it has stored something.
    virtual bool stop() { return false; }

    // Only the buses behind the multiplexer have a reset. The loss of power may be told more than once.
    virtual void bus_reset() {}
    virtual void lose_power() { bus_reset(); }

    const u8 bus;
    const u8 address;
    i2c_fault fault;
    u64 deaf_until_ns = 0;
};

// The first byte of a write names a register, and every byte that is moved after it goes on to the next.
class i2c_registers : public i2c_device {
public:
    using i2c_device::i2c_device;

    void start() override { number_follows_ = true; }
    void take(u8 byte) override;
    u8 give() override { return read_register(next_register_++); }

protected:
    // A long transfer counts on beyond 255.
    virtual u8 read_register(unsigned number) = 0;
    virtual void write_register(unsigned number, u8 value) = 0;

private:
    bool number_follows_ = false;
    unsigned next_register_ = 0;
};

// Switches the buses behind it onto the main one, a bit each.
class i2c_multiplexer : public i2c_device {
public:
    using i2c_device::i2c_device;

    void take(u8 byte) override { channels = byte; }
    u8 give() override { return channels; }

    u8 channels = 0;
};

struct eeprom_shape {
    unsigned bytes;
    unsigned offset_bytes;
    unsigned page_bytes;
};

// A serial EEPROM. A read runs on through the whole memory. A write wraps around in its page, and counts only once a
// stop has ended it.
class eeprom : public i2c_device {
public:
    // With a path it lives in that file, which gets the factory's contents when it is new. A file that can't be used
    // throws a std::system_error.
    eeprom(u8 bus, u8 address, eeprom_shape shape, std::span<const u8> factory_contents, const std::string &path = {});
    ~eeprom() override;

    void start() override;
    void take(u8 byte) override;
    u8 give() override;
    bool stop() override;

    const std::vector<u8> &contents() const { return contents_; }

    // Changes nothing, and says so in the log, when the file can't be written.
    void store(unsigned offset, std::span<const u8> bytes);
    unsigned pages_written() const { return pages_written_; }

private:
    unsigned page_start() const { return position_ - position_ % shape_.page_bytes; }

    const eeprom_shape shape_;
    std::vector<u8> contents_;
    int file_ = -1;
    unsigned position_ = 0;
    unsigned offset_bytes_taken_ = 0;
    std::vector<u8> page_;  // with what has been sent for it; empty outside a write
    unsigned pages_written_ = 0;
};

}  // namespace tarvo::machine
