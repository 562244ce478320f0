// The changes of a write line between clean, dirty and stuck.
#include "firmware/cache/lines/line_states.h"

#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

void count_stuck_lines(bool one_more)
{
    const u32 stuck = one_more ? ++cache.lines_perm_locked : --cache.lines_perm_locked;
    cache.write_through_reasons.set(WRITE_THROUGH_LINES_STUCK, stuck > cache.num_write_cache_lines / 2);
}

}  // namespace

void make_line_dirty(u32 line)
{
    assert_interrupts_off();
    DEBUG_ASSERT(is_write_line(line));
    line_usage &usage = usage_of(line);
    if (usage.has(Stuck_)) {
        count_stuck_lines(false);
    } else if (!usage.has(Dirty_)) {
        cache.available_write_lines--;
        store_line_key(line);
    }
    usage = (usage & ~Stuck_) | Dirty_;
    if (!cache.cache_holds_data)
        cache.cache_holds_data = true;
}

void make_line_clean(u32 line)
{
    assert_interrupts_off();
    line_usage &usage = usage_of(line);
    if (usage.has(Stuck_))
        count_stuck_lines(false);
    if (usage.has(Dirty_ | Stuck_))
        cache.available_write_lines++;
    usage &= ~(Dirty_ | Stuck_);
    line_entry(line).flags = {};
    line_entry(line).refused_bits = 0;
}

void make_line_stuck(u32 line)
{
    assert_interrupts_off();
    count_stuck_lines(true);
    usage_of(line) = (usage_of(line) & ~Dirty_) | Stuck_;
    line_entry(line).flags = RowInDoubt;
    line_entry(line).refused_bits = 0;
}

void invalidate_cache_line(u32 line)
{
    if (usage_of(line).has(Dirty_ | Stuck_)) {
        DirtyQRemove(line);
        clear_status_entry(line);
        line_entry(line).D_bits = 0;
        make_line_clean(line);
    }
    forget_line(line);
    if (cache.read_cache_present)
        make_least_recent(line);
}

}  // namespace tarvo
