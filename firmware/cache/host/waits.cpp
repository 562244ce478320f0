// Requests that wait for a line.
#include "firmware/cache/host/waits.h"

#include "firmware/cache/flush/flush_task.h"
#include "firmware/cache/hooks.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

constexpr u8 bit_of(cache_wait_kind kind)
{
    return static_cast<u8>(1 << kind);
}

void count_parked(logical_request *lreq, cache_wait_kind kind)
{
    cache.retries_queued[kind]++;
    cache.retry_wait_total[kind]++;
    cache.task_wait_status |= parked_bit(kind);
    cache.cache_volume[lreq->unit].retry_q_len++;
    lreq->cache.cache_waits |= bit_of(kind);
}

void count_unparked(const logical_request *lreq, cache_wait_kind kind)
{
    cache.cache_volume[lreq->unit].retry_q_len--;
    if (--cache.retries_queued[kind] == 0)
        cache.task_wait_status &= ~parked_bit(kind);
}

// True when the Flush task has yet to take the line.
bool hurry_flush(const logical_request *lreq, u32 line)
{
    if (!usage_of(line).has(F_Lock)) {
        DirtyQPrioritize(line);
        return true;
    }
    line_entry(line).flags |= Priority;
    prioritize_cache_physicals(lreq);
    return false;
}

// A request that was offered lines and found too few keeps its place, and so does its volume: otherwise the short
// writes of others would take each line as it became free.
void park_for_write_lines(logical_request *lreq)
{
    parked_requests &queue = cache.cache_volume[lreq->unit].waiting_for_lines;
    if (lreq->request_type & RT_CACHE_RETRY) {
        queue.push_front(lreq);
        cache.retry_volume = lreq->unit;
        cache.retries_ready &= ~bit_of(WAIT_FOR_WRITE_LINES);
    } else {
        queue.push_back(lreq);
    }
    wake_flush_task();
}

void execute_again(logical_request *lreq)
{
    lreq->request_type |= RT_CACHE_RETRY;
    interrupts_on unlocked;
    execute_logical_request(lreq);
}

// The volumes take turns. One that holds more than its share is passed over once for each of its requests; the flushes
// that it has coming give it another turn.
logical_request *next_for_write_lines()
{
    for (unsigned i = 0; i < MAX_UNITS; i++) {
        const unsigned unit = (cache.retry_volume + i) % MAX_UNITS;
        cache_volume_record &volume = cache.cache_volume[unit];
        logical_request *first = volume.waiting_for_lines.front();
        if (!first)
            continue;
        if (!(first->request_type & RT_CACHE_RETRY) && unit_hogging_write_cache(volume)) {
            first->request_type |= RT_CACHE_RETRY;
            continue;
        }
        cache.retry_volume = (unit + 1) % MAX_UNITS;
        count_unparked(first, WAIT_FOR_WRITE_LINES);
        return volume.waiting_for_lines.pop_front();
    }
    return nullptr;
}

}  // namespace

void queue_cache_retry(logical_request *lreq, cache_wait_kind kind)
{
    assert_interrupts_off();
    unlock_cache_lines(lreq);
    count_parked(lreq, kind);
    if (kind == WAIT_FOR_WRITE_LINES)
        return park_for_write_lines(lreq);

    const u32 line = lreq->cache.blocking_line;
    line_entry(line).waiters[kind]++;
    cache.retry_q[kind].push_back(lreq);

    // A fill may stand behind the stripe lock of a flush.
    if (kind == WAIT_FOR_FILL && cache.cache_volume[lreq->unit].flush_reqs != 0)
        prioritize_cache_physicals(lreq);
    if (kind == WAIT_FOR_FLUSH && hurry_flush(lreq, line))
        wake_flush_task();
}

bool others_keep_lines_clean(const logical_request *lreq)
{
    assert_interrupts_off();
    const u64 first = lreq->cache.cache_line, end = first + lreq->cache.line_count;
    for (const parked_requests *queue : {&cache.retry_q[WAIT_FOR_FLUSH], &cache.cache_ready_q})
        for (const logical_request *other : *queue)
            if (other->cache.keeps_lines_clean && other->unit == lreq->unit && other->cache.cache_line < end &&
                first < other->cache.cache_line + other->cache.line_count)
                return true;
    return false;
}

void signal_waiting_requests(u32 line, cache_wait_kind kind)
{
    assert_interrupts_off();
    u16 &waiters = line_entry(line).waiters[kind];
    if (waiters == 0)
        return;

    parked_requests &queue = cache.retry_q[kind];
    for (logical_request *previous = nullptr; logical_request *lreq = queue.after(previous);) {
        if (lreq->cache.blocking_line != line) {
            previous = lreq;
            continue;
        }
        waiters--;
        count_unparked(lreq, kind);
        cache.cache_ready_q.push_back(queue.remove_after(previous));
        cache.ready_queue_depth++;
        cache.retries_ready |= bit_of(kind);
        request_dispatch_round();
    }
}

void signal_write_lines_free()
{
    assert_interrupts_off();
    if (!requests_wait_for_lines())
        return;
    cache.retries_ready |= bit_of(WAIT_FOR_WRITE_LINES);
    request_dispatch_round();
}

bool cache_has_parked_requests()
{
    return cache.task_wait_status != 0 || cache.ready_queue_depth != 0;
}

void dispatch_cache_retries()
{
    assert_context(serves_host_requests());
    interrupts_off lock;
    while (logical_request *lreq = cache.cache_ready_q.pop_front()) {
        cache.ready_queue_depth--;
        execute_again(lreq);
    }
    cache.retries_ready &= bit_of(WAIT_FOR_WRITE_LINES);

    while (cache.retries_ready & bit_of(WAIT_FOR_WRITE_LINES)) {
        if (logical_request *lreq = next_for_write_lines())
            execute_again(lreq);
        else
            cache.retries_ready &= ~bit_of(WAIT_FOR_WRITE_LINES);
    }
}

// Someone may have begun to wait for the flush while it stood behind a stripe lock, where `hurry_flush` missed it.
void check_flush_prioritization_needed(logical_request *flush)
{
    if (!(cache.task_wait_status & (parked_bit(WAIT_FOR_FLUSH) | parked_bit(WAIT_FOR_FILL))))
        return;

    interrupts_off lock;
    u32 line = flush->cache.first_line_index;
    for (u32 i = 0; i < flush->cache.line_count; i++, line = line_entry(line).run_next)
        if (line_entry(line).flags.has(Priority))
            return flush->request_type |= RT_PRIORITIZED;
}

}  // namespace tarvo
