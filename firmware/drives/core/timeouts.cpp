// Drive requests that don't come back: the list of those outstanding, and the steps taken when one expires.
#include "firmware/drives/core/timeouts.h"

#include <cstdio>

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

OS_SpinLock preq_timeout_Lock;
shared<u8> abort_task_set_needed;
shared<u8> it_nexus_reset_needed;
shared<u8> reset_drive;

namespace {

// How long each step is given before the next one is taken.
constexpr u32 ABORT_SECONDS = 3;
constexpr u32 FIRST_RESET_SECONDS = 7;
constexpr u32 SECOND_RESET_SECONDS = 18;

// How long the port driver may take over one reset or abort of a task set, and how often it is then asked for a reset.
constexpr u32 RESET_LIMIT_SECONDS = 8;
constexpr u8 RESET_RETRIES = 2;
constexpr device_state_flags TIMED_STATES = DEV_RESETTING | DEV_ABORTING_TASK_SET | DEV_COMMANDS_LEFT;

// Tell handle_link_fault which action is about to be taken.
constexpr u8 LINK_FAULT_ABORT = 2;
constexpr u8 LINK_FAULT_RESET = 11;

bool abort_needed;  // only the Heartbeat task uses it

// ---- The list, under preq_timeout_Lock

// Searches from the tail, because the newest request nearly always expires last.
void insert(preq_struct *preq, u32 seconds, physical_routine handler)
{
    preq->timeout_expiry = one_sec_tick + seconds;
    preq->timeout_handler = handler;

    preq_struct *before = IoPathVars.outstanding_physicals.back();
    while (before && before->timeout_expiry > preq->timeout_expiry)
        before = before->prev_outst;
    IoPathVars.outstanding_physicals.insert_after(before, preq);
}

void start_latency_watch(preq_struct *preq)
{
    physical_drive_data &drive = pdd[preq->actual_drive];
    if (drive.timed.empty())
        drive.oldest_stamp.reset(preq->timed_stamp);
    drive.timed.push_front(preq);
}

void end_latency_watch(preq_struct *preq)
{
    physical_drive_data &drive = pdd[preq->actual_drive];
    drive.timed.remove(preq);
    drive.oldest_stamp.reset(drive.timed.empty() ? NOT_TIMED : drive.timed.back()->timed_stamp);
}

// A request that first_expired() or first_to_abort() finds stays on the list while the caller keeps the global lock.
preq_struct *first_expired()
{
    spin_guard guard(preq_timeout_Lock);
    preq_struct *preq = IoPathVars.outstanding_physicals.front();
    return preq && preq->timeout_expiry <= one_sec_tick ? preq : nullptr;
}

preq_struct *first_to_abort()
{
    spin_guard guard(preq_timeout_Lock);
    for (preq_struct *preq : IoPathVars.outstanding_physicals)
        if (preq->abort_on_timeout & PREQ_ABORT_WANTED)
            return preq;
    return nullptr;
}

// ---- The stages

struct timeout_line {
    char text[224];
};

timeout_line describe(const preq_struct *preq)
{
    const PALDeviceInfo &device = pal_device(preq->actual_drive);
    const u8 *cdb = preq->cdb;
    const u64 block = preq->cdb_length == SCSI_MAX_CDB_BYTES ? load_be64(cdb + 2) : load_be32(cdb + 2);
    const u32 age = HAL_API_Timer_ReadLPTimer() - preq->start_time;

    timeout_line line;
    snprintf(line.text, sizeof line.text,
             "Timeout PR=0x%08lx D%03u DevType=%u DevState=0x%X request_type=0x%X parent_request_type=0x%X Op=0x%02X "
             "LBA=0x%lX cmds=%u retry=%u reset=%u age=%u.%05u s,tttmo=%u s",
             address_of(preq), preq->actual_drive, device.DeviceType.get(), device.DevState.get().bits,
             preq->request_type, logical_type_of(preq).bits, cdb[0], block,
             pdd[preq->actual_drive].pdd_outstanding.get(), preq->retry_count, preq->reset_count,
             age / LP_TIMER_PER_SECOND, age % LP_TIMER_PER_SECOND, preq->timeout_value);
    return line;
}

// A SATA drive can't abort one command, and on a busy disk an abort would only hide what is wrong with it.
bool worth_aborting(const preq_struct *preq)
{
    const unsigned drive = preq->actual_drive;
    const PALDeviceInfo &device = pal_device(drive);
    if (device.DevState.get() || preq->reset_count != 0 || bus_reset_delay_counter[preq->bus_id] != 0)
        return false;

    const bool alone = pdd[drive].pdd_outstanding <= 1;
    const bool not_a_disk = drive_params[drive].non_disk_device_present;
    const bool first_try = preq->originator_code == ORIG_PASS_THROUGH || preq->retry_count == DRIVE_REQUEST_RETRIES;
    switch (device.DeviceType) {
    case PAL_DEV_SAS:
        return (not_a_disk || alone) && first_try;
    case PAL_DEV_CNTRL:
        return not_a_disk && first_try;
    case PAL_DEV_SES:
        return alone && preq->retry_count != 0;
    default:
        return false;
    }
}

// A stage of the time-out has two forms. A disk that is exposed to the host gets the gentle one (its task set aborted,
// then its nexus reset), as the host's driver expects. Any other disk is reset.
struct escalation {
    const char *reset_text;
    const char *gentle_text;
    extended_state_flags gentle_request;
    shared<u8> &gentle_needed;
};

void escalate(preq_struct *preq, const escalation &step)
{
    PALDeviceInfo &device = pal_device(preq->actual_drive);
    if (device.DeviceType == PAL_DEV_CNTRL || !(device.Flags & DEV_FLAG_TARGET) || device.DevState.get())
        return;

    const bool exposed = drive_is_exposed_to_host(preq->actual_drive);
    print_timeout(preq, exposed ? step.gentle_text : step.reset_text);
    (void)handle_link_fault(preq, LINK_FAULT_RESET);  // nothing takes the place of the reset

    device.path_under_reset = preq->path;
    if (exposed) {
        device.ExtdDevState |= step.gentle_request;
        step.gentle_needed = 1;
    } else {
        device.DevState |= DEV_RESET_WANTED;
        reset_drive = 1;
    }
}

// Whether `watch_reset` will end what is under way at the device.
bool is_being_timed(const PALDeviceInfo &device)
{
    return PALMGR.AddnlFlags & PALMGR_RESET_TIMED && device.DevState & TIMED_STATES && device.DevResetTime != 0;
}

void timeout_handler_stage5_lockup(preq_struct *preq)
{
    // `watch_reset` may still be repeating a reset when the last stage is reached. If none is answered it fails the
    // drive, which ends this request too, so there is no reason to lock up.
    if (is_being_timed(pal_device(preq->actual_drive)))
        return reschedule_timeout_callback(preq, RESET_LIMIT_SECONDS, timeout_handler_stage5_lockup);

    print_timeout(preq, "LOCKUP");
    reschedule_timeout_callback(preq, NO_TIMEOUT_SECONDS, timeout_handler_stage5_lockup);
    LOCKUP(LU_SMGR_RESET_TARGET_ERROR, 0, nullptr);
}

void timeout_handler_stage3_reset(preq_struct *preq)
{
    reschedule_timeout_callback(preq, SECOND_RESET_SECONDS, timeout_handler_stage5_lockup);
    escalate(preq, {"RE-RESET DEVICE", "IT NEXUS RESET DEVICE", DEV_NEXUS_RESET_WANTED, it_nexus_reset_needed});
}

void timeout_handler_stage2_reset(preq_struct *preq)
{
    reschedule_timeout_callback(preq, FIRST_RESET_SECONDS, timeout_handler_stage3_reset);
    escalate(preq, {"RESET DEVICE", "ABORT TASK SET", DEV_ABORT_TASK_SET_WANTED, abort_task_set_needed});
}

void run_expired_handlers()
{
    while (preq_struct *preq = first_expired()) {
        const PALDeviceInfo &device = pal_device(preq->actual_drive);
        const bool is_controller = device.DeviceType == PAL_DEV_CNTRL;

        // A drive whose I/O is held can't be reset, so its request gets all stages once the hold has ended.
        if (device.DevState & (is_controller ? DEV_RESETTING : DEV_FROZEN))
            reschedule_timeout_callback(preq, 1, preq->timeout_handler);
        else
            preq->timeout_handler(preq);
    }
}

// ---- What the stages have asked for. The port layer drops the global lock in each of these calls.

void abort_marked_requests()
{
    while (preq_struct *preq = first_to_abort()) {
        preq->abort_on_timeout &= ~PREQ_ABORT_WANTED;
        pal_phy_req &port_part = preq->PALPhyReq;
        const u32 index = PAL_API_DevHandleToIndex(port_part.Handle, port_part.PALRootPtr->RootIndex);
        if (pal_device(index).DevState & DEV_RESET_WANTED)
            continue;

        // An abort that succeeds may have completed the request when it returns.
        const timeout_line line = describe(preq);
        const pal_status result = PAL_API_AbortTask(index, PAL_ACTIVE_PATH, preq->scsi_lun, &port_part);
        sob_alert("%s: %s\n", line.text, result == PAL_SUCCESS ? "ABORT SUCCEEDED" : "ABORT FAILED");
    }
}

struct device_action {
    const char *name;
    shared<u8> &needed;
    device_state_flags wanted_in_state;
    extended_state_flags wanted_in_extended_state;
    pal_status (*start)(u32 index, u8 path);
    lockup_code refused;
};

constexpr device_action device_actions[] = {
    {"AbortTaskSet",
     abort_task_set_needed,
     {},
     DEV_ABORT_TASK_SET_WANTED,
     [](u32 index, u8 path) { return PAL_API_AbortTaskSet(index, path, 0); },
     LU_SMGR_ABORT_ERROR},
    {"ITNexusReset",
     it_nexus_reset_needed,
     {},
     DEV_NEXUS_RESET_WANTED,
     PAL_API_DeviceITNexusReset,
     LU_SMGR_ABORT_ERROR},
    {"reset", reset_drive, DEV_RESET_WANTED, {}, PAL_API_ResetDevice, LU_SMGR_RESET_TARGET_ERROR},
};

void act_on_device(const device_action &action, u32 index)
{
    PALDeviceInfo &device = pal_device(index);
    if (!(device.DevState & action.wanted_in_state) && !(device.ExtdDevState & action.wanted_in_extended_state))
        return;

    // The bus reset takes care of the device, and its recovery restarts it. That must not bring back a drive that has
    // left or failed meanwhile: whatever answers in its place may be another.
    const u8 path = device.path_under_reset;
    if (bus_reset_delay_counter[device.Path[path].RootIndex] != 0) {
        device.DevState &= DEV_REMOVED | DEV_FAILED;
        device.ExtdDevState &= ~action.wanted_in_extended_state;
        return;
    }

    sob_alert("D%03u p%u: %s on timeout or link fault...\n", index, path, action.name);
    if (action.start(index, path) == PAL_SUCCESS) {
        UART_Print(0, "D%03u p%u: %s succeeded\n", index, path, action.name);
        return;
    }
    UART_Print(0, "D%03u p%u cmds=%u: %s failed, locking up\n", index, path, pdd[index].pdd_outstanding.get(),
               action.name);
    LOCKUP(action.refused, 0, nullptr);
}

// Tells whether a reset of the device, or an abort of its task set, is still under way.
bool watch_reset(u32 index)
{
    PALDeviceInfo &device = pal_device(index);
    if (!(device.DevState & TIMED_STATES))
        return false;
    if (device.DevResetTime == 0 || one_sec_tick - device.DevResetTime <= RESET_LIMIT_SECONDS)
        return true;

    device.DevState &= ~TIMED_STATES;
    device.DevResetTime = 0;
    if (device.ResetRetryCnt >= RESET_RETRIES) {
        PAL_API_DeviceResetFailed(index);
        return false;
    }

    device.ResetRetryCnt++;
    const u8 path =
        path_is_present(device, device.path_under_reset) ? device.path_under_reset : PAL_API_GetDevicePath(index);
    if (PAL_API_ResetDevice(index, path) != PAL_SUCCESS) {
        UART_Print(0, "D%03u p%u reset-retry failed, cmds=%u\n", index, path, pdd[index].pdd_outstanding.get());
        LOCKUP(LU_SMGR_RESET_TARGET_ERROR, 0, nullptr);
    }
    return true;
}

// PALMGR_RESET_TIMED is cleared before the loop, not after it: `watch_reset` may drop the global lock, and a reset that
// begins meanwhile sets the flag again.
void watch_resets()
{
    PALMGR.AddnlFlags &= ~PALMGR_RESET_TIMED;
    for (u32 index = 0; index < MAX_DRIVES; index++)
        if (watch_reset(index))
            PALMGR.AddnlFlags |= PALMGR_RESET_TIMED;
}

}  // namespace

void set_timeout_callback(preq_struct *preq, u32 seconds, physical_routine handler)
{
    spin_guard guard(preq_timeout_Lock);
    insert(preq, seconds, handler);
    IoPathVars.physicals_outstanding.reset(IoPathVars.physicals_outstanding + 1);
    if (preq->timed_stamp != NOT_TIMED)
        start_latency_watch(preq);
}

void cancel_timeout_callback(preq_struct *preq)
{
    assert_interrupts_off();
    spin_guard guard(preq_timeout_Lock);
    IoPathVars.outstanding_physicals.remove(preq);
    IoPathVars.physicals_outstanding.reset(IoPathVars.physicals_outstanding - 1);
    if (preq->timed_stamp != NOT_TIMED)
        end_latency_watch(preq);
}

void reschedule_timeout_callback(preq_struct *preq, u32 seconds, physical_routine handler)
{
    assert_interrupts_off();
    spin_guard guard(preq_timeout_Lock);
    IoPathVars.outstanding_physicals.remove(preq);
    insert(preq, seconds, handler);
}

void timeout_handler_stage1_abort(preq_struct *preq)
{
    reschedule_timeout_callback(preq, ABORT_SECONDS, timeout_handler_stage2_reset);
    preq->abort_on_timeout = PREQ_TIMED_OUT;
    if (worth_aborting(preq) && !handle_link_fault(preq, LINK_FAULT_ABORT)) {
        print_timeout(preq, "ABORT COMMAND");
        preq->abort_on_timeout |= PREQ_ABORT_WANTED;
        abort_needed = true;
    }
}

void print_timeout(const preq_struct *preq, const char *action)
{
    sob_alert("%s: %s\n", describe(preq).text, action);
}

void process_timeouts()
{
    assert_in_task(TASK_HEARTBEAT);
    assert_interrupts_off();
    run_expired_handlers();

    if (abort_needed) {
        abort_needed = false;
        abort_marked_requests();
    }
    for (const device_action &action : device_actions)
        if (action.needed.exchange(0))
            for (u32 index = 0; index < MAX_DRIVES; index++)
                act_on_device(action, index);
    if (PALMGR.AddnlFlags & PALMGR_RESET_TIMED)
        watch_resets();
}

}  // namespace tarvo
