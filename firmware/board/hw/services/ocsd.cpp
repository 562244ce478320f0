// The OCSD table. The firmware changes an entry in its own copy, and then sends it to the host whole. The management
// processor reads at any moment, and tells a half-written entry by its checksum.
#include "firmware/board/hw/services/ocsd.h"

#include <algorithm>

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/protocol/ocsd_table.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Set once, by ocsd_init.
ocsd_table *host_table;
u32 requested_update_interval;

// Under the global lock.
ocsd_table dev_copy;
bool ocsd_running;

ocsd_place place_of(ocsd_location location)
{
    switch (location) {
    case OCSD_LOCATION_CAP_PACK:
        return OCSD_PLACE_OFF_BOARD;
    case OCSD_LOCATION_CACHE_MODULE:
        return OCSD_PLACE_BOARD_OTHER;
    case OCSD_LOCATION_INLET_AMBIENT:
        return OCSD_PLACE_INLET;
    case OCSD_LOCATION_ASIC:
        return OCSD_PLACE_IN_ASIC;
    default:
        return OCSD_PLACE_FREE;
    }
}

ocsd_index first_entry_at(ocsd_place place)
{
    for (u32 index = 0; index < OCSD_ENTRIES; index++)
        if (dev_copy.entries[index].location == place)
            return index;
    return std::nullopt;
}

u32 sum_of(const ocsd_entry &entry)
{
    u32 sum = load_le32(&dev_copy.pci_bus);
    for (size_t offset = 0; offset < sizeof entry; offset += sizeof(le32))
        sum += load_le32(reinterpret_cast<const u8 *>(&entry) + offset);
    return sum;
}

void send_to_host(u32 index)
{
    assert_interrupts_off();
    ocsd_entry &entry = dev_copy.entries[index];
    entry.checksum -= sum_of(entry);
    // A copy into host memory can't fail.
    (void)HAL_API_Bridge_HostXfer(0, &host_table->entries[index], &entry, sizeof entry);
}

void ocsd_create_entry(ocsd_location location)
{
    const int sensor = sensor_lookup_ocsd(SENSOR_CLASS_TEMPERATURE, location, SENSOR_OCSD, 0);
    const ocsd_place place = place_of(location);
    const auto carries_it = [place](const ocsd_entry &entry) {
        return entry.location == place && entry.status & OCSD_VALID && sum_of(entry) == 0;
    };
    if (sensor == NO_SENSOR || std::ranges::any_of(dev_copy.entries, carries_it))
        return;

    const ocsd_index index = first_entry_at(OCSD_PLACE_FREE);
    if (!index)
        return sob_error("No room to add sensor %u to OCSD table\n", location);

    const sensor_thresholds thresholds = sensor_thresholds_of(sensor);
    dev_copy.entries[*index] = {.type = OCSD_TYPE_THERMAL,
                                .location = place,
                                .caution_threshold = thresholds.caution,
                                .max_continuous = thresholds.max_continuous,
                                .status = OCSD_UPDATES_ENABLED | OCSD_CREATED | OCSD_VALID};
    send_to_host(*index);
}

// The local NVRAM may name a table that the option ROM didn't: then there is nowhere to write.
void ocsd_start(service_parameter)
{
    interrupts_off lock;
    if (host_table) {
        ocsd_create_entry(OCSD_LOCATION_CAP_PACK);
        ocsd_create_entry(OCSD_LOCATION_CACHE_MODULE);
    }
    ocsd_running = true;
}

void ocsd_restart(service_parameter)
{
    UART_Print(0, "Restarting OCSD\n");
    interrupts_off lock;
    ocsd_running = true;
}

void ocsd_stop()
{
    UART_Print(0, "Stopping OCSD\n");
    interrupts_off lock;
    ocsd_running = false;
}

template <size_t Count>
const char *name_in(const char *const (&names)[Count], u32 code)
{
    return code < Count ? names[code] : "unknown";
}

void print_entry(const ocsd_entry &entry, u32 index)
{
    static constexpr const char *entries[] = {"on_board_temp", "capacitor_temp"};
    static constexpr const char *types[] = {"none", "thermal", "board_power", "chip_power"};
    static constexpr const char *places[] = {"not_present",          "internal_to_asic",     "local_ambient",
                                             "board_main_connector", "board_rear_connector", "board_other",
                                             "offboard_orlan_sensor"};

    UART_Print(0, "      OCSD Sensor %s (%u)\n", name_in(entries, index), index);
    UART_Print(0, "        Type              = %s (0x%X)\n", name_in(types, entry.type), entry.type.get());
    UART_Print(0, "        Location          =  %s (0x%X)\n", name_in(places, entry.location), entry.location.get());
    UART_Print(0, "        Caution Threshold =  %u C\n", entry.caution_threshold.get());
    UART_Print(0, "        Max Continuous    =  %u C\n", entry.max_continuous.get());
    UART_Print(0, "        Config            = 0x%X\n", entry.config.get());
    UART_Print(0, "        Status            = 0x%X\n", entry.status.get());
    UART_Print(0, "        Reading           =  %u C\n", entry.reading.get());
    UART_Print(0, "        Update Count      =  %u\n", entry.update_count.get());
    UART_Print(0, "        Checksum          = 0x%08X\n", entry.checksum.get());
}

ocsd_table snapshot()
{
    interrupts_off lock;
    return dev_copy;
}

void ocsd_print_status()
{
    if (!host_table)
        return UART_Print(0, "No OCSD table was located in host memory\n");

    const ocsd_table table = snapshot();
    UART_Print(0, "OCSD Device:\n");
    UART_Print(0, "  version = 0x%X\n", table.version.get());
    UART_Print(0, "    bus          = %u\n", table.pci_bus.get());
    UART_Print(0, "    device       = %u\n", table.pci_device.get());
    UART_Print(0, "    capabilities = 0x%08X\n", table.capabilities.get());
    UART_Print(0, "    checksum     = 0x%08X\n", table.checksum.get());
    for (u32 index = 0; index < OCSD_ENTRIES; index++)
        print_entry(table.entries[index], index);
}

}  // namespace

constinit service_api ocsd_service_api = {
    .name = "OCSD",
    .stop_class = SERVICE_STOP_FOR_FLUSH | SERVICE_STOP_SENSOR_SERVICES,
    .start = ocsd_start,
    .restart = ocsd_restart,
    .stop = ocsd_stop,
    .status = ocsd_print_status,
};

void ocsd_init(void *table, u32 update_interval_seconds)
{
    host_table = static_cast<ocsd_table *>(table);
    requested_update_interval = update_interval_seconds;
    dev_copy = *host_table;
}

void ocsd_initiate_sampling()
{
    if (!host_table || service_running(SERVICE_OCSD))
        return;
    service_start(SERVICE_OCSD, nullptr, 0, 0);
    service_start(SERVICE_SENSOR_MONITORING, nullptr, 0, 0);
}

u32 ocsd_update_interval_sec()
{
    return requested_update_interval;
}

ocsd_index ocsd_alloc_idx(ocsd_location location)
{
    interrupts_off lock;
    const ocsd_place place = place_of(location);
    return place == OCSD_PLACE_FREE ? std::nullopt : first_entry_at(place);
}

void ocsd_set_sensor_value(ocsd_index index, u32 reading, bool failed)
{
    interrupts_off lock;
    if (!index || !ocsd_running)
        return;
    if (*index >= OCSD_ENTRIES)
        return sob_alert("Invalid OCSD index %u\n", *index);

    ocsd_entry &entry = dev_copy.entries[*index];
    if (!(entry.status & OCSD_UPDATES_ENABLED))
        return;
    entry.status = static_cast<u16>(failed ? entry.status | OCSD_READ_FAILED : entry.status & ~OCSD_READ_FAILED);
    entry.update_count += 1;
    entry.reading = reading;
    send_to_host(*index);
}

}  // namespace tarvo
