// The periodic services that watch the sensors and report them, and the SERVICES task that runs them.
#pragma once
#include <optional>

#include "firmware/base/shared.h"

namespace tarvo {

enum service_id : u32 { SERVICE_OCSD, SERVICE_SENSOR_MONITORING, SERVICE_MONITORING_TABLE, SERVICE_COUNT };

// Stop classes, a bit each. Only the first is ever asked for: those services must rest during a cache flush.
constexpr u32 SERVICE_STOP_FOR_FLUSH = 0x1;
constexpr u32 SERVICE_STOP_SENSOR_READERS = 0x2;
constexpr u32 SERVICE_STOP_SENSOR_SERVICES = 0x4;

// The first word of the parameters that a service was started with. No service needs more.
using service_parameter = std::optional<u32>;

// Any operation may be null. `run` is called in the SERVICES task, the others in whichever task asks; all without a
// lock.
struct service_api {
    const char *name;
    u32 stop_class;
    shared<u32> period_ticks;  // the service sets it, the SERVICES task reads it
    u32 watchdog_ticks;        // unless 0: a service that has been stopped for this long is complained of
    void (*start)(service_parameter parameter);
    void (*restart)(service_parameter parameter);
    void (*stop)();
    void (*status)();
    void (*run)();
};

void service_task_start();

// The entry of the SERVICES task.
void services_task();

// ---- Task context, without the global lock. The local NVRAM may forbid a start.

// Does nothing to a service that runs. It counts as running during the delay.
void service_start(u32 index, const void *params, u32 params_length, u32 delay_ms);

// Both return the services that they stopped, one bit each, as services_restart takes them.
u32 service_stop(u32 index);
u32 services_stop_all(u32 stop_classes);
void services_restart(u32 services, u32 delay_ms);

// Runs the start or restart operation now, whether the service counts as running or not.
void _service_start_restart(service_id id);

// Keeps the service from starting, now and after a restart, or allows it again. False when that can't be stored.
[[nodiscard]] bool service_set_disabled(service_id id, bool disabled);

// ---- Any context.

bool service_running(u32 index);
void services_show();
void service_show_status(service_id id);

}  // namespace tarvo
