// FLUSH_CACHE: everything that is cached goes to the media, and a system power action follows.
#include "firmware/commands/bmic/flush_cache.h"

#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/services/services.h"
#include "firmware/cache/status/cache_control.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/drives/drive/drive_bandwidth.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/project_varkel/hooks.h"
#include "firmware/protocol/bmic/flush_cache_buffer.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/power.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u32 SERVICES_REST_MS = 60000;

// Every step is tried, whichever of them fail.
bool flush_everything(bool disable_cache)
{
    const u32 stopped_services = services_stop_all(SERVICE_STOP_FOR_FLUSH);
    periodic_sampling_flush_received();

    process_deferred_i2c_writes();
    const bool cache_flushed = flush_write_cache(disable_cache);
    const bool drives_flushed = status_succeeded(synchronize_drive_cache(MAX_DRIVES, 0, 0));
    if (required_save_pending(ANY_UNIT))
        save_ris_and_wait();

    periodic_sampling_flush_completed();
    services_restart(stopped_services, SERVICES_REST_MS);
    return cache_flushed && drives_flushed;
}

void spin_down_for_host()
{
    constexpr u32 CONFIG_TABLE_DRIVES_SPUN_DOWN = 1u << 1;  // in capability_92

    spin_down_drives();
    HAL_cfg_table->capability_92 |= CONFIG_TABLE_DRIVES_SPUN_DOWN;
    UART_Print(0, "All internal drives spun down per host request.\n");
}

void take_power_action(const flush_cache_buffer &asked)
{
    const u8 action = asked.system_power_action;
    if ((action == POWER_ACTION_NONE || action == POWER_ACTION_SHUTDOWN) && power_mode_update_needed()) {
        drive_bandwidth_start_all(true);
        drive_bandwidth_wait(0, false);
    }

    if (action != POWER_ACTION_NONE)
        UART_Print(0, "System Power Action specified, spa=0x%02X, df=0x%02X\n", action, asked.disable_flag);
    if (action == POWER_ACTION_SHUTDOWN || action == POWER_ACTION_POWER_OFF)
        spin_down_for_host();

    // Any tool may ask for an action that leaves no drive to answer, and later commands must not wait for one.
    if (perform_power_action(action))
        ciss_close_intake();
}

}  // namespace

handler_result bmic_flush_dirty_cache_buffers(logical_request *lreq)
{
    const auto asked = fetch_command_data<flush_cache_buffer>(lreq);
    if (asked.disable_flag > 1)
        return finish_command(lreq, STATUS_INVALID);

    // A power action ends the work of the drives whatever they are doing, and half a write would tear its stripe.
    const host_io_held hold(asked.system_power_action != POWER_ACTION_NONE ? ALL_UNITS : 0);
    if (asked.system_power_action != POWER_ACTION_NONE)
        (void)quiesce_other_host_requests(lreq, false);  // only the flush can fail

    if (!flush_everything(asked.disable_flag))
        lreq->status = STATUS_FAILED;
    take_power_action(asked);
    return HANDLER_FINISHED;
}

}  // namespace tarvo
