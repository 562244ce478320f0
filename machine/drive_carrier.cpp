#include "machine/drive_carrier.h"

#include <algorithm>
#include <utility>

#include "firmware/protocol/devices/carrier.h"

namespace tarvo::machine {
namespace {

constexpr u8 CLOSING_RECORD = 0xFF;
constexpr u8 LOADER_VERSION = 3;
constexpr u8 ERASED = 0xFF;

constexpr u64 POWER_UP_NS = 300 * NS_PER_MS;
constexpr u64 RESET_NS = 3900 * NS_PER_MS;
constexpr u64 APPLICATION_START_NS = 1500 * NS_PER_MS;
constexpr u64 QUICK_RESPONSE_NS = 450 * NS_PER_MS;
constexpr u64 SLOW_RESPONSE_NS = 3900 * NS_PER_MS;

enum : unsigned {
    OWN_ADDRESS = 0,
    TYPE = 1,
    VERSION = 2,
    LEDS = 3,
    KEY = 4,
    STATUS = 6,
    PAGE = 7,
    STRAPS = 8,
    BOX_NUMBER = 9,
    WRITE_PROTECT = 11,
    BOOT_LOADER_VERSION = 12,
    CONTROL = 13,
    FIRST_OF_CHALLENGE = 16,
    FIRST_OF_RESPONSE = 32,
    LAST_OF_RESPONSE = 47,
    FLASH_PORT = 58,
    WINDOW = 128,
};
enum : u8 { LOADING = 0x01, ACTIVITY_SEEN = 0x08, ENHANCED_LOADER = 0x80 };
constexpr u8 RESET_ACTIVITY = 0x02;

// A carrier counts boxes up to 4. Boxes 5 and 6 are told by three and two taps on the second strap.
constexpr u8 LAST_COUNTED_BOX = 4;

}  // namespace

// The note has the protection and the tray.
carrier::carrier(carrier_traits how, sata_device *its_device)
    : device(its_device), traits(how), loader(how.version, CLOSING_RECORD, APPLICATION_START_NS)
{
    tray.fill(ERASED);
    const std::string note = device ? device->carrier_note() : "";
    if (note.size() != 1 + tray.size())
        return;
    write_protect = note[0];
    std::copy_n(&note[1], tray.size(), tray.begin());
}

void carrier::keep() const
{
    if (device)
        device->set_carrier_note(std::string(1, char(write_protect)).append(tray.begin(), tray.end()));
}

seated_carrier::seated_carrier(u8 on_bus, u8 at_address, carrier &itself, u8 box_number)
    : i2c_registers(on_bus, at_address), carrier_(itself), box_number_(box_number),
      answers_from_ns_(clock_ns() + POWER_UP_NS)
{
    carrier_.loader.reset();
}

bool seated_carrier::answers() const
{
    return !carrier_.traits.mute && clock_ns() >= answers_from_ns_;
}

u8 seated_carrier::leds() const
{
    return registers[LEDS];
}

void seated_carrier::start()
{
    i2c_registers::start();
    carrier_.loader.begin_record();
    in_record_ = has_stored_ = false;
    if (carrier_.loader.is_running())
        registers[LEDS] = 0;
}

bool seated_carrier::stop()
{
    if (has_stored_)
        carrier_.keep();
    return carrier_.loader.end_record() || has_stored_;
}

void seated_carrier::bus_reset()
{
    lose_power();
    answers_from_ns_ = clock_ns() + RESET_NS;
}

// The server's own start takes longer than the carrier's.
void seated_carrier::lose_power()
{
    registers = {};
    activity_seen = false;
    answers_from_ns_ = 0;
    key_bytes_matched_ = 0;
    response_ready_ns_ = NO_DEADLINE;
    carrier_.loader.reset();
}

// Null outside the window, and beyond the end of the tray.
u8 *seated_carrier::tray_byte(unsigned number)
{
    const unsigned offset = number - WINDOW + WINDOW * (registers[PAGE] & 1);
    return number >= WINDOW && offset < carrier_.tray.size() ? &carrier_.tray[offset] : nullptr;
}

u8 seated_carrier::read_register(unsigned number)
{
    const bool loading = carrier_.loader.is_running();
    const bool enhanced = carrier_.traits.type != 1;
    switch (number) {
    case OWN_ADDRESS:
        return address;
    case TYPE:
        return loading && !enhanced ? 0 : carrier_.traits.type;
    case VERSION:
        return carrier_.loader.application_version();
    case KEY:
        return carrier_.loader.key_answer();
    case STATUS:
        return (loading ? LOADING : 0) | (activity_seen ? ACTIVITY_SEEN : 0) | (enhanced ? ENHANCED_LOADER : 0);
    case STRAPS:
        return box_number_ == 5 ? 3 << 4 : box_number_ == 6 ? 2 << 4 : 0;
    case BOX_NUMBER:
        return box_number_ <= LAST_COUNTED_BOX ? box_number_ : 0;
    case WRITE_PROTECT:
        return carrier_.write_protect;
    case BOOT_LOADER_VERSION:
        return LOADER_VERSION;
    case FIRST_OF_RESPONSE ... LAST_OF_RESPONSE:
        return clock_ns() >= response_ready_ns_ ? response_[number - FIRST_OF_RESPONSE] : 0;
    case FLASH_PORT:
        return carrier_.loader.record_answer();
    }
    if (number < registers.size())
        return registers[number];
    return tray_byte(number) ? *tray_byte(number) : ERASED;
}

// The byte after the key is the key index. A false carrier knows the protocol, but not the computation.
void seated_carrier::take_key_byte(u8 byte)
{
    carrier_.loader.take_key_byte(byte);
    if (key_bytes_matched_ < sizeof CARRIER_AUTHENTICATION_KEY) {
        const bool goes_on = byte == CARRIER_AUTHENTICATION_KEY[key_bytes_matched_];
        key_bytes_matched_ = goes_on ? key_bytes_matched_ + 1 : byte == CARRIER_AUTHENTICATION_KEY[0];
        return;
    }

    key_bytes_matched_ = 0;
    const carrier_traits &traits = carrier_.traits;
    for (unsigned i = 0; i < response_.size(); i++)
        response_[i] = registers[FIRST_OF_CHALLENGE + i] ^ (traits.genuine ? 0x20 + byte : 0x55);
    const bool slow = traits.type == 1 && !carrier_.loader.is_running() && carrier_.loader.application_version() < 4;
    response_ready_ns_ = clock_ns() + (slow ? SLOW_RESPONSE_NS : QUICK_RESPONSE_NS);
    if (traits.stops_when_challenged)
        answers_from_ns_ = NO_DEADLINE;
}

// The tray takes each byte as it comes, so a transfer that breaks off leaves it half written.
void seated_carrier::write_register(unsigned number, u8 value)
{
    in_record_ |= number == FLASH_PORT;
    if (in_record_)
        return carrier_.loader.take_record_byte(value);
    if (number == KEY)
        return take_key_byte(value);

    if (u8 *byte = tray_byte(number)) {
        carrier_.tray_writes += !std::exchange(has_stored_, true);
        if (!carrier_.write_protect)
            *byte = value;
        return;
    }

    carrier_.register_writes += number < FIRST_OF_CHALLENGE;
    if (number == WRITE_PROTECT) {
        carrier_.write_protect = value;
        has_stored_ = true;
    } else if (number == CONTROL) {
        activity_seen &= !(value & RESET_ACTIVITY);
    } else if (number < registers.size() && !(number == LEDS && carrier_.loader.is_running())) {
        registers[number] = value;
    }
}

}  // namespace tarvo::machine
