// The end of a flush: its blocks become clean, or its lines get stuck.
//
// A block is clean only when the drives have what the line holds now, so one that the host has written since the flush
// began stays dirty. A flush that fails loses nothing: its lines keep their dirty blocks and their stored maps, and get
// stuck once none of their blocks could be written.
#include "firmware/cache/flush/flush_complete.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/flush/flush_order.h"
#include "firmware/cache/flush/flush_task.h"
#include "firmware/cache/hooks.h"
#include "firmware/cache/host/waits.h"
#include "firmware/cache/lines/allocation.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/line_states.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {

shared<u32> total_flush_logical_retries;

namespace {

constexpr u32 LONGEST_LINE_LATENCY = 6250;  // on the fine timer
constexpr u32 LATENCY_WEIGHT = 32;
constexpr u32 REPORTED_FAILURES = 5;

bool can_be_flushed(unsigned unit)
{
    return !volume_state_attributes(get_logical_data(unit)->volume_state).has(VOL_ATTR_CANNOT_FLUSH);
}

void note_latency(const logical_request *flush)
{
    const u32 latency = (HAL_API_Timer_ReadLPTimer() - flush->cache.flush_start_time) / flush->cache.line_count;
    u32 &sum = cache.cache_volume[flush->unit].acc_flush_lat;
    sum = std::min(latency, LONGEST_LINE_LATENCY) + sum * (LATENCY_WEIGHT - 1) / LATENCY_WEIGHT;
}

void report_failure(const logical_request *flush, request_status status)
{
    if (++cache.flush_fatal_error_count > REPORTED_FAILURES || !can_be_flushed(flush->unit))
        return;
    UART_Print(0, "flush request failed, U%02u LBA=0x%lX count=0x%X st=0x%X\n", flush->unit, flush->block,
               flush->block_count, status.bits);
    if (cache.flush_fatal_error_count == REPORTED_FAILURES)
        UART_Print(0, "(not displaying additional flush errors)\n");
}

// While writes wait for lines, a line that is nearly clean is not left for the sweep's next round.
void queue_again(u32 line, bool may_go_back)
{
    const cache_line_entry &entry = line_entry(line);
    DirtyQAdd(line);
    if (entry.flags.has(Priority))
        DirtyQPrioritize(line);
    else if (may_go_back && requests_wait_for_lines() && entry.ND_bits == 0)
        dirtyQlastTag[entry.unit] = std::min(dirtyQlastTag[entry.unit], entry.tag - 1);
}

void end_read(u32 line, u32 blocks, bool failed)
{
    cache_line_entry &entry = line_entry(line);
    if (failed)
        entry.flags |= F_Rd_Err;
    else
        entry.V_bits |= blocks & ~entry.I_bits;
    queue_again(line, unit_cfg(entry.unit)->fault_tolerance_mode == FT_RAID1 ||
                          global_ris->ctlr.more_cache_cfg_flags.has(FLUSH_RETURN_AFTER_READ));
}

void set_blocks_clean(u32 line, u32 blocks)
{
    cache_line_entry &entry = line_entry(line);
    entry.D_bits &= ~blocks;
    entry.V_bits &= entry.D_bits | ~entry.I_bits;
    store_dirty_map(line);
    if (entry.D_bits != 0)
        return queue_again(line, !global_ris->ctlr.more_cache_cfg_flags.has(FLUSH_NO_RETURN_AFTER_WRITE));

    make_line_clean(line);
    if (!usage_of(line))
        offer_clean_line(line);
    signal_write_lines_free();
}

// On a RAID 5 that lacks a member, a block can't be written as long as another of its row is unreadable. The data that
// makes that one readable again may be waiting in the same line.
bool other_blocks_are_worth_a_try(const cache_line_entry &entry)
{
    return (entry.D_bits & ~entry.refused_bits) != 0 && can_be_flushed(entry.unit) && !cache_memory_failed();
}

void end_write(u32 line, u32 blocks, bool failed)
{
    cache_line_entry &entry = line_entry(line);
    if (entry.ND_bits != 0)
        notify_new_dirt_cleared(entry.unit, entry.tag * LINE_BLOCKS, LINE_BLOCKS);
    if (!failed) {
        entry.refused_bits = 0;
        return set_blocks_clean(line, blocks & ~entry.ND_bits);
    }

    entry.refused_bits |= blocks;
    if (other_blocks_are_worth_a_try(entry)) {
        entry.flags |= RowInDoubt;
        return queue_again(line, false);
    }
    make_line_stuck(line);
    signal_write_lines_free();
}

void release_line(const logical_request *flush, u32 line, u32 blocks, bool failed)
{
    cache_line_entry &entry = line_entry(line);
    usage_of(line) &= ~F_Lock;
    entry.flags &= ~(NoNewWrt | FRd_Pend);
    if (flush->command == BMIC_READ)
        end_read(line, blocks, failed);
    else
        end_write(line, blocks, failed);
    entry.ND_bits = entry.I_bits = 0;
    signal_waiting_requests(line, WAIT_FOR_FLUSH);
}

logical_request *take_flush_retry()
{
    interrupts_off lock;
    return cache.Flush_Retry_Q.pop_front();
}

}  // namespace

callback_result flush_request_complete(logical_request *flush, void *, request_status status)
{
    interrupts_off lock;
    const bool is_read = flush->command == BMIC_READ;
    note_latency(flush);
    if (status_failed(status) && !is_read)
        report_failure(flush, status);

    const bool failed = status_failed(status) || cache_memory_failed();
    u32 line = flush->cache.first_line_index;
    for (u32 index = 0; index < flush->cache.line_count; index++, line = line_entry(line).run_next)
        release_line(flush, line, blocks_in_line(flush, index), failed);

    cache.flush_read_reqs_pending -= is_read;
    cache.flush_write_reqs_pending--;
    cache.cache_volume[flush->unit].flush_reqs--;
    wake_flush_task();
    return CALLBACK_FREE;
}

// The Parse task may be waiting for this very flush, so the Flush task repeats it.
void queue_flush_retry(logical_request *flush)
{
    assert_interrupts_off();
    total_flush_logical_retries++;
    cache.Flush_Retry_Q.push_back(flush);
    wake_flush_task();
}

void dispatch_flush_retries()
{
    assert_task_context();
    while (logical_request *flush = take_flush_retry()) {
        flush->request_type |= RT_REPEATED;
        interrupts_on unlocked;
        execute_logical_request(flush);
    }
}

void reset_flush_errors()
{
    interrupts_off lock;
    if (cache.lines_perm_locked == 0 || cache_memory_failed())
        return;

    for (u32 line = 0; line < cache.num_write_cache_lines; line++) {
        if (usage_of(line).has(Stuck_) && can_be_flushed(line_entry(line).unit)) {
            make_line_dirty(line);
            DirtyQAdd(line);
        }
    }
    wake_flush_task();
}

// Lines that are in a flush or a transfer are left to a later call: the Flush task makes one as long as any is dirty.
void fail_all_dirty_volumes()
{
    interrupts_off lock;
    if (!std::exchange(cache.dirty_volumes_failed, true)) {
        cache.ram_read_error = true;
        request_cache_status_update();
    }

    u64 units = 0;
    for (u32 line = 0; line < cache.num_write_cache_lines; line++) {
        if (line_entry(line).D_bits == 0)
            continue;
        units |= unit_bit(line_entry(line).unit);
        if (!usage_of(line).has(F_Lock | DMA_Wr | DMA_Rd)) {
            invalidate_cache_line(line);
            signal_waiting_requests(line, WAIT_FOR_FLUSH);
        }
    }
    signal_write_lines_free();

    for (unsigned unit : bits_in(units)) {
        global_ris->ctlr.lost_cache_volume_map.add(unit);
        change_volume_state(unit, VOL_FAILED);
        save_ris_needed = true;
    }
}

bool check_inconsistency_expected_due_to_new_dirt(u8 unit, u64 block, u32 count)
{
    interrupts_off lock;
    if (!cache.write_cache_present)
        return false;
    for (u64 tag = block / LINE_BLOCKS; tag * LINE_BLOCKS < block + count; tag++)
        if (const u32 line = find_line_in_set(tag, unit); line != NO_LINE && line_entry(line).D_bits != 0)
            return true;
    return false;
}

}  // namespace tarvo
