// Range locks and the chains that wait for them.
//
// A write to a redundant volume changes several drives, and until all have it the row's parity or copies disagree. So
// whoever writes, regenerates or checks a range holds a lock on it, and no chain starts while a held lock overlaps its
// range. A plain read only waits its turn, and takes none. A lock counts the holds that are still to be dropped, and
// ends with the last. A chain that can't start is put on its unit's wait list within the same hold of `ST_Lock` in
// which it found the range busy, so it can't miss the unlock. That unlock gives it its lock before anyone else can ask,
// and schedules it only after `ST_Lock` has been released, because scheduling may take the global lock. A new chain
// also waits behind an overlapping waiter that wants a lock, so that a wide one is not starved.
#include "firmware/drives/core/stripe_lock.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/schedule_drive_request.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ldd.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

shared<u32> locked_stripes;
shared<u32> locked_stripe_waiting;
shared<u32> stripe_lock_fairness_counter1;
shared<u32> stripe_lock_fairness_counter2;

OS_SpinLock ST_Lock;
stripe_lock_record stripe_locks[stripe_lock_structures];
list_queue<&stripe_lock_record::next> free_lock_list;
lock_bucket st_lock_hash_table[MAX_UNITS][ROW_BUCKETS + 1];

namespace {

constexpr u32 CACHE_LINE_BLOCKS = 32;

struct block_range {
    u64 first;
    u64 count;
};

block_range range_of(const preq_struct *preq)
{
    return {preq->stripe, preq->stripe_length};
}

block_range range_of(const stripe_lock_record *lock)
{
    return {lock->lba, lock->block_count};
}

bool overlap(block_range a, block_range b)
{
    return a.first - b.first < b.count || b.first - a.first < a.count;
}

bool covers(block_range outer, block_range inner)
{
    return inner.first >= outer.first && inner.first + inner.count <= outer.first + outer.count;
}

bool wants_lock(const preq_struct *preq)
{
    return preq->stripe_operation != 0;
}

u16 bucket_of(block_range range, const logical_data *ld)
{
    const u32 row_blocks = ld->blocks_per_row;
    if (row_blocks == 0 || range.first % row_blocks + range.count > row_blocks)
        return CROSSING_BUCKET;
    return range.first / row_blocks % ROW_BUCKETS;
}

stripe_lock_record *find_in_bucket(const lock_bucket &bucket, block_range range)
{
    for (stripe_lock_record *lock : bucket)
        if (overlap(range_of(lock), range))
            return lock;
    return nullptr;
}

stripe_lock_record *find_held(block_range range, u8 unit, const logical_data *ld)
{
    if (locked_stripes == 0)
        return nullptr;

    const lock_bucket *buckets = st_lock_hash_table[unit];
    stripe_lock_record *lock = find_in_bucket(buckets[CROSSING_BUCKET], range);
    if (lock || ld->blocks_per_row == 0 || range.count == 0)
        return lock;

    const u64 first_row = range.first / ld->blocks_per_row;
    const u64 last_row = (range.first + range.count - 1) / ld->blocks_per_row;
    for (u64 row = first_row; !lock && row <= last_row && row - first_row < ROW_BUCKETS; row++)
        lock = find_in_bucket(buckets[row % ROW_BUCKETS], range);
    return lock;
}

stripe_lock_record *find_held(const preq_struct *preq)
{
    return find_held(range_of(preq), preq->logical->unit, preq->logical->volume);
}

// Null when the pool is empty or damaged; the caller stops the firmware once it has let go of `ST_Lock`.
stripe_lock_record *take_lock(block_range range, u8 unit, u32 holds, logical_request *owner)
{
    stripe_lock_record *lock = free_lock_list.front();
    if (!lock || lock->holds != 0)
        return nullptr;
    free_lock_list.pop_front();
    ++locked_stripes;

    const u16 index = bucket_of(range, owner->volume);
    *lock = {.unit = unit,
             .in_use = true,
             .lock_id = lock->lock_id,
             .bucket = index,
             .holds = holds,
             .block_count = static_cast<u32>(range.count),
             .lba = range.first,
             .owner = owner};
    st_lock_hash_table[unit][index].push_back(lock);
    return lock;
}

// Needs `ST_Lock`. False when the firmware has been stopped.
bool lock_stripe_internal(block_range range, u8 unit, u32 holds, logical_request *owner, u16 *lock_id)
{
    if (const stripe_lock_record *lock = take_lock(range, unit, holds, owner)) {
        *lock_id = lock->lock_id;
        return true;
    }

    const bool exhausted = free_lock_list.empty();
    spin_released gap(ST_Lock);
    if (exhausted)
        LOCKUP(LU_ASSERTION_ERROR, 0, "free_lock_list != NULL");
    else
        LOCKUP(LU_REQ_INVALID_STRIPE_TO_UNLOCK, 0, nullptr);
    return false;
}

void free_lock(stripe_lock_record *lock)
{
    st_lock_hash_table[lock->unit][lock->bucket].remove(lock);
    lock->in_use = false;
    free_lock_list.push_front(lock);
    --locked_stripes;
}

// Takes the lock that a chain asks for, if any, and tells every request of the operation which it is.
bool grant(preq_struct *first)
{
    if (!wants_lock(first))
        return true;

    u16 lock_id;
    if (!lock_stripe_internal(range_of(first), first->logical->unit, first->unlock_count, first->logical, &lock_id))
        return false;

    for (preq_struct *chain = first; chain; chain = has_stripe_hold(chain) ? nullptr : chain->sequence)
        for (preq_struct *preq = chain; preq; preq = preq->next_request)
            preq->stripe_lock_id = lock_id;
    return true;
}

// Somebody urgent waits for `lock`. If its owner is a cache flush in the low-priority queues, which are served only
// when a drive has nothing else to do, the flush is moved into the sweeps.
void prioritize_locked_physicals(const stripe_lock_record *lock)
{
    if (!is_unhurried_flush(lock->owner->request_type))
        return;
    lock->owner->request_type |= RT_PRIORITIZED;
    prioritize_logical_request(lock->owner);
}

bool must_wait(const preq_struct *first)
{
    // Queue behind an overlapping waiter, even when the range is free at this moment. Otherwise small requests could
    // keep some part of a wide waiter's range locked for ever.
    for (const preq_struct *waiter : ldd[first->logical->unit].stripe_waiters) {
        if (wants_lock(waiter) && overlap(range_of(waiter), range_of(first))) {
            ++stripe_lock_fairness_counter1;
            return true;
        }
    }

    const stripe_lock_record *blocking = find_held(first);
    if (blocking && is_urgent(first->logical->request_type))
        prioritize_locked_physicals(blocking);
    return blocking;
}

// `*barrier` is the first lock-taking waiter found still blocked, which later ones must not overtake.
bool may_leave_wait_list(const preq_struct *waiter, const preq_struct **barrier)
{
    if (const stripe_lock_record *blocking = find_held(waiter)) {
        if (waiter->logical->request_type & RT_PRIORITIZED)
            prioritize_locked_physicals(blocking);
        if (!*barrier && wants_lock(waiter))
            *barrier = waiter;
        return false;
    }
    if (*barrier && wants_lock(waiter) && overlap(range_of(waiter), range_of(*barrier))) {
        ++stripe_lock_fairness_counter2;
        return false;
    }
    return true;
}

// Gives their locks to the waiters that a released range has set free, and returns them.
stripe_wait_queue dequeue_stripe_wait(logical_drive_data &unit, block_range released)
{
    stripe_wait_queue ready = {};
    preq_struct *previous = nullptr;
    const preq_struct *barrier = nullptr;

    while (preq_struct *waiter = unit.stripe_waiters.after(previous)) {
        if (!overlap(range_of(waiter), released) || !may_leave_wait_list(waiter, &barrier)) {
            previous = waiter;
            continue;
        }
        if (!grant(waiter))
            return {};

        ready.push_back(unit.stripe_waiters.remove_after(previous));
        --locked_stripe_waiting;
        barrier = nullptr;
    }
    return ready;
}

// Drops a hold and leaves the chains that can run now in `*ready`. False when there is no such hold.
bool drop_hold(u8 unit, u16 lock_id, stripe_wait_queue *ready)
{
    spin_guard guard(ST_Lock);
    if (lock_id >= stripe_lock_structures || !stripe_locks[lock_id].in_use || stripe_locks[lock_id].unit != unit)
        return false;

    stripe_lock_record *lock = &stripe_locks[lock_id];
    if (--lock->holds == 0) {
        const block_range released = range_of(lock);
        free_lock(lock);
        *ready = dequeue_stripe_wait(ldd[unit], released);
    }
    return true;
}

}  // namespace

void stripe_lock_init()
{
    OS_InitializeSpinLock(&ST_Lock, RANK_STRIPES);
    free_lock_list = {};
    for (u16 id = 0; id < stripe_lock_structures; id++) {
        stripe_locks[id] = {};
        stripe_locks[id].lock_id = id;
        free_lock_list.push_back(&stripe_locks[id]);
    }
}

bool get_stripe_lock(preq_struct *first)
{
    const lreq_type request_type = first->logical->request_type;
    {
        spin_guard guard(ST_Lock);
        if (!must_wait(first))
            return grant(first);

        ldd[first->logical->unit].stripe_waiters.push_back(first);
        ++locked_stripe_waiting;
    }

    if (IoPathVars.rebuild_running)
        rebuild_quiesce_cancel_on_blocking_io(request_type);
    return false;
}

stripe_lock_record *lock_unlocked_st_internal(u64 lba, u32 count, u8 unit, u32 holds, logical_request *owner,
                                              u16 *lock_id)
{
    spin_guard guard(ST_Lock);
    stripe_lock_record *blocking = find_held({lba, count}, unit, owner->volume);
    if (!blocking)
        lock_stripe_internal({lba, count}, unit, holds, owner, lock_id);
    return blocking;
}

const logical_request *lock_stripe_unless_held(u64 lba, u32 count, u8 unit, logical_request *owner, u16 *lock_id)
{
    const block_range range = {lba, count};
    spin_guard guard(ST_Lock);
    stripe_lock_record *blocking = find_held(range, unit, owner->volume);
    if (!blocking) {
        lock_stripe_internal(range, unit, 1, owner, lock_id);
        return nullptr;
    }
    if (blocking->owner != owner || !covers(range_of(blocking), range))
        return blocking->owner;

    // The request that took the lock may end before the caller has finished, so the caller needs a hold of its own.
    blocking->holds++;
    *lock_id = blocking->lock_id;
    return nullptr;
}

stripe_lock_record *lock_unlocked_stripe(preq_struct *preq, bool take, u16 *lock_id)
{
    if (!take)
        return stripe_locked(preq);
    return lock_unlocked_st_internal(preq->stripe, preq->stripe_length, preq->logical->unit, preq->unlock_count,
                                     preq->logical, lock_id);
}

u16 lock_stripe(preq_struct *preq)
{
    spin_guard guard(ST_Lock);
    u16 lock_id = 0;
    lock_stripe_internal(range_of(preq), preq->logical->unit, preq->unlock_count, preq->logical, &lock_id);
    return lock_id;
}

stripe_lock_record *stripe_locked_internal(u64 lba, u32 count, u8 unit, const logical_data *ld)
{
    spin_guard guard(ST_Lock);
    return find_held({lba, count}, unit, ld);
}

stripe_lock_record *stripe_locked(const preq_struct *preq)
{
    spin_guard guard(ST_Lock);
    return find_held(preq);
}

void unlock_stripe(u8 unit, u16 lock_id)
{
    stripe_wait_queue ready = {};
    if (!drop_hold(unit, lock_id, &ready)) {
        LOCKUP(LU_REQ_INVALID_STRIPE_TO_UNLOCK, 0, nullptr);
        return;
    }

    while (preq_struct *chain = ready.pop_front())
        schedule_locked_drive_request(chain);
}

void prioritize_cache_physicals(const logical_request *lreq)
{
    // The flush of a redundant volume locks whole rows, so one that touches the same rows is in the way too.
    const logical_data *ld = lreq->volume;
    const bool by_rows = is_redundant(ld) && ld->blocks_per_row != 0;
    const u64 grain = by_rows ? ld->blocks_per_row : CACHE_LINE_BLOCKS;
    const u64 first = lreq->block - lreq->block % grain;
    const u64 end = round_up(lreq->block + lreq->block_count, grain);
    prioritize_area(lreq->unit, first, end);

    spin_guard guard(ST_Lock);
    for (const preq_struct *waiter : ldd[lreq->unit].stripe_waiters) {
        if (!overlap({waiter->logical->block, waiter->logical->block_count}, {first, end - first}))
            continue;
        waiter->logical->request_type |= RT_PRIORITIZED;
        if (const stripe_lock_record *blocking = find_held(waiter))
            prioritize_locked_physicals(blocking);
    }
}

}  // namespace tarvo
