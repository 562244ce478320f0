// The Flush task, which writes dirty lines to the drives.
//
// It sleeps whenever it has nothing to send, and whatever could change that wakes it: a posted write, the end of a
// flush, a request that waits, a drain. What changes with time alone it notices by not sleeping long while lines are
// queued that it would flush by itself. It says that it sleeps in the same hold of the global lock in which it has
// looked at the queue.
#include "firmware/cache/flush/flush_task.h"

#include "firmware/cache/cache_memory.h"
#include "firmware/cache/flush/flush_complete.h"
#include "firmware/cache/flush/flush_order.h"
#include "firmware/cache/flush/flush_request.h"
#include "firmware/cache/host/waits.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

constexpr u32 IDLE_TICKS = 10 * TICKS_PER_SECOND;
constexpr u32 HELD_BACK_TICKS = 10;

// After putting so many flushes off, the task lets others have the global lock.
constexpr u32 MOST_DEFERRALS = 128;

bool resting_beside_lines;  // under the global lock

void rest()
{
    const u32 ticks = resting_beside_lines && !flushes_wait_for_demand() ? HELD_BACK_TICKS : IDLE_TICKS;
    {
        interrupts_on unlocked;
        (void)OS_event_flags_get(EVENT_FLUSH, event_wait_ticks(ticks));  // the queue is looked at either way
    }
    cache.flush_task_waiting = false;
}

bool has_work()
{
    return DirtyQLength() != 0 || cache.flush_write_reqs_pending != 0;
}

// Nothing is dirty any more but stuck lines. These may stay for long, and must hold up neither the first command nor
// the background work. This may give the global lock up.
void finish_round()
{
    if (cache.lines_perm_locked != 0)
        cache.power_up_flush = false;
    else if (cache_board_present())
        turn_batteries_off_if_cache_empty();
}

enum class [[nodiscard]] search_result{planned, nothing_now, look_again};

search_result plan_next_flush()
{
    // Even when few logical requests are left, one flush may have one: all others may be writes that wait for lines.
    const bool few_requests = IoPathVars.free_logicals <= LOGICALS_KEPT_FREE && cache.flush_write_reqs_pending != 0;
    if (cache.restart_in_progress || few_requests)
        return search_result::nothing_now;

    for (u32 deferrals = 0; deferrals < MOST_DEFERRALS; deferrals++) {
        const flush_candidate candidate = DirtyQNext();
        if (candidate.line == NO_LINE)
            return search_result::nothing_now;
        if (plan_flush(candidate))
            return search_result::planned;
    }

    // The end of a flush wakes the task anyway.
    return cache.flush_write_reqs_pending == 0 ? search_result::look_again : search_result::nothing_now;
}

// Null when there is none now. Then the task may have to rest, and says so.
logical_request *look_for_flush()
{
    one_hold lock;
    const bool lines_queued = DirtyQLength() != 0;
    const search_result result = lines_queued ? plan_next_flush() : search_result::nothing_now;
    logical_request *flush = result == search_result::planned ? alloc_logical_request_no_wait() : nullptr;
    if (flush)
        start_planned_flush(flush);

    if (!flush && result != search_result::look_again && cache.Flush_Retry_Q.empty()) {
        cache.flush_sleep_count_total += lines_queued;
        cache.flush_task_waiting = true;
        resting_beside_lines = lines_queued;
    }
    return flush;
}

// Null when the task is to go round again, after a rest if there was nothing to do.
logical_request *next_flush()
{
    interrupts_off lock;
    if (!cache.restart_in_progress && !has_work())
        finish_round();
    logical_request *flush = look_for_flush();
    if (cache.flush_task_waiting)
        rest();
    return flush;
}

}  // namespace

void Flush_Task()
{
    while (!thread_exit()) {
        if (cache_memory_failed() && cache_holds_dirty_data())
            fail_all_dirty_volumes();
        dispatch_flush_retries();
        if (logical_request *flush = next_flush()) {
            describe_flush_data(flush);
            execute_logical_request(flush);
        }
    }
}

void wake_flush_task()
{
    assert_interrupts_off();
    if (std::exchange(cache.flush_task_waiting, false))
        OS_event_flags_set(EVENT_FLUSH);
}

// A line that the task would leave alone for now need not wake it. The task looks again soon by itself, and whoever
// needs the line clean wakes it.
void wake_flush_task_for(const cache_volume_record &volume)
{
    if (!resting_beside_lines || !(stream_may_grow(volume) || flushes_wait_for_demand()))
        wake_flush_task();
}

}  // namespace tarvo
