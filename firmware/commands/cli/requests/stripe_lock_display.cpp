// "show stripe_locks". It holds `ST_Lock` throughout, so the counts must agree.
#include "firmware/commands/cli/requests/stripe_lock_display.h"

#include <algorithm>
#include <bitset>
#include <cstdio>

#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/console/display_guard.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

struct census {
    std::bitset<stripe_lock_structures> seen;
    u32 total;
    u32 held;
    bool damaged;

    // False when the walk is to end: a list that leads to a lock a second time has no end of its own.
    bool count(const stripe_lock_record *lock)
    {
        const auto index = static_cast<size_t>(lock - stripe_locks);
        if (index >= stripe_lock_structures || seen[index] || cli_check_break_requested())
            return false;
        seen[index] = true;
        total++;
        return true;
    }

    PRINTF_LIKE(2, 3) void complain(const char *format, ...)
    {
        va_list arguments;
        va_start(arguments, format);
        vUART_Print(0, format, arguments);
        va_end(arguments);
        damaged = true;
    }
};

void print_lock(const stripe_lock_record *lock)
{
    char range[48] = "";
    if (lock->in_use && lock->owner)
        snprintf(range, sizeof(range), "(blk=0x%09lX, L=0x%04X)", lock->owner->block, lock->owner->block_count);
    UART_Print(0, "  %p idx=0x%03X U=%02u ST=0x%09lX L=%04X u_c=%02u lreq=0x%lx %s\n", lock, lock->lock_id, lock->unit,
               lock->lba, lock->block_count, lock->holds, address_of(lock->owner), range);
}

// A unit that is being expanded has locks in both of its layouts.
void check_row(census &found, const stripe_lock_record *lock, unsigned unit, unsigned bucket)
{
    if (bucket == CROSSING_BUCKET || !unit_in_use(unit) || queued_for_expansion(global_ris, unit))
        return;
    const u32 row_blocks = unit_cfg(unit)->blocks_per_row;
    if (row_blocks == 0)
        return;

    if (lock->lba / row_blocks % ROW_BUCKETS != bucket)
        found.complain(" *** Lock in a wrong hash table entry (U%02u, idx=%08X, ST=0x%09lX, bpr=0x%04X)\n", unit,
                       bucket, lock->lba, row_blocks);
    if (lock->lba % row_blocks + lock->block_count > row_blocks)
        found.complain(" *** Lock stripe length across a row boundary (U%02u, ST=0x%09lX, L=0x%04X, bpr=0x%04X)\n",
                       unit, lock->lba, lock->block_count, row_blocks);
}

void show_held_locks(census &found, unsigned unit)
{
    if (std::ranges::all_of(st_lock_hash_table[unit], &lock_bucket::empty))
        return;

    UART_Print(0, "\nU%02u locked stripes:\n", unit);
    for (unsigned number = 0; number <= CROSSING_BUCKET; number++) {
        const lock_bucket &bucket = st_lock_hash_table[unit][number];
        for (const stripe_lock_record *lock : bucket) {
            if (!found.count(lock))
                break;
            found.held++;
            if (lock->unit != unit)
                found.complain(" *** Bad unit# in following stripe lock! (on chain for U%02u):\n", unit);
            if ((lock == bucket.back()) != !lock->next)
                found.complain(" *** Lock_tail not pointing to end of list (U%02u, lt=%p)\n", unit, bucket.back());
            check_row(found, lock, unit, number);
            print_lock(lock);
        }
    }
}

void show_free_locks(census &found)
{
    UART_Print(0, "\nFREE lock structures:\n");
    for (const stripe_lock_record *lock : free_lock_list) {
        if (!found.count(lock))
            break;
        if (lock->holds != 0)
            found.complain(" *** Unlock_count!=0 on free stripe lock!:\n");
        print_lock(lock);
    }
}

void show_pool(census &found)
{
    found.complain("*** Lost stripe locks! EXPECTING total=%u active=%u; FOUND total=%u active=%u\n",
                   stripe_lock_structures, locked_stripes.get(), found.total, found.held);
    UART_Print(0, "\nStripe locks pool:\n");
    for (unsigned index = 0; index < stripe_lock_structures && !cli_check_break_requested(); index++) {
        if (stripe_locks[index].lock_id != index) {
            UART_Print(0, "Unexpected index value at offset %u, presume end of initial list\n", index);
            return;
        }
        if (!found.seen[index])
            UART_Print(0, " *** Lock not in pool!:\n");
        print_lock(&stripe_locks[index]);
    }
}

}  // namespace

cli_result cli_show_stripe_locks(int, char **)
{
    census found = {};
    interrupts_off lock;
    display_guard guard(ST_Lock);
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        show_held_locks(found, unit);
    show_free_locks(found);

    if (!cli_check_break_requested() && (found.total != stripe_lock_structures || found.held != locked_stripes))
        show_pool(found);
    UART_Print(0, "Done\n");
    return found.damaged ? cli_result::refused : cli_result::done;
}

}  // namespace tarvo
