// The periodic services that watch the sensors and report them to the management processor.
#pragma once
#include "platform/types.h"

namespace tarvo {

enum service_id : u32 { SERVICE_OCSD, SERVICE_SENSOR_MONITORING, SERVICE_MONITORING_TABLE };

// The stop class of services that must rest during a cache flush.
constexpr u32 SERVICE_STOP_FOR_FLUSH = 0x1;

void services_init();
void service_task_start();

// The entry of the SERVICES task.
void services_task();

void service_start(u32 index, const void *params, u32 params_length, u32 delay_ms);

// Returns the services it stopped, one bit each, as services_restart takes them.
u32 services_stop_all(u32 stop_classes);
void services_restart(u32 services, u32 delay_ms);

// The table in host memory through which the management processor reads the sensors.
void ocsd_init(void *table, u32 update_interval_seconds);
void ocsd_initiate_sampling();

void sensor_monitoring_start_host_services();

}  // namespace tarvo
