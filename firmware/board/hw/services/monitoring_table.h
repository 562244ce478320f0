// The service that prints the monitored sensors' readings on the console, a comma-separated line each period.
#pragma once
#include "firmware/board/hw/services/services.h"

namespace tarvo {

// The service's parameter is its period in seconds.
extern service_api service_monitoring_table_service_api;

constexpr u32 MONITORING_TABLE_DEFAULT_SECONDS = 5;

}  // namespace tarvo
