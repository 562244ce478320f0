// The sensors as the console shows them.
#include "firmware/board/hw/sensors/sensor_report.h"

#include <cstdio>

#include "firmware/base/bit_set.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr char TABLE_RULE[] = "+---------------------------------+--------------+------------------+------------+\n";

struct flag_names {
    char text[16 * sizeof "NOTHR, "];
};

flag_names names_of(sensor_flag_set flags)
{
    static constexpr const char *names[] = {"BASE", "PREF", "NODEB", "NOTHR", "THRO", "OCSD"};
    flag_names list = {};
    size_t length = 0;
    for (const unsigned bit : bits_in(u32{flags.bits}))
        length += snprintf(list.text + length, sizeof list.text - length, "%s%s", length != 0 ? ", " : "",
                           bit < count_of(names) ? names[bit] : "????");
    return list;
}

const char *class_name(sensor_class_code kind)
{
    static constexpr const char *names[] = {"Temp", "Power", "Any"};
    return kind < count_of(names) ? names[kind] : "Undefined";
}

const char *ocsd_location_name(ocsd_location location)
{
    static constexpr const char *names[] = {"Board",         "Cap Pack",       "Cache Module",
                                            "Inlet Ambient", "Embedded Cache", "Embedded Cache Mezz",
                                            "Asic",          "None",           "Any"};
    return location < count_of(names) ? names[location] : "Undefined";
}

void show_device(const sensor_device &device)
{
    const nv_device &i2c = device.i2c;
    UART_Print(0, "  I2C Address:\n");
    UART_Print(0, "    Offset: %u\n", device.register_offset);
    UART_Print(0, "    I2C device params:\n");
    UART_Print(0, "      Device Type: %u\n", i2c.kind);
    UART_Print(0, "      HAL I2C access info:\n");
    UART_Print(0, "        Bus: %u\n", i2c.bus);
    UART_Print(0, "        Address: 0x%x\n", i2c.address);
    UART_Print(0, "        Address Width: %u\n", i2c.offset_bytes);
    UART_Print(0, "        Data Width: %u\n", i2c.attr);
    UART_Print(0, "        Timeout(ms): %u\n", i2c.param);
    UART_Print(0, "        Addressable Size: %u\n", i2c.size);
    UART_Print(0, "      Extended_info.eeprom.page_size: %u\n", i2c.page_size);
    UART_Print(0, "      Data Offset: %u\n", i2c.reserved);
    UART_Print(0, "      Bus Index: %u\n", i2c.signal_group);
    UART_Print(0, "      CLI Access Permitted: %u\n", i2c.attr2);
    UART_Print(0, "      Enabled: %u\n", i2c.nv_present);
    UART_Print(0, "      Handle_nv_dev: %u\n", i2c.handle);
}

void show_thresholds(sensor_class_code kind, const sensor_thresholds &thresholds)
{
    if (kind == SENSOR_CLASS_POWER)
        return UART_Print(0, "  Calibration: %u\n", thresholds.calibration);
    if (kind != SENSOR_CLASS_TEMPERATURE)
        return UART_Print(0, "  Invalid sensor class\n");

    UART_Print(0, "  Thresholds:\n");
    UART_Print(0, "    Dead Threshold: %u\n", thresholds.dead);
    UART_Print(0, "    Caution Threshold: %u\n", thresholds.caution);
    UART_Print(0, "    Failure Message: %u\n", thresholds.failure_message);
    UART_Print(0, "    Warning Message: %u\n", thresholds.warning_message);
    UART_Print(0, "    Max Continuous: %u\n", thresholds.max_continuous);
    UART_Print(0, "    Throttle Threshold: %u\n", thresholds.throttle);
    UART_Print(0, "    Un-throttle Threshold: %u\n", thresholds.unthrottle);
}

}  // namespace

void sensor_show_info(u32 index)
{
    const sensor_record &sensor = sensor_at(index);
    UART_Print(0, "  Index: %u\n", index);
    if (!sensor.api)
        return UART_Print(0, "  Failed: not found at the start\n");

    const sensor_class_code kind = sensor.api->sensor_class;
    UART_Print(0, "  Name: %s\n", sensor.name);
    UART_Print(0, "  Type: %u\n", sensor.type);
    UART_Print(0, "  Class: %s (%u)\n", class_name(kind), kind);
    UART_Print(0, "  Sensor Name: %s\n", sensor.api->name);
    UART_Print(0, "  Last Reading: %u\n", static_cast<u32>(sensor.last_reading));
    UART_Print(0, "  Location: %s (%u)\n", sensor_location_name(sensor.location), sensor.location);
    UART_Print(0, "  OCSD Location: %s (%u)\n", ocsd_location_name(sensor.location_in_ocsd), sensor.location_in_ocsd);
    UART_Print(0, "  Maximum Reading: %u\n", sensor.maximum.get());
    UART_Print(0, "  Read Fail Count: %u\n", sensor.read_fail_count.get());
    UART_Print(0, "  Flags: %s (0x%04x)\n", names_of(sensor.flags).text, sensor.flags.bits);
    UART_Print(0, "  Unit: %s\n", sensor.api->unit);
    show_device(sensor.device);
    show_thresholds(kind, sensor.thresholds);
}

void show_sensor_board_config_info(const board_sensor_entry *entry)
{
    const sensor_flag_set flags = {entry->flags};
    UART_Print(0, "  Type: %u\n", entry->type);
    UART_Print(0, "  Offset: %u\n", entry->register_offset);
    UART_Print(0, "  Location: %s (%u)\n", sensor_location_name(entry->location), entry->location);
    UART_Print(0, "  Flags: %s (0x%04x)\n", names_of(flags).text, flags.bits);
    UART_Print(0, "  I2C Data:\n");
    UART_Print(0, "    Bus: %u\n", entry->bus);
    UART_Print(0, "    Address: 0x%x\n", entry->address);

    const sensor_driver *driver = sensor_driver_for(entry->type);
    const sensor_class_code kind = driver ? driver->sensor_class : SENSOR_CLASS_ANY;
    show_thresholds(kind, sensor_thresholds_in(*entry, kind));
}

void sensor_show_table_head(const char *unit)
{
    UART_Print(0, "%s", TABLE_RULE);
    UART_Print(0, "|    Sensor (name:type:id)        | Reading (%2.2s) |     Override     |    Flags   |\n", unit);
    UART_Print(0, "%s", TABLE_RULE);
}

void sensor_show_table_row(u32 index)
{
    constexpr u32 NO_OVERRIDE = 0;
    u32 reading;
    if (const hal_status status = sensor_read(index, &reading))
        return UART_Print(0, "Failed reading %s sensor (%u)\n", sensor_name(index), static_cast<u32>(status));

    UART_Print(0, "| %31s |      %3u     | %12s %3u | %10s |\n", sensor_name(index), reading, "Unsupported",
               NO_OVERRIDE, names_of(sensor_flags(index)).text);
    UART_Print(0, "%s", TABLE_RULE);
}

void sensor_show_table(sensor_class_code kind)
{
    sensor_show_table_head(kind == SENSOR_CLASS_POWER ? "mW" : "C");
    for (u32 index = 0; sensor_index_is_valid(index); index++)
        if (sensor_class(index) == kind)
            sensor_show_table_row(index);
}

}  // namespace tarvo
