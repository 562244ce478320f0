// Watches the controller's own sensors. A reading that wavers round a threshold must not flood the event log, so a
// change counts only when several readings have confirmed it. One that jumps is no wavering, and counts at once.
#include "firmware/board/hw/services/sensor_monitoring.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "firmware/board/hw/services/ocsd.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/power.h"

namespace tarvo {
namespace {

constexpr unsigned MAX_MONITORED_SENSORS = 5;
constexpr u32 CONFIRMING_READINGS = 5;
constexpr s32 LARGEST_CREEP = 3;

// Every sensor is read once in a round.
constexpr u32 LONGEST_ROUND_SECONDS = 5;
constexpr u32 READING_OVERDUE_MS = 6000;

enum sensor_state { SENSOR_NORMAL, SENSOR_WARNING, SENSOR_OVER_LIMIT };

template <typename Value>
struct debounced {
    Value value;
    Value candidate;
    u32 confirmations;
};

// True when the value has changed.
template <typename Value>
bool observe(debounced<Value> &it, Value seen, bool at_once)
{
    const bool is_news = std::exchange(it.candidate, seen) != seen;
    it.confirmations = is_news || seen == it.value ? 0 : it.confirmations + 1;
    if (!at_once && it.confirmations < CONFIRMING_READINGS)
        return false;
    return std::exchange(it.value, seen) != seen;
}

struct monitored_sensor {
    u32 sensor;
    ocsd_index ocsd;
    s32 reading;  // or SENSOR_READ_FAILED
    u32 read_time;
    debounced<sensor_state> state;
    debounced<bool> throttling;
};

// Under the global lock. Entries are only ever added, so a walk outlasts an event that gives the lock up.
monitored_sensor sensor_data[MAX_MONITORED_SENSORS];
u32 num_sensors;
u32 next_sensor;
bool log_sensor_monitoring_events;

std::span<monitored_sensor> monitored()
{
    assert_interrupts_off();
    return {sensor_data, num_sensors};
}

monitored_sensor *entry_of(u32 sensor)
{
    const auto found = std::ranges::find(monitored(), sensor, &monitored_sensor::sensor);
    return found == monitored().end() ? nullptr : &*found;
}

int next_sensor_with(sensor_flag_set flags, int previous)
{
    return sensor_lookup(SENSOR_CLASS_ANY, SENSOR_LOCATION_ANY, flags, previous + 1);
}

// ---- What a reading means.

sensor_state state_at(u32 sensor, u32 reading)
{
    const sensor_thresholds thresholds = sensor_thresholds_of(sensor);
    if (sensor_flags(sensor).has(SENSOR_NO_THRESHOLDS) || reading < thresholds.warning_message)
        return SENSOR_NORMAL;
    return reading < thresholds.failure_message ? SENSOR_WARNING : SENSOR_OVER_LIMIT;
}

bool needs_throttling(const monitored_sensor &entry, u32 reading)
{
    const sensor_flag_set flags = sensor_flags(entry.sensor);
    if (!power_enable_throttling() || !flags.has(SENSOR_MAY_THROTTLE) || flags.has(SENSOR_NO_THRESHOLDS))
        return false;
    const sensor_thresholds thresholds = sensor_thresholds_of(entry.sensor);
    return entry.throttling.candidate ? reading > thresholds.unthrottle : reading >= thresholds.throttle;
}

// ---- Telling of it. The global lock is held.

void sensor_change_message(u32 sensor, sensor_state state, u32 reading)
{
    static constexpr struct {
        void (*print)(const char *format, ...);
        const char *what;
    } messages[] = {{sob_info, "falling below warning level"},
                    {sob_warning, "near operating threshold"},
                    {sob_alert, "exceeding maximum operating limits"}};

    const sensor_thresholds limits = sensor_thresholds_of(sensor);
    const char *unit = sensor_unit(sensor);
    messages[state].print("%s %s (reading=%u%s, limit=%u%s/%u%s/%u%s)\n", sensor_name(sensor), messages[state].what,
                          reading, unit, limits.max_continuous, unit, limits.caution, unit, limits.dead, unit);
}

void sensor_change_log_event(u32 sensor, sensor_state state, u32 reading)
{
    static constexpr event_id events[] = {EVENT_CONTROLLER_TEMPERATURE_NORMAL, EVENT_CONTROLLER_TEMPERATURE_WARNING,
                                          EVENT_CONTROLLER_TEMPERATURE};
    if (log_sensor_monitoring_events && sensor_class(sensor) == SENSOR_CLASS_TEMPERATURE)
        _log_event(events[state], local_nvram_contents.pci.slot, sensor, sensor_error_type(sensor), reading,
                   sensor_thresholds_of(sensor).caution);
}

void change_state(u32 sensor, sensor_state state, u32 reading)
{
    sensor_change_message(sensor, state, reading);
    sensor_change_log_event(sensor, state, reading);
}

// The throttle stays on for as long as any sensor asks for it.
void throttle_power(u32 sensor, bool on, u32 reading)
{
    if (on || std::ranges::none_of(monitored(), [](const monitored_sensor &entry) { return entry.throttling.value; }))
        power_setting_thermal_event(on, sensor, reading, log_sensor_monitoring_events);
}

void publish(const monitored_sensor &entry)
{
    const bool failed = entry.reading == SENSOR_READ_FAILED;
    ocsd_set_sensor_value(entry.ocsd, failed ? 0 : entry.reading, failed);
}

// ---- Reading.

void judge(monitored_sensor &entry, u32 reading)
{
    const s32 previous = std::exchange(entry.reading, static_cast<s32>(reading));
    const bool at_once = previous == SENSOR_READ_FAILED || std::abs(entry.reading - previous) > LARGEST_CREEP ||
                         sensor_flags(entry.sensor).has(SENSOR_NO_DEBOUNCE);
    entry.read_time = OS_time_get();

    // Throttling begins without confirmation, and only ends with it.
    const bool too_hot = needs_throttling(entry, reading);
    if (observe(entry.throttling, too_hot, at_once || too_hot))
        throttle_power(entry.sensor, too_hot, reading);
    if (observe(entry.state, state_at(entry.sensor, reading), at_once))
        change_state(entry.sensor, entry.state.value, reading);
}

// Gives the global lock up meanwhile. False when the sensor can't be read.
bool sensor_update_state(monitored_sensor &entry)
{
    const u32 sensor = entry.sensor;
    u32 reading;
    hal_status status;
    {
        interrupts_on unlocked;
        status = sensor_read(sensor, &reading);
    }
    if (status == HAL_OK)
        judge(entry, reading);
    else
        entry.reading = SENSOR_READ_FAILED;
    publish(entry);
    return status == HAL_OK;
}

// ---- The service.

void set_round(u32 seconds)
{
    if (num_sensors != 0)
        sensor_monitoring_service_api.period_ticks = seconds * TICKS_PER_SECOND / num_sensors;
}

// An entry begins as if its last reading had failed, so that the first counts at once.
void monitor(u32 sensor)
{
    if (num_sensors == MAX_MONITORED_SENSORS)
        return sob_error("Attempting to register too many sensors\n");
    if (entry_of(sensor))
        return sob_error("Attempting to monitor one sensor multiple times\n");

    UART_Print(0, "Monitoring sensor %s\n", sensor_name(sensor));
    monitored_sensor &entry = sensor_data[num_sensors++];
    entry = {.sensor = sensor, .reading = SENSOR_READ_FAILED};
    if (!sensor_update_state(entry))
        sob_error("Initial sensor read failed %u (%s)\n", sensor, sensor_name(sensor));
}

void sensor_monitoring_start(service_parameter)
{
    interrupts_off lock;
    for (int sensor = NO_SENSOR; (sensor = next_sensor_with({}, sensor)) != NO_SENSOR;)
        if (sensor_flags(sensor).has(SENSOR_BASE | SENSOR_OCSD))
            monitor(sensor);
    set_round(LONGEST_ROUND_SECONDS);
}

void sensor_monitoring_run()
{
    // The sensors are watched for the sake of backed cache memory, which few boards have.
    if (wcxc_ram_size == 0)
        return;
    interrupts_off lock;
    if (num_sensors == 0)
        return;

    std::ranges::for_each(monitored(), publish);
    monitored_sensor &entry = sensor_data[next_sensor];
    next_sensor = (next_sensor + 1) % num_sensors;
    if (!sensor_update_state(entry))
        sob_error("Failed reading sensor %u (%s)\n", entry.sensor, sensor_name(entry.sensor));
}

void sensor_monitoring_status()
{
    UART_Print(0, "Every sensor must be read every %ums\n", READING_OVERDUE_MS);
    UART_Print(0, "Monitored Sensors:\n");
    interrupts_off lock;
    for (const monitored_sensor &entry : monitored()) {
        const u32 age_ms = (OS_time_get() - entry.read_time) * MS_PER_TICK;
        UART_Print(0, "   %32s: %5u read %3ums ago%s\n", sensor_name(entry.sensor), static_cast<u32>(entry.reading),
                   age_ms, age_ms >= READING_OVERDUE_MS ? " - OVER TIME LIMIT" : "");
    }
}

void bind_to_ocsd_table(u32 sensor)
{
    const ocsd_index index = ocsd_alloc_idx(sensor_loc_ocsd(sensor));
    const auto holds_it = [&](const monitored_sensor &other) { return other.ocsd == index && other.sensor != sensor; };
    monitored_sensor *entry = entry_of(sensor);
    if (!index || !entry || std::ranges::any_of(monitored(), holds_it))
        return sob_error("Attempting to update OCSD reading from multiple sensors\n");

    UART_Print(0, "OCSD Monitoring sensor %s\n", sensor_name(sensor));
    entry->ocsd = index;
}

// What was found before anybody listened. A sensor that has failed since has no reading to report.
void report_again(const monitored_sensor &entry)
{
    if (entry.reading == SENSOR_READ_FAILED)
        return;
    if (entry.throttling.value)
        throttle_power(entry.sensor, true, entry.reading);
    if (entry.state.value != SENSOR_NORMAL)
        change_state(entry.sensor, entry.state.value, entry.reading);
}

}  // namespace

constinit service_api sensor_monitoring_service_api = {
    .name = "Sensor Monitoring",
    .stop_class = SERVICE_STOP_SENSOR_READERS | SERVICE_STOP_SENSOR_SERVICES,
    .watchdog_ticks = 2 * TICKS_PER_MINUTE,
    .start = sensor_monitoring_start,
    .status = sensor_monitoring_status,
    .run = sensor_monitoring_run,
};

void sensor_monitoring_start_host_services()
{
    service_start(SERVICE_SENSOR_MONITORING, nullptr, 0, 0);

    interrupts_off lock;
    for (int sensor = NO_SENSOR; (sensor = next_sensor_with(SENSOR_OCSD, sensor)) != NO_SENSOR;)
        bind_to_ocsd_table(sensor);
    log_sensor_monitoring_events = true;
    std::ranges::for_each(monitored(), report_again);

    const u32 asked_for = ocsd_update_interval_sec();
    set_round(asked_for == 0 ? LONGEST_ROUND_SECONDS : std::min(asked_for, LONGEST_ROUND_SECONDS));
}

void sensor_monitoring_list_names()
{
    interrupts_off lock;
    for (const monitored_sensor &entry : monitored())
        UART_Print(0, "%s%s", &entry == sensor_data ? "" : ",", sensor_name(entry.sensor));
}

void sensor_monitoring_list_last_reading()
{
    interrupts_off lock;
    for (const monitored_sensor &entry : monitored())
        UART_Print(0, "%s%u", &entry == sensor_data ? "" : ",", static_cast<u32>(entry.reading));
}

}  // namespace tarvo
