// The PARSE task: finishes start-up, then takes in the host's commands one at a time.
#include "firmware/commands/parse/parse_task.h"

#include <cstdio>

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/bkgnd/processes.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/commands/bmic/configuration/set_config.h"
#include "firmware/commands/cli/line_reader.h"
#include "firmware/commands/cli/requests/console_request.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/parse/read_write.h"
#include "firmware/commands/parse/stand_in.h"
#include "firmware/project_varkel/hooks.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/io_path.h"
#include "firmware/records/memory_pools.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

shared<u8> FirstCmdFlag = 1;
shared<u32> alloc_logical_stall_count_2;

namespace {

constexpr u32 BACKED_CACHE_WAIT_TICKS = 40 * TICKS_PER_SECOND;
constexpr u32 CONSOLE_WAIT_TICKS = 5 * TICKS_PER_SECOND;

// ---- Start-up

// The console takes one line at a time, and looks for the next about once a second.
void start_request_log(const char *kind, u32 entries, bool wrap)
{
    char line[32];
    snprintf(line, sizeof(line), "log %s %u %s\n", kind, entries, wrap ? "wrap" : "");

    // A console that stays busy costs only the log.
    (void)wait_until([&] { return cli_pass_through(line) != CLI_BUSY; }, CONSOLE_WAIT_TICKS);
}

void start_request_logs()
{
    const io_logging_flag_set flags = local_nvram_contents.io_logging_flags;
    if (flags & IO_LOGGING_LOGICAL)
        start_request_log("lreq", local_nvram_contents.logical_log_entries, flags.has(IO_LOGGING_LOGICAL_WRAP));
    if (flags & IO_LOGGING_PHYSICAL)
        start_request_log("preq", local_nvram_contents.physical_log_entries, flags.has(IO_LOGGING_PHYSICAL_WRAP));
}

void finish_start_up()
{
    const handler_scope handler;
    const host_io_held hold;
    Init_Task();
    const bool phys_enabled = PALMGR.PALRootPtr->PhyEnable != 0;

    ris_restart();
    chkblk_restart();
    IoPathVars.artificial_failure_mode = 0;
    mp_save_needed_due_to_drive_errors = 0;

    check_for_disabled_discovery();
    do_device_discovery();
    delete_condemned_volumes();

    task_start(TASK_PAL_EVENT);
    if (phys_enabled || !board_requires_host_to_configure_SAS_phys())
        start_bkgnd_disk_task();
    if (board_sensor_count() != 0)
        start_host_services();
    start_request_logs();
    parse_ready_to_accept_cmd = 1;
}

// The flash isn't erased while it holds data that has nowhere to go yet, and the host mustn't wait for that.
bool backed_cache_is_busy()
{
    if (!global_ris || cache.preserved == preserved_data::kept || cache.bkgnd_using_cache_ram ||
        diag_data_retention_testing())
        return false;
    return cache.power_up_flush || gb_erase_started() || (gb_erase_needed() && cache.lines_perm_locked == 0);
}

void look_at_flash_erase()
{
    if (flash_erase_is_running())
        check_batteries();
}

void first_command_init()
{
    const handler_scope handler;
    const host_io_held hold;
    UART_Print(0, "Starting first command initialization\n");

    if (!wait_until([] { return !cache_module_fbwc_solution() || !backed_cache_is_busy(); }, BACKED_CACHE_WAIT_TICKS,
                    look_at_flash_erase))
        UART_Print(0, "first_command_init: FBWC - Timeout. power_up_flush 0x%X, erase_flash_memory 0x%X\n ",
                   cache.power_up_flush.get(), gb_get_erase_status());

    UART_Print(0, "\n");
    FirstCmdFlag = 0;
    MEM_Info();
}

// ---- Intake

// Finding the list empty is what lets the next command, or the next retry, wake the task again.
listbuff *take_command()
{
    spin_guard guard(IoPathVars.inbound_lock);
    listbuff *record = IoPathVars.inbound.pop_front();
    if (!record)
        IoPathVars.intake_event = EVENT_PARSE;
    return record;
}

void count_arrival(bool sampled, u32 now)
{
    const u32 outstanding = ++IoPathVars.cmds;
    IoPathVars.average_cmds.reset(
        static_cast<u32>(u64{IoPathVars.average_cmds} * (AVERAGE_WEIGHT - 1) / AVERAGE_WEIGHT + outstanding));
    if (!sampled)
        return;

    if (pms_record.max_outstanding_comm_lists < outstanding)
        pms_record.max_outstanding_comm_lists = outstanding;
    if (outstanding == 1)
        logical_io_start_time = now;
}

}  // namespace

void run_command(listbuff *record)
{
    const bool sampled = IoPathVars.pms_running;
    const u32 now = HAL_API_Timer_ReadLPTimer();
    count_arrival(sampled, now);

    logical_request *lreq = IoPathVars.transport.parse_request(record);
    if (!lreq) {
        host_part host{.transport = HOST_TRANSPORT_CISS, .parent = record};
        return handle_invalid_ciss_request(&host);
    }

    lreq->host.latency_sample = sampled;
    lreq->host.arrival_time = now;
    enter_logical_io_count(&lreq->host);
    execute_logical_request(lreq);
}

void wait_for_logical_requests()
{
    // Each command that ends gives its logical request back, and may need a retry to end.
    const intake_pause all_are_out;
    wait_without_limit([] { return IoPathVars.free_logicals > LOGICALS_KEPT_FREE || threads_should_stop; },
                       [] {
                           dispatch_ready_logicals();
                           alloc_logical_stall_count_2++;
                       });
}

namespace {

// What other contexts leave to this task, because it must not happen in the middle of a command. For requests they call
// `request_dispatch_round`, which may wake the Dispatch task instead; for the rest they set EVENT_PARSE.
void between_commands()
{
    dispatch_ready_logicals();
    run_console_request();
    if (IoPathVars.spare_activation_state == SPARE_ACTIVATION_REQUESTED) {
        const handler_scope handler;
        service_activate_spare();
    }
    serve_cache_invalidation();
}

// Returns when there is nothing left to do, or when a command has told the tasks to stop.
void serve_burst()
{
    while (!threads_should_stop) {
        wait_for_logical_requests();
        listbuff *record = take_command();
        if (!record) {
            between_commands();
            return;
        }

        run_command(record);
        if (threads_should_stop)
            return;
        between_commands();
    }
}

void sleep_until_needed()
{
    const intake_pause nothing_to_do;
    OS_event_flags_get(EVENT_PARSE);
}

}  // namespace

bool commands_are_waiting()
{
    spin_guard guard(IoPathVars.inbound_lock);
    return !IoPathVars.inbound.empty();
}

void Parse_Task()
{
    finish_start_up();
    sleep_until_needed();
    first_command_init();

    while (!thread_exit()) {
        serve_burst();
        if (!threads_should_stop)
            sleep_until_needed();
    }
    leave_turns();
}

}  // namespace tarvo
