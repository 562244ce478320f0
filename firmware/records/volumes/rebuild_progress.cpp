// The running rebuild, and the questions that the I/O path and the levels ask about it.
#include "firmware/records/volumes/rebuild_progress.h"

#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/hooks.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"

namespace tarvo {

rebuild_progress_record rp = {.drive_rebuilding = REBUILD_NO_DRIVE, .source_drive = REBUILD_NO_DRIVE};
shared<logical_data *> rp_logical;
shared<u32> zones_skipped_by_rebuild;
shared<u8> rebuild_needed;
u32 rebuild_aborted_map;
shared<bool> target_has_been_away;

namespace {

// That holds to the end of the rebuild, also while the drive only flushes its cache: a write to a zone that was skipped
// must get parity that fits what the drive holds there.
bool target_has_data(unsigned member, unsigned drive, u64 end)
{
    return IoPathVars.rebuild_running && rp.drive_rebuilding == drive && !target_has_been_away &&
           (!rp.spare_copy || rp.replaced_drive == member) && end <= rp.large_current_block;
}

}  // namespace

bool drive_being_rebuilt(unsigned drive)
{
    return IoPathVars.rebuild_running && rp.big_blocks_left_to_rebuild != 0 && rp.drive_rebuilding == drive;
}

bool rebuildable_replacement(unsigned drive)
{
    return rp_logical->drive_state[drive] == MEMBER_REBUILD && !(rebuild_aborted_map >> drive & 1);
}

bool reading_from_rebuilt_blocks(const preq_struct *preq, unsigned drive)
{
    u64 first;
    u32 count;
    scsi_cdb_to_lba(preq->cdb, &first, &count);
    return rp.unit != preq->logical->unit || !target_has_data(preq->drive, drive, first + count);
}

bool rebuild_has_passed(const logical_data *ld, unsigned member, unsigned drive, u64 end)
{
    return ld == get_logical_data(rp.unit) && target_has_data(member, drive, end);
}

void rebuild_set_read_error(u8 drive)
{
    rp.read_error = drive;
}

bool rebuild_may_hold_host_back()
{
    // Above this priority a rebuild holds the host's I/O back.
    constexpr u8 QUIESCING_REBUILD_PRIORITY = 64;
    return IoPathVars.rebuild_running && global_ris->ctlr.rebuild_priority > QUIESCING_REBUILD_PRIORITY;
}

}  // namespace tarvo
