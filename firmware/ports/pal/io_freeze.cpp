// Holding a device's I/O back for a while, and choosing the path it takes.
#include "firmware/ports/pal/io_freeze.h"

#include <bit>

#include "firmware/ports/pal/task_management.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Shared by all devices, so that they spread over their paths.
u8 lastUsedPath;

// The freeze is asked for by the path's root and handle but recorded on the device that owns them,
// so it holds the device's I/O on all its paths.
void freeze_on(const pal_dev_path_info &path, extended_state_flags reasons)
{
    PAL_API_DeviceForceIoFreeze(path.RootIndex, path.Handle, reasons);
}

void release_on(const pal_dev_path_info &path)
{
    PAL_API_DeviceForceIoUnfreeze(path.RootIndex, path.Handle);
}

// Whether an expander on the way to the controller, or the device itself, is reconfiguring itself.
bool path_is_blocked(const PALDeviceInfo &device, u8 path)
{
    // Starts with the device itself, so an expander in RF mode counts as blocked on each of its
    // own paths. `path` is checked before it indexes Path, and the hop limit ends the walk should
    // parents ever form a ring.
    const PALDeviceInfo *hop = &device;
    for (u32 hops = 0; hops < PAL_MAX_DEVICES && path < PAL_MAX_PATHS; hops++) {
        if (hop->Flags & DEV_FLAG_IN_RF_MODE)
            return true;
        const pal_dev_path_info &up = hop->Path[path];
        if (!has_parent_expander(up))
            break;
        hop = &pal_device(up.ParentDevIndex);
        // The parent has a path numbering of its own, so the walk goes on with the number by which
        // the parent reaches the controller.
        path = up.ParentPath;
    }
    return false;
}

// A bit for each path.
u32 blocked_paths(const PALDeviceInfo &device)
{
    u32 blocked = 0;
    // An absent path gives 0, just like a usable one. With paths 0 and 1 present and only 1
    // blocked, the result is binary 10.
    for (u8 path = 0; path < PAL_MAX_PATHS; path++)
        blocked |= u32{path_is_present(device, path) && path_is_blocked(device, path)} << path;
    return blocked;
}

// PAL_NO_DEVICE also for a known handle that belongs to something other than an expander.
u32 expander_with_handle(u8 root_index, pal_handle handle)
{
    const u32 index = PAL_API_DevHandleToIndex(handle, root_index);
    return index != PAL_NO_DEVICE && is_expander(pal_device(index)) ? index : PAL_NO_DEVICE;
}

bool path_is_usable(const PALDeviceInfo &device, u8 path)
{
    return path_is_present(device, path) && !path_is_blocked(device, path);
}

// A blocked path only when there is no other.
u8 next_path_in_turn(const PALDeviceInfo &device)
{
    // At least one path must be present, or the search below would never end. The caller comes
    // here only with two or more.
    bool any_usable = false;
    for (u8 path = 0; path < PAL_MAX_PATHS; path++)
        any_usable |= path_is_usable(device, path);
    // Steps on before it tests, so the path handed out last, perhaps to another device, is tried
    // again only after all the others.
    do
        lastUsedPath = static_cast<u8>((lastUsedPath + 1) % PAL_MAX_PATHS);
    while (any_usable ? !path_is_usable(device, lastUsedPath) : !path_is_present(device, lastUsedPath));
    return lastUsedPath;
}

// A SATA drive serves one initiator port until it is reset.
bool end_affiliation(u32 index)
{
    // The reset goes out on the active path, so this has to run before ActivePath is changed.
    // False tells the caller to leave the path as it is.
    if (PAL_API_ResetDevice(index, PAL_ACTIVE_PATH) == PAL_SUCCESS)
        return true;
    sob_alert("SATA D%03u reset failed on affiliation change, cmds=%u, locking up\n", index,
              pdd[index].pdd_outstanding.get());
    LOCKUP(LU_SMGR_RESET_TARGET_ERROR, 0, nullptr);
    return false;
}

}  // namespace

void PAL_API_DeviceForceIoFreeze(u8 root_index, pal_handle handle, extended_state_flags reasons)
{
    interrupts_off lock;
    const u32 index = PAL_API_DevHandleToIndex(handle, root_index);
    if (index == PAL_NO_DEVICE)
        return;
    // Adds to the reasons already set. They must stand before the task management below is told of
    // the freeze.
    pal_device(index).ExtdDevState |= reasons;
    PAL_API_CompleteDeviceTaskMgmt(root_index, handle, TM_FREEZE);
}

void PAL_API_DeviceForceIoUnfreeze(u8 root_index, pal_handle handle)
{
    interrupts_off lock;
    const u32 index = PAL_API_DevHandleToIndex(handle, root_index);
    if (index == PAL_NO_DEVICE)
        return;
    PALDeviceInfo &device = pal_device(index);
    // The holding reasons go at once. FREEZE_RF_MODE stays while the active path is still blocked,
    // unless the device has been removed, since no path is then worth waiting for.
    device.ExtdDevState &= ~FREEZE_HOLDING_REASONS;
    if (path_is_usable(device, device.ActivePath) || device.DevState & DEV_REMOVED)
        device.ExtdDevState &= ~FREEZE_RF_MODE;
    PAL_API_CompleteDeviceTaskMgmt(root_index, handle, TM_UNFREEZE);
}

void PAL_API_ExpanderForceIoFreeze(u8 root_index, pal_handle handle, extended_state_flags reasons)
{
    interrupts_off lock;
    const u32 expander = expander_with_handle(root_index, handle);
    if (expander == PAL_NO_DEVICE)
        return;

    // Must precede the loop: path_is_blocked() finds the devices behind this expander by this
    // flag.
    pal_device(expander).Flags |= DEV_FLAG_IN_RF_MODE;
    for (u32 index = 0; index < PAL_MAX_DEVICES; index++) {
        PALDeviceInfo &device = pal_device(index);
        // Devices whose active path avoids the expander are left alone, and so are those that
        // already have one of the reasons, so a repeated report halts and prints nothing twice.
        if (!device.DevPresStatus || !path_is_blocked(device, device.ActivePath) || device.ExtdDevState & reasons)
            continue;
        PAL_API_DeviceSwapActivePath(index, reasons);
        // None of the reasons was set before the swap, so one that is set now means that no other
        // path was found.
        if (index != expander && device.ExtdDevState & reasons)
            UART_Print(0, "D%03u parent entering %s - halting IO\n", index, is_expander(device) ? "RF mode" : "freeze");
    }
}

void PAL_API_ExpanderForceIoUnFreeze(u8 root_index, pal_handle handle)
{
    interrupts_off lock;
    const u32 expander = expander_with_handle(root_index, handle);
    if (expander == PAL_NO_DEVICE)
        return;

    // Taken before the flag is cleared, as only the difference between before and after shows
    // which paths this expander was blocking.
    u32 were_blocked[PAL_MAX_DEVICES];
    for (u32 index = 0; index < PAL_MAX_DEVICES; index++)
        were_blocked[index] = blocked_paths(pal_device(index));
    pal_device(expander).Flags &= ~DEV_FLAG_IN_RF_MODE;

    // A release can give the global lock up, so what is blocked is looked up for each device in its turn.
    for (u32 index = 0; index < PAL_MAX_DEVICES; index++) {
        PALDeviceInfo &device = pal_device(index);
        // If paths 0 and 1 were blocked (binary 11) and another expander still blocks path 1
        // (binary 10), freed is binary 01.
        const u32 freed = were_blocked[index] & ~blocked_paths(device);
        if (!device.DevPresStatus || freed == 0)
            continue;

        // The active path isn't among those freed, but another is usable now, so the I/O moves
        // there. In the example a device active on path 1 goes to path 0.
        if (!(freed >> device.ActivePath & 1))
            PAL_API_DeviceSwapActivePath(index, FREEZE_RF_MODE);
        // The swap changes only the path, so a device frozen earlier still has its bit and needs
        // the release. One that had moved to another path in time was never frozen.
        if (!(device.ExtdDevState & FREEZE_RF_MODE))
            continue;
        if (index != expander)
            UART_Print(0, "D%03u parent exiting %s - resuming IO\n", index, is_expander(device) ? "RF mode" : "freeze");
        release_on(active_path(device));
    }
}

void check_device_iofreeze_timeout(u32 index)
{
    interrupts_off lock;
    PALDeviceInfo &device = pal_device(index);
    if (!device.DevPresStatus || (device.DevState & (DEV_REMOVED | DEV_FROZEN)) != DEV_FROZEN)
        return;
    // A count of 3 returns at 2 and at 1, and goes on at the third call. A count of 0 goes on at
    // once and isn't decremented, so it can't wrap.
    if (device.ioFreezeCountdown && --device.ioFreezeCountdown)
        return;
    // The count stays at 0, so each later call looks again and releases the device as soon as its
    // path is usable.
    if (device.ExtdDevState & FREEZE_RF_MODE && !path_is_usable(device, device.ActivePath))
        return;

    if (device.ExtdDevState & (FREEZE_LINK_DOWN | FREEZE_BY_EVENT))
        UART_Print(
            0, "IO_FREEZE timeout on D%03u DevType=%u DevState=0x%X extDevState=0x%08X flags=0x%02X addFlags=0x%08X\n",
            index, device.DeviceType.get(), device.DevState.get().bits, device.ExtdDevState.get().bits,
            PALMGR.Flags.get().bits, PALMGR.AddnlFlags.get().bits);
    release_on(active_path(device));
}

// Ends by making the device's freeze fit the chosen path: frozen if that is blocked, released if
// not, except while a reset is running or wanted.
void PAL_API_SetDeviceActivePath(u32 index)
{
    interrupts_off lock;
    PALDeviceInfo &device = pal_device(index);
    // With one path there is no choice: a map of binary 10 gives path 1. With none the number
    // falls back to 0, which keeps it a valid index.
    if (device.PathsPresent < 2) {
        device.ActivePath = static_cast<u8>(device.PathsPresent ? std::countr_zero(device.PathPresentMap.get()) : 0);
    } else {
        const u8 path = next_path_in_turn(device);
        // Only a SATA drive that is leaving a path that still works needs the reset, and only once
        // the first scan is done.
        const bool affiliated = device.DeviceType == PAL_DEV_SATA && PALMGR.Flags & PALMGR_SCAN_DONE &&
                                path_is_usable(device, device.ActivePath);
        if (path != device.ActivePath && affiliated && !end_affiliation(index))
            return;

        // The reset gives the global lock up. If the path has gone meanwhile, its removal has chosen another.
        if (path_is_present(device, path))
            device.ActivePath = path;
    }

    // The end of the expander's RF mode releases the device.
    if (path_is_present(device, device.ActivePath) && !path_is_usable(device, device.ActivePath))
        freeze_on(active_path(device), FREEZE_RF_MODE);
    else if ((device.DevState & (DEV_FROZEN | DEV_RESETTING | DEV_RESET_WANTED)) == DEV_FROZEN)
        release_on(active_path(device));
}

// Takes the lowest-numbered usable path. The active one is passed over even if it is usable, so
// call this only to leave it. Freeze reasons already set are not withdrawn by a successful move.
void PAL_API_DeviceSwapActivePath(u32 index, extended_state_flags reasons)
{
    interrupts_off lock;
    PALDeviceInfo &device = pal_device(index);
    for (u8 path = 0; path < PAL_MAX_PATHS; path++) {
        if (path != device.ActivePath && path_is_usable(device, path)) {
            device.ActivePath = path;
            return;
        }
    }
    // ActivePath is unchanged here, so the device waits on the path it had.
    freeze_on(active_path(device), reasons);
}

}  // namespace tarvo
