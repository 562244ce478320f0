// Stands in for the watch over the drives' health: no drive is asked, and a monitor pass is over at once.
#include "firmware/bkgnd/health/drive_health.h"

#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/error_log.h"

namespace tarvo {

shared<u8> mon_perf_needed;
shared<u8> mon_perf_running;
shared<u8> mon_perf_after_hotplug;
shared<u32> last_mp_time;
shared<u32> ssd_usage_check_time = 30 * TICKS_PER_MINUTE;

void mon_perf()
{
    assert_in_task(TASK_BKGND);
    mon_perf_needed = 0;
    mon_perf_after_hotplug = 0;
    mp_save_needed_due_to_drive_errors = 0;
}

void check_for_drive_overheated(unsigned drive)
{
    drive_params[drive].last_overheated_check_time = OS_time_get();
}

void check_drive_workload_page(unsigned) {}
void check_sata_drive_power_on_hours(unsigned) {}
void check_initial_drive_power_on_hours(unsigned) {}

}  // namespace tarvo
