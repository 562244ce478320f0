// Finding and listing I2C devices.
#include "firmware/board/hal_varkel/i2c_discovery.h"

#include "firmware/board/hal_varkel/companion.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hal_varkel/i2c_engine.h"
#include "firmware/board/hw/backplane_devices.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstdio>

namespace tarvo {
namespace {

// Probes addresses, reads the first bytes of each device that answers, derives a version text from
// them and prints a line. Discovery walks the main-bus rows of the device table and then the
// backplane records, while the scan tries the even addresses on whatever bus is selected. Both go
// through list_if_present, which probes the current bus, so the bus must be selected beforehand.
// They call the engine directly, without the gate and retries of the request path, and therefore
// depend on the caller's engine mutex.
constexpr u32 LISTED_BYTES = 48;
constexpr u32 CACHE_SENSOR_REGISTERS = 10;

// Where the microcontrollers keep their versions.
constexpr unsigned BACKUP_CONTROLLER_VERSION = 14;
// As the highest of these offsets it has to stay below LISTED_BYTES, the size of the buffer that
// note_version indexes.
constexpr unsigned BACKUP_CONTROLLER_MINOR_VERSION = 36;
constexpr unsigned CARRIER_VERSION = 2;
constexpr unsigned CARRIER_BOOTLOADER_VERSION = 12;

// A device smaller than 48 bytes is read to its size, so the mux gives one byte. What isn't read
// keeps the zeros the caller put there.
void read_first_bytes(const i2c_entry *entry, u8 *data)
{
    u32 requestLength = std::min(entry->size, LISTED_BYTES);
    u32 returnLength = 0;
    if (entry->is_on_main_bus_at(I2C_ADDRESS_CACHE_SENSOR)) {
        requestLength = CACHE_SENSOR_REGISTERS;
        // Ten transfers of one byte instead of one of ten: the engine discards a read from this
        // sensor that takes too long.
        for (u32 i = 0; i < requestLength; i++)
            returnLength += fenn_i2c_read_api(entry, i, 1, data + i);
    } else {
        returnLength = fenn_i2c_read_api(entry, 0, requestLength, data);
    }
    DEBUG_ASSERT(returnLength == requestLength);
}

// The branches are tried in order. The backplane and carrier addresses are compared without regard
// to the bus.
void note_version(i2c_entry *entry, const u8 *data)
{
    char *text = entry->version;
    const size_t size = sizeof(entry->version);
    const u8 address = entry->address;

    // Values of 3 and 7 give "03.07". A minor version of zero falls to the next branch, which
    // prints "003" and two blanks.
    if (entry->is_on_main_bus_at(I2C_ADDRESS_BACKUP_CONTROLLER) && data[BACKUP_CONTROLLER_MINOR_VERSION] != 0)
        snprintf(text, size, "%02d.%02d", data[BACKUP_CONTROLLER_VERSION], data[BACKUP_CONTROLLER_MINOR_VERSION]);
    else if (entry->is_on_main_bus_at(I2C_ADDRESS_BACKUP_CONTROLLER))
        snprintf(text, size, "%03d  ", data[BACKUP_CONTROLLER_VERSION]);
    else if (entry->is_on_main_bus_at(I2C_ADDRESS_SPD))
        snprintf(text, size, "%03d  ", 0);  // Its revision lies beyond the bytes that are read.
    else if (address == I2C_ADDRESS_BACKPLANE_NVRAM || address == I2C_ADDRESS_BACKPLANE_NVRAM_ALTERNATE ||
             address == I2C_ADDRESS_BACKPLANE_CONTROLLER)
        snprintf(text, size, "%02d-%02d", data[0], data[1]);
    else if (address >= I2C_ADDRESS_FIRST_CARRIER && address <= I2C_ADDRESS_LAST_CARRIER)
        snprintf(text, size, "%02d-%02d", data[CARRIER_VERSION], data[CARRIER_BOOTLOADER_VERSION]);
    else
        snprintf(text, size, "N/A");
}

void print_i2c_info(i2c_entry *entry)
{
    // Zeroed because the version and the eight printed bytes are taken from it even after a short
    // read.
    u8 data[LISTED_BYTES] = {};
    read_first_bytes(entry, data);
    note_version(entry, data);
    UART_Print(0, "%s Bus=%d Addr=%2x V=%s Data=%02x %02x %02x %02x %02x %02x %02x %02x\n", entry->label, entry->bus,
               entry->address, entry->version, data[0], data[1], data[2], data[3], data[4], data[5], data[6], data[7]);
}

bool list_if_present(i2c_entry *entry)
{
    if (!detect_fenn_i2c_device_api(entry->address))
        return false;
    // Set here but not cleared for a device that stays silent.
    entry->present = 1;
    print_i2c_info(entry);
    return true;
}

// Discovery comes before the backplanes are given their buses, and goes by their signal groups until then.
bool list_backplane_device(nv_device device)
{
    // The record is a copy, so the bus derived here doesn't reach the shared list. Signal group 1
    // becomes the bus after I2C_BUS_CARRIER_0; a group above 2 keeps I2C_BUS_NONE and is dropped
    // below.
    if (device.bus == I2C_BUS_NONE && device.signal_group <= I2C_BUS_CARRIER_2 - I2C_BUS_CARRIER_0)
        device.bus = static_cast<u8>(I2C_BUS_CARRIER_0 + device.signal_group);
    if (!is_valid_vexal_carrier_bus(device.bus))
        return false;

    i2c_entry entry = temporary_i2c_entry(&device);
    // The bus stays selected on return; discover_hal_i2c_devices goes back to the main bus at the
    // end.
    hal_i2c_select_bus(entry.bus);
    return list_if_present(&entry);
}

}  // namespace

void discover_hal_i2c_devices()
{
    int found = 0;
    UART_Print(0, "\nBegin discovering i2c devices...\n");
    hal_i2c_select_bus(I2C_BUS_MAIN);
    // The bus is tested first, so rows without an address aren't probed.
    for (i2c_entry &entry : i2c_params2)
        found += entry.bus == I2C_BUS_MAIN && list_if_present(&entry);

    UART_Print(0, "Including KzR downstream device discovery:\n");
    for (const nv_device &device : i2c_backplane_devices.devices)
        found += list_backplane_device(device);

    // Later requests for main-bus devices don't select it themselves.
    hal_i2c_select_bus(I2C_BUS_MAIN);
    UART_Print(0, "%d total i2c devices were discovered on i2c bus\n", found);
}

void scan_hal_i2c_devices()
{
    constexpr unsigned LAST_ADDRESS = 252;

    int found = 0;
    UART_Print(0, "\nBegin SCANNING for i2c devices...\n");
    // Steps by 2 because the lowest bit of the address byte is the transfer's direction. From 0 to
    // 252 that makes 127 probes.
    for (unsigned address = 0; address <= LAST_ADDRESS; address += 2) {
        // These two expect two offset bytes. The others are read with one, except the mux, for
        // which temporary_i2c_entry drops the offset.
        const bool large = address == I2C_ADDRESS_BOOTSTRAP || address == I2C_ADDRESS_LOCAL_NVRAM;
        const nv_device device = {.kind = NV_KIND_REGISTERS,
                                  .bus = I2C_BUS_MAIN,
                                  .address = static_cast<u8>(address),
                                  .offset_bytes = static_cast<u8>(large ? 2 : 1),
                                  .size = address == I2C_ADDRESS_MUX ? 1u : 256u,
                                  .page_size = 8};
        i2c_entry entry = temporary_i2c_entry(&device);
        found += list_if_present(&entry);
    }
    UART_Print(0, "%d total i2c devices were discovered on this i2c bus\n\n", found);
}

}  // namespace tarvo
