// The running expansion, and the queue of them in the configuration record.
#include "firmware/records/volumes/expand_progress.h"

#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"

namespace tarvo {

expand_progress xp;

bool expand_pending(unsigned unit)
{
    // Without a configuration record there is no queue, so no unit counts as pending, not even for
    // ANY_UNIT.
    if (!global_ris)
        return false;
    const ris_expand_queue &queue = global_ris->array_config.expand_stuff;
    for (unsigned i = 0; i < queue.count; i++)
        if (unit == ANY_UNIT || queue.queue[i] == unit)
            return true;
    return false;
}

bool lies_in_old_layout(unsigned unit)
{
    // xp describes only the running unit, so a queued unit that is still waiting counts as lying
    // wholly in its old layout. The running unit may still be queued when no blocks are left to
    // move, and by then none of its data is in the old layout.
    const bool all_moved = IoPathVars.expand_running && xp.unit == unit && xp.blocks_left_to_expand == 0;
    return expand_pending(unit) && !all_moved;
}

bool lacks_progress(unsigned unit)
{
    // A pending unit also means that global_ris isn't null, which the lines below rely on.
    if (!expand_pending(unit) || xp.running)
        return false;
    const ris_expand_queue &queue = global_ris->array_config.expand_stuff;
    // Only the head of the queue can be half moved.
    return queue.in_progress && queue.queue[0] == unit;
}

bool drive_is_in_expanding_unit(unsigned drive)
{
    return IoPathVars.expand_running &&
           (drive_in_unit(drive, xp.unit) || drive_in_old_unit(drive, xp.unit) || spare_for_unit(drive, xp.unit));
}

bool drive_being_expanded(unsigned drive)
{
    return IoPathVars.expand_running && (drive_in_unit(drive, xp.unit) || drive_in_old_unit(drive, xp.unit)) &&
           unit_cfg(xp.unit)->volume_state != VOL_FAILED;
}

}  // namespace tarvo
