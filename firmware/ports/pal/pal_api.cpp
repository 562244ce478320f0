// Starting, scanning and stopping the roots, and the operations that concern a whole adapter.
#include "firmware/ports/pal/pal_api.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/drives/hooks.h"
#include "firmware/entry_points.h"
#include "firmware/ports/pal/pal_callouts.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/ports/pal/pal_services.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/request_dump.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

// Brings the port drivers up and gives the rest of the firmware one set of calls for all roots.
// PAL_API_Init prepares a root and runs its driver's init routine, and it must have done so before
// PAL_API_ScanDevices configures and scans the roots. Later calls go through the function pointers
// in the root's CallIn, some of which may be null. Failure is kept in AdapterState, which the scan
// and the restart both respect.
pal_root PALRoot[PAL_MAX_ROOTS];
// One for each root, in seconds. PAL_API_RestartAdapter shortens or clears it.
shared<u8> bus_reset_delay_counter[PAL_MAX_ROOTS];

namespace {

std::span<pal_root> roots()
{
    return {PALRoot, PALMGR.PALRootCount};
}

// A driver without PLConfig needs no configuration and counts as configured. A partly applied one
// fails the scan just as a refused one does, and the settings are dumped in both cases.
bool configure_port_layer(pal_root &root)
{
    if (!root.CallIn.PLConfig)
        return true;

    PAL_CONFIG config = {.version = 1, .ssp_initiator = is_ssp_initiator_mode()};
    const u32 result = root.CallIn.PLConfig(&config);
    if (result == PAL_FAILURE)
        sob_error("PL configuration for PAL_ROOT[%u] failed.  PAL_CONFIG:\n", root.RootIndex);
    else if (result == PAL_INVALID)
        sob_error("PL configuration for PAL_ROOT[%u] invalid.  Some settings may not have been applied\n",
                  root.RootIndex);
    else
        return true;

    print_raw("", reinterpret_cast<const u8 *>(&config), sizeof(config));
    UART_Print(0, "\n");
    return false;
}

bool scan_root(pal_root &root)
{
    // A root that is left out on purpose must not make the whole scan fail, unlike a failed
    // adapter, whose driver isn't called.
    if (root.Flags & ROOT_DISCOVERY_DISABLED)
        return true;
    return root.AdapterState != ADAPTER_FAILED && root.CallIn.ScanDevice(&root) == PAL_SUCCESS;
}

void enter_controller_into_table()
{
    interrupts_off lock;
    PALDeviceInfo &controller = pal_device(PAL_CONTROLLER_INDEX);
    controller.DeviceType = PAL_DEV_THIS_CONTROLLER;
    // The count and the bit map must agree: one path, number 0.
    controller.PathsPresent = 1;
    controller.PathPresentMap = 1;
    controller.Path[0].PALRootPtr = &PALRoot[0];
    controller.Path[0].RootIndex = 0;
    controller.Path[0].Handle = PAL_NO_HANDLE;  // 0 could be a disk's
    PALRoot[0].DevIndex = PAL_CONTROLLER_INDEX;
    drive_params[PAL_CONTROLLER_INDEX].box_index = NO_BOX;
    drive_params[PAL_CONTROLLER_INDEX].phys_bay_in_box = 0;
}

pal_handle sgpio_handle()
{
    const PALDeviceInfo &device = pal_device(PAL_SGPIO_INDEX);
    return device.DeviceType == PAL_DEV_SGPIO ? device.Path[0].Handle.get() : PAL_NO_HANDLE;
}

void wait_for_missed_devices()
{
    constexpr u32 SETTLE_TICKS = 500;
    constexpr u32 POLL_LIMIT_TICKS = 999;
    const auto suspects = [](const pal_root &root) { return root.Flags.has(ROOT_MISSED_DEVICES); };
    const auto misses = [](const pal_root &root) { return root.DiscoveryMissedDevices != 0; };
    // Without a suspicious root the start isn't delayed at all. Otherwise it takes at least 500
    // ticks, and the poll may add 999 more.
    if (std::ranges::none_of(roots(), suspects))
        return;

    UART_Print(0, "Workaround: waiting for devices that might have been missed during discovery... \n");
    OS_sleep(SETTLE_TICKS);

    // What is still missing then is reported below.
    (void)wait_until([&] { return std::ranges::none_of(roots(), misses); }, POLL_LIMIT_TICKS);

    for (pal_root &root : roots()) {
        // Cleared even where devices are still missing, so that a later scan doesn't wait for them
        // again.
        root.Flags &= ~ROOT_MISSED_DEVICES;
        if (const u8 missed = root.DiscoveryMissedDevices)
            UART_Print(0, "Adapter %u discovery missed %u devices!\n", root.RootIndex, missed);
    }
}

// A root has no operations until it has been initialised, and a failed start-up is undone all the same.
void call_unlocked(void (*operation)(u8), u8 root_index)
{
    // Lasts until the function returns, so the driver's operation runs wholly without the lock.
    interrupts_on unlocked;
    if (operation)
        operation(root_index);
}

}  // namespace

pal_status PAL_API_Init(u8 root_index, void *register_window)
{
    pal_root &root = PALRoot[root_index];
    PALMGR.PALRootPtr = &PALRoot[0];
    root.MemBaseAddr = register_window;
    root.PALMGR = &PALMGR;
    root.RootIndex = root_index;
    memcpy(root.WWN, get_board_wwid(), sizeof(root.WWN));
    // Gives each root an address of its own: root 0 keeps the board's, and the next ones follow at
    // steps of PAL_MAX_CTLR_PHYS. Only the last byte changes, without a carry.
    root.WWN[PAL_WWN_BYTES - 1] += static_cast<u8>(PAL_MAX_CTLR_PHYS * root_index);
    root.CallOut = firmware_call_outs();
    // The init routine gets a root whose call-outs are set and a device table that exists, so both
    // steps come before it.
    PAL_CO_Init(&root);

    root.init_routine = get_swr_pal_init(root_index);
    if (!root.init_routine)
        return PAL_FAILURE;
    root.init_routine(&root);

    // Written after the init routine, so the board's limits replace whatever it has put there.
    root.MinSupportedLinkRate = board_get_min_sas_link_rate();
    root.MaxSupportedLinkRate = board_get_max_sas_link_rate();
    return PAL_SUCCESS;
}

pal_status PAL_API_ScanDevices()
{
    interrupts_on unlocked;
    // Every root is configured before the first is scanned, and the first failure ends the work.
    // PALMGR_SCAN_DONE then stays unset.
    if (!std::ranges::all_of(roots(), configure_port_layer) || !std::ranges::all_of(roots(), scan_root))
        return PAL_FAILURE;

    enter_controller_into_table();
    // The drives work without their SGPIO device.
    (void)PALRoot[0].CallIn.ScanUpdateSGPIO(&PALRoot[0], sgpio_handle());
    wait_for_missed_devices();
    // Until this is set, post_arrival() enters devices in the table without queueing an event, so
    // it comes after the wait for latecomers.
    PALMGR.Flags |= PALMGR_SCAN_DONE;
    return PAL_SUCCESS;
}

// Must precede the scan to have an effect on it. An index beyond the roots in use is ignored.
void PAL_API_DisableDiscovery(u8 root_index)
{
    if (root_index < PALMGR.PALRootCount)
        PALRoot[root_index].Flags |= ROOT_DISCOVERY_DISABLED;
}

bool PAL_LISR(u8 root_index, u32 vector)
{
    pal_root &root = PALRoot[root_index];
    // An interrupt that comes before the driver has supplied its handler is reported as not
    // handled.
    return root.CallIn.HwInterrupt ? root.CallIn.HwInterrupt(&root, vector) : false;
}

void PAL_API_ShutdownAdapter(u8 root_index)
{
    assert_task_context();
    call_unlocked(PALRoot[root_index].CallIn.ShutdownAdapter, root_index);
}

void PAL_API_DisableAdapter(u8 root_index)
{
    assert_task_context();
    call_unlocked(PALRoot[root_index].CallIn.DisableAdapter, root_index);
}

void PAL_API_EnableAdapter(u8 root_index)
{
    assert_task_context();
    call_unlocked(PALRoot[root_index].CallIn.EnableAdapter, root_index);
}

pal_status PAL_API_ResetChip(u8 root_index)
{
    return PALRoot[root_index].CallIn.SoftResetChip(root_index);
}

pal_status PAL_API_DumpAdapterInfo(u8 root_index)
{
    const auto dump = root_index < PAL_MAX_ROOTS ? PALRoot[root_index].CallIn.DumpAdapterInfo : nullptr;
    // The driver's operation returns 0 for success. A bad index or a missing operation gives
    // PAL_FAILURE.
    return dump && dump(root_index) == 0 ? PAL_SUCCESS : PAL_FAILURE;
}

void PAL_API_OneSecTimer(u8 root_index)
{
    PALRoot[root_index].CallIn.OneSecTimer(root_index);
}

void PAL_API_PLEventHandler(u8 root_index)
{
    PALRoot[root_index].CallIn.PLEventHandler(root_index);
}

pal_status PAL_API_ResetPort()
{
    return PAL_INVALID;
}

void PAL_API_FailAdapter(u8 root_index)
{
    PALRoot[root_index].AdapterState = ADAPTER_FAILED;
    UART_Print(0, "Adapter %u Failed !!!\n", root_index);
    for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
        const drive_parms &parms = drive_params[drive];
        // Only the active path counts: a drive that is currently reached over another root is
        // spared. Empty entries are skipped.
        if (active_path(pal_device(drive)).RootIndex == root_index &&
            (parms.drive_present || parms.non_disk_device_present))
            fail_drive(drive, nullptr, FAIL_ADAPTER);
    }
}

void PAL_API_RestartAdapter(u8 root_index)
{
    // A reset begins with a rest of eight seconds, of which three are waived when the adapter is quick about it.
    constexpr u8 FULL_DELAY_S = 8;
    constexpr u8 WAIVED_S = 3;

    interrupts_off lock;
    pal_root &root = PALRoot[root_index];
    // A failed adapter stays failed, even if its reset ends well.
    if (root.AdapterState != ADAPTER_FAILED)
        root.AdapterState = ADAPTER_RUNNING;
    root.Flags |= ROOT_RESTARTED;

    shared<u8> &delay = bus_reset_delay_counter[root_index];
    // With commands outstanding the delay is left alone. Otherwise 8 becomes 5 and 4 becomes 1,
    // while 3 or less, or a value above 8, becomes 0 and recovery starts at once.
    if (const u32 outstanding = IoPathVars.physicals_outstanding) {
        UART_Print(0, "Adapter %u Bus Reset completed, cmds=%u\n", root_index, outstanding);
    } else if (delay > WAIVED_S && delay <= FULL_DELAY_S) {
        delay -= WAIVED_S;
    } else {
        delay = 0;
        start_reset_recovery(root_index);
    }
}

u32 PAL_API_GetAccelAccess(u32 index)
{
    return 0;
}

u32 PAL_API_GetAllAccelPathIoCount(u32 unit)
{
    return 0;
}

u32 PAL_API_AccelIORcvd()
{
    return 0;
}

// Needs task context, which PAL_API_ShutdownAdapter asserts for each root.
void tarvo_shutdown_adapter()
{
    for (u8 chip = 0; chip < PALMGR_init.PALRootCount; chip++)
        PAL_API_ShutdownAdapter(chip);
}

}  // namespace tarvo
