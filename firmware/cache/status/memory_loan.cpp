// Lending the whole of backed memory to a diagnostic.
//
// The memory is lent only when nobody will ever ask for what it holds: no line is dirty, stuck or being filled, no
// expansion works in it, no other configuration's data waits in it, and backup power is off, so that the next start
// doesn't take a test pattern for preserved data. Until that moment saves of the record are still noted in it, or a
// loss of power during the drain would make the dirty data obsolete.
#include "firmware/cache/status/memory_loan.h"

#include <cstring>

#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/cache/restart.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/records/io_path.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {

shared<memory_loan_state> cache_memory_loan;

namespace {

// The cache has never taken over, and has no tables.
bool lent_since_start;

bool could_be_emptied()
{
    return cache.cache_restarted && !cache.restart_in_progress && cache.preserved != preserved_data::kept &&
           !cache.bkgnd_using_cache_ram && cache.lines_perm_locked == 0 &&
           !(IoPathVars.abnormal_volume_state && cache_holds_dirty_data());
}

// Only the Parse task knows when it is between two commands, so it has to be the one that ends `invalidate_pending`.
bool drain(bool (*give_up)())
{
    if (!cease_cache_activity(false))
        return false;
    wait_without_limit([=] { return !cache.invalidate_pending || cache.lines_perm_locked != 0 || give_up(); });
    if (cache.invalidate_pending)
        return false;

    turn_batteries_off_if_cache_empty();
    return could_be_emptied() && !cache_holds_dirty_data() && !batteries_on() && !fbwcflsh_brnout_restore;
}

void set_loan(memory_loan_state state)
{
    interrupts_off lock;
    cache_memory_loan = state;
}

void end_loan()
{
    set_loan(MEMORY_NOT_LENT);
    update_cache_status();
}

}  // namespace

bool borrow_cache_memory(bool (*give_up)())
{
    assert_in_task(TASK_BKGND);
    {
        interrupts_off lock;
        if (cache_memory_loan != MEMORY_NOT_LENT || !could_be_emptied())
            return false;
        cache_memory_loan = MEMORY_CHANGING_HANDS;
        request_cache_status_update();
        if (drain(give_up)) {
            invalidate_cache();
            cache_memory_loan = MEMORY_LENT;
            return true;
        }
    }
    end_loan();
    return false;
}

void continue_cache_memory_loan()
{
    set_loan(MEMORY_LENT);
    lent_since_start = true;
}

void return_cache_memory()
{
    assert_in_task(TASK_BKGND);
    {
        interrupts_off lock;
        memset(bytes_at(config_area_address), 0, sizeof(cache_configuration_area));
        clear_status_area();
        cache_memory_loan = MEMORY_CHANGING_HANDS;
    }

    if (std::exchange(lent_since_start, false)) {
        // What the module has preserved was the borrower's, so no data has been lost.
        batteries_were_left_on = false;
        cache_init(true);
    } else {
        // An error in the memory is noted by the routine itself, and keeps the cache off.
        (void)initialize_cache_signatures();
    }
    end_loan();
}

}  // namespace tarvo
