// The board's controller function: an I2C master with the NVRAMs on its bus, and the outputs that reset the buses.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "machine/i2c_device.h"
#include "platform/kernel.h"
#include "platform/pci_bus.h"

namespace tarvo::machine {

// Where a device sits. Buses 5 to 7 lie behind the multiplexer.
struct i2c_place {
    u8 address;
    u8 bus = 0;
};

constexpr i2c_place LOCAL_NVRAM = {0xA4};
constexpr i2c_place BOOTSTRAP_NVRAM = {0xAC};
constexpr i2c_place MULTIPLEXER = {0xE0};

class companion : public pci_function {
public:
    // The NVRAMs live in files in the folder, or in memory when its name is empty.
    explicit companion(const std::string &nvram_folder);
    ~companion() override;

    u32 read(unsigned bar, u32 offset, unsigned width) override;
    void write(unsigned bar, u32 offset, unsigned width, u32 value) override;

    // The EEPROMs keep every page whose write had ended.
    void lose_power();
    void power_on();

    // ---- For whoever stands beside the machine. Any thread, at any time.

    // A model's constructor takes its bus and its address first. A place holds one device.
    template <typename Model, typename... Arguments>
    void add(i2c_place place, Arguments &&...arguments)
    {
        add(std::make_unique<Model>(place.bus, place.address, std::forward<Arguments>(arguments)...));
    }
    void add(std::unique_ptr<i2c_device> device);
    std::unique_ptr<i2c_device> remove(i2c_place place);  // also in the middle of a transfer
    bool has(i2c_place place);

    // Calls `use` with the model under the bus's lock, so it must not sleep, and returns a copy of what it returns.
    template <typename Model, typename Use>
    auto with(i2c_place place, Use use)
    {
        std::lock_guard guard(lock_);
        return use(dynamic_cast<Model &>(device_at(place)));
    }

    void add_eeprom(i2c_place place, eeprom_shape shape, std::span<const u8> contents = {});
    std::vector<u8> contents(i2c_place place);
    void overwrite(i2c_place place, unsigned offset, std::span<const u8> bytes);
    unsigned pages_written(i2c_place place);

    // The hook must not sleep, but it may cut the power.
    void after_page_write(std::function<void(i2c_place)> hook);

    // Replaces the device's last fault: an empty one cures it.
    void misbehave(i2c_place place, i2c_fault fault);

    // Something pulls the data line low until it has seen so many clock pulses, or its bus is reset. A line
    // that is held `for_good` stays low through a reset too. 0 pulses let go of it.
    void hold_data_line(unsigned pulses, u8 bus = 0, bool for_good = false);

    // No interrupt reaches the processor any more, though the registers show it.
    void lose_interrupts() { interrupts_lost_ = true; }

private:
    // What the end of a command brings.
    struct outcome {
        u16 status;
        u8 received;
    };

    // All that a loss of power forgets.
    struct registers {
        outcome last;
        std::optional<outcome> running;
        u64 due_ns;
        i2c_device *addressed;
        unsigned bytes_moved;
        bool clock_low;
        bool interrupt_pending;
        bool interrupt_enabled;
        u32 outputs;
        u8 block_data[2];
        u8 block_control[4];
    };

    using device_list = std::vector<std::unique_ptr<i2c_device>>;

    device_list::iterator find(i2c_place place);
    i2c_device &device_at(i2c_place place);
    eeprom &eeprom_at(i2c_place place);
    bool reaches(u8 bus) const;
    u8 lines() const;

    bool address(u8 byte);
    bool device_goes_on();
    outcome carry_out(u8 command, u8 byte);
    void run(u8 command, u8 byte);
    void finish();
    void update_interrupt();
    void finish_late_commands();
    void abandon();
    i2c_device *stop();
    i2c_device *transfer_block();
    void set_lines(u8 value);
    void set_outputs(u32 value);
    i2c_device *write_register(u32 offset, u32 value);

    leaf_lock lock_;
    device_list devices_;
    i2c_multiplexer *multiplexer_;
    registers state_{};
    bool powered_ = true;
    unsigned held_pulses_ = 0;
    u8 held_bus_ = 0;
    bool held_for_good_ = false;
    std::atomic<bool> interrupts_lost_ = false;
    std::function<void(i2c_place)> page_hook_;

    // Runs only once a device has been told to be slow.
    thread clock_;
    bool ending_ = false;
};

}  // namespace tarvo::machine
