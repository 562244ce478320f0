#include "firmware/commands/bmic/configuration/clear_config.h"

#include "firmware/bkgnd/discovery/unfail_drive.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/commands/bmic/configuration/set_config.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/destroy_ris.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// False when a member or spare stays failed.
bool revive_failed_drives()
{
    bool revived = true;
    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++)
        if (waits_for_next_start(drive))
            revived &= !status_failed(unfail_drive(drive)) || !configured(drive);
    return revived;
}

// A save passes over a sleeping spare, whose older record would then outlast the condemned ones.
void wake_spares()
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drive_params[drive].drive_present && spare_for_unit(drive, ANY_UNIT) &&
            drive_params[drive].drive_spin_state != DRIVE_SPINNING)
            // A spare that doesn't start is reported by destroy_unused_records().
            (void)RequestDriveSpinUpOrDown(drive, true, nullptr, nullptr);
}

void delete_all_volumes()
{
    wake_spares();
    {
        interrupts_off lock;
        volume_is_disputed = false;
        IoPathVars.abnormal_volume_state = false;  // it keeps the record from the drives for the sake of these volumes
        for (unsigned unit : units_in_use()) {
            UART_Print(0, "Clear_Ctrl_Config: delete U%02u\n", unit);
            condemn(unit);
        }
    }
    save_ris_and_wait();
    delete_condemned_volumes();
}

// False when a drive may have kept its record.
bool destroy_unused_records(u32 which)
{
    bool destroyed = true;
    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++)
        if ((which == drive || which == CLEAR_EVERY_DRIVE) && drive_params[drive].drive_present && !configured(drive) &&
            !drive_is_exposed_to_host(drive))
            destroyed &= corrupt_ris(drive);
    return destroyed;
}

bool clear_everything(logical_request *lreq)
{
    // Lines that cannot be written belong to volumes that are about to go.
    const standstill change(lreq);
    const bool revived = revive_failed_drives();

    // Former members go first, or a cut could leave only their stale records. The second round tells of failure.
    (void)destroy_unused_records(CLEAR_EVERY_DRIVE);
    delete_all_volumes();
    return destroy_unused_records(CLEAR_EVERY_DRIVE) && revived;
}

bool clear_unused_records(u32 drive)
{
    background_suspend();
    const bool destroyed = destroy_unused_records(drive);
    background_resume();
    return destroyed;
}

}  // namespace

handler_result bmic_clear_controller_config(logical_request *lreq)
{
    // What the host has not sent reads as zeros, and those would name drive 0.
    if (command_data_bytes(lreq) < sizeof(clear_config_buffer))
        return finish_command(lreq, STATUS_INVALID);
    const auto asked = fetch_command_data<clear_config_buffer>(lreq);
    const bool has_volumes = global_ris && !IoPathVars.all_connectors_hba;
    const bool deletes = (asked.action_bits & CLEAR_VOLUMES) && has_volumes;
    if (deletes && IoPathVars.abnormal_volume_state && DirtyQLength() != 0)
        return finish_command(lreq, STATUS_FAILED);

    const bool clears = deletes || (asked.action_bits & CLEAR_UNUSED_RECORDS);
    if (clears && !(deletes ? clear_everything(lreq) : clear_unused_records(asked.drive.get())))
        lreq->status = STATUS_FAILED;
    if (clears)
        update_hba_raid_offload();

    if (const u32 unsupported = asked.action_bits & ~(CLEAR_VOLUMES | CLEAR_UNUSED_RECORDS))
        sob_alert("%s Unsupported action_bits set. Unsupported bits = 0x%08x\n", __func__, unsupported);
    return HANDLER_FINISHED;
}

}  // namespace tarvo
