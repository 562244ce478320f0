// The service that keeps the OCSD table, through which the management processor reads the sensors.
#pragma once
#include "firmware/board/hw/sensors/sensors.h"
#include "firmware/board/hw/services/services.h"

namespace tarvo {

extern service_api ocsd_service_api;

// Before the tasks run. `table` is the host's window, and holds an ocsd_table at least.
void ocsd_init(void *table, u32 update_interval_seconds);

// Starts this service and the monitoring that feeds it, if there is a table.
void ocsd_initiate_sampling();

u32 ocsd_update_interval_sec();

// The number of an entry of the table.
using ocsd_index = std::optional<u32>;

// The entry for a sensor at that location, if the table has one.
ocsd_index ocsd_alloc_idx(ocsd_location location);

// Does nothing without an entry, or while the service is stopped.
void ocsd_set_sensor_value(ocsd_index index, u32 reading, bool failed);

}  // namespace tarvo
