/*
 * Puts the parts of a backplane on their I2C buses and plays the microcontroller that works its
 * LEDs. fit_backplane() turns the options into an NVRAM image and adds the controller where the
 * options call for one. The controller's registers front a boot loader, which gets the key and
 * record bytes; while that runs, writes to the LEDs are dropped. start() opens a transfer and
 * stop() closes it, which is when a collected record is judged.
 */
#include "machine/backplane.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "machine/companion.h"

namespace tarvo::machine {
namespace {

constexpr u8 FIRST_BUS = 5;
constexpr eeprom_shape NVRAM_SHAPE = {.bytes = 256, .offset_bytes = 1, .page_bytes = 8};

constexpr u8 FACTORY_VERSION = 0x10;
constexpr u8 LOADER_VERSION = 2;
constexpr u8 FOUR_BAY_TYPE = 1;
constexpr u8 CLEAR_ACTIVITY = 0x02;
constexpr u8 END_OF_FILE = 0x01;
constexpr u64 START_NS = 3900 * NS_PER_MS;

enum : unsigned {
    VERSION = 0,
    BOOT_LOADER_VERSION = 1,
    TYPE = 2,
    STATUS = 3,
    CONTROL = 4,
    KEY = 5,
    BOX_NUMBER = 6,
    FILLED = 8,
    ACTIVITY = 9,
    FIRST_OF_ID = 16,
    LAST_OF_ID = 31,
    FIRST_LED = 40,
    LAST_LED = 43,
    FLASH_PORT = 58,
};

std::vector<u8> nvram_contents(unsigned bays, const backplane_options &options)
{
    constexpr std::string_view NAME = "TARVO BACKPLANE     ";
    enum : unsigned { RECORD_VERSION = 1, ID = 2, ALL_BAYS = 4, BAYS = 5, NAME_AT = 8, KIND = 33, PORTS = 34 };
    constexpr unsigned PORT_BYTES = 6, PORT_BAY_NUMBERS = 2, BYTES = 128;

    std::vector<u8> image(BYTES);
    // The port record belongs to the address in use: it is at 34 for the usual address and at 34 +
    // 6 = 40 for the alternate one.
    const unsigned port = PORTS + PORT_BYTES * options.alternate_address;
    image[RECORD_VERSION] = 1;
    image[ID] = options.id >> 8;
    image[ID + 1] = options.id & 0xFF;
    image[ALL_BAYS] = image[BAYS + options.alternate_address] = image[port] = options.bay_count.value_or(bays);
    std::ranges::copy(NAME, &image[NAME_AT]);
    // The type has to be filled in before this point, as value() throws on an empty one.
    image[KIND] = options.type.value();
    // Copies by the real number of bays, not by the count the image claims. It must not exceed the
    // four entries of bay_numbers.
    std::copy_n(options.bay_numbers.begin(), bays, &image[port + PORT_BAY_NUMBERS]);
    // The last byte is still 0 while the sum is taken. It brings the sum of all 128 bytes to 0
    // modulo 256, or to 1 with bad_checksum.
    image.back() = options.bad_checksum - std::accumulate(image.begin(), image.end(), 0);
    return image;
}

}  // namespace

i2c_place backplane_nvram_place(unsigned backplane, bool alternate)
{
    return {static_cast<u8>(alternate ? 0xA2 : 0xA0), static_cast<u8>(FIRST_BUS + backplane)};
}

i2c_place backplane_controller_place(unsigned backplane)
{
    return {0xC0, static_cast<u8>(FIRST_BUS + backplane)};
}

i2c_place carrier_place(unsigned bay, bool alternate)
{
    // The alternate addresses follow the four usual ones. Bay 6 has position 2 on bus 6, so it is
    // at 0xD4, or at 0xDC as the alternate.
    const unsigned position = bay % BAYS_PER_BACKPLANE + (alternate ? BAYS_PER_BACKPLANE : 0);
    return {static_cast<u8>(0xD0 + 2 * position), static_cast<u8>(FIRST_BUS + bay / BAYS_PER_BACKPLANE)};
}

void fit_backplane(companion &board, unsigned backplane, unsigned bays, const backplane_options &options)
{
    if (!options.fitted)
        return;
    board.add_eeprom(backplane_nvram_place(backplane, options.alternate_address), NVRAM_SHAPE,
                     nvram_contents(bays, options));
    if (!options.has_controller || options.type == BACKPLANE_FOR_CARRIERS)
        return;

    const i2c_place place = backplane_controller_place(backplane);
    board.add<backplane_controller>(place, options.box_number.value_or(backplane + 1));
    if (!options.has_application)
        board.with<backplane_controller>(place, [](backplane_controller &it) { it.loader.erase_application(); });
}

backplane_controller::backplane_controller(u8 on_bus, u8 at_address, u8 box_number)
    : i2c_registers(on_bus, at_address), loader(FACTORY_VERSION, END_OF_FILE, START_NS), box_number_(box_number)
{}

void backplane_controller::start()
{
    i2c_registers::start();
    loader.begin_record();
    // Left set, it would send the next transfer's register writes to the boot loader as record
    // bytes.
    in_record_ = false;
    if (loader.is_running())
        leds = {};
}

void backplane_controller::bus_reset()
{
    // This also zeroes the deadline, so the new one has to be set after it. Until then answers()
    // is false.
    lose_power();
    back_from_reset_ns_ = clock_ns() + START_NS;
}

// The server's own start takes longer than the microcontroller's.
void backplane_controller::lose_power()
{
    leds = {};
    activity = 0;
    back_from_reset_ns_ = 0;
    loader.reset();
}

// The boot loader knows nothing of the bays.
u8 backplane_controller::read_register(unsigned number)
{
    const bool loading = loader.is_running();
    switch (number) {
    case VERSION:
        return loader.application_version();
    case BOOT_LOADER_VERSION:
        return LOADER_VERSION;
    case TYPE:
        return FOUR_BAY_TYPE;
    case STATUS:
        return loading;
    case KEY:
        return loader.key_answer();
    case BOX_NUMBER:
        return loading ? 0 : box_number_;
    case FILLED:
        return loading ? 0 : filled;
    case ACTIVITY:
        return std::exchange(activity, 0);
    case FIRST_OF_ID ... LAST_OF_ID:
        // Registers past the end of the string read 0; the default has 15 characters, so the
        // sixteenth register does.
        return number - FIRST_OF_ID < id_string.size() ? id_string[number - FIRST_OF_ID] : 0;
    case FIRST_LED ... LAST_LED:
        return leds[number - FIRST_LED];
    case FLASH_PORT:
        return loader.record_answer();
    default:
        return 0;
    }
}

void backplane_controller::write_register(unsigned number, u8 value)
{
    // Once a transfer has touched the flash port, the rest of its bytes belong to the record,
    // whatever register number they arrive with.
    in_record_ |= number == FLASH_PORT;
    if (in_record_)
        loader.take_record_byte(value);
    else if (number == KEY)
        loader.take_key_byte(value);
    else if (number == CONTROL && value & CLEAR_ACTIVITY && !loader.is_running())
        activity = 0;
    else if (number >= FIRST_LED && number <= LAST_LED && !loader.is_running())
        leds[number - FIRST_LED] = value;
}

}  // namespace tarvo::machine
