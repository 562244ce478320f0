// What the drive request path shares: its start-up, the CDB of a transfer, and emptying a drive that has failed.
#include "firmware/drives/core/request_core.h"

#include "firmware/drives/core/complete_task.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/drives/core/timeouts.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/hooks.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

preq_struct *first_outstanding_request(u32 drive)
{
    spin_guard guard(preq_timeout_Lock);
    for (preq_struct *preq : IoPathVars.outstanding_physicals)
        if (preq->actual_drive == drive)
            return preq;
    return nullptr;
}

// A failed adapter will never complete its outstanding requests, so they are failed here as if it had.
void complete_for_failed_adapter(u32 drive, pal_root *root)
{
    while (preq_struct *preq = first_outstanding_request(drive)) {
        preq->driver_status = STATUS_FAILED;
        preq->iop_error = IOP_ADAPTER_FAILED;
        // A completion is always accepted.
        (void)PAL_HISR(root, &preq->PALPhyReq);
    }
}

void reset_to_get_requests_back(u32 drive)
{
    if (is_device_raid_mode(drive)) {
        if (PAL_API_ResetDevice(drive, PAL_ACTIVE_PATH) != PAL_SUCCESS) {
            sob_passfail(true, "D%03u PAL_API ResetDev failure\n", drive);
            LOCKUP(LU_SMGR_RESET_TARGET_ERROR, 0, nullptr);
        }
    } else if (PAL_API_DeviceITNexusReset(drive, PAL_ACTIVE_PATH) != PAL_SUCCESS) {
        sob_passfail(true, "D%03u PAL_API AbortTaskSet failure\n", drive);
        LOCKUP(LU_SMGR_ABORT_ERROR, 0, nullptr);
    }
}

}  // namespace

void initialize_core_spinlocks()
{
    OS_InitializeSpinLock(&uart_spinlock, RANK_CONSOLE);
    OS_InitializeSpinLock(&preq_timeout_Lock, RANK_INNER);
}

void init_core()
{
    elevator_init();
    stripe_lock_init();
    adapter_restart_init();
}

void build_cdb(u8 command, preq_struct *preq, u64 block, u32 block_count, xfer_flags flags)
{
    const bool read = command == BMIC_READ || command == SCSI_READ_10;
    if (!read && command != BMIC_WRITE && command != BMIC_WRITE_TO_MEDIA && command != SCSI_WRITE_10) {
        sob_alert("build_cdb: Command not supported. command 0x%X\n", command);
        return;
    }

    u8 *cdb = preq->cdb;
    __builtin_memset(cdb, 0, sizeof(preq->cdb));
    if (block <= UINT32_MAX && block + block_count <= UINT32_MAX && block_count <= UINT16_MAX) {
        cdb[0] = read ? SCSI_READ_10 : SCSI_WRITE_10;
        store_be32(&cdb[2], static_cast<u32>(block));
        store_be16(&cdb[7], static_cast<u16>(block_count));
        preq->cdb_length = 10;
    } else {
        cdb[0] = read ? SCSI_READ_16 : SCSI_WRITE_16;
        store_be64(&cdb[2], block);
        store_be32(&cdb[10], block_count);
        preq->cdb_length = 16;
    }
    preq->physical_transfer.flags = flags | (read ? XFER_READ : XFER_WRITE);
}

void fail_outstanding_drive_requests(u32 drive)
{
    while (preq_struct *preq = elevator_dequeue(drive)) {
        preq->driver_status = STATUS_FAILED;
        preq->iop_error = IOP_NOT_SENT;
        physical_request_complete(preq);
    }

    interrupts_off lock;
    if (pdd[drive].pdd_outstanding == 0)
        return;
    PALDeviceInfo &device = pal_device(drive);
    pal_root &root = PALRoot[active_path(device).RootIndex];
    if (root.AdapterState == ADAPTER_FAILED)
        complete_for_failed_adapter(drive, &root);
    else if (!(device.DevState & DEV_RESETTING))
        reset_to_get_requests_back(drive);
}

}  // namespace tarvo
