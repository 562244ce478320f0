// Changes of the topology: reported from any context, handled by the PAL_EVENT task.
#include "firmware/ports/pal/pal_events.h"

#include "firmware/base/bit_set.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/hooks.h"
#include "firmware/ports/pal/io_freeze.h"
#include "firmware/ports/pal/links/expander_events.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/ports/pal/waiting_arrivals.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/hooks.h"

#include <utility>

namespace tarvo {

shared<u8> disable_hot_plug_events;
shared<u8> sep_scan_flag;
pal_evt *PALEvtBuff;
shared<u32> PALEvtQWrPtr;
shared<u32> PALEvtQRdPtr;
shared<u32> PAL_Task_started;
shared<u32> PALHotRemovedEventCount;
u8 *hot_plug_buffer;

namespace {

shared<u32> drives_to_fail;  // a bit for each; changed under the global lock

// The events that are only logged, for a host that drives the SAS devices itself. They need no known device.
constexpr struct logged_event {
    u8 type;
    u16 subclass;
    u16 detail;
} PAL_Event_list[] = {
    {PAL_EVT_BAE, 0, 5}, {PAL_EVT_EXPANDER_BROADCAST, 0, 4},
    {13, 0, 0},          {14, 0, 3},
    {15, 0, 1},          {16, 0, 2},
    {17, 0, 6},          {18, 0, 7},
    {19, 0, 8},          {20, 1, 0},
    {21, 1, 1},
};

const logged_event *find_logged_event(u8 type)
{
    for (const logged_event &row : PAL_Event_list)
        if (row.type == type)
            return &row;
    return nullptr;
}

struct named_device {
    u32 index;
    u8 path;

    bool known() const { return index != PAL_NO_DEVICE; }
    PALDeviceInfo &entry() const { return pal_device(index); }
    pal_dev_path_info &path_info() const { return entry().Path[path]; }
};

named_device device_of(const pal_evt &event)
{
    named_device device;
    device.path = PAL_API_DevHandleToPath(event.Handle, event.RootIndex, &device.index);
    return device;
}

u32 next_slot(u32 slot)
{
    return (slot + 1) % PAL_EVENT_RING_SLOTS;
}

u32 slot_before(u32 slot)
{
    return (slot + PAL_EVENT_RING_SLOTS - 1) % PAL_EVENT_RING_SLOTS;
}

// Lets the port driver forget the device, and takes one path or all of them out of the table.
void remove_device(named_device device, u8 paths)
{
    assert_interrupts_off();
    pal_dev_path_info &path = device.path_info();
    pal_root *root = path.PALRootPtr;
    // A port driver refuses only a handle that it has forgotten already.
    (void)root->CallIn.RemoveDevHandle(root, path.Handle.exchange(PAL_NO_HANDLE));
    PAL_MGR_RemoveDevice(device.index, paths, false);
}

// ---- Posting, under the global lock

// The device table is right even if such an event is dropped.
bool only_tells_of_link(u8 type)
{
    return type == PAL_EVT_PHY || type == PAL_EVT_PATH_ADDED || type == PAL_EVT_PATH_REMOVED || find_logged_event(type);
}

bool ring_is_half_full()
{
    return (PALEvtQWrPtr + PAL_EVENT_RING_SLOTS - PALEvtQRdPtr) % PAL_EVENT_RING_SLOTS >= PAL_EVENT_RING_SLOTS / 2;
}

// Returns the copy in the ring, or null. A loose cable may go on for as long as the task is busy, and a full ring is
// the end of the controller, so what would only be logged leaves half of it free.
pal_evt *queue_event(const pal_evt &event, u8 type, u8 flags = 0)
{
    if (only_tells_of_link(type) && ring_is_half_full())
        return nullptr;
    const u32 slot = PALEvtQWrPtr;
    if (next_slot(slot) == PALEvtQRdPtr) {
        LOCKUP(LU_PAL_EVENT_OVERFLOW, 0, nullptr);
        return nullptr;
    }

    pal_evt &queued = PALEvtBuff[slot];
    queued = event;
    queued.Type = type;
    queued.Flags = flags;
    queued.DevBaseInfo = nullptr;
    PALEvtQWrPtr = next_slot(slot);
    if (slot == PALEvtQRdPtr)
        OS_event_flags_set(EVENT_PAL);
    return &queued;
}

// The newest events give their places back, or a loose connector would fill the ring while the task is busy. The one
// at the read position is left to the task, which may be looking at it.
void make_void(pal_evt &queued)
{
    queued.Flags |= PAL_EVT_VOID;
    while (PALEvtQWrPtr != next_slot(PALEvtQRdPtr) && PALEvtBuff[slot_before(PALEvtQWrPtr)].Flags & PAL_EVT_VOID)
        PALEvtQWrPtr = slot_before(PALEvtQWrPtr);
}

void post_arrival(const pal_evt &event)
{
    const u32 index = PAL_MGR_AddDevice(event.DevBaseInfo);
    if (!(PALMGR.Flags & PALMGR_SCAN_DONE) || index == PAL_NO_DEVICE || index == PAL_SGPIO_INDEX)
        return;

    if (pal_device(index).PathsPresent > 1) {
        PALMGR.Flags |= PALMGR_PATHS_CHANGED;
        queue_event(event, PAL_EVT_PATH_ADDED);
    } else if (const named_device device = device_of(event); device.known()) {
        device.path_info().EvtPtr = queue_event(event, PAL_EVT_ARRIVAL);
    }
}

// The expander has lost a path. The drives' own removals will follow, or else they go on over another of its paths.
void freeze_drives_behind(const PALDeviceInfo &expander, pal_handle lost_path)
{
    for (u32 phy = 0; phy < expander.NumPhys; phy++) {
        if (expander.PhytoIndex[phy] >= PAL_TOP_MGMT_INDEX)
            continue;
        PALDeviceInfo &child = pal_device(expander.PhytoIndex[phy]);
        const pal_dev_path_info &path = active_path(child);
        if (child.DevPresStatus && child.Flags & DEV_FLAG_TARGET && !is_management_device(child) &&
            path.ParentHandle == lost_path)
            PAL_API_DeviceForceIoFreeze(path.RootIndex, path.Handle, FREEZE_LINK_DOWN);
    }
}

// The task has yet to see the device arrive. If that was its only path it is simply forgotten, but not which indexes
// a shelf's drives have.
void remove_unseen(named_device device, pal_evt &arrival)
{
    PALDeviceInfo &entry = device.entry();
    if (entry.PathsPresent == 1 && is_expander(entry))
        PAL_API_SavePersistentExpInfo(device.index);
    remove_device(device, device.path);
    if (!entry.PathsPresent)
        return make_void(arrival);

    pal_dev_path_info &other = active_path(entry);
    arrival.Handle = other.Handle;
    arrival.RootIndex = other.RootIndex;
    other.EvtPtr = &arrival;
}

// All drive I/O pauses, so that the volumes know of the loss before they are written again. The task may be busy for
// minutes with a disk that is slow to come up, and then the Heartbeat task tells them.
void pause_drive_io(u32 departed)
{
    IoPathVars.driver_disabled = 1;
    if (PALEvtQRdPtr == PALEvtQWrPtr)
        return;
    drives_to_fail |= drive_bit(departed);
    OS_event_flags_set(EVENT_HEARTBEAT);
}

void post_removal(pal_evt &event, named_device device)
{
    if (pal_evt *arrival = std::exchange(device.path_info().EvtPtr, nullptr))
        return remove_unseen(device, *arrival);

    if (device.entry().PathsPresent > 1) {
        if (is_expander(device.entry()))
            freeze_drives_behind(device.entry(), event.Handle);
        handle_device_path_hot_removal(&event);
        queue_event(event, PAL_EVT_PATH_REMOVED);
        return PAL_MGR_RemoveDevice(device.index, device.path, false);
    }

    const bool counted = !disable_hot_plug_events;
    if (counted) {
        PALHotRemovedEventCount++;
        if (PAL_Task_started)
            pause_drive_io(device.index);
    }
    queue_event(event, PAL_EVT_REMOVAL, counted ? PAL_EVT_COUNTED : 0);
    PAL_API_DeviceForceIoUnfreeze(event.RootIndex, event.Handle);
}

// ---- Handling, in the task

void wait_for_predecessor(u32 index)
{
    if (const u32 outstanding = pdd[index].pdd_outstanding)
        UART_Print(0, "Waiting for %u outstanding req on D%03u to be aborted\n", outstanding, index);

    // The port driver gives them back, or their time-outs have them aborted.
    wait_without_limit([=] { return pdd[index].pdd_outstanding == 0 || threads_should_stop; });
}

// Returns the index at which the device stays.
u32 take_persistent_index(named_device device)
{
    interrupts_off lock;
    const u32 persistent = device.entry().PersistentIndex;

    // A device that lives there now won't make way, and its requests may never end.
    if (!device.entry().PersistPosBusy || pal_device(persistent).DevPresStatus)
        return device.index;
    {
        interrupts_on unlocked;
        wait_for_predecessor(persistent);
    }
    return PAL_MGR_MoveToPersistentIndex(device.index, device.path);
}

void handle_arrival(named_device device)
{
    const drive_parms &parms = drive_params[device.index];
    const bool already_up = parms.drive_present || parms.non_disk_device_present;
    u32 index = device.index;
    if (device.entry().PathsPresent < 2 || !already_up) {
        index = take_persistent_index(device);
        if (pal_device(index).PathsPresent)
            handle_device_hot_plug(index);
    }
    if (is_management_device(pal_device(index)))
        PALMGR.Flags |= PALMGR_CABLING_CHANGED;
}

void handle_removal(const pal_evt &event, named_device device)
{
    constexpr u32 QUIET_LIMIT_TICKS = 299;
    const auto busy = [&] {
        return device.entry().DevState & (DEV_RESETTING | DEV_ABORTING_TASK_SET) || pdd[device.index].pdd_outstanding;
    };

    handle_device_hot_removal(device.index, device.path);

    // The device is gone, whether or not it becomes quiet.
    (void)wait_until([&] { return !busy(); }, QUIET_LIMIT_TICKS);

    // The entry may have been moved meanwhile, or given to another device by a new scan.
    interrupts_off lock;
    device = device_of(event);
    if (!device.known())
        return;
    remove_device(device, PAL_ALL_PATHS);
    if (is_management_device(device.entry()))
        PALMGR.Flags |= PALMGR_CABLING_CHANGED;
}

void handle_phy_event(const pal_evt &event, named_device expander)
{
    const auto [phy, code] = event.EventSpecific.phy;
    if (code == PHY_EVENT_LINK_DOWN && !(expander.entry().DevState & DEV_REMOVED))
        check_expander_phy_status(expander.index, phy);
    _log_event(EVENT_EXPANDER_LINK_DOWN.with_detail(code), drive_params[expander.index].box_index, expander.index, phy);
}

void resume_drive_io()
{
    if (!IoPathVars.driver_disabled.exchange(0))
        return;
    interrupts_on unlocked;
    for (u32 adapter = 0; adapter < PALMGR.PALRootCount; adapter++)
        restart_adapter(adapter);
}

void log_only(const pal_evt &event)
{
    const logged_event *row = find_logged_event(event.Type);
    if (!row)
        UART_Print(0, "Unhandled PAL Event 0x%X\n", event.Type);
    else if (is_ssp_initiator_mode())
        _log_event({EVENT_CLASS_BROADCAST, row->subclass, row->detail});
}

void handle_event(pal_evt &event, named_device device)
{
    pal_root &root = PALRoot[event.RootIndex];
    const auto &path = event.EventSpecific.path;
    switch (event.Type) {
    case PAL_EVT_ARRIVAL:
        return handle_arrival(device);
    case PAL_EVT_REMOVAL:
        return handle_removal(event, device);
    case PAL_EVT_PORT_CHANGE:
        // What the scan finds arrives as events; a refused one finds nothing.
        (void)root.CallIn.ScanPort(&root, event.RootIndex, &event.EventSpecific);
        return;
    case PAL_EVT_PATH_REMOVED:
        return _log_event(EVENT_DRIVE_PATH_REMOVED, path.device, 1, 1, path.box_and_bay, path.number);
    case PAL_EVT_PATH_REMOVAL:
        handle_device_path_hot_removal(&event);
        return;
    case PAL_EVT_RESET_FAILED:
        return fail_drive(device.index, nullptr, FAIL_REPORTED_BY_PORT);
    case PAL_EVT_BAE:
        handle_device_bae(&event);
        return log_only(event);
    case PAL_EVT_PHY:
        return handle_phy_event(event, device);
    case PAL_EVT_PATH_ADDED:
        return ses_update_enclosure_drive_presentmap(device.index, ENCLOSURE_DEVICE_ADDED);
    default:
        return log_only(event);
    }
}

// Whether the event is still to be handled. After this a removal can no longer make it void.
bool accept_event(const pal_evt &queued, named_device device)
{
    assert_interrupts_off();
    if (device.known() && device.path_info().EvtPtr == &queued)
        device.path_info().EvtPtr = nullptr;

    if (const u8 suspension = disable_hot_plug_events) {
        if (suspension & HOT_PLUG_SUSPENDED)
            disable_hot_plug_events |= HOT_PLUG_EVENT_DROPPED;
        sep_scan_flag = 0;
        return false;
    }
    const bool needs_device = queued.Type != PAL_EVT_PATH_REMOVED && !find_logged_event(queued.Type);
    return !(queued.Flags & PAL_EVT_VOID) && (device.known() || !needs_device);
}

// False when the ring is empty.
bool handle_next_event()
{
    interrupts_off lock;
    if (PALEvtQRdPtr == PALEvtQWrPtr)
        return false;

    pal_evt event = PALEvtBuff[PALEvtQRdPtr];
    const named_device device = device_of(event);
    if (accept_event(PALEvtBuff[PALEvtQRdPtr], device)) {
        interrupts_on unlocked;
        handle_event(event, device);
    }

    // Devices that have waited for room arrive while the ring still holds this event: whoever waits for the end of all
    // changes waits for an empty ring.
    if (next_slot(PALEvtQRdPtr) == PALEvtQWrPtr)
        post_waiting_arrivals();
    PALEvtQRdPtr = next_slot(PALEvtQRdPtr);

    // The removal has paused all drive I/O, which goes on from here even if the event was dropped.
    if (event.Flags & PAL_EVT_COUNTED && --PALHotRemovedEventCount == 0)
        resume_drive_io();
    return true;
}

}  // namespace

void PAL_MGR_SetEvent(pal_evt *event)
{
    interrupts_off lock;
    if (const named_device named = device_of(*event); named.known())
        check_device_iofreeze_timeout(named.index);

    // check_device_iofreeze_timeout() may have given the lock up to restart the device, so that is looked up again.
    const named_device device = device_of(*event);
    const bool is_drive = device.known() && !is_management_device(device.entry());
    switch (event->Type) {
    case PAL_EVT_ARRIVAL:
        post_arrival(*event);
        break;
    case PAL_EVT_REMOVAL:
        if (device.known())
            post_removal(*event, device);
        else
            forget_waiting_device(event->RootIndex, event->Handle);
        break;
    case PAL_EVT_BAE:
        if (PALMGR.SplEventFilter & PALMGR_ADMIT_BAE)
            queue_event(*event, event->Type);
        break;
    case PAL_EVT_FREEZE:
        if (is_drive)
            PAL_API_DeviceForceIoFreeze(event->RootIndex, event->Handle, FREEZE_BY_EVENT);
        break;
    case PAL_EVT_UNFREEZE:
        if (is_drive)
            PAL_API_DeviceForceIoUnfreeze(event->RootIndex, event->Handle);
        break;
    case PAL_EVT_EXPANDER_BROADCAST:
        if (device.known())
            PAL_API_BroadcastExpander(event, device.index);
        if (is_ssp_initiator_mode())
            queue_event(*event, event->Type);
        break;
    default:
        queue_event(*event, event->Type);
    }
}

void fail_drives_that_have_left()
{
    if (drives_to_fail == 0)
        return;

    // One that leaves while it is brought up is left to the task that does so: its commands end at once. By now that
    // task may have handled the removal, and another disk be in the bay.
    interrupts_off lock;
    for (unsigned drive : bits_in(drives_to_fail.exchange(0)))
        if (drive_params[drive].drive_present && (pal_device(drive).DevState & DEV_REMOVED) && !is_arriving(drive))
            fail_drive(drive, nullptr, FAIL_HOT_REMOVED);
    resume_drive_io();
}

void PAL_MGR_AnnounceDevice(u32 index)
{
    interrupts_off lock;
    pal_device(index).DevState &= ~DEV_FAILED;  // that was its predecessor
    const pal_evt event = pal_event_for_device(PAL_EVT_ARRIVAL, index);
    if (const named_device device = device_of(event); device.known())
        device.path_info().EvtPtr = queue_event(event, PAL_EVT_ARRIVAL);
}

bool is_arriving(u32 index)
{
    interrupts_off lock;
    for (u32 slot = PALEvtQRdPtr; slot != PALEvtQWrPtr; slot = next_slot(slot))
        if (PALEvtBuff[slot].Type == PAL_EVT_ARRIVAL && device_of(PALEvtBuff[slot]).index == index)
            return true;
    return false;
}

pal_evt pal_event_for_device(u8 type, u32 index)
{
    const pal_dev_path_info &path = active_path(pal_device(index));
    pal_evt event = {};
    event.Type = type;
    event.RootIndex = path.RootIndex;
    event.Handle = path.Handle;
    return event;
}

void PAL_Event_Task()
{
    PAL_Task_started = 1;
    while (!thread_exit())
        if (!handle_next_event())
            OS_event_flags_get(EVENT_PAL);
}

}  // namespace tarvo
