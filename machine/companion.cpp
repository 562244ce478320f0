#include "machine/companion.h"

#include <algorithm>

#include "machine/factory_nvram.h"
#include "platform/log.h"

namespace tarvo::machine {
namespace {

constexpr pci_device_id IDENTITY = {0xF1A7, 0x193F, 0xF1A7, 0x3381};
constexpr u32 RAID_CONTROLLER_CLASS = 0x010400;
constexpr u32 WINDOW_BYTES = 8 * KiB;

constexpr unsigned EXPRESS_CAPABILITY_BYTES = 0x3C;
constexpr unsigned EXPRESS_LINK_STATUS = 18;
constexpr u8 FOUR_LANES_AT_5_GT = 4 << 4 | 2;

constexpr eeprom_shape NVRAM_SHAPE = {.bytes = 8192, .offset_bytes = 2, .page_bytes = 32};
constexpr u8 FIRST_SWITCHED_BUS = 5;

enum : u32 {
    STATUS = 0x00,
    RECEIVED = 0x02,
    COMMAND = 0x04,
    LINES = 0x08,
    BLOCK_DATA = 0x10,
    BLOCK_LINES = 0x18,
    BLOCK_CONTROL = 0x20,
    INTERRUPT_STATUS = 0x1000,
    INTERRUPT_ENABLE = 0x1004,
    OUTPUTS = 0x1040,
};

enum : u16 { BUSY = 0x01, ACKNOWLEDGED = 0x08, BUS_ERROR = 0x10, ARBITRATION_LOST = 0x40 };
enum : u8 { PROBE = 0x01, SEND = 0x80, START = 0x81, STOP = 0x82, RECEIVE_LAST = 0x84, RESTART = 0x85, RECEIVE = 0x8C };

// The lines as they read, and the bits that drive them.
enum : u8 { CLOCK_HIGH = 0x01, DATA_HIGH = 0x02 };
enum : u8 { RELEASE_CLOCK = 0x10, RESET_ENGINE = 0x80 };

// The bytes from BLOCK_CONTROL on.
constexpr u32 BLOCK_STATUS = 0, BLOCK_ADDRESS = 1, BLOCK_SEND_COUNT = 2, BLOCK_RECEIVE_COUNT = 3;
constexpr u8 BLOCK_NOT_ACKNOWLEDGED = 0x08;

constexpr u8 READ_DIRECTION = 0x01;
constexpr u32 RESET_MULTIPLEXER = 0x8;

// As a channel of the multiplexer, and as the output that resets the bus.
u8 bit_of(u8 bus)
{
    return bus >= FIRST_SWITCHED_BUS ? 1 << (bus - FIRST_SWITCHED_BUS) : 0;
}

// Uses up one of a count of times.
bool happens(unsigned &times)
{
    if (times == 0)
        return false;
    times -= times != i2c_fault::ALWAYS;
    return true;
}

}  // namespace

companion::companion(const std::string &nvram_folder) : pci_function(IDENTITY, RAID_CONTROLLER_CLASS)
{
    add_window(0, WINDOW_BYTES);
    config[add_capability(PCI_CAP_ID_EXP, EXPRESS_CAPABILITY_BYTES) + EXPRESS_LINK_STATUS] = FOUR_LANES_AT_5_GT;
    add_msix(1);

    const auto add_nvram = [&](i2c_place place, const std::vector<u8> &factory_contents, const char *file) {
        const std::string path = nvram_folder.empty() ? "" : nvram_folder + "/" + file;
        devices_.push_back(std::make_unique<eeprom>(place.bus, place.address, NVRAM_SHAPE, factory_contents, path));
    };
    add_nvram(LOCAL_NVRAM, factory_local_nvram(), "local.nvram");
    add_nvram(BOOTSTRAP_NVRAM, factory_bootstrap_nvram(), "bootstrap.nvram");

    auto multiplexer = std::make_unique<i2c_multiplexer>(MULTIPLEXER.bus, MULTIPLEXER.address);
    multiplexer_ = multiplexer.get();
    devices_.push_back(std::move(multiplexer));
}

companion::~companion()
{
    if (!clock_.context())
        return;
    {
        std::lock_guard guard(lock_);
        ending_ = true;
    }
    unpark(clock_.context());
    clock_.join();
}

void companion::lose_power()
{
    std::lock_guard guard(lock_);
    powered_ = false;
    state_ = {};
    multiplexer_->channels = 0;
    for (const auto &device : devices_)
        device->lose_power();
    set_interrupt(false);
}

void companion::power_on()
{
    lose_power();
    std::lock_guard guard(lock_);
    powered_ = true;
}

// ---- The bus.

bool companion::reaches(u8 bus) const
{
    return bus == 0 || multiplexer_->channels & bit_of(bus);
}

u8 companion::lines() const
{
    const bool clock_high = !state_.clock_low && !(state_.last.status & BUSY);
    const bool data_high = held_pulses_ == 0 || !reaches(held_bus_);
    return (clock_high ? CLOCK_HIGH : 0) | (data_high ? DATA_HIGH : 0);
}

bool companion::address(u8 byte)
{
    state_.addressed = nullptr;
    for (const auto &device : devices_) {
        if (device->address != (byte & ~READ_DIRECTION) || !reaches(device->bus))
            continue;
        device->start();
        if (device->answers() && clock_ns() >= device->deaf_until_ns && !happens(device->fault.ignores))
            state_.addressed = device.get();
    }
    return state_.addressed;
}

bool companion::device_goes_on()
{
    i2c_device *device = state_.addressed;
    if (device && !device->answers())
        state_.addressed = nullptr;
    else if (device && state_.bytes_moved++ == device->fault.bytes_before_drop && happens(device->fault.drops))
        state_.addressed = nullptr;
    return state_.addressed;
}

// Returns the device, if it has stored something.
i2c_device *companion::stop()
{
    i2c_device *device = state_.running ? nullptr : state_.addressed;
    abandon();
    if (!device || !device->stop())
        return nullptr;
    device->deaf_until_ns = clock_ns() + device->fault.write_cycle_ns;
    return device;
}

void companion::abandon()
{
    state_.addressed = nullptr;
    state_.running.reset();
    state_.last.status = 0;
    state_.interrupt_pending = false;
}

// ---- The character engine.

companion::outcome companion::carry_out(u8 command, u8 byte)
{
    constexpr outcome acknowledged = {BUSY | ACKNOWLEDGED};
    constexpr outcome ignored = {BUSY};
    if (!(lines() & DATA_HIGH))
        return {ARBITRATION_LOST};

    switch (command) {
    case PROBE:
        return {address(byte) ? u16{ACKNOWLEDGED} : u16{0}};
    case START:
        state_.bytes_moved = 0;
        [[fallthrough]];
    case RESTART:
        return address(byte) ? acknowledged : ignored;
    case SEND:
        if (!device_goes_on())
            return ignored;
        state_.addressed->take(byte);
        return acknowledged;
    case RECEIVE:
    case RECEIVE_LAST:
        if (!device_goes_on())
            return {BUSY | BUS_ERROR};
        return {command == RECEIVE ? acknowledged.status : ignored.status, state_.addressed->give()};
    default:
        return {BUS_ERROR};
    }
}

void companion::run(u8 command, u8 byte)
{
    state_.interrupt_pending = false;
    state_.running = carry_out(command, byte);
    state_.last.status = BUSY;
    const u64 delay_ns = state_.addressed ? state_.addressed->fault.delay_ns : 0;

    // A probe lets go of the bus by itself.
    if (command == PROBE)
        state_.addressed = nullptr;
    if (delay_ns == 0)
        return finish();
    state_.due_ns = clock_ns() + delay_ns;
    unpark(clock_.context());
}

void companion::finish()
{
    state_.last = *state_.running;
    state_.running.reset();
    state_.interrupt_pending = true;
}

void companion::update_interrupt()
{
    set_interrupt(state_.interrupt_pending && state_.interrupt_enabled && !interrupts_lost_);
}

void companion::finish_late_commands()
{
    for (std::unique_lock guard(lock_); !ending_; guard.lock()) {
        if (state_.running && clock_ns() >= state_.due_ns) {
            finish();
            update_interrupt();
        }
        const u64 due_ns = state_.running ? state_.due_ns : NO_DEADLINE;
        guard.unlock();
        park(due_ns, "a slow I2C device");
    }
}

void companion::set_lines(u8 value)
{
    if (value & RESET_ENGINE)
        abandon();
    if (state_.clock_low && value & RELEASE_CLOCK && reaches(held_bus_))
        happens(held_pulses_);
    state_.clock_low = !(value & RELEASE_CLOCK);
}

// ---- The block engine, which does a whole short transfer at once.

i2c_device *companion::transfer_block()
{
    u8 *control = state_.block_control;
    const auto acknowledged = [this](u8 command, u8 byte) { return carry_out(command, byte).status & ACKNOWLEDGED; };

    bool good = acknowledged(START, control[BLOCK_ADDRESS] & ~READ_DIRECTION);
    for (unsigned i = 0; good && i < control[BLOCK_SEND_COUNT] && i < count_of(state_.block_data); i++)
        good = acknowledged(SEND, state_.block_data[i]);
    if (good && control[BLOCK_RECEIVE_COUNT] != 0) {
        good = acknowledged(RESTART, control[BLOCK_ADDRESS]) && device_goes_on();
        state_.block_data[0] = good ? state_.addressed->give() : 0;
    }

    i2c_device *written = stop();
    control[BLOCK_STATUS] = good ? 0 : BLOCK_NOT_ACKNOWLEDGED;
    state_.interrupt_pending = true;
    return written;
}

// ---- The registers.

void companion::set_outputs(u32 value)
{
    state_.outputs = value;
    if (value & RESET_MULTIPLEXER)
        multiplexer_->channels = 0;
    if (value & bit_of(held_bus_) && !held_for_good_)
        held_pulses_ = 0;
    for (const auto &device : devices_)
        if (value & bit_of(device->bus))
            device->bus_reset();
}

u32 companion::read(unsigned bar, u32 offset, unsigned width)
{
    std::lock_guard guard(lock_);
    switch (offset) {
    case STATUS:
        return state_.last.status;
    case RECEIVED:
        return state_.last.received;
    case LINES:
    case BLOCK_LINES:
        return lines();
    case BLOCK_DATA:
        return width == 1 ? state_.block_data[0] : 0;
    case BLOCK_CONTROL:
        return state_.block_control[BLOCK_STATUS];
    case INTERRUPT_STATUS:
        return state_.interrupt_pending;
    case INTERRUPT_ENABLE:
        return state_.interrupt_enabled;
    case OUTPUTS:
        return state_.outputs;
    default:
        return 0;
    }
}

// Returns the device that has stored something because of it, if one has.
i2c_device *companion::write_register(u32 offset, u32 value)
{
    const u8 low_byte = static_cast<u8>(value);
    switch (offset) {
    case COMMAND:
        if (low_byte == STOP)
            return stop();
        run(low_byte, static_cast<u8>(value >> 8));
        break;
    case LINES:
        set_lines(low_byte);
        break;
    case BLOCK_DATA:
    case BLOCK_DATA + 1:
        state_.block_data[offset - BLOCK_DATA] = low_byte;
        break;
    case BLOCK_CONTROL + BLOCK_STATUS:
        state_.block_control[BLOCK_STATUS] = 0;
        break;
    case BLOCK_CONTROL + BLOCK_ADDRESS:
    case BLOCK_CONTROL + BLOCK_SEND_COUNT:
    case BLOCK_CONTROL + BLOCK_RECEIVE_COUNT:
        state_.block_control[offset - BLOCK_CONTROL] = low_byte;
        return offset == BLOCK_CONTROL + BLOCK_ADDRESS ? transfer_block() : nullptr;
    case INTERRUPT_ENABLE:
        // Disabling the interrupt is also what acknowledges it.
        state_.interrupt_enabled = value != 0;
        state_.interrupt_pending &= state_.interrupt_enabled;
        break;
    case OUTPUTS:
        set_outputs(value);
        break;
    }
    return nullptr;
}

void companion::write(unsigned bar, u32 offset, unsigned width, u32 value)
{
    std::unique_lock guard(lock_);
    if (!powered_)
        return;
    const i2c_device *written = write_register(offset, value);
    update_interrupt();
    if (!written || !page_hook_)
        return;

    const auto hook = page_hook_;
    const i2c_place place = {written->address, written->bus};
    guard.unlock();
    hook(place);
}

// ---- From outside.

companion::device_list::iterator companion::find(i2c_place place)
{
    return std::ranges::find_if(
        devices_, [place](const auto &device) { return device->address == place.address && device->bus == place.bus; });
}

i2c_device &companion::device_at(i2c_place place)
{
    const auto found = find(place);
    if (found == devices_.end())
        panic("bus %u has no device 0x%02X", place.bus, place.address);
    return **found;
}

eeprom &companion::eeprom_at(i2c_place place)
{
    return dynamic_cast<eeprom &>(device_at(place));
}

void companion::add(std::unique_ptr<i2c_device> device)
{
    std::lock_guard guard(lock_);
    if (find({device->address, device->bus}) != devices_.end())
        panic("bus %u has a device 0x%02X already", device->bus, device->address);
    devices_.push_back(std::move(device));
}

std::unique_ptr<i2c_device> companion::remove(i2c_place place)
{
    std::lock_guard guard(lock_);
    if (state_.addressed == &device_at(place))
        state_.addressed = nullptr;
    const auto found = find(place);
    std::unique_ptr<i2c_device> device = std::move(*found);
    devices_.erase(found);
    return device;
}

bool companion::has(i2c_place place)
{
    std::lock_guard guard(lock_);
    return find(place) != devices_.end();
}

void companion::add_eeprom(i2c_place place, eeprom_shape shape, std::span<const u8> contents)
{
    add<eeprom>(place, shape, contents);
}

std::vector<u8> companion::contents(i2c_place place)
{
    std::lock_guard guard(lock_);
    return eeprom_at(place).contents();
}

void companion::overwrite(i2c_place place, unsigned offset, std::span<const u8> bytes)
{
    std::lock_guard guard(lock_);
    eeprom_at(place).store(offset, bytes);
}

unsigned companion::pages_written(i2c_place place)
{
    std::lock_guard guard(lock_);
    return eeprom_at(place).pages_written();
}

void companion::after_page_write(std::function<void(i2c_place)> hook)
{
    std::lock_guard guard(lock_);
    page_hook_ = std::move(hook);
}

void companion::misbehave(i2c_place place, i2c_fault fault)
{
    if (fault.delay_ns != 0 && !clock_.context())
        clock_ = thread(
            "i2c clock", [this] { finish_late_commands(); }, thread::hardware);
    std::lock_guard guard(lock_);
    device_at(place).fault = fault;
    device_at(place).deaf_until_ns = 0;
}

void companion::hold_data_line(unsigned pulses, u8 bus, bool for_good)
{
    std::lock_guard guard(lock_);
    held_pulses_ = pulses;
    held_bus_ = bus;
    held_for_good_ = for_good;
}

}  // namespace tarvo::machine
