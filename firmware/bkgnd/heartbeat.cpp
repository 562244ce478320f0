// The Heartbeat task: the firmware's work of every second.
#include "firmware/bkgnd/heartbeat.h"

#include "firmware/bkgnd/discovery/hot_plug.h"
#include "firmware/bkgnd/fault_injection.h"
#include "firmware/bkgnd/health/monitor_pass.h"
#include "firmware/bkgnd/health/performance_sampling.h"
#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"
#include "firmware/cache/tables.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/drives/core/timeouts.h"
#include "firmware/ports/pal/io_freeze.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

shared<u8> force_controller_lockup_in_ISR;

namespace {

constexpr u8 MAX_BUS_RESET_RETRIES = 2;
constexpr u8 BUS_RESET_WARNING_SECONDS = 60;

// The only adapter that is ever reset.
constexpr u8 ADAPTER = 0;

OS_Timer master_timer;
u8 service_time_count;
bool dbg_dump_done;
shared<bool> work_is_due;

void heartbeat_timer_timeout(void *)
{
    if (force_controller_lockup_in_ISR) {
        UART_Print(0, "Controller lockup requested via CLI command\n");
        LOCKUP(LU_CLI_FORCED_LOCKUP, 0, nullptr);
        return;
    }
    work_is_due = true;
    OS_event_flags_set(EVENT_HEARTBEAT);
}

void count_service_minute()
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!drive_params[drive].drive_present)
            continue;
        mp_add(drive, MP_SERVICE_MINUTES, 1);
        mp_collect_sectors(drive);
    }
}

void tick_statistics()
{
    if (mon_perf_after_hotplug_delayed != 0 && --mon_perf_after_hotplug_delayed == 0)
        mon_perf_after_hotplug = 1;
    if (++service_time_count == SECONDS_PER_MINUTE) {
        service_time_count = 0;
        count_service_minute();
    }
    pms_timer_tick();
}

void warn_of_stuck_bus_reset(const char *how)
{
    UART_Print(0, "WARNING: Adapter %u bus reset %s, cmds=%u\n", ADAPTER, how, IoPathVars.physicals_outstanding.get());
    bus_reset_delay_counter[ADAPTER] = BUS_RESET_WARNING_SECONDS;
    if (!dbg_dump_done) {
        dbg_dump_done = true;
        // The dump is only an aid, and not every port driver has one.
        (void)PAL_API_DumpAdapterInfo(ADAPTER);
    }
}

void tick_bus_reset()
{
    shared<u8> &seconds_left = bus_reset_delay_counter[ADAPTER];
    if (!IoPathVars.reset_recovery_active || PALMGR.PALRootCount == 0 || seconds_left == 0 || --seconds_left != 0)
        return;

    const u8 state = PALRoot[ADAPTER].AdapterState;
    if (IoPathVars.physicals_outstanding == 0 && state == ADAPTER_RUNNING) {
        bus_reset_retry_counter = 0;
        start_reset_recovery(ADAPTER);
    } else if (state == ADAPTER_RESETTING) {
        warn_of_stuck_bus_reset("not completed yet");
    } else if (bus_reset_retry_counter > MAX_BUS_RESET_RETRIES) {
        warn_of_stuck_bus_reset("failed");
    } else {
        ++bus_reset_retry_counter;
        if (state == ADAPTER_FAILED)
            return;
        UART_Print(0, "WARNING: Adapter %u bus reset on retry threshold not exceeded\n", ADAPTER);
        if (PAL_API_ResetAllPorts(ADAPTER) != PAL_SUCCESS)
            LOCKUP(LU_SMGR_RESET_BUS_ERROR, 0, nullptr);
    }
}

void heartbeat_process()
{
    interrupts_off lock;

    rtc_tick();
    ++one_sec_tick;
    if (IoPathVars.transport.heartbeat)
        IoPathVars.transport.heartbeat();
    adjust_vol_max_write_cache_lines();
    if (fault_injection_enabled)
        fault_injection_tick();
    tick_statistics();

    tick_bus_reset();
    if (PALMGR.IoFreezeOutstanding != 0)
        for (u32 index = 0; index < PAL_MAX_DEVICES; index++)
            check_device_iofreeze_timeout(index);
    process_timeouts();
    fail_drives_missed_too_long();

    check_for_cli_input();
    check_for_obel_command();
    if (IoPathVars.rebuild_running)
        quiesce_for_rebuild();
}

}  // namespace

void heartbeat_timer_start()
{
    OS_timer_create(&master_timer, "TOTimer", heartbeat_timer_timeout, nullptr, TICKS_PER_SECOND);
}

bool heartbeat_task_is_awaited()
{
    return work_is_due || threads_should_stop;
}

void Heartbeat_Task()
{
    for (;;) {
        OS_event_flags_get(EVENT_HEARTBEAT);
        if (thread_exit())
            return;
        fail_drives_that_have_left();
        if (work_is_due.exchange(false))
            heartbeat_process();
    }
}

}  // namespace tarvo
