// Reads and writes of volumes, from the checks to the cache or the mapper of the RAID level.
#include "firmware/commands/parse/read_write.h"

#include "firmware/bkgnd/expand/host_requests.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/host/host_request.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/commands/bmic/bmic.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/parse/pass_through.h"
#include "firmware/commands/parse/put_aside.h"
#include "firmware/commands/parse/stand_in.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/commands/scsi_targets/volume_commands.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/common/mapping.h"
#include "firmware/volumes/raid/common/nwy_zones.h"
#include "firmware/volumes/raid/common/raid_api.h"

#include <algorithm>

namespace tarvo {
namespace {

constexpr u8 ASC_INCOMPATIBLE_MEDIUM = 0x30;

// The lines that stayed stuck when the Parse task last tried all that it can to empty the cache.
u32 stuck_at_last_attempt;

bool is_from_host(const logical_request *lreq)
{
    return lreq->request_type.has(RT_HOST);
}

bool is_write(const logical_request *lreq)
{
    return lreq->command != BMIC_READ;
}

handler_result refuse(logical_request *lreq, u8 sense_key, u8 asc)
{
    lreq->status = STATUS_INVALID;
    host_set_check_condition(&lreq->host, sense_key, asc);
    return HANDLER_FINISHED;
}

handler_result refuse_in_state(logical_request *lreq, volume_state_code state)
{
    build_volume_state_specific_sense_data(lreq, state);
    return HANDLER_FINISHED;
}

// The adapters move whole words. They refuse any other list, and a drive whose writes are refused is failed.
bool data_lies_in_words(const logical_request *lreq)
{
    u64 left = u64{lreq->block_count} * BLOCK_BYTES;
    for (u32 i = 0; i < lreq->sg_count && left != 0; i++) {
        const sg_element &element = lreq->sg[i];
        const u64 used = std::min<u64>(element.length, left);
        if (used % 2 != 0 || (used != 0 && element.address % 2 != 0 && element.address != BIT_BUCKET_ADDRESS))
            return false;
        left -= used;
    }
    return true;
}

// ---- The volume's state

bool state_allows_io(volume_state_code state)
{
    switch (state) {
    case VOL_OK:
    case VOL_DEGRADED:
    case VOL_NEEDS_REBUILD:
    case VOL_REBUILDING:
    case VOL_PLAINTEXT_CONVERTING:
    case VOL_DEK_REKEYING:
    case VOL_PLAINTEXT_CONVERSION_QUEUED:
    case VOL_DEK_REKEY_QUEUED:
        return true;
    default:
        return false;
    }
}

volume_state_code state_for(const logical_request *lreq, const logical_data *ld)
{
    const bool encrypted = ld->unit_encryption_flags || IoPathVars.encryption_enabled;
    return encrypted && is_from_host(lreq) ? encryption_pseudo_unit_state(ld) : ld->volume_state.get();
}

// ---- To the drives

void note_read(const logical_request *lreq, logical_data *ld)
{
    if (ld->no_access_yet_zones == 0 || (lreq->request_type & RT_EXPANSION))
        return;
    const u32 zones = map_lba_range_to_nwy_zones(ld, lreq->block, lreq->block_count);
    if (!(zones & ld->no_access_yet_zones))
        return;

    ld->no_access_yet_zones &= ~zones;
    if (IoPathVars.volume_written)
        save_ris_needed = true;
}

using mapper_routine = void (*)(logical_request *lreq, logical_data *ld);

mapper_routine mapper_of(const logical_data *ld)
{
    if (ld->data_distribution_mode == DISTRIBUTION_DIRECT)
        return direct_mapper;
    const bool striped =
        ld->data_distribution_mode == DISTRIBUTION_STRIPED || ld->data_distribution_mode == DISTRIBUTION_PARITY_GROUPS;
    return striped && ld->fault_tolerance_mode < RAID_API_LEVELS ? raid_api[ld->fault_tolerance_mode].mapper : nullptr;
}

// A queued volume has its old size and state until the end. The move's own requests name their layout.
logical_data *layout_for_checks(const logical_request *lreq)
{
    const unsigned unit = lreq->unit;
    if (lreq->request_type & RT_EXPANSION)
        return lreq->volume;

    // A failure of the new layout counts once data has been moved into it. A loss in the cache shows only there.
    const bool counts =
        (IoPathVars.expand_running && xp.unit == unit) || global_ris->ctlr.lost_cache_volume_map.has(unit);
    return counts && unit_cfg(unit)->volume_state == VOL_FAILED ? unit_cfg(unit) : get_logical_data(unit);
}

handler_result send_to_drives(logical_request *lreq, logical_data *ld)
{
    // The expansion may have ended since the checks.
    if (IoPathVars.expand_needed || ld != unit_cfg(lreq->unit)) {
        const bool task_waits = lreq->request_type.has(RT_TASK_WAITS);
        ld = logical_request_to_logical_data(lreq);
        if (!ld)
            return task_waits ? refuse_in_state(lreq, VOL_NOT_AVAILABLE) : HANDLER_IN_FLIGHT;
        lreq->volume = ld;
        if (!state_allows_io(ld->volume_state))
            return refuse_in_state(lreq, ld->volume_state);
    }

    if (!is_write(lreq))
        note_read(lreq, ld);
    else if (std::exchange(lreq->command, BMIC_WRITE) == BMIC_WRITE_TO_MEDIA)
        lreq->request_type |= RT_FORCED_TO_MEDIA;

    if (!mapper_of(ld))
        return refuse(lreq, SENSE_ILLEGAL_REQUEST, ASC_LUN_NOT_CONFIGURED);
    count_in_flight(lreq);
    begin_mapping(lreq);
    if (!put_aside_for_memory(lreq))
        map_to_drives(lreq);
    return HANDLER_IN_FLIGHT;
}

// ---- Through the cache

void complete_for_cache(logical_request *lreq, cache_op_status result)
{
    if (!(result & CACHE_OP_FAILED))
        return cache_logical_complete(lreq);

    lreq->status = STATUS_FAILED;
    sob_alert("Cache Request Failed, cache_op_status=0x%X CacheDMAStatus=0x%X\n", result.bits,
              lreq->wcxc_transfer_status.flags.get());
    logical_request_complete(lreq);
}

void send_read_ahead(logical_request *read_ahead)
{
    start_request_log_timer(read_ahead);
    if (send_to_drives(read_ahead, read_ahead->volume) == HANDLER_FINISHED)
        logical_request_complete(read_ahead);
}

handler_result serve_host(logical_request *lreq, logical_data *ld)
{
    if (!IoPathVars.host_io_seen)
        IoPathVars.host_io_seen = 1;
    // A request that is executed again has been counted.
    if (lreq->host.latency_sample && IoPathVars.pms_running && !lreq->request_type.has(RT_CACHE_RETRY | RT_REPEATED))
        pms_count_logicals(lreq);

    const cache_op_status result = cache_process_host_request(lreq);
    if (result == CACHE_OP_BYPASSED)
        return send_to_drives(lreq, ld);

    logical_request *read_ahead = lreq->linked_request;
    if (result & CACHE_OP_COMPLETED)
        complete_for_cache(lreq, result);
    if (result & CACHE_OP_USE_LINKED_REQUEST)
        send_read_ahead(read_ahead);
    return HANDLER_IN_FLIGHT;
}

}  // namespace

handler_result logical_read_write(logical_request *lreq)
{
    if (lreq->request_type & RT_CONTROLLER_SCSI)
        return scsi_invalid_command(lreq);
    if (lreq->unit & PHYSICAL_UNIT_FLAG)
        return direct_scsi_access(lreq);
    if (!global_ris || IoPathVars.abnormal_volume_state || lreq->unit >= MAX_UNITS)
        return refuse(lreq, SENSE_ILLEGAL_REQUEST, ASC_LUN_NOT_CONFIGURED);

    logical_data *ld = IoPathVars.expand_needed ? layout_for_checks(lreq) : unit_cfg(lreq->unit);
    lreq->volume = ld;
    if (ld->miscellaneous_unit_flags & UNIT_NOT_SUPPORTED)
        return refuse_in_state(lreq, VOL_UNSUPPORTED);

    const u64 end = lreq->block + lreq->block_count;
    if (end <= lreq->block || end > ld->blocks_on_volume)
        return refuse(lreq, SENSE_ILLEGAL_REQUEST, ASC_LBA_OUT_OF_RANGE);
    if (!data_lies_in_words(lreq))
        return refuse(lreq, SENSE_ILLEGAL_REQUEST, ASC_INVALID_FIELD_IN_CDB);

    const volume_state_code state = state_for(lreq, ld);
    if (!state_allows_io(state))
        return refuse_in_state(lreq, ld->unit_flags & UNIT_EJECTED ? VOL_EJECTED : state);

    // What the cache has acknowledged before the volume was protected is still written.
    const surface_control_bits protection = is_write(lreq) ? SURFACE_WRITES_REFUSED : SURFACE_READS_REFUSED;
    if (ld->surface.control.has(protection) && !lreq->request_type.has(RT_CACHE_FLUSH | RT_EXPANSION))
        return refuse(lreq, SENSE_DATA_PROTECT, is_write(lreq) ? u8{ASC_WRITE_PROTECTED} : ASC_INCOMPATIBLE_MEDIUM);

    if (is_write(lreq) && put_aside_until_drives_know(lreq))
        return HANDLER_IN_FLIGHT;
    return is_from_host(lreq) ? serve_host(lreq, ld) : send_to_drives(lreq, ld);
}

void map_to_drives(logical_request *lreq)
{
    mapper_of(lreq->volume)(lreq, lreq->volume);
}

void serve_cache_invalidation()
{
    assert_in_task(TASK_PARSE);
    if (!cache.invalidate_pending && !IoPathVars.cache_change_requested)
        return;

    // With lines stuck the cache stays off. The next attempt waits for a change in them.
    const handler_scope reads_and_writes_go_on;
    if (cache.invalidate_pending) {
        interrupts_off lock;
        if (stuck_at_last_attempt != 0 && stuck_at_last_attempt == cache.lines_perm_locked)
            return;
        const bool drained = cease_cache_activity(true);
        stuck_at_last_attempt = cache.lines_perm_locked;
        if (!drained)
            return;
        invalidate_cache();
        cache.invalidate_pending = false;
    }
    IoPathVars.cache_change_requested = 0;
    update_cache_status();
}

}  // namespace tarvo
