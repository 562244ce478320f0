// The registry of the board's temperature and power sensors: one record for each entry of the board's descriptor.
// Whatever reaches a chip sleeps, and is for tasks without the global lock. The queries are for any context, and take
// any index: one that names no working sensor has no name, no flags and a failed reading.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/shared.h"
#include "firmware/board/hw/sensors/sensor_driver.h"

namespace tarvo {

struct board_sensor_entry;

// A board entry's `type`.
enum sensor_type : u8 {
    SENSOR_EMC_1053_INTERNAL = 5,
    SENSOR_EMC_1053_EXTERNAL_1 = 6,
    SENSOR_EMC_1053_EXTERNAL_2 = 7,
    SENSOR_CACHE_SUPERCAP = 16,
};

enum sensor_location : u32 {
    SENSOR_LOCATION_INLET_AMBIENT,
    SENSOR_LOCATION_CHIP_ASIC,
    SENSOR_LOCATION_TOP,
    SENSOR_LOCATION_BOTTOM,
    SENSOR_LOCATION_FRONT,
    SENSOR_LOCATION_BACK,
    SENSOR_LOCATION_ANY,
};

// Where the management processor believes the sensor to be.
enum ocsd_location : u32 {
    OCSD_LOCATION_BOARD,
    OCSD_LOCATION_CAP_PACK,
    OCSD_LOCATION_CACHE_MODULE,
    OCSD_LOCATION_INLET_AMBIENT,
    OCSD_LOCATION_EMBEDDED_CACHE,
    OCSD_LOCATION_EMBEDDED_CACHE_MEZZ,
    OCSD_LOCATION_ASIC,
    OCSD_LOCATION_NONE,
    OCSD_LOCATION_ANY,
};

using sensor_flag_set = flag_set<struct sensor_flags_tag, u16>;
constexpr sensor_flag_set SENSOR_BASE{0x01};       // it is monitored
constexpr sensor_flag_set SENSOR_PREFERRED{0x02};  // it speaks for its class and location
constexpr sensor_flag_set SENSOR_NO_DEBOUNCE{0x04};
constexpr sensor_flag_set SENSOR_NO_THRESHOLDS{0x08};
constexpr sensor_flag_set SENSOR_MAY_THROTTLE{0x10};
constexpr sensor_flag_set SENSOR_OCSD{0x20};  // it is monitored, and published in the OCSD table

constexpr s32 SENSOR_READ_FAILED = -1;
constexpr int NO_SENSOR = -1;

// Written by the registration alone, but for the shared fields: every task may take a reading.
struct sensor_record {
    char name[32];
    sensor_type type;
    sensor_device device;
    sensor_location location;
    ocsd_location location_in_ocsd;
    sensor_flag_set flags;
    shared<u32> maximum;
    shared<s32> last_reading;
    shared<u32> read_fail_count;
    const sensor_driver *api;  // null: the chip did not answer
    sensor_thresholds thresholds;
};

// ---- The start. The registry is allocated once; a sensor that comes after sensor_start is started at once.

hal_status sensor_register_init(u8 count);
hal_status sensor_register(const board_sensor_entry *entry, u32 index);
hal_status sensor_start();

// Null, after a message, for an unknown type.
const sensor_driver *sensor_driver_for(u8 type);
sensor_thresholds sensor_thresholds_in(const board_sensor_entry &entry, sensor_class_code kind);

// ---- Finding a sensor: the first from `start` on that has all the flags, or NO_SENSOR.

int sensor_lookup(sensor_class_code kind, sensor_location location, sensor_flag_set flags, u32 start);
int sensor_lookup_ocsd(sensor_class_code kind, ocsd_location location, sensor_flag_set flags, u32 start);

bool sensor_index_is_valid(u32 index);
u32 sensor_count(sensor_class_code kind);

// ---- Readings, in degrees Celsius or milliwatts. A failure is counted, and leaves `*reading` at 0.

hal_status sensor_read(u32 index, u32 *reading);
hal_status sensor_preferred_read(sensor_class_code kind, sensor_location location, u32 *reading);
hal_status sensor_preferred_read_ocsd(sensor_class_code kind, ocsd_location location, u32 *reading);

// Accepted for every valid index, and has no effect: no board adjusts its readings.
hal_status sensor_override(u32 index, u32 value);

void sensor_set_read_fail_count(u32 index, u32 count);

// ---- Queries.

const sensor_record &sensor_at(u32 index);

// All 0 for a sensor with SENSOR_NO_THRESHOLDS.
sensor_thresholds sensor_thresholds_of(u32 index);

// SENSOR_CLASS_ANY and "" for a sensor that doesn't work.
sensor_class_code sensor_class(u32 index);
const char *sensor_unit(u32 index);

// What the health log calls a temperature fault of this sensor.
u32 sensor_error_type(u32 index);

// clang-format off
inline const char *sensor_name(u32 index) { return sensor_at(index).name; }
inline sensor_flag_set sensor_flags(u32 index) { return sensor_at(index).flags; }
inline sensor_location sensor_loc(u32 index) { return sensor_at(index).location; }
inline ocsd_location sensor_loc_ocsd(u32 index) { return sensor_at(index).location_in_ocsd; }
inline s32 sensor_last_reading(u32 index) { return sensor_at(index).last_reading; }
inline s32 sensor_maximum(u32 index) { return static_cast<s32>(sensor_at(index).maximum); }
inline u32 sensor_read_fail_count(u32 index) { return sensor_at(index).read_fail_count; }
// clang-format on

const char *sensor_location_name(u32 location);

}  // namespace tarvo
