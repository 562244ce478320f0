// Takes a failed drive back into service as if it had just been plugged in.
#include "firmware/bkgnd/discovery/unfail_drive.h"

#include "firmware/bkgnd/discovery/hot_plug.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {

namespace {

// The start-up checks of discovery, after which a drive can't be brought back from the console.
constexpr u8 LAST_START_UP_REASON = 28;
constexpr u8 OTHER_START_UP_REASONS[] = {34, 35};

bool can_be_unfailed(unsigned drive)
{
    const drive_parms &parms = drive_params[drive];
    const failure_reason reason = parms.init_failure_reason;
    const bool never_started = (reason >= FAIL_HOT_REMOVED && reason <= LAST_START_UP_REASON) ||
                               reason == OTHER_START_UP_REASONS[0] || reason == OTHER_START_UP_REASONS[1];
    const bool present = parms.drive_present || parms.non_disk_device_present;
    const u32 presence = pal_device(drive).DevPresStatus;
    if (reason != FAIL_NONE && !never_started && presence == 1 && !present)
        return true;

    UART_Print(0,
               "D%03u Not a valid device to unfail last_failure_reason=%02X, Presence_status=%04X, "
               "currently_present=%u\n",
               drive, reason, presence, present);
    return false;
}

[[nodiscard]] request_status bring_back(unsigned drive, u8 *buffer)
{
    UART_Print(0, "Spinning up failed drive D%03u...", drive);
    restart_drive(drive, buffer);
    if (!drive_params[drive].drive_present) {
        pal_device(drive).DevState |= DEV_FAILED;
        UART_Print(0, "\nSpinning up drive failed.\n");
        return STATUS_FAILED;
    }

    UART_Print(0, "Done.\n");
    keep_erased_disk_offline(drive);
    update_dev_tbl_in_ris(drive);
    logical_request *lreq = alloc_logical_request();
    preq_struct *preq = get_physical_from_logical(lreq);
    read_hot_plugged_mp_data(drive, preq, lreq);
    if (configured(drive))
        insert_configured_drive_into_ris(drive, preq, buffer);
    free_logical_request(lreq);
    update_drive_leds(drive);
    UART_Print(0, "\nFinished adding D%03u.\n", drive);
    return STATUS_GOOD;
}

}  // namespace

request_status unfail_drive(unsigned drive)
{
    const char *refusal = drive >= PALMGR.MaxDrivesOnCtlr ? "Invalid drive number\n"
                          : current_task_id() == TASK_NONE || current_task_id() == TASK_CMPLT
                              ? "Cannot unfail a drive from current thread\n"
                          : dst_running[drive] ? "Controller is still waiting for Drive self-test results\n"
                                               : nullptr;
    if (refusal) {
        UART_Print(0, "%s", refusal);
        return STATUS_INVALID;
    }
    if (!can_be_unfailed(drive))
        return STATUS_INVALID;

    const owned_buffer buffer = SHRAM_buffer(HOT_PLUG_BUFFER_SECTORS * BLOCK_BYTES, MEM_NO_WAIT);
    if (!buffer) {
        UART_Print(0, "Unable to allocate memory\n");
        return STATUS_FAILED;
    }
    {
        interrupts_off lock;
        drive_params[drive].drive_spin_state = DRIVE_SPINNING;
        pal_device(drive).DevState.clear();
        if ((drive_params[drive].inquiry_data.peripheral & SCSI_TYPE_MASK) != SCSI_TYPE_DISK) {
            UART_Print(0, "Cannot handle Non-disk devices yet.\n");
            return STATUS_INVALID;
        }
    }
    return bring_back(drive, buffer);
}

bool waits_for_next_start(unsigned drive)
{
    return pal_device(drive).DevPresStatus && !device_is_present(drive) && !is_drive_sanitizing(drive) &&
           !is_arriving(drive) && is_device_raid_mode(drive);
}

}  // namespace tarvo
