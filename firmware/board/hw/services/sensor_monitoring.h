// The service that reads the monitored sensors in turn, and reports those that get too hot or cool down again.
#pragma once
#include "firmware/board/hw/services/services.h"

namespace tarvo {

extern service_api sensor_monitoring_service_api;

// Task context, once the configuration is loaded: from now on changes are events, and readings go to the OCSD table.
void sensor_monitoring_start_host_services();

// Both print one line's worth, separated by commas.
void sensor_monitoring_list_names();
void sensor_monitoring_list_last_reading();

}  // namespace tarvo
