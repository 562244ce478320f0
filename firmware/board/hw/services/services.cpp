// Starting and stopping the services, at once or after a delay, and running each on its period.
#include "firmware/board/hw/services/services.h"

#include <algorithm>
#include <utility>

#include "firmware/board/hw/services/monitoring_table.h"
#include "firmware/board/hw/services/ocsd.h"
#include "firmware/board/hw/services/sensor_monitoring.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

constexpr u32 SHORTEST_WAIT_TICKS = TICKS_PER_SECOND;
constexpr u32 LONGEST_WAIT_TICKS = 10 * TICKS_PER_SECOND;

// Under S_Lock.
struct service_state {
    bool running;
    bool params_valid;
    bool has_started;  // its start operation has run: the next start is a restart
    service_parameter parameter;
    u32 delay_ticks;  // 0: no start is pending
    u32 requested_at;
    u32 last_run;
};

struct service_slot {
    const service_api &api;
    const u32 nvram_disable_bit;
    service_state state;
};

constinit service_slot service_meta[SERVICE_COUNT] = {
    {ocsd_service_api, 0x01},
    {sensor_monitoring_service_api, 0x02},
    {service_monitoring_table_service_api, 0x20},
};

OS_SpinLock S_Lock = {{.rank = RANK_INNER}};

service_state state_of(u32 index)
{
    spin_guard guard(S_Lock);
    return service_meta[index].state;
}

bool is_disabled(u32 index)
{
    interrupts_off lock;
    return local_nvram_contents.service_flags & service_meta[index].nvram_disable_bit;
}

const char *running_text(u32 index)
{
    return service_running(index) ? "Running" : "Stopped";
}

// False when it ran already. `parameter`, unless null, replaces that of the last start.
bool mark_running(u32 index, const service_parameter *parameter, u32 delay_ticks)
{
    spin_guard guard(S_Lock);
    service_state &state = service_meta[index].state;
    if (std::exchange(state.running, true))
        return false;
    if (parameter) {
        state.parameter = *parameter;
        state.params_valid = true;
    }
    state.delay_ticks = delay_ticks;
    state.requested_at = OS_time_get();
    return true;
}

void start_after(u32 index, const service_parameter *parameter, u32 delay_ms)
{
    const u32 delay_ticks = delay_ms / MS_PER_TICK;
    if (!mark_running(index, parameter, delay_ticks))
        return;
    if (delay_ticks == 0)
        _service_start_restart(service_id{index});
    else
        OS_event_flags_set(EVENT_SERVICES);
}

// A start that is pending is called off too: it would set a stopped service going.
bool stop_if_running(u32 index)
{
    service_slot &slot = service_meta[index];
    if (!service_running(index))
        return false;
    if (slot.api.stop)
        slot.api.stop();

    spin_guard guard(S_Lock);
    slot.state.running = false;
    slot.state.delay_ticks = 0;
    return true;
}

// Does what is due, and returns the ticks until the service needs attention again.
u32 attend_to(service_id id)
{
    const service_api &api = service_meta[id].api;
    const service_state state = state_of(id);
    const u32 now = OS_time_get();

    if (state.delay_ticks != 0) {
        if (now - state.requested_at < state.delay_ticks)
            return state.delay_ticks - (now - state.requested_at);
        _service_start_restart(id);
    }
    if (!api.run)
        return LONGEST_WAIT_TICKS;

    const u32 idle_ticks = now - state.last_run;
    if (!state.running) {
        if (api.watchdog_ticks != 0 && idle_ticks >= api.watchdog_ticks)
            UART_Print(0, "Service %s needs to be turned back on\n", api.name);
        return LONGEST_WAIT_TICKS;
    }

    const u32 period = api.period_ticks;
    if (idle_ticks < period)
        return period - idle_ticks;
    api.run();
    spin_guard guard(S_Lock);
    service_meta[id].state.last_run = now;
    return period;
}

}  // namespace

void service_task_start()
{
    task_start(TASK_SERVICES);
}

void services_task()
{
    while (!thread_exit()) {
        u32 wait_ticks = LONGEST_WAIT_TICKS;
        for (u32 index = 0; index < SERVICE_COUNT; index++)
            wait_ticks = std::min(wait_ticks, attend_to(service_id{index}));

        // The event and the end of the wait both mean: look again.
        (void)OS_event_flags_get(EVENT_SERVICES, event_wait_ticks(std::max(wait_ticks, SHORTEST_WAIT_TICKS)));
    }
}

void service_start(u32 index, const void *params, u32 params_length, u32 delay_ms)
{
    if (index >= SERVICE_COUNT)
        return UART_Print(0, "Attempting to start unsupported service index %u\n", index);
    if (is_disabled(index))
        return UART_Print(0, "Skipping start of service %u %s, disabled in nvram\n", index,
                          service_meta[index].api.name);

    const service_parameter parameter =
        params_length >= sizeof(u32) ? service_parameter{load_le32(params)} : std::nullopt;
    start_after(index, &parameter, delay_ms);
    service_task_start();
}

void services_restart(u32 services, u32 delay_ms)
{
    for (u32 index = 0; index < SERVICE_COUNT; index++)
        if (services >> index & 1)
            start_after(index, nullptr, delay_ms);
}

void _service_start_restart(service_id id)
{
    assert_task_context();
    service_slot &slot = service_meta[id];
    const bool disabled = is_disabled(id);
    service_state before;
    {
        spin_guard guard(S_Lock);
        before = slot.state;
        slot.state.delay_ticks = 0;
        slot.state.has_started |= before.params_valid && !disabled;
    }
    if (!before.params_valid)
        return UART_Print(0, "Start parameters are unavailable\n");
    if (disabled)
        return UART_Print(0, "Skipping %sstart of service %u %s, disabled in nvram\n", before.has_started ? "re" : "",
                          id, slot.api.name);

    if (const auto operation = before.has_started ? slot.api.restart : slot.api.start)
        operation(before.parameter);
    OS_event_flags_set(EVENT_SERVICES);
}

u32 service_stop(u32 index)
{
    if (index >= SERVICE_COUNT)
        UART_Print(0, "Attempting to stop unsupported service %u\n", index);
    else if (stop_if_running(index))
        return 1u << index;
    else
        UART_Print(0, "Service %d is already stopped\n", index);
    return 0;
}

u32 services_stop_all(u32 stop_classes)
{
    u32 stopped = 0;
    for (u32 index = 0; index < SERVICE_COUNT; index++)
        if (service_meta[index].api.stop_class & stop_classes && stop_if_running(index))
            stopped |= 1u << index;
    return stopped;
}

bool service_set_disabled(service_id id, bool disabled)
{
    {
        interrupts_off lock;
        const u32 bit = service_meta[id].nvram_disable_bit;
        le32 &flags = local_nvram_contents.service_flags;
        flags = disabled ? flags | bit : flags & ~bit;
    }
    return I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents) != 0;
}

bool service_running(u32 index)
{
    return index < SERVICE_COUNT && state_of(index).running;
}

void services_show()
{
    for (u32 index = 0; index < SERVICE_COUNT; index++)
        UART_Print(0, "%u) %s -- %s %s\n", index, service_meta[index].api.name, running_text(index),
                   is_disabled(index) ? "(NVRAM Disable)" : "");
}

void service_show_status(service_id id)
{
    const service_slot &slot = service_meta[id];
    UART_Print(0, "%s is %s\n", slot.api.name, running_text(id));
    UART_Print(0, "  NVRAM Bitmap: 0x%x\n", slot.nvram_disable_bit);
    UART_Print(0, "  last_run_ticks: 0x%x\n", state_of(id).last_run);
    if (slot.api.status)
        slot.api.status();
}

}  // namespace tarvo
