// Between its read and its write a chunk is nowhere but in the buffer, and from the first chunk on only the checkpoint
// tells where the rest is. So no move starts unless that memory would outlive the power.
#include "firmware/bkgnd/expand/readiness.h"

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/expand/layout_change.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/tables.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

shared_flags<expand_disable_bits> expand_disable_code = EXPAND_NOTHING_QUEUED;

namespace {

// The cache lends nothing while it is dirty, and under a busy host it stays so unless it is turned off first.
shared<bool> cache_turned_off;

// The queue may have come from the drives, with any direction and sizes.
bool head_can_be_moved()
{
    const logical *entry = unit_entry(global_ris->array_config.expand_stuff.queue[0]);
    const auto direction = entry->expand.upward ? move_direction::upward : move_direction::downward;
    return entry->cfg.in_use() && is_safe_direction(entry->old_cfg, entry->cfg, direction) &&
           chunk_fits_buffer(entry->old_cfg, entry->cfg) && cache.preserved != preserved_data::kept &&
           !((entry->cfg.miscellaneous_unit_flags | entry->old_cfg.miscellaneous_unit_flags.get()) &
             UNIT_NOT_SUPPORTED);
}

expand_disable_bits memory_obstacles()
{
    if (!board_supports_data_preservation())
        return {};
    return bit_if(!cache_board_present(), EXPAND_NO_CACHE_BOARD) |
           bit_if(cache_memory_failed(), EXPAND_CACHE_RAM_ERROR) |
           bit_if(cache_permanently_disabled(), EXPAND_CACHE_DISABLED);
}

expand_disable_bits obstacles()
{
    const bool queued = expand_pending(ANY_UNIT);
    expand_disable_bits code = bit_if(!queued, EXPAND_NOTHING_QUEUED) | memory_obstacles();
    if (!code && !IoPathVars.expand_running && !head_can_be_moved())
        code |= EXPAND_NO_BUFFER;
    if (!board_supports_data_preservation())
        return code;
    if (queued && battery_count == 0)
        return EXPAND_NO_BACKUP_POWER;

    // A host that does without backup power for its own writes hasn't offered the whole volume.
    const bool erase_is_due = gb_erase_started() || (gb_erase_needed() && !IoPathVars.expand_running);
    const bool backed = good_battery_count >= min_good_battery_count && !erase_is_due;
    return code | bit_if(battery_count != 0 && !backed, EXPAND_NOT_CHARGED);
}

void turn_cache_back_on()
{
    if (cache_turned_off.exchange(false))
        config_reenable_cache();
}

}  // namespace

void expand_update_status()
{
    interrupts_off lock;
    IoPathVars.expand_needed = expand_pending(ANY_UNIT) || IoPathVars.expand_running;
    expand_disable_code = global_ris ? obstacles() : EXPAND_NOTHING_QUEUED;
}

bool chunk_fits_buffer(const logical_data &from, const logical_data &to)
{
    return board_supports_data_preservation() &&
           expand_iteration_block_count(from, to) <= cache_data_only_size / BLOCK_BYTES;
}

bool turn_cache_off()
{
    assert_in_task(TASK_BKGND);

    // Off, it would be no emptier, and of no use to the other volumes.
    if (failed_volume_has_posted_data()) {
        turn_cache_back_on();
        return false;
    }

    // A command of the host may have turned it on again.
    if (!cache_turned_off.exchange(true) || cache.enabled)
        config_disable_cache_temporarily();
    return !cache.invalidate_pending;
}

bool borrow_buffer()
{
    assert_in_task(TASK_BKGND);
    if (!cache_ram_allocated_for_expand) {
        u32 blocks;
        const u32 offset = allocate_cache_ram(&blocks);
        if (offset == NO_CACHE_RAM) {
            (void)turn_cache_off();  // the next attempt tells whether that has emptied it
            return false;
        }

        interrupts_off lock;
        xp.buffer = offset;
        xp.buffer_size_in_blocks = blocks;
        cache_ram_allocated_for_expand = true;
    }
    turn_cache_back_on();

    // A read fill may still be on its way into the lent lines.
    return !cache.invalidate_pending;
}

bool buffer_is_claimed()
{
    return cache_ram_allocated_for_expand || cache_turned_off;
}

void expand_deallocate_ram()
{
    DEBUG_ASSERT(!IoPathVars.expand_running);
    turn_cache_back_on();
    if (!cache_ram_allocated_for_expand.exchange(false))
        return;
    {
        interrupts_off lock;
        xp.buffer = NO_EXPAND_BUFFER;
        xp.buffer_size_in_blocks = 0;
    }
    free_cache_ram();
}

}  // namespace tarvo
