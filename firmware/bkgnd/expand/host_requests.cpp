// A request that lies wholly on one side of the chunk goes through that side's layout. Those in the old layout are
// listed until they complete, because the chunk advances towards them. One that touches the chunk waits for it to pass,
// outside the Parse task: that has to go on with other volumes, and with the retries of the listed requests.
#include "firmware/bkgnd/expand/host_requests.h"

#include "firmware/base/list.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {
namespace {

// Under the global lock. The background task looks at the two that tell of waiting without it.
double_list<&logical_request::next, &logical_request::previous> logicals_using_old_cfg_expand;
watched_queue<&logical_request::next_dispatch> put_aside;
shared<u32> tasks_waiting;
unsigned held_unit = ANY_UNIT;

// Null while a request for these blocks has to wait.
logical_data *layout_of(unsigned unit, u64 block, u32 count)
{
    if (unit == held_unit)
        return nullptr;
    if (!expand_pending(unit))
        return unit_cfg(unit);
    if (!IoPathVars.expand_running || xp.unit != unit)
        return unit_old_cfg(unit);
    if (xp.blocks_left_to_expand == 0)
        return unit_cfg(unit);

    const bool below = block + count <= xp.current;
    const bool above = block > xp.end;
    if (!below && !above)
        return nullptr;
    return below == (xp.upward != 0) ? unit_cfg(unit) : unit_old_cfg(unit);
}

logical_data *layout_of(const logical_request *lreq)
{
    return layout_of(lreq->unit, lreq->block, lreq->block_count);
}

// The background task moves the chunk, or ends the move if it can't.
logical_data *wait_for_layout(const logical_request *lreq)
{
    ++tasks_waiting;
    wait_without_limit([lreq] { return layout_of(lreq) || threads_should_stop; }, let_background_task_go_on);
    --tasks_waiting;
    return layout_of(lreq);
}

}  // namespace

bool host_waiting_on_expanding_stripe()
{
    return IoPathVars.expand_running && (!put_aside.empty() || tasks_waiting != 0);
}

bool would_wait_for_chunk(unsigned unit, u64 block, u32 count)
{
    interrupts_off lock;
    return IoPathVars.expand_running && xp.unit == unit && !layout_of(unit, block, count);
}

logical_data *logical_request_to_logical_data(logical_request *lreq)
{
    if (lreq->unit >= MAX_UNITS) {
        LOCKUP(LU_REQ_INVALID_UNIT, 0, nullptr);
        return nullptr;
    }
    if (lreq->request_type & (RT_EXPANSION | RT_OLD_LAYOUT))
        return lreq->volume;

    interrupts_off lock;
    logical_data *layout = lreq->request_type & RT_TASK_WAITS ? wait_for_layout(lreq) : layout_of(lreq);
    if (layout == unit_old_cfg(lreq->unit)) {
        lreq->request_type |= RT_OLD_LAYOUT;
        logicals_using_old_cfg_expand.push_front(lreq);
    } else if (!layout && !(lreq->request_type & RT_TASK_WAITS)) {
        put_aside.push_back(lreq);
    }
    return layout;
}

void expand_dequeue_req_for_old_cfg(logical_request *lreq)
{
    interrupts_off lock;
    logicals_using_old_cfg_expand.remove(lreq);
    lreq->request_type &= ~RT_OLD_LAYOUT;
}

bool old_layout_in_use(unsigned unit, u64 block, u64 count)
{
    assert_interrupts_off();
    for (const logical_request *lreq : logicals_using_old_cfg_expand)
        if (lreq->unit == unit && (lreq->block - block < count || block - lreq->block < lreq->block_count))
            return true;
    return false;
}

const logical_request *newest_in_old_layout()
{
    assert_interrupts_off();
    return logicals_using_old_cfg_expand.front();
}

void hold_requests(unsigned unit)
{
    assert_interrupts_off();
    held_unit = unit;

    // The requests in the old layout end when their drives answer or time out.
    wait_without_limit([unit] { return !old_layout_in_use(unit, 0, ~u64{0}) || threads_should_stop; });
}

void release_requests()
{
    assert_interrupts_off();
    held_unit = ANY_UNIT;
    if (put_aside.empty())
        return;
    while (logical_request *lreq = put_aside.pop_front())
        IoPathVars.to_dispatch.push_back(lreq);
    request_dispatch_round();
}

}  // namespace tarvo
