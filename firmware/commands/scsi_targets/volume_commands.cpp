// Sense data for the states of a volume, unit attentions, and the volume commands that move no data.
#include "firmware/commands/scsi_targets/volume_commands.h"

#include "firmware/cache/drain.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/commands/bmic/flush_cache.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/scsi_targets/replies.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/host_transport.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ldd.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/unit_attention.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

struct state_sense {
    volume_state_code volume_state;
    request_status status;
    u8 key;
    u8 asc;
    u8 ascq;
};

constexpr state_sense vol_state_to_sense_data[] = {
    {VOL_FAILED, STATUS_FAILED, SENSE_HARDWARE_ERROR, ASC_LOGICAL_UNIT_FAILURE, ASCQ_LOGICAL_UNIT_FAILURE},
    {VOL_UNUSED, STATUS_INVALID, SENSE_ILLEGAL_REQUEST, ASC_LUN_NOT_CONFIGURED, ASCQ_NONE},
    {VOL_WRONG_REPLACE, STATUS_FAILED, SENSE_HARDWARE_ERROR, ASC_CONFIGURATION_FAILURE, ASCQ_ATTACHMENT_FAILED},
    {VOL_LOOSE_CABLE, STATUS_FAILED, SENSE_HARDWARE_ERROR, ASC_CONFIGURATION_FAILURE, ASCQ_ATTACHMENT_FAILED},
    {VOL_NOT_AVAILABLE, STATUS_FAILED, SENSE_NOT_READY, ASC_NOT_READY, ASCQ_FORMAT_IN_PROGRESS},
    {VOL_ERASING, STATUS_INVALID, SENSE_NOT_READY, ASC_NOT_READY, ASCQ_FORMAT_IN_PROGRESS},
    {VOL_EJECTED, STATUS_INVALID, SENSE_ILLEGAL_REQUEST, ASC_LUN_NOT_CONFIGURED, ASCQ_NONE},
    {VOL_RPI_ONGOING, STATUS_INVALID, SENSE_NOT_READY, ASC_NOT_READY, ASCQ_FORMAT_IN_PROGRESS},
    {VOL_RPI_PENDING, STATUS_INVALID, SENSE_NOT_READY, ASC_NOT_READY, ASCQ_FORMAT_IN_PROGRESS},
    {VOL_UNSUPPORTED, STATUS_INVALID, SENSE_ILLEGAL_REQUEST, ASC_LUN_NOT_SUPPORTED, ASCQ_NONE},
};

struct attention_sense {
    u32 conditions;
    u8 asc;
    u8 ascq;
};

// The first that is pending is reported for all of them.
constexpr attention_sense attention_senses[] = {
    {UA_INTERNAL_RESET, ASC_POWER_ON_OR_RESET, ASCQ_DEVICE_INTERNAL_RESET},
    {UA_LUN_RESET, ASC_POWER_ON_OR_RESET, ASCQ_DEVICE_RESET_FUNCTION},
    {UA_CONFIGURATION_CHANGED | UA_STATE_CHANGED, ASC_MEDIUM_MAY_HAVE_CHANGED, ASCQ_NONE},
    {UA_INQUIRY_DATA_CHANGED, ASC_CONDITIONS_CHANGED, ASCQ_INQUIRY_DATA_CHANGED},
};

attention_sense sense_for_attention(u32 conditions)
{
    for (const attention_sense &sense : attention_senses)
        if (conditions & sense.conditions)
            return sense;
    return {};
}

void report_attentions(logical_request *lreq, u32 conditions)
{
    const attention_sense code = sense_for_attention(conditions);
    host_set_cmd_status(&lreq->host, CMD_TARGET_STATUS);
    if (u8 *sense = host_set_scsi_resp_data(&lreq->host, SCSI_STATUS_CHECK_CONDITION, sizeof(fixed_sense))) {
        build_internal_scsi_response_data(sense, SENSE_UNIT_ATTENTION, code.asc, code.ascq);
        store_le32(sense + offsetof(fixed_sense, information), conditions);
    }

    if (lreq->host.transport != HOST_TRANSPORT_CISS)
        return;
    const u64 tag = lreq->host.parent->command->Tag;
    UART_Print(0, "Returning Unit Attention, U%02u uabm=0x%02X tag=0x%X%08X cmds=%u\n", lreq->unit, conditions,
               static_cast<u32>(tag >> 32), static_cast<u32>(tag), IoPathVars.cmds.get());
}

// A drive that has just gone is still a member until another task has failed it. False when that never happens.
bool await_failure_of_gone_drive(unsigned drive, unsigned unit)
{
    constexpr u32 LIMIT_TICKS = 60 * TICKS_PER_SECOND;
    const drive_parms &parms = drive_params[drive];
    const auto pending = [&] {
        const bool gone = !parms.drive_present || (pal_device(drive).DevState & DEV_REMOVED);
        return gone && parms.write_cache_is_enabled && drive_in_unit(drive, unit) &&
               unit_cfg(unit)->drive_state[drive] != MEMBER_FAILED && valid_unit_state_for_io(unit_cfg(unit));
    };
    return wait_until([&] { return !pending(); }, LIMIT_TICKS);
}

// False when the drive may still have something in its cache. What it has dropped is noted in `data_lost`, unless the
// other drives have it.
bool flush_member(unsigned drive)
{
    const u32 losses = drive_cache_losses(drive);
    return !status_failed(synchronize_drive_cache(drive, 0, 0)) || drive_cache_losses(drive) != losses;
}

// Dirty lines are as safe as the media, unless the memory has no backup or a later flush will only move them into a
// drive's own cache. Caches that the host has asked for may be off just now, and back on before that flush.
bool posted_data_is_at_risk(unsigned unit)
{
    return write_back_lacks_backup() || unit_has_drive_caches_on(unit) ||
           global_ris->ctlr.drive_cfg_flags.has(DRIVE_CFG_WRITE_CACHE_ON);
}

}  // namespace

// A drive that was failed for its error no longer counts: the volume's state then tells what the error has cost.
handler_result synchronize_members(logical_request *lreq)
{
    bool drive_lost = false;
    bool data_in_doubt = false;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!drive_in_unit(drive, lreq->unit) && !drive_in_old_unit(drive, lreq->unit))
            continue;
        const u16 hot_plugs = drive_params[drive].hot_plugs;
        const bool flushed = flush_member(drive);
        const bool settled = await_failure_of_gone_drive(drive, lreq->unit);

        // By now the bay may have another disk, or the same one again. A redundant volume rebuilds it from the others.
        const bool present = drive_params[drive].drive_present;
        const bool is_new = drive_params[drive].hot_plugs != hot_plugs;
        const bool is_rebuilt = is_new && is_redundant(unit_cfg(lreq->unit));
        data_in_doubt |= !settled || (!flushed && present && !is_rebuilt);
        drive_lost |= !present || is_new;
    }
    data_in_doubt |= sldd[lreq->unit].data_lost.exchange(0) != 0;

    // A drive that has gone took its cache with it, and must not come back as good after a loss of power.
    if (required_save_pending(lreq->unit))
        save_ris_and_wait();

    const logical_data *volume = get_logical_data(lreq->unit);
    if (drive_lost && volume && !valid_unit_state_for_io(volume))
        build_volume_state_specific_sense_data(lreq, volume->volume_state);
    else if (data_in_doubt)
        return scsi_fail(lreq, STATUS_FAILED, SENSE_MEDIUM_ERROR, ASC_WRITE_ERROR);
    return HANDLER_FINISHED;
}

void build_volume_state_specific_sense_data(logical_request *lreq, volume_state_code volume_state)
{
    lreq->status = STATUS_FAILED;
    if (!(lreq->request_type & RT_HOST))
        return;
    for (const state_sense &row : vol_state_to_sense_data)
        if (row.volume_state == volume_state)
            (void)scsi_fail(lreq, row.status, row.key, row.asc, row.ascq);  // the caller finishes the command
}

attention_result ProcessPendingUAcondition(logical_request *lreq)
{
    const u8 *cdb = lreq->cdb;
    if (cdb[0] == SCSI_INQUIRY || (cdb[0] == SCSI_CISS_DATA_IN && cdb[1] == BMIC_GET_RAID_LAYOUT_MAP))
        return attention_result::execute_command;

    if (lreq->unit >= MAX_UNITS) {
        host_set_check_condition(&lreq->host, SENSE_NOT_READY, ASC_NOT_READY, ASCQ_NONE);
        return attention_result::answered;
    }

    const u32 conditions = take_attentions(lreq->unit);
    if (conditions == 0)
        return attention_result::execute_command;
    report_attentions(lreq, conditions);
    return attention_result::answered;
}

handler_result scsi_TestUnitReady(logical_request *lreq)
{
    if (is_for_controller(lreq))
        return HANDLER_FINISHED;
    const logical_data *volume = sanity_check_logical_unit(lreq);
    if (!volume)
        return HANDLER_FINISHED;

    switch (volume->volume_state) {
    case VOL_FAILED:
    case VOL_WRONG_REPLACE:
    case VOL_LOOSE_CABLE:
    case VOL_NOT_AVAILABLE:
        return scsi_fail(lreq, STATUS_INVALID, SENSE_NOT_READY, ASC_LOGICAL_UNIT_FAILURE, ASCQ_LOGICAL_UNIT_FAILURE);
    case VOL_ERASING:
    case VOL_RPI_ONGOING:
    case VOL_RPI_PENDING:
        return scsi_fail(lreq, STATUS_INVALID, SENSE_NOT_READY, ASC_NOT_READY, ASCQ_FORMAT_IN_PROGRESS);
    default:
        return HANDLER_FINISHED;
    }
}

handler_result scsi_StartUnit(logical_request *lreq)
{
    constexpr u8 START = 0x01;

    // A volume is never spun down.
    if (!is_for_controller(lreq)) {
        sanity_check_logical_unit(lreq);
        return HANDLER_FINISHED;
    }
    if (lreq->cdb[4] & START) {
        UART_Print(0, "Start-Unit cmd rcvd for controller LUN\n");
        return HANDLER_FINISHED;
    }
    UART_Print(0, "Shut-Down cmd rcvd for controller LUN\n");
    return bmic_flush_dirty_cache_buffers(lreq);
}

handler_result scsi_SynchronizeCache(logical_request *lreq)
{
    if (!volume_or_refuse(lreq))
        return HANDLER_FINISHED;
    wait_for_earlier_host_requests(lreq);
    if (cache_holds_dirty_data() && posted_data_is_at_risk(lreq->unit) && !cease_cache_activity(false) &&
        volume_has_stuck_lines(lreq->unit))
        return scsi_fail(lreq, STATUS_FAILED, SENSE_MEDIUM_ERROR, ASC_WRITE_ERROR);
    return synchronize_members(lreq);
}

// There is one initiator, so no reservation needs keeping.
handler_result scsi_ReserveUnit(logical_request *lreq)
{
    volume_or_refuse(lreq);
    return HANDLER_FINISHED;
}

handler_result scsi_ReleaseUnit(logical_request *lreq)
{
    return scsi_ReserveUnit(lreq);
}

}  // namespace tarvo
