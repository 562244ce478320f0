// The door through which every request that was sent to a drive comes back.
#include <utility>

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/drives/core/drive_error_report.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/timeouts.h"
#include "firmware/drives/hooks.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/injected_faults.h"
#include "firmware/records/drives/pal_types.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/request_log.h"
#include "firmware/runtime/lockup.h"

namespace tarvo {
namespace {

// Under the global lock.
struct refill_state {
    bool running;
    bool wanted;
    bool resending_after_full;
};
refill_state refills[MAX_DRIVES];

void submit_while_accepted(u32 drive)
{
    for (;;) {
        const submit_result result = elevator_submit(drive);

        // A rebuild's pause may have ended between the refusal and now. If the drive has nothing outstanding, no
        // completion will call here again, so submit once more.
        const bool pause_has_ended =
            result == QDR_REFUSED_BUSY && pdd[drive].pdd_outstanding == 0 && !is_disk_io_quiesced_for_rebuild(drive);
        if (result != QDR_ACCEPTED && !pause_has_ended)
            return;
    }
}

// Requests for a disk that has just been pulled complete while they are being sent. If each of those completions
// refilled the drive itself, the stack would grow with the length of the queue, so it is left to whoever is at it.
void refill_drive(u32 drive)
{
    refill_state &refill = refills[drive];
    refill.wanted = true;
    if (refill.running)
        return;

    refill.running = true;
    while (refill.wanted) {
        refill.wanted = false;
        submit_while_accepted(drive);
    }
    refill.running = false;
}

// A port driver that has no room says so at once, so a request that is sent again would come straight back, without
// end. That can only be when the drive's queue depth is set above what the port holds, and it is brought down to that.
bool retry_request(preq_struct *preq, u32 drive)
{
    if (preq->iop_scsi_status != SCSI_STATUS_TASK_SET_FULL)
        return drive_request_retry(preq);

    const bool came_straight_back = std::exchange(refills[drive].resending_after_full, true);
    if (const u32 held = pdd[drive].pdd_outstanding; came_straight_back && held)
        drive_params[drive].qdepth_limit = static_cast<u16>(held);
    const bool retried = drive_request_retry(preq);
    refills[drive].resending_after_full = false;
    return retried;
}

void end_measurements(preq_struct *preq, u32 drive)
{
    if (IoPathVars.rebuild_running)
        update_rebuild_quiescing_end(drive, logical_type_of(preq));

    if (!(preq->pool_flags & PREQ_START_TIME_VALID))
        return;
    if (IoPathVars.pms_running)
        pms_calculate_physical_latency(preq);
    else if (IoPathVars.request_logging)
        log_preq(preq, HAL_API_Timer_ReadLPTimer());
}

}  // namespace

pal_status PAL_HISR(pal_root *, pal_phy_req *pal_request)
{
    if (!pal_request)
        return PAL_SUCCESS;
    preq_struct *preq = pal_request->UserCmdPtr;
    const u32 drive = preq->actual_drive;

    if (pdd[drive].pdd_outstanding-- == 0) {
        LOCKUP(LU_REQ_NEGATIVE_CURRENT_COUNT, 0, nullptr);
        return PAL_SUCCESS;
    }
    if (preq->queue_flags.has(PREQ_IN_HUGE_OUTSTANDING))
        pdd[drive].huge_outstanding--;
    if (preq->queue_flags.has(PREQ_IN_ENDLESS_OUTSTANDING))
        pdd[drive].endless_outstanding--;
    if (preq->queue_flags.has(PREQ_IN_DOWNLOADS_OUTSTANDING))
        pdd[drive].downloads_outstanding--;
    end_measurements(preq, drive);

    if (preq->driver_status != STATUS_GOOD) {
        preq->failed_after = HAL_API_Timer_ReadLPTimer() - preq->start_time;
        preq->readable_blocks = 0;
        PAL_API_LogErrors(preq);
    } else if (IoPathVars.injected_error_types & INJECT_DRIVE_ERROR) {
        PAL_API_SetupInjectedError(preq);
    }

    {
        interrupts_off lock;
        cancel_timeout_callback(preq);
        if (status_failed(preq->driver_status) && retry_request(preq, drive))
            return PAL_SUCCESS;

        // A full drive is sent more when one of its commands ends. If it has none left, no other completion would do
        // that.
        if (preq->iop_scsi_status != SCSI_STATUS_TASK_SET_FULL || pdd[drive].pdd_outstanding == 0)
            refill_drive(drive);
    }
    physical_request_complete(preq);
    return PAL_SUCCESS;
}

}  // namespace tarvo
