// Aborts, queries and resets of a device, and what follows when the port driver reports their end.
#include "firmware/ports/pal/task_management.h"

#include <iterator>

#include "firmware/drives/hooks.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rtc.h"

namespace tarvo {
namespace {

constexpr u32 FREEZE_SECONDS = 12;
constexpr u32 FREEZE_AFTER_ERROR_SECONDS = 3;
// Counts the resets sent after the first one. With 2, a device whose resets keep failing gets
// three in all: the counter goes 0, 1, 2, and the third failure gives up.
constexpr u8 RESET_RETRIES = 2;

// Where an operation on a device goes.
struct route {
    // The device and the call-ins are references and show later changes, but the handle is a copy
    // from the time of the lookup. after_refused_reset compares that copy with the table to find
    // out whether the device has left meanwhile.
    PALDeviceInfo &device;
    u8 path;
    u8 root_index;
    pal_handle handle;
    const pal_call_ins &calls;
};

route route_to(u32 index, u8 path)
{
    PALDeviceInfo &device = pal_device(index);
    // Any number out of range stands for the active path, which is resolved here once. Callers
    // then use to.path, so that a change of the active path during the operation doesn't split it
    // over two paths.
    if (path >= PAL_MAX_PATHS)
        path = device.ActivePath;
    const u8 root_index = device.Path[path].RootIndex;
    return {device, path, root_index, device.Path[path].Handle, PALRoot[root_index].CallIn};
}

bool is_sata(u32 index)
{
    return pal_device(index).DeviceType == PAL_DEV_SATA;
}

u32 outstanding_at(u32 index)
{
    return pdd[index].pdd_outstanding;
}

// Calls the port driver with `busy` set in a state word. Its report will clear that, unless it refuses the function.
template <typename State, typename... Parameters, typename... Arguments>
pal_status run_function(u32 index, shared_flags<State> &state, State busy, pal_status (*call_in)(Parameters...),
                        Arguments... arguments)
{
    // Tested before the state is touched, so a function that the port driver lacks leaves no busy
    // bit behind.
    if (!call_in)
        return PAL_INVALID;
    {
        // The bit has to be set before the call, because the report that clears it may come before
        // call_in returns. Set afterwards, it would stay set for good.
        interrupts_off lock;
        state |= busy;
    }

    // Interrupts are on during the call even if the caller had turned them off, as PAL_API_ResetLU
    // does. State that was read before the call may be out of date after it.
    interrupts_on unlocked;
    const pal_status result = call_in(arguments...);
    if (result != PAL_SUCCESS) {
        // No report follows a refusal, so the bit is taken back here and the device restarted.
        // With an empty `busy` this clears nothing.
        state &= ~busy;
        restart_device(index);
    }
    return result;
}

// A reset may have changed the drive's cache settings.
void note_reset(u32 index)
{
    if (drive_params[index].drive_present)
        pdd[index].reset_seen = true;
}

// The Heartbeat task resets the device, once more if need be, when the end of any kind of reset or of an abort of the
// task set isn't reported in time.
void start_timing_reset(PALDeviceInfo &device, u8 path)
{
    device.path_under_reset = path;
    // PAL_API_ResetDevice takes a DevResetTime of 0 to mean that no time is being kept for the
    // reset.
    device.DevResetTime = one_sec_tick;
    PALMGR.AddnlFlags |= PALMGR_RESET_TIMED;
}

void enter_reset(const route &to)
{
    to.device.DevState |= DEV_RESETTING;
    // A reset takes the place of an abort that is under way. Its clock starts anew below, even if
    // the abort's was already running.
    to.device.DevState &= ~(DEV_ABORTING_TASK_SET | DEV_COMMANDS_LEFT);
    start_timing_reset(to.device, to.path);
}

pal_status end_task_set(u32 index, const route &to, pal_status (*call_in)(u8 root_index, pal_handle, u16 lun), u16 lun)
{
    {
        // What is under way already keeps its own time, however often it is asked for.
        interrupts_off lock;
        // This check has to come before run_function, which sets DEV_ABORTING_TASK_SET itself.
        // Made afterwards, it would take every first request for a repeat, and the clock would
        // never start.
        if (!(to.device.DevState & (DEV_RESETTING | DEV_ABORTING_TASK_SET)))
            start_timing_reset(to.device, to.path);
    }
    return run_function(index, to.device.DevState, DEV_ABORTING_TASK_SET, call_in, to.root_index, to.handle, lun);
}

pal_status after_refused_reset(u32 index, const route &to, pal_status refusal)
{
    // The port driver no longer knows a device that has left, and has handed back all its commands.
    if (to.device.Path[to.path].Handle != to.handle)
        return PAL_SUCCESS;
    // A device that is on its way out needs no further failing. Only the reset mark is dropped,
    // since no report will come to clear it.
    if (to.device.DevState & DEV_REMOVED) {
        to.device.DevState &= ~DEV_RESETTING;
        return PAL_SUCCESS;
    }

    // A device that has already failed isn't reported a second time.
    if (!(to.device.DevState & DEV_FAILED))
        PAL_API_DeviceResetFailed(index);
    // With nothing outstanding the refusal harms no request and counts as success. With, say, 3
    // commands still at the device, the caller gets the port driver's own status.
    return outstanding_at(index) ? refusal : PAL_SUCCESS;
}

void freeze(PALDeviceInfo &device)
{
    const bool was_frozen = device.DevState.has(DEV_FROZEN);
    // IoFreezeOutstanding counts frozen devices, not freezes, so a device that is frozen already
    // must not add to it again.
    if (!was_frozen) {
        device.DevState |= DEV_FROZEN;
        PALMGR.IoFreezeOutstanding++;
    }
    // When an error is the only holding reason, the short countdown applies. Otherwise a repeated
    // freeze starts the long one again, while a first freeze keeps a countdown that is already
    // set: one of 5 stays 5, one of 0 becomes 12.
    if ((device.ExtdDevState & FREEZE_HOLDING_REASONS) == FREEZE_AFTER_ERROR)
        device.ioFreezeCountdown = FREEZE_AFTER_ERROR_SECONDS;
    else if (was_frozen || device.ioFreezeCountdown == 0)
        device.ioFreezeCountdown = FREEZE_SECONDS;
}

// The routines that return a bool say whether the drive is to be restarted.

bool unfreeze(PALDeviceInfo &device)
{
    // The device stays frozen while even one reason remains, so whoever ends a freeze must first
    // clear its own reason bit.
    if (!(device.DevState & DEV_FROZEN) || device.ExtdDevState & (FREEZE_HOLDING_REASONS | FREEZE_RF_MODE))
        return false;
    device.DevState &= ~DEV_FROZEN;
    device.ioFreezeCountdown = 0;
    // Keeps the unsigned count from wrapping below 0.
    if (PALMGR.IoFreezeOutstanding)
        PALMGR.IoFreezeOutstanding--;
    return true;
}

bool reset_failed(u32 index)
{
    PALDeviceInfo &device = pal_device(index);
    if (outstanding_at(index))
        UART_Print(0, "WARNING: D%03u reset failed with cmds=%u\n", index, outstanding_at(index));
    // Must be cleared before the retry below. PAL_API_ResetDevice answers PAL_SUCCESS without
    // sending anything while it sees a reset under way on a device that hasn't failed.
    device.DevState &= ~DEV_RESETTING;

    if (device.ResetRetryCnt >= RESET_RETRIES) {
        PAL_API_DeviceResetFailed(index);
        return true;
    }
    // Counted before the call, because interrupts are on while the port driver works and the next
    // failure may be reported before it returns.
    device.ResetRetryCnt++;
    if (PAL_API_ResetDevice(index, PAL_ACTIVE_PATH) == PAL_SUCCESS)
        return true;

    UART_Print(0, "ERROR: PAL_API_CDTM D%03u reset-retry failed with cmds=%u, locking up\n", index,
               outstanding_at(index));
    // Reached only when the retry was refused while commands are still outstanding at a device
    // that is neither gone nor being removed. Those commands have no way to end, so the firmware
    // stops.
    LOCKUP(LU_SMGR_RESET_TARGET_ERROR, 0, nullptr);
    return false;
}

void reset_done(u32 index)
{
    PALDeviceInfo &device = pal_device(index);
    if (outstanding_at(index))
        UART_Print(0, "D%03u reset completed with cmds=%u\n", index, outstanding_at(index));
    // The next failure gets its full number of retries again.
    device.ResetRetryCnt = 0;

    // The link errors that a reset causes are not to be counted.
    const pal_dev_path_info &path = active_path(device);
    // Marks the parent expander's phys that lead to this device as changed. The bits are added
    // with OR, since changes on other phys may still be waiting to be handled.
    if (has_parent_expander(path))
        for (unsigned word = 0; word < std::size(path.ParentPhyMap.word); word++)
            pal_expander(path.ParentDevIndex).ChangedPhyMap[word] |= path.ParentPhyMap[word];

    // A drive gets some seconds to itself before it gets I/O again, and no request may slip in before they begin.
    if (!is_expander(device) && !(device.DevState & (DEV_REMOVED | DEV_FROZEN | DEV_FAILED))) {
        device.ExtdDevState |= FREEZE_AFTER_ERROR;
        freeze(device);
        // Set once more because freeze() picks another countdown when the device has further
        // holding reasons besides the error.
        device.ioFreezeCountdown = FREEZE_AFTER_ERROR_SECONDS;
    }
    device.DevState &= ~DEV_RESETTING;
}

bool task_set_cleared(u32 index)
{
    PALDeviceInfo &device = pal_device(index);
    const bool empty = outstanding_at(index) == 0;
    // Commands that outlive the clearing are flagged for later handling, but not during a reset,
    // since enter_reset drops that flag too. The drive is restarted only if nothing was left.
    if (!empty && !(device.DevState & DEV_RESETTING))
        device.DevState |= DEV_COMMANDS_LEFT;
    device.DevState &= ~DEV_ABORTING_TASK_SET;
    return empty;
}

void raise_state(u32 index, device_state_flags bits)
{
    PALDeviceInfo &device = pal_device(index);
    // While the device has more than one path, losing one doesn't remove it, so DEV_REMOVED is
    // masked out and the other bits still take effect.
    device.DevState |= device.PathsPresent > 1 ? bits & ~DEV_REMOVED : bits;
    if (bits & DEV_RESETTING)
        note_reset(index);
}

// The end of a query may also be reported as the mask that clears its bit.
extended_state_flags query_ended_by(u32 code)
{
    // A query is ended by its bit shifted left by one or by the complement of its bit. A bit of
    // 0x100 would thus be ended by 0x200 or by 0xFFFFFEFF.
    for (const extended_state_flags query : {DEV_QUERYING_TASK, DEV_QUERYING_TASK_SET, DEV_QUERYING_ASYNC_EVENT})
        if (code == query.bits << 1 || code == ~query.bits)
            return query;
    return {};
}

// Runs with interrupts off, as called by PAL_API_CompleteDeviceTaskMgmt, though a retried reset
// turns them on for a while. The result tells that caller to restart the device once the lock is
// released.
bool take_report(u32 index, u32 code)
{
    PALDeviceInfo &device = pal_device(index);
    switch (code) {
    case TM_CLEAR_STATE:
        // A failed device stays failed: a report that wipes the state must not bring it back.
        if (!(device.DevState & DEV_FAILED)) {
            device.DevState.clear();
            device.ResetRetryCnt = 0;
        }
        return false;
    case TM_FREEZE:
        freeze(device);
        return false;
    case TM_UNFREEZE:
        return unfreeze(device);
    case TM_RESET_FAILED:
        return reset_failed(index);
    case TM_RESET_DONE:
        reset_done(index);
        return false;
    case TM_TASK_SET_CLEARED:
        return task_set_cleared(index);
    case TM_TASK_SET_ABORTED:
        if (outstanding_at(index))
            UART_Print(0, "D%03u Abort Task Set completed with cmds=%u\n", index, outstanding_at(index));
        device.DevState &= ~DEV_ABORTING_TASK_SET;
        return true;
    case TM_NEXUS_RESET_FAILED:
        UART_Print(0, "WARNING: D%03u I_T Nexus reset failed\n", index);
        device.DevState &= ~DEV_RESETTING;
        device.ExtdDevState |= DEV_NEXUS_RESET_FAILED;
        return true;
    default:
        // An empty result from query_ended_by converts to false. The code is then taken as state
        // bits, of which only the low eight are kept.
        if (const extended_state_flags query = query_ended_by(code))
            device.ExtdDevState &= ~query;
        else
            raise_state(index, {static_cast<u8>(code)});
        return false;
    }
}

}  // namespace

// Sets no state bit and starts no clock, unlike the functions for a whole task set. The port
// driver's answer is passed on as it is.
pal_status PAL_API_AbortTask(u32 index, u8 path, u16 tag, pal_phy_req *request)
{
    const route to = route_to(index, path);
    return to.calls.AbortTask(to.root_index, to.handle, tag, request);
}

pal_status PAL_API_AbortTaskSet(u32 index, u8 path, u16 lun)
{
    const route to = route_to(index, path);
    // The wish is dropped before the attempt, so one that is raised again during the call isn't
    // lost.
    to.device.ExtdDevState &= ~DEV_ABORT_TASK_SET_WANTED;
    if (is_sata(index))
        return PAL_API_ResetDevice(index, path);
    return end_task_set(index, to, to.calls.AbortTaskSet, lun);
}

pal_status PAL_API_ClearTaskSet(u32 index, u8 path, u16 lun)
{
    const route to = route_to(index, path);
    return end_task_set(index, to, to.calls.ClearTaskSet, lun);
}

// The response arrives after this returns, so the buffer must stay valid until DEV_QUERYING_TASK
// is cleared.
pal_status PAL_API_QueryTask(u32 index, u8 path, u16 tag, pal_phy_req *request, u8 *response)
{
    const route to = route_to(index, path);
    return run_function(index, to.device.ExtdDevState, DEV_QUERYING_TASK, to.calls.QueryTask, to.root_index, to.handle,
                        tag, request, response);
}

pal_status PAL_API_QueryTaskSet(u32 index, u8 path, u16 lun, u8 *response)
{
    const route to = route_to(index, path);
    return run_function(index, to.device.ExtdDevState, DEV_QUERYING_TASK_SET, to.calls.QueryTaskSet, to.root_index,
                        to.handle, lun, response);
}

pal_status PAL_API_QueryAsyncEvent(u32 index, u8 path, u16 lun, u8 *response, u8 *sense)
{
    const route to = route_to(index, path);
    return run_function(index, to.device.ExtdDevState, DEV_QUERYING_ASYNC_EVENT, to.calls.QueryAsyncEvent,
                        to.root_index, to.handle, lun, response, sense);
}

pal_status PAL_API_ResetLU(u32 index, u8 path, u16 lun)
{
    if (is_sata(index))
        return PAL_API_ResetDevice(index, path);

    interrupts_off lock;
    const route to = route_to(index, path);
    const device_state_flags state = to.device.DevState;
    // A device reset under way covers its logical units as well, so nothing more is sent. A
    // controller is the exception, and gets its own reset even then.
    if (!(state & DEV_FAILED) && state & DEV_RESETTING && to.device.DeviceType != PAL_DEV_CNTRL)
        return PAL_SUCCESS;
    // Left empty when the device has failed or is being reset already. A refusal would otherwise
    // clear a DEV_RESETTING that belongs to another reset.
    const device_state_flags busy = state & (DEV_FAILED | DEV_RESETTING) ? device_state_flags{} : DEV_RESETTING;
    if (busy)
        start_timing_reset(to.device, to.path);
    return run_function(index, to.device.DevState, busy, to.calls.ResetLU, to.root_index, to.handle, lun);
}

pal_status PAL_API_ResetDevice(u32 index, u8 path)
{
    interrupts_off lock;
    const route to = route_to(index, path);
    PALDeviceInfo &device = to.device;

    // A failed device is reset whatever DEV_RESETTING says, but its state isn't marked and no
    // clock starts, because the steps for that below are skipped.
    const bool failed = device.DevState.has(DEV_FAILED);
    const bool under_way = !failed && device.DevState & DEV_RESETTING;
    // raise_state can set DEV_RESETTING on a port driver's report without starting the clock. The
    // first request that finds such a reset starts it, so that it can't hang unnoticed.
    if (under_way && device.DevResetTime == 0)
        start_timing_reset(device, to.path);
    // The wish for a reset is met by one under way, and is void for a device that isn't present.
    if (under_way || !device.DevPresStatus) {
        device.DevState &= ~DEV_RESET_WANTED;
        return PAL_SUCCESS;
    }

    if (!failed) {
        enter_reset(to);
        note_reset(index);
        for (shared<u32> &time : device.Path[to.path].LastErrorCheckTime)
            time = 0;
    }
    device.DevState &= ~DEV_RESET_WANTED;

    pal_status result;
    {
        // The port driver is called with interrupts on. All state was settled before this, since
        // the report may arrive during the call.
        interrupts_on unlocked;
        UART_Print(0, "PALResetDevice: D%03u, p%u -- handle=0x%08X\n", index, to.path, static_cast<u32>(to.handle));
        result = to.calls.ResetTarget(to.root_index, to.handle);
    }
    return result == PAL_SUCCESS ? PAL_SUCCESS : after_refused_reset(index, to, result);
}

pal_status PAL_API_DeviceITNexusReset(u32 index, u8 path)
{
    interrupts_off lock;
    const route to = route_to(index, path);
    PALDeviceInfo &device = to.device;
    device.ExtdDevState &= ~DEV_NEXUS_RESET_WANTED;
    if (is_sata(index))
        return PAL_API_ResetDevice(index, path);

    device.DevState &= ~DEV_RESET_WANTED;
    // Checked before enter_reset; a device marked as resetting with nobody to report the end would
    // wait for nothing.
    if (!to.calls.ITNexusReset)
        return PAL_INVALID;
    if (!(device.DevState & DEV_FAILED)) {
        if (device.DevState & DEV_RESETTING)
            return PAL_SUCCESS;
        enter_reset(to);
        device.ExtdDevState &= ~DEV_NEXUS_RESET_FAILED;
    }

    // A path without a handle is treated like a refusal by the port driver, so the device is
    // failed unless it is being removed.
    pal_status result = PAL_NO_SUCH_DEVICE;
    if (to.handle != PAL_NO_HANDLE) {
        interrupts_on unlocked;
        result = to.calls.ITNexusReset(to.root_index, to.handle);
    }
    return result == PAL_SUCCESS ? PAL_SUCCESS : after_refused_reset(index, to, result);
}

pal_status PAL_API_ResetAllPorts(u8 bus)
{
    if (bus != 0)
        return PAL_INVALID;
    // Has to precede the port driver's reset, and happens also when that is refused and the disks
    // are reset one by one.
    handle_adapter_reset(bus);

    interrupts_on unlocked;
    if (PALRoot[bus].CallIn.ResetAllPorts(bus) == PAL_SUCCESS)
        return PAL_SUCCESS;

    for (u32 index = 0; index < PAL_MAX_DEVICES; index++)
        if (pal_device(index).DevPresStatus && !is_management_device(pal_device(index)) && index != PAL_SGPIO_INDEX)
            // A refused reset has that drive failed; the others go on.
            (void)PAL_API_ResetDevice(index, PAL_ACTIVE_PATH);
    PAL_API_RestartAdapter(bus);
    return PAL_SUCCESS;
}

void PAL_API_DeviceResetFailed(u32 index)
{
    pal_evt event = pal_event_for_device(PAL_EVT_RESET_FAILED, index);
    PAL_MGR_SetEvent(&event);
}

void PAL_API_CompleteDeviceTaskMgmt(u8 root_index, pal_handle handle, u32 code)
{
    u32 index;
    {
        // Lookup and state change happen under one lock, so the index can't pass to another device
        // in between.
        interrupts_off lock;
        index = PAL_API_DevHandleToIndex(handle, root_index);
        if (index == PAL_NO_DEVICE || !take_report(index, code))
            return;
    }
    // The restart comes after the lock's scope has ended.
    restart_device(index);
}

void PAL_API_SetDeviceState(u8 root_index, pal_handle handle, u8 code)
{
    PAL_API_CompleteDeviceTaskMgmt(root_index, handle, code);
}

}  // namespace tarvo
