// Starts a drive and waits until it is ready, or stops it.
#include "firmware/drives/drive/spin.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/expander.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

// Shared by the start and the stop loop. The first try counts, so at most three commands go out,
// two of them repeats.
constexpr unsigned ATTEMPTS = 3;
// Limits the first poll: at 50 ticks a sleep, a drive that says nothing useful is given up after
// about ten sleeps.
constexpr u32 SHORT_WAIT_TICKS = 500;
constexpr u32 SPIN_DOWN_SETTLE_TICKS = 100;
constexpr u8 SEQUENCE_ENDED = 0xFF;  // the state that a failure is reported with

bool is_present(const drive_commands &commands)
{
    return drive_params[commands.drive].drive_present;
}

// Judges by the sense data that `commands` holds at the moment, so it has to be asked before
// another command is sent through it.
bool not_ready_because(const drive_commands &commands, u8 qualifier)
{
    const sense_info sense = commands.sense();
    return sense.key == SENSE_NOT_READY && sense.asc == ASC_NOT_READY && sense.ascq == qualifier;
}

// STATUS_GOOD when the drive has taken the command and is to be waited for.
[[nodiscard]] request_status send_start(const drive_commands &commands)
{
    // Only a SAS drive is asked to answer before it has spun up, and only on the first try.
    bool immediate = pal_device(commands.drive).DeviceType == PAL_DEV_SAS;
    u32 timeout_s = START_TIMEOUT_S;

    for (unsigned attempt = 1;; attempt++) {
        const request_status status = commands.start_unit(immediate, timeout_s);
        if (!status_failed(status))
            return status;
        // The motor runs although the command failed. STATUS_RECOVERED isn't STATUS_GOOD, so
        // `spin_up` returns it at once without polling.
        if (commands.started_with_medium_error())
            return STATUS_RECOVERED;
        // Both answers call for patience and not for another start, so the failure is turned into
        // STATUS_GOOD and `spin_up` goes on to poll.
        if (not_ready_because(commands, ASCQ_BECOMING_READY) || not_ready_because(commands, ASCQ_SPIN_UP_REQUIRED))
            return STATUS_GOOD;
        if (attempt == ATTEMPTS || !is_present(commands))
            return status;

        // Must be worked out before `immediate` is cleared, as it asks about the try just made. If
        // a SAS drive times out each time, try 1 is immediate, try 2 waits for completion with
        // START_TIMEOUT_S, and try 3 gets START_AGAIN_TIMEOUT_S.
        timeout_s = !immediate && commands.iop_error() == IOP_COMMAND_TIMEOUT ? START_AGAIN_TIMEOUT_S : START_TIMEOUT_S;
        immediate = false;
    }
}

// Polls until the drive is ready, has gone, has used up the time or, if `until_moving`, says that it is on its way.
[[nodiscard]] request_status poll_ready(const drive_commands &commands, u32 limit_ticks, bool until_moving)
{
    const u32 start = OS_time_get();
    for (;;) {
        const request_status status = commands.send(SCSI_TEST_UNIT_READY);
        // The limit is checked after the command, so the drive is asked at least once. The
        // unsigned difference stays right when the tick counter wraps. The last status is returned
        // with its sense still in `commands`, where `spin_up` looks for the reason.
        if (status == STATUS_GOOD || !is_present(commands) || OS_time_get() - start >= limit_ticks ||
            (until_moving && not_ready_because(commands, ASCQ_BECOMING_READY)))
            return status;
        OS_sleep(SPIN_UP_POLL_TICKS);
    }
}

[[nodiscard]] request_status spin_up(const drive_commands &commands, bool link_reset_needed, void *buffer)
{
    request_status status = send_start(commands);
    if (status != STATUS_GOOD)
        return status;

    if (link_reset_needed)
        // Whether the reset helped shows when the drive is polled.
        (void)SendSmpPhyControlLinkReset(commands.drive, commands.logical, buffer);
    // The local status is still STATUS_GOOD from the start, which would pass for success, so the
    // request's own status is returned for a drive that has gone.
    if (!is_present(commands))
        return commands.physical->driver_status;

    // Only a drive that says that it is starting, or waits to be allowed to, is worth the long wait.
    status = poll_ready(commands, SHORT_WAIT_TICKS, true);
    // The sense tested here is that of the last poll. A drive that is becoming ready ends the
    // short poll early and gets up to 4500 ticks more, about 90 sleeps; one with another reason
    // fails now.
    if (status != STATUS_GOOD && is_present(commands) &&
        (not_ready_because(commands, ASCQ_BECOMING_READY) || not_ready_because(commands, ASCQ_SPIN_UP_REQUIRED)))
        status = poll_ready(commands, SPIN_UP_LIMIT_TICKS, false);

    // An accepted start isn't enough: the drive counts as spinning only once a test unit ready has
    // come back good.
    if (status == STATUS_GOOD)
        drive_params[commands.drive].drive_spin_state = DRIVE_SPINNING;
    return status;
}

[[nodiscard]] request_status spin_down(const drive_commands &commands)
{
    request_status status;
    unsigned attempts = 0;
    do
        status = commands.send(op::stop_unit());
    while (status_failed(status) && ++attempts < ATTEMPTS && is_present(commands));

    if (!status_failed(status))
        drive_params[commands.drive].drive_spin_state = DRIVE_SPUN_DOWN;
    return status;
}

void report_failure(const drive_commands &commands, request_status status, bool link_reset_needed)
{
    const sense_info sense = commands.sense();
    UART_Print(0, "    expndr D%03u drive=D%03u\n", active_path(pal_device(commands.drive)).ParentDevIndex.get(),
               commands.drive);
    UART_Print(0, "    status=0x%X  ssuState=0x%X  ssuFlag=0x%X  KCQ=0x%1X:%02X:%02X\n\n", status.bits, SEQUENCE_ENDED,
               link_reset_needed, sense.key, sense.asc, sense.ascq);
}

[[nodiscard]] request_status change_spin_state(const drive_commands &commands, bool up, void *buffer)
{
    bool link_reset_needed = false;
    request_status status;
    if (up) {
        drive_params[commands.drive].drive_spin_state = DRIVE_SPINNING_UP;
        // Asked before the start is sent. The answer decides whether `spin_up` resets the link,
        // and it is printed if the sequence fails.
        link_reset_needed = spin_up_is_stuck(commands.drive, commands.physical, commands.logical, buffer);
        status = spin_up(commands, link_reset_needed, buffer);
    } else {
        status = spin_down(commands);
    }

    // STATUS_RECOVERED is reported too, although the drive did start.
    if (status != STATUS_GOOD)
        report_failure(commands, status, link_reset_needed);
    return status;
}

}  // namespace

request_status RequestDriveSpinUpOrDown(unsigned drive, bool up, preq_struct *preq, void *buffer)
{
    if (!is_sas_or_sata(pal_device(drive))) {
        UART_Print(0, "Non-disk device receiving SpinUp: state is incorrect\n");
        drive_params[drive].drive_spin_state = DRIVE_SPINNING;
        return STATUS_GOOD;
    }

    // The Error task must not wait for a pool that only its own work can refill.
    const pooled_logical logical(current_task_id() == TASK_ERROR ? recover_logical : nullptr);
    // Stays null when the caller brought a request, so that the release below gives back only what
    // was taken here.
    preq_struct *own = preq ? nullptr : alloc_physical_request();
    const request_status status =
        change_spin_state(drive_commands(drive, logical, nullptr, preq ? preq : own), up, buffer);
    free_physical_request(own);
    return status;
}

// Sends all the stops under one logical request and waits once, so the drives spin down side by
// side and not one after another.
void SpinDownInternalDrives()
{
    struct {
        u16 drive;
        preq_struct *preq;
    } stops[MAX_DRIVES];

    unsigned count = 0;
    for (u16 drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++)
        if (drive_params[drive].drive_present)
            stops[count++] = {drive, alloc_physical_request()};
    if (count == 0)
        return;

    logical_request *lreq = alloc_logical_request();
    // Covers all the stops before the first goes out. Counted up along the way, an early
    // completion could look like the last one.
    lreq->physical_count = count;
    for (unsigned i = 0; i < count; i++) {
        internal_cmd stop = {
            .op = op::stop_unit(), .drive = stops[i].drive, .logical = lreq, .physical = stops[i].preq};
        // Not waited for here, so there is no status yet.
        (void)internal_command(&stop);
    }
    // The physical requests are in use until this returns, so they are freed only afterwards. The
    // outcome of the single stops isn't looked at.
    suspend_until_complete();

    for (unsigned i = 0; i < count; i++)
        free_physical_request(stops[i].preq);
    free_logical_request(lreq);
}

void spin_down_drives()
{
    // Comes first, because background work that reads or writes a stopped drive would start it
    // again.
    background_suspend();
    SpinDownInternalDrives();
    OS_sleep(SPIN_DOWN_SETTLE_TICKS);
}

}  // namespace tarvo
