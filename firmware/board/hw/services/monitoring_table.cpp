// The service that prints the monitored sensors' readings on the console.
#include "firmware/board/hw/services/monitoring_table.h"

#include <algorithm>

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/services/sensor_monitoring.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

shared<u32> started_at;  // on the fine timer; set by whoever starts the service, read by the SERVICES task

void monitoring_table_start(service_parameter seconds)
{
    UART_Print(0, "Starting Monitoring Table\n");
    service_monitoring_table_service_api.period_ticks =
        std::min(seconds.value_or(MONITORING_TABLE_DEFAULT_SECONDS), UINT32_MAX / TICKS_PER_SECOND) * TICKS_PER_SECOND;
    UART_Print(0, ",Time(s),");
    sensor_monitoring_list_names();
    UART_Print(0, "\n");
    started_at = HAL_API_Timer_ReadLPTimer();
}

void monitoring_table_run()
{
    const bool stamped = UART_timestamps_enabled();
    UART_disable_timestamps();
    UART_Print(0, ",%u,", (HAL_API_Timer_ReadLPTimer() - started_at) / LP_TIMER_PER_SECOND);
    sensor_monitoring_list_last_reading();
    UART_Print(0, "\n");
    if (stamped)
        UART_enable_timestamps();
}

void monitoring_table_stop()
{
    UART_Print(0, "Stopping Monitoring Table\n");
}

}  // namespace

constinit service_api service_monitoring_table_service_api = {
    .name = "Monitoring Table",
    .period_ticks = MONITORING_TABLE_DEFAULT_SECONDS * TICKS_PER_SECOND,
    .start = monitoring_table_start,
    .restart = monitoring_table_start,
    .stop = monitoring_table_stop,
    .run = monitoring_table_run,
};

}  // namespace tarvo
