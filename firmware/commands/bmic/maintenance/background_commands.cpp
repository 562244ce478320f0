// The host pauses and resumes the background work, and starts a rebuild.
#include "firmware/commands/bmic/maintenance/background_commands.h"

#include "firmware/base/wire.h"
#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/bkgnd/discovery/hot_plug.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/ses/ses_hot_plug.h"
#include "firmware/drives/hooks.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

// In the CDB of BKGND_DISABLE.
constexpr unsigned SUSPEND_OPTION_BYTE = 2;
constexpr u32 SUSPEND_HOT_PLUG_TOO = 1;

void discover_devices_again()
{
    UART_Print(0, "Starting back-end device discovery\n");
    if (!scan_devices()) {
        UART_Print(0, "Back-end device discovery failed; aborting...\n");
        return;
    }
    read_monitor_data_for_all_drives();
    display_discovered_device_info();
    update_drive_leds(ALL_DRIVE_LEDS);
}

}  // namespace

handler_result bmic_background_suspend(logical_request *lreq)
{
    const u8 paused_before = host_background_pause;
    host_background_suspend();
    if (load_be32(&lreq->cdb[SUSPEND_OPTION_BYTE]) != SUSPEND_HOT_PLUG_TOO)
        return HANDLER_FINISHED;

    // A member may now lose its power and stay one, so it must have nothing to lose with it.
    if (keep_drive_caches_off()) {
        disable_hot_plug_events |= HOT_PLUG_SUSPENDED;  // a second hold must not forget what the first has dropped
        return HANDLER_FINISHED;
    }
    if (!(disable_hot_plug_events & HOT_PLUG_SUSPENDED))
        allow_drive_caches();
    host_background_pause = paused_before;
    return finish_command(lreq, STATUS_FAILED);
}

handler_result bmic_background_resume(logical_request *)
{
    if (release_hot_plug_events() && !sep_scan_flag && is_device_discovery_complete())
        discover_devices_again();
    sep_scan_flag = 0;
    allow_drive_caches();

    RPI_resume(ANY_UNIT);
    host_background_pause = 0;
    OS_sleep(TICKS_PER_SECOND);
    Send_Timestamp_to_All_Enclosures();
    return HANDLER_FINISHED;
}

handler_result bmic_start_rebuild(logical_request *)
{
    rebuild_start_for_host();
    return HANDLER_FINISHED;
}

}  // namespace tarvo
