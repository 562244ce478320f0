// The registry of the board's sensors: choosing their drivers, finding them, and keeping the books of their readings.
#include "firmware/board/hw/sensors/sensors.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/sensors/sensor_report.h"
#include "firmware/board/hw/sensors/temperature_chips.h"
#include "firmware/board/hw/tarn.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {
namespace {

constexpr sensor_record NO_SUCH_SENSOR = {
    .location = SENSOR_LOCATION_ANY, .location_in_ocsd = OCSD_LOCATION_NONE, .last_reading = SENSOR_READ_FAILED};

sensor_record *sensor_meta;
shared<u32> sensor_meta_count;  // 0 until sensor_meta is there; every query reads it
shared<bool> sensor_lib_started;

sensor_device device_of(const board_sensor_entry &entry, const sensor_driver &driver)
{
    return {.i2c = {.kind = NV_KIND_REGISTERS,
                    .bus = entry.bus,
                    .address = entry.address,
                    .offset_bytes = 1,
                    .attr = 1,
                    .param = driver.param,
                    .size = driver.size},
            .register_offset = entry.register_offset};
}

void fill_record(u32 index, const board_sensor_entry &entry, const sensor_driver &driver)
{
    sensor_record &sensor = sensor_meta[index];
    sensor = {.type = sensor_type{entry.type},
              .device = device_of(entry, driver),
              .location = sensor_location{entry.location},
              .location_in_ocsd = ocsd_location{board_get_ocsd_location(entry.location)},
              .flags = {entry.flags},
              .api = &driver,
              .thresholds = sensor_thresholds_in(entry, driver.sensor_class)};

    char whole_name[2 * sizeof sensor.name];
    snprintf(whole_name, sizeof whole_name, "%s:%u:%s", driver.name, index, sensor_location_name(entry.location));
    memcpy(sensor.name, whole_name, strnlen(whole_name, sizeof sensor.name - 1));

    if (driver.sensor_class == SENSOR_CLASS_POWER)
        sensor.flags |= SENSOR_NO_THRESHOLDS;
    else if (driver.sensor_class != SENSOR_CLASS_TEMPERATURE)
        sob_error("sensor %s has unknown class %u\n", sensor.name, driver.sensor_class);
}

// A chip that can't be configured will say so again when it is read.
void start_chip(const sensor_record &sensor)
{
    if (sensor.api)
        (void)sensor.api->start(sensor.device, sensor.thresholds);
}

template <typename Place>
int first_sensor(sensor_class_code kind, sensor_flag_set flags, u32 start, Place is_in_place)
{
    for (u32 index = start; sensor_index_is_valid(index); index++) {
        const sensor_record &sensor = sensor_meta[index];
        if (sensor.api && (kind == SENSOR_CLASS_ANY || kind == sensor.api->sensor_class) &&
            sensor.flags.has_all(flags) && is_in_place(sensor))
            return static_cast<int>(index);
    }
    return NO_SENSOR;
}

void note_reading(sensor_record &sensor, u32 reading)
{
    interrupts_off lock;
    sensor.maximum = std::max<u32>(sensor.maximum, reading);
    sensor.last_reading = static_cast<s32>(reading);
}

void note_failure(sensor_record &sensor)
{
    interrupts_off lock;
    sensor.last_reading = SENSOR_READ_FAILED;
    if (sensor.read_fail_count != UINT32_MAX)
        sensor.read_fail_count++;
}

}  // namespace

const sensor_driver *sensor_driver_for(u8 type)
{
    switch (type) {
    case SENSOR_EMC_1053_INTERNAL:
        return &emc_1053_int_api;
    case SENSOR_EMC_1053_EXTERNAL_1:
        return &emc_1053_ext1_api;
    case SENSOR_EMC_1053_EXTERNAL_2:
        return &emc_1053_ext2_api;
    case SENSOR_CACHE_SUPERCAP:
        return &tc_scap_temp_api;
    default:
        sob_error("Unknown sensor type 0x%X\n", type);
        return nullptr;
    }
}

sensor_thresholds sensor_thresholds_in(const board_sensor_entry &entry, sensor_class_code kind)
{
    const le16 *words = entry.thresholds;
    if (kind == SENSOR_CLASS_TEMPERATURE)
        return {words[0], words[1], words[2], words[3], words[4], words[5], words[6]};
    return {.calibration = kind == SENSOR_CLASS_POWER ? load_le32(words) : 0};
}

hal_status sensor_register_init(u8 count)
{
    if (count == 0)
        return HAL_OK;
    if (sensor_meta) {
        UART_Print(0, "Trying to register sensors more than once.\n");
        return HAL_UNAVAILABLE;
    }
    sensor_meta = mem_alloc_zeroed<sensor_record>(MEM_LPRAM, MEM_NO_WAIT, count);
    if (!sensor_meta) {
        sob_error("Not enough memory to register sensors\n");
        return HAL_UNAVAILABLE;
    }
    std::fill_n(sensor_meta, count, NO_SUCH_SENSOR);
    sensor_meta_count = count;
    return HAL_OK;
}

hal_status sensor_register(const board_sensor_entry *entry, u32 index)
{
    if (!sensor_meta) {
        sob_error("sensor_meta has not been allocated yet\n");
        return HAL_UNAVAILABLE;
    }
    const sensor_driver *driver = sensor_driver_for(entry->type);
    if (!driver)
        return HAL_UNAVAILABLE;
    if (!driver->present(device_of(*entry, *driver))) {
        sob_error("Trying to register %s and could not find it at bus:%u, address:%u\n", driver->name, entry->bus,
                  entry->address);
        return HAL_UNAVAILABLE;
    }
    if (!sensor_index_is_valid(index)) {
        sob_error("Attempted to register too many sensors; index:%u max:%u\n", index, sensor_meta_count.get());
        show_sensor_board_config_info(entry);
        return HAL_UNAVAILABLE;
    }

    fill_record(index, *entry, *driver);
    if (sensor_lib_started) {
        UART_Print(0, "Warning: sensor registered after start phase\n");
        start_chip(sensor_meta[index]);
    }
    u32 first_reading;
    (void)sensor_read(index, &first_reading);  // the record keeps the outcome
    return HAL_OK;
}

hal_status sensor_start()
{
    if (sensor_meta_count == 0)
        return HAL_UNAVAILABLE;
    std::for_each_n(sensor_meta, sensor_meta_count.get(), start_chip);
    sensor_lib_started = true;
    return HAL_OK;
}

int sensor_lookup(sensor_class_code kind, sensor_location location, sensor_flag_set flags, u32 start)
{
    return first_sensor(kind, flags, start, [=](const sensor_record &sensor) {
        return location == SENSOR_LOCATION_ANY || location == sensor.location;
    });
}

int sensor_lookup_ocsd(sensor_class_code kind, ocsd_location location, sensor_flag_set flags, u32 start)
{
    return first_sensor(kind, flags, start, [=](const sensor_record &sensor) {
        return location == OCSD_LOCATION_ANY || location == sensor.location_in_ocsd;
    });
}

bool sensor_index_is_valid(u32 index)
{
    return index < sensor_meta_count;
}

u32 sensor_count(sensor_class_code kind)
{
    u32 count = 0;
    for (u32 index = 0; sensor_index_is_valid(index); index++)
        count += kind == SENSOR_CLASS_ANY || kind == sensor_class(index);
    return count;
}

hal_status sensor_read(u32 index, u32 *reading)
{
    assert_task_context();
    *reading = 0;
    if (!sensor_index_is_valid(index))
        return HAL_UNAVAILABLE;

    sensor_record &sensor = sensor_meta[index];
    u32 value = 0;
    const hal_status status = sensor.api ? sensor.api->read(sensor.device, &value, sensor.thresholds) : HAL_UNAVAILABLE;
    if (status != HAL_OK) {
        sob_error("Sensor read failed %s %u\n", sensor.name, static_cast<u32>(status));
        note_failure(sensor);
        return status;
    }
    note_reading(sensor, value);
    *reading = value;
    return HAL_OK;
}

// NO_SENSOR is no valid index.
hal_status sensor_preferred_read(sensor_class_code kind, sensor_location location, u32 *reading)
{
    return sensor_read(sensor_lookup(kind, location, SENSOR_PREFERRED, 0), reading);
}

hal_status sensor_preferred_read_ocsd(sensor_class_code kind, ocsd_location location, u32 *reading)
{
    return sensor_read(sensor_lookup_ocsd(kind, location, SENSOR_PREFERRED, 0), reading);
}

hal_status sensor_override(u32 index, u32 value)
{
    return sensor_index_is_valid(index) ? HAL_OK : HAL_UNAVAILABLE;
}

void sensor_set_read_fail_count(u32 index, u32 count)
{
    if (sensor_index_is_valid(index))
        sensor_meta[index].read_fail_count = count;
}

const sensor_record &sensor_at(u32 index)
{
    return sensor_index_is_valid(index) ? sensor_meta[index] : NO_SUCH_SENSOR;
}

sensor_thresholds sensor_thresholds_of(u32 index)
{
    return sensor_flags(index).has(SENSOR_NO_THRESHOLDS) ? sensor_thresholds{} : sensor_at(index).thresholds;
}

sensor_class_code sensor_class(u32 index)
{
    const sensor_driver *driver = sensor_at(index).api;
    return driver ? driver->sensor_class : SENSOR_CLASS_ANY;
}

const char *sensor_unit(u32 index)
{
    const sensor_driver *driver = sensor_at(index).api;
    return driver ? driver->unit : "";
}

u32 sensor_error_type(u32 index)
{
    enum : u32 { BOARD = 1, CAP_PACK = 2, CACHE_MODULE = 3, ASIC = 4 };
    switch (sensor_loc_ocsd(index)) {
    case OCSD_LOCATION_CAP_PACK:
        return CAP_PACK;
    case OCSD_LOCATION_CACHE_MODULE:
        return CACHE_MODULE;
    case OCSD_LOCATION_ASIC:
        return ASIC;
    case OCSD_LOCATION_NONE:
        return sensor_loc(index) == SENSOR_LOCATION_CHIP_ASIC ? ASIC : BOARD;
    default:
        return BOARD;
    }
}

const char *sensor_location_name(u32 location)
{
    static constexpr const char *names[] = {"Inlet Ambient", "Chip ASIC", "Top", "Bottom", "Front", "Back", "Any"};
    return location < count_of(names) ? names[location] : "Undefined";
}

}  // namespace tarvo
