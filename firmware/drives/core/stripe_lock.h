// Locks on ranges of a volume, which keep parity updates, mirrored writes and background work from overlapping.
//
// `ST_Lock` comes after the global lock and before `Elevator_Lock`.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/list.h"
#include "firmware/base/records.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

struct stripe_lock_record {
    u8 unit;
    bool in_use;
    u16 lock_id;  // its index in the pool
    u16 bucket;
    u32 holds;  // unlocks still expected
    u32 block_count;
    u64 lba;
    logical_request *owner;
    stripe_lock_record *next;  // in its bucket or in the free list
    stripe_lock_record *prev;
};

// More than there are drive requests, so that a chain always finds one.
constexpr u32 stripe_lock_structures = 2154;

// A lock inside one row is filed under its row number; the last bucket takes all others.
constexpr u16 ROW_BUCKETS = 256;
constexpr u16 CROSSING_BUCKET = ROW_BUCKETS;
using lock_bucket = double_list<&stripe_lock_record::next, &stripe_lock_record::prev>;

// Outside this module only the console looks at these four. `ST_Lock` guards the others, and the wait lists in `ldd`.
extern OS_SpinLock ST_Lock;
extern stripe_lock_record stripe_locks[stripe_lock_structures];
extern list_queue<&stripe_lock_record::next> free_lock_list;
extern lock_bucket st_lock_hash_table[MAX_UNITS][ROW_BUCKETS + 1];

extern shared<u32> locked_stripes;         // under ST_Lock; the console and message_request.cpp read it without
extern shared<u32> locked_stripe_waiting;  // under ST_Lock; the console reads these three without
extern shared<u32> stripe_lock_fairness_counter1;
extern shared<u32> stripe_lock_fairness_counter2;

void stripe_lock_init();

// The scheduler's step for a chain, by its first request's `stripe`, `stripe_length`, `stripe_operation` and
// `unlock_count`. False: the chain waits, is no longer the caller's, and is scheduled by the unlock that frees it.
[[nodiscard]] bool get_stripe_lock(preq_struct *first);

// Takes a lock unless one overlaps the range. Returns that one, which may be gone already, or null when the lock was
// taken. The owner's volume record gives the row size.
stripe_lock_record *lock_unlocked_st_internal(u64 lba, u32 count, u8 unit, u32 holds, logical_request *owner,
                                              u16 *lock_id);

// Takes a lock with one hold, or one more hold on a lock that the owner already has on the whole range. If another lock
// overlaps, returns its owner, which is only good for comparing; else null.
const logical_request *lock_stripe_unless_held(u64 lba, u32 count, u8 unit, logical_request *owner, u16 *lock_id);

// As `lock_unlocked_st_internal`, for a request's own range and `unlock_count`. Without `take` it only looks.
stripe_lock_record *lock_unlocked_stripe(preq_struct *preq, bool take, u16 *lock_id);

// Takes a lock whatever else is held, and returns its id.
[[nodiscard]] u16 lock_stripe(preq_struct *preq);  // nothing calls it

// A held lock that overlaps the range, or null.
stripe_lock_record *stripe_locked_internal(u64 lba, u32 count, u8 unit, const logical_data *ld);
stripe_lock_record *stripe_locked(const preq_struct *preq);

// Drops one hold. The last one frees the lock and schedules the chains that can now run. A lock knows its own range.
void unlock_stripe(u8 unit, u16 lock_id);

// Hurries the cache flushes that stand between this request and the drives.
void prioritize_cache_physicals(const logical_request *lreq);

}  // namespace tarvo
