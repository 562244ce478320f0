// The background task's loop, its choice of one step a pass, and the handshake that pauses it.
#include "firmware/bkgnd/background.h"

#include "firmware/bkgnd/bays/led_pass.h"
#include "firmware/bkgnd/chores.h"
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/bkgnd/drive_firmware/drive_firmware.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/erase/sanitize_watch.h"
#include "firmware/bkgnd/expand/chunk.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/expand/host_requests.h"
#include "firmware/bkgnd/expand/readiness.h"
#include "firmware/bkgnd/health/drive_test.h"
#include "firmware/bkgnd/health/monitor_pass.h"
#include "firmware/bkgnd/heartbeat.h"
#include "firmware/bkgnd/processes.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/board/halapi/ecc.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

shared<u8> background_pause;
shared<u8> background_paused;
shared<u8> host_background_pause;
shared<u8> host_background_paused;
shared<u8> disabled_background_paused;
shared<u8> background_waiting_for_cli_bmic;
shared<u32> last_host_activity_time;

namespace {

constexpr u32 REST_TICKS = 2;
constexpr u32 BUSY_PASSES_BETWEEN_RESTS = 1000;
constexpr u32 IDLE_TASK_PERIOD_TICKS = 500;

// A monitor pass waits for an idle host, but not for ever; many drive errors bring it forward.
constexpr u32 MONITOR_PATIENCE_TICKS = 40 * TICKS_PER_MINUTE;
constexpr u32 MONITOR_AFTER_ERRORS_TICKS = 5 * TICKS_PER_MINUTE;

u32 consecutive_iterations_without_relinquish;
u32 last_second_time;

// Under the global lock. The host's pause is the one before the adapters are stopped.
bool paused_for_stop;

struct {
    bool waiting;
    bool forced;
    u32 since;
} monitor_wait;

void start_background_work()
{
    last_second_time = OS_time_get();
    mon_perf_needed = 1;

    erase_restart();
    rebuild_restart();
    if (rebuild_needed && !expansion_is_under_way() && !IoPathVars.abnormal_volume_state)
        rebuild();
    surface_restart();
    ddff_scan_drives();

    if (!board_requires_SAS_phys_to_remain_enabled())
        disable_unused_internal_SAS_phys();
    bkgnd_process_init();
    drvr_initiate_periodic_sampling();
}

void rest_after(bool busy_pass)
{
    if (busy_pass) {
        if (++consecutive_iterations_without_relinquish < BUSY_PASSES_BETWEEN_RESTS)
            return;
        consecutive_iterations_without_relinquish = 0;
    }
    OS_sleep(REST_TICKS);
}

void serve_request_for_events()
{
    check_for_event_to_host();
    const u32 now = OS_time_get();
    if (now - last_second_time > TICKS_PER_SECOND) {
        event_timeout_elapse(now - last_second_time);
        last_second_time = now;
    }
}

// What goes on while background work is paused.
void serve_host_and_console()
{
    serve_request_for_events();
    check_for_cli_input();
    process_diag_tests();
}

// Comes before a pause is acknowledged, because the one that ends in an unload is the last chance to save.
void make_deferred_save()
{
    if (background_paused || host_background_paused || IoPathVars.driver_disabled || IoPathVars.abnormal_volume_state)
        return;
    if (ecc_error_needs_logging.exchange(0) || save_ris_needed)
        save_ris();
}

bool acknowledge_pauses()
{
    interrupts_off lock;
    background_paused = background_pause.get();
    host_background_paused = host_background_pause.get();
    disabled_background_paused = IoPathVars.driver_disabled.get();
    paused_for_stop &= host_background_paused != 0;
    return background_paused || host_background_paused || disabled_background_paused || cache.power_up_flush;
}

bool nobody_but_host_pauses()
{
    interrupts_off lock;
    return !background_paused && !disabled_background_paused && !paused_for_stop;
}

// For whatever can take days: a move that has yet to start gives the cache back meanwhile.
void put_expansion_off()
{
    if (!IoPathVars.expand_running && buffer_is_claimed())
        expand_deallocate_ram();
}

// The host may keep its pause up for as long as it likes, and a self-test may take hours. A drive that fails meanwhile
// still has to show it, and the cache has to learn that its backup power is gone.
void serve_bays_and_cache()
{
    write_noted_tray_records();
    serve_drive_leds();
    if (!cache.power_up_flush)
        watch_backup_power();
    put_expansion_off();
}

// A self-test may have begun before the last pass has taken back the acknowledgement of a pause that is over. Whoever
// asks for the next one would believe it, and not wait for the end of what is done beside the test.
bool may_work_beside_self_test()
{
    interrupts_off lock;
    if (background_pause || IoPathVars.driver_disabled || paused_for_stop)
        return false;
    background_paused = disabled_background_paused = 0;
    if (!host_background_pause)
        host_background_paused = 0;
    return true;
}

// A host request that waits for the chunk being moved would wait for the whole pause.
bool paused_pass()
{
    rebuild_quiesce_cancel_for_pause();
    if (nobody_but_host_pauses())
        serve_bays_and_cache();
    return host_waiting_on_expanding_stripe() && !disabled_background_paused && expand();
}

u32 host_idle_ticks(u32 now)
{
    if (!IoPathVars.host_io_seen.exchange(0) && !PAL_API_AccelIORcvd())
        return now - last_host_activity_time;
    last_host_activity_time = now;
    sa_safe_to_run = 0;
    return 0;
}

void schedule_monitor_pass(u32 now, u32 idle_ticks)
{
    const u32 minutes = global_ris ? global_ris->ctlr.mp_delay.get() : 0;
    if (minutes != 0 && idle_ticks > 1) {
        const u32 age = now - last_mp_time;
        if (age > minutes * TICKS_PER_MINUTE ||
            (mp_save_needed_due_to_drive_errors && age > MONITOR_AFTER_ERRORS_TICKS))
            mon_perf_needed = 1;
    }

    if (!mon_perf_after_hotplug && !mon_perf_needed && !mon_perf_running)
        monitor_wait = {};
    else if (!monitor_wait.waiting)
        monitor_wait = {.waiting = true, .since = now};
    else if (now - monitor_wait.since > MONITOR_PATIENCE_TICKS)
        monitor_wait.forced = true;
}

bool working_pass()
{
    if (is_ssp_initiator_mode())
        return false;

    const u32 now = OS_time_get();
    bknd_process_run();
    serve_requests_to_background();

    const u32 idle_ticks = host_idle_ticks(now);
    schedule_monitor_pass(now, idle_ticks);
    do_background_chores(now);

    // Drives can be erased although no volume exists.
    watch_sanitizing_drives(now);
    if (!global_ris && is_erase_needed())
        erase(now);
    if (!global_ris || IoPathVars.abnormal_volume_state)
        return false;

    check_surface_analysis_pass_counts(now);
    RPI_start();
    RPI_complete_unit_in_bkgnd();
    return check_task_by_priority_only(now, monitor_wait.forced, idle_ticks);
}

bool try_monitor_step(bool forced, bool host_idle)
{
    if (mp_command_pending || mon_perf_after_hotplug_delayed)
        return false;
    if (!forced && !(host_idle && logical_io_count() == 0))
        return false;
    mon_perf();
    last_mp_time = OS_time_get();
    return true;
}

bool expansion_step_due(u32 idle_ticks)
{
    if (IoPathVars.rebuild_running)
        return false;
    if (IoPathVars.expand_running)
        return idle_ticks != 0 || logical_io_count() == 0 || global_ris->ctlr.expand_priority != 0;
    return IoPathVars.expand_needed || buffer_is_claimed();
}

// A move that has waited for its drives, and may go on now, lets the running rebuild end.
bool rebuild_step_due(u32 idle_ticks)
{
    return (!expansion_is_under_way() || IoPathVars.rebuild_running) && rebuild_iteration_needed(idle_ticks);
}

bool erase_step_due()
{
    return !expansion_is_under_way() && is_erase_needed();
}

// The order of these tests is the order of priority.
bool run_most_urgent_step(u32 now, bool forced, u32 idle_ticks)
{
    if (host_waiting_on_expanding_stripe() && expand())
        return true;
    if ((mon_perf_after_hotplug || mon_perf_running) && try_monitor_step(forced, idle_ticks > 1))
        return true;

    // The host may have asked for days of drive tests, so nothing waits for their end.
    const bool exercising_drives = drive_test_needed;
    if (exercising_drives)
        background_drive_test();

    if (IoPathVars.rebuild_running || erase_step_due())
        put_expansion_off();
    if (rebuild_step_due(idle_ticks)) {
        rebuild();
        return true;
    }
    // An erase can take days. Expansions wait for its end, but not the scans: one may be building redundancy.
    if (erase_step_due())
        erase(now);
    else if (expansion_step_due(idle_ticks) && expand())
        return true;
    if (mon_perf_needed && try_monitor_step(forced, idle_ticks != 0))
        return true;
    check_surface_analysis(now, idle_ticks);
    return exercising_drives;
}

void wait_for_pause(const shared<u8> &paused)
{
    // Ends when the task has finished that step, or waits for a console command of its own.
    wait_without_limit([&] { return paused || background_waiting_for_cli_bmic; });
    RPI_halt(ANY_UNIT);
    wait_for_surface_stop();
}

}  // namespace

void Bkgnd_Disk_Task()
{
    start_background_work();
    for (bool busy = true;;) {
        rest_after(busy);
        serve_host_and_console();
        make_deferred_save();
        const bool paused = acknowledge_pauses();
        if (thread_exit())
            return;
        busy = paused ? paused_pass() : working_pass();
    }
}

void Idle_Task()
{
    for (;;) {
        // Woken or timed out, the task does the same round.
        (void)OS_event_flags_get(EVENT_IDLE, event_wait_ticks(IDLE_TASK_PERIOD_TICKS));
        if (thread_exit())
            return;
        serve_requests_put_aside();
        if (log_ecc_error.exchange(0))
            _log_event(EVENT_ECC_LIMIT);
    }
}

void start_bkgnd_disk_task()
{
    assert_in_task(TASK_PARSE);
    init_expand();
    restart_expand();
    update_drive_leds(ALL_DRIVE_LEDS);
    task_start(TASK_BKGND);
    OS_sleep(1);
}

bool check_task_by_priority_only(u32 now, bool forced, u32 idle_ticks)
{
    const bool busy = run_most_urgent_step(now, forced, idle_ticks);
    return busy || (sa_safe_to_run && any_volumes_being_scanned());
}

void go_on_beside_self_test()
{
    // A step of the rebuild takes about as long, so each gets half of the time.
    constexpr u32 TEST_TURN_TICKS = 2 * TICKS_PER_SECOND;
    static u32 last_rebuild_time;

    assert_in_task(TASK_BKGND);
    serve_request_for_events();
    if (!may_work_beside_self_test())
        return;
    serve_bays_and_cache();
    make_deferred_save();
    if (host_background_pause || background_task_is_awaited() || is_ssp_initiator_mode())
        return;

    serve_requests_to_background();
    if (!global_ris || IoPathVars.abnormal_volume_state || OS_time_get() - last_rebuild_time < TEST_TURN_TICKS)
        return;
    // A host that was busy during the test's last step may be idle now.
    (void)host_idle_ticks(OS_time_get());
    OS_sleep(REST_TICKS);
    if (!rebuild_step_due(host_idle_ticks(OS_time_get())))
        return;
    rebuild();
    rebuild_quiesce_cancel_for_pause();
    last_rebuild_time = OS_time_get();
}

bool background_task_is_awaited()
{
    return threads_should_stop || background_pause > background_paused ||
           host_background_pause > host_background_paused || host_waiting_on_expanding_stripe();
}

void background_suspend()
{
    {
        // Under the lock the acknowledgement of an earlier pause is either withdrawn already, or still true.
        interrupts_off lock;
        background_pause = 1;
    }
    interrupts_on unlocked;
    wait_for_pause(background_paused);
}

void background_resume()
{
    RPI_resume(ANY_UNIT);
    background_pause = 0;
}

bool is_background_paused()
{
    return background_pause;
}

void background_resume_on_cfg_tbl_update()
{
    host_background_pause = 0;
}

void host_background_suspend()
{
    {
        interrupts_off lock;
        host_background_pause = 1;
    }
    wait_for_pause(host_background_paused);
}

void host_background_pause_for_stop()
{
    interrupts_off lock;
    host_background_pause = 1;
    // In an earlier pause the task may be writing LEDs at this moment, so it has to acknowledge again.
    if (!std::exchange(paused_for_stop, true))
        host_background_paused = 0;
}

bool release_hot_plug_events()
{
    assert_in_task(TASK_PARSE);
    // An event that is still in the ring would be handled in the middle of the scan, or without the one before it.
    interrupts_off lock;
    // The PAL_EVENT task empties the ring, and so ends the wait.
    wait_without_limit([] { return !disable_hot_plug_events || !PAL_Task_started || PALEvtQRdPtr == PALEvtQWrPtr; });
    return disable_hot_plug_events.exchange(0) == HOT_PLUG_EVENTS_MISSED;
}

}  // namespace tarvo
