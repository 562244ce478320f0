// Stand-in: the services. None ever runs, and their task only waits to be told to leave.
#include "firmware/board/hw/board/services.h"

#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

void services_init() {}

void service_task_start()
{
    task_start(TASK_SERVICES);
}

void services_task()
{
    while (!thread_exit())
        OS_event_flags_get(EVENT_SERVICES);
}

void service_start(u32 index, const void *params, u32 params_length, u32 delay_ms) {}

u32 services_stop_all(u32 stop_classes)
{
    return 0;
}

void services_restart(u32 services, u32 delay_ms) {}

void ocsd_init(void *table, u32 update_interval_seconds) {}

void ocsd_initiate_sampling() {}

void sensor_monitoring_start_host_services() {}

}  // namespace tarvo
