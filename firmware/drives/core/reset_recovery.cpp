// Bringing an adapter's drives back after a bus reset.
#include "firmware/drives/core/reset_recovery.h"

#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/timeouts.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

shared<u8> bus_reset_retry_counter;
logical_request *bus_reset_recovery_logical;

namespace {

constexpr u8 RESET_DELAY_S = 8;

u32 adapter_of(u32 drive)
{
    return pal_device(drive).Path[PAL_API_GetDevicePath(drive)].RootIndex;
}

bool needs_test(u32 drive)
{
    return pdd[drive].recovery_request && (drive_params[drive].drive_present || pdd[drive].pdd_queued != 0) &&
           (pal_device(drive).Flags & DEV_FLAG_TARGET);
}

void send_test(u32 drive)
{
    internal_cmd test{.op = SCSI_TEST_UNIT_READY,
                      .drive = static_cast<u16>(drive),
                      .logical = bus_reset_recovery_logical,
                      .physical = pdd[drive].recovery_request};
    ++bus_reset_recovery_logical->physical_count;
    // The answer comes to `reset_recovery_request_complete`.
    (void)internal_command(&test);
}

}  // namespace

void adapter_restart_init()
{
    bus_reset_recovery_logical = alloc_logical_request();
    bus_reset_recovery_logical->physical_count = 0;
    for (physical_drive_data &drive : pdd) {
        drive.recovery_request = alloc_physical_startup();
        drive.recovery_request->reset_count = 0;
    }
}

void handle_adapter_reset(u32 adapter)
{
    interrupts_off lock;
    PALRoot[adapter].AdapterState = ADAPTER_RESETTING;
    bus_reset_delay_counter[adapter] = RESET_DELAY_S;
    IoPathVars.reset_recovery_active = true;

    for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
        if (adapter_of(drive) != adapter)
            continue;
        // A drive that has left is not brought back: whatever answers in its place may be another.
        if (!(pal_device(drive).DevState & DEV_FAILED))
            pal_device(drive).DevState &= DEV_REMOVED;
        if (drive_params[drive].drive_present)
            pdd[drive].reset_seen = true;
    }

    spin_guard guard(preq_timeout_Lock);
    for (preq_struct *preq : IoPathVars.outstanding_physicals)
        if (preq->bus_id == adapter)
            preq->bus_resets_occurred++;
}

void start_reset_recovery(u32 adapter)
{
    if (PALRoot[adapter].Flags & ROOT_RESTART_WITHOUT_TESTS) {
        PALRoot[adapter].Flags &= ~ROOT_RESTART_WITHOUT_TESTS;
        IoPathVars.reset_recovery_active = false;
        restart_adapter(adapter);
        return;
    }

    bus_reset_recovery_logical->request_type = RT_RESET_RECOVERY;

    // Set `reset_check_pending` on all drives before the first test goes out. Otherwise its answer could find none
    // pending and end the recovery. A drive on which it is set already still has its one `recovery_request` queued from
    // an earlier reset, and gets no second test.
    bool to_test[MAX_DRIVES];
    for (u32 drive = 0; drive < MAX_DRIVES; drive++)
        to_test[drive] =
            adapter_of(drive) == adapter && needs_test(drive) && !pdd[drive].reset_check_pending.exchange(true);

    for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
        if (to_test[drive]) {
            send_test(drive);
        } else if (adapter_of(drive) == adapter) {
            if (!pdd[drive].reset_check_pending)
                pdd[drive].recovery_request->reset_count = 0;
            restart_device(drive);
        }
    }
    check_reset_recovery_complete();
}

bool reset_recovery_requests_pending(u32 adapter)
{
    for (u32 drive = 0; drive < MAX_DRIVES; drive++)
        if (pdd[drive].reset_check_pending && adapter_of(drive) == adapter)
            return true;
    return false;
}

void check_reset_recovery_complete()
{
    interrupts_off lock;
    for (u32 adapter = 0; adapter < PALMGR.PALRootCount; adapter++)
        if (bus_reset_delay_counter[adapter] != 0 || reset_recovery_requests_pending(adapter))
            return;
    IoPathVars.reset_recovery_active = false;
}

void restart_device(u32 drive)
{
    if (bus_reset_delay_counter[adapter_of(drive)] != 0 || pdd[drive].pdd_outstanding != 0)
        return;
    while (elevator_submit(drive) == QDR_ACCEPTED) {
    }
}

void restart_adapter(u32 adapter)
{
    for (u32 drive = 0; drive < MAX_DRIVES; drive++)
        if (adapter_of(drive) == adapter)
            restart_device(drive);
}

}  // namespace tarvo
