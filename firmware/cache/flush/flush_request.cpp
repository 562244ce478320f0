// Makes a request of a dirty line and those that follow it.
//
// A write covers one unbroken range of blocks, and is made as long as the volume's `flush_span` allows: on a parity
// volume a whole row costs no reads. To that end clean blocks that are valid count as dirty, within a line and as whole
// lines, the fillers. A line whose dirty blocks have gaps that are not valid has those read first.
#include "firmware/cache/flush/flush_request.h"

#include <bit>

#include "firmware/base/arithmetic.h"
#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/cache/flush/flush_complete.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/line_states.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 SHORTEST_STRIP_TO_ALIGN = 128;  // blocks
constexpr u32 DPW_LIMIT = 1000;               // of `disable_DPW`

// Short flushes of a volume with this `seq_w_trend` are put off once, unless lines are about to run out.
constexpr u32 WEAK_TREND = 408;
constexpr u32 PLENTY_OF_LINES = 1024;
constexpr u32 FEW_LINES = 64;

struct block_run {
    u32 first;
    u32 count;
};

struct flush_plan {
    unsigned unit;
    more_cache_cfg_bits options;
    bool write_through_in_flight;  // clean blocks may be about to get old
    bool is_read;
    bool priority;
    bool deferred_before;
    u32 first_block;  // within the first line
    u32 blocks;
    u32 line_count;
    u32 fillers;  // at the end, with no dirty line behind them
    u32 valid_before_read;
    u32 flush_lines[MAX_FLUSH_LINES];

    std::span<const u32> lines() const { return {flush_lines, line_count}; }
    cache_volume_record &volume() const { return cache.cache_volume[unit]; }
    bool may_widen() const { return !write_through_in_flight && !options.has(FLUSH_NO_WIDENING); }
};

flush_plan plan;

// ---- One line.

// If the queue and the table disagree, whatever the line holds must not reach the drives.
bool is_really_dirty(u32 line)
{
    const unsigned usage = usage_of(line).bits;
    const u32 dirty = line_entry(line).D_bits;
    if (!usage_of(line).has(Dirty_))
        UART_Print(0, "DQNext clean line! cache_usage[0x%X]=0x%X, dirty_bits=0x%X\n", line, usage, dirty);
    else if (dirty == 0)
        UART_Print(0, "Attempting to flush a clean line?! idx=0x%X usg=0x%X dbits=0x%X\n", line, usage, dirty);
    else
        return true;
    LOCKUP(LU_REQ_INVALID_INTERNAL, 0, nullptr);
    return false;
}

block_run first_run(u32 blocks)
{
    const u32 first = std::countl_zero(blocks);
    return {first, static_cast<u32>(std::countl_one(blocks << first))};
}

// The dirty blocks to write next. Those that a flush has failed to write come last.
block_run find_dirty_block(u32 line)
{
    const cache_line_entry &entry = line_entry(line);
    for (u32 left = entry.D_bits; left != 0;) {
        const block_run run = first_run(left);
        const u32 blocks = block_mask(run.first, run.count);
        if (blocks & ~entry.refused_bits)
            return run;
        left &= ~blocks;
    }
    return first_run(entry.D_bits);
}

u32 count_nonzero_bit_sequences(u32 blocks)
{
    return std::popcount(blocks & ~(blocks >> 1));
}

// Adds what valid blocks it can to the line's dirty ones, so that they make fewer runs; with `extend` also those from
// the line's start.
void widen_dirty_blocks(u32 line, bool extend)
{
    cache_line_entry &entry = line_entry(line);
    u32 &dirty = entry.D_bits;
    const u32 before_first = block_mask(0, first_run(dirty).first);
    if (entry.V_bits == ALL_BLOCKS && plan.may_widen())
        dirty = ALL_BLOCKS;
    else if (extend && !plan.write_through_in_flight && (entry.V_bits & before_first) == before_first)
        dirty |= before_first;

    if (count_nonzero_bit_sequences(dirty) > count_nonzero_bit_sequences(entry.V_bits))
        dirty = entry.V_bits;
}

bool is_fragmented(u32 line)
{
    return count_nonzero_bit_sequences(line_entry(line).D_bits) > 1 && !line_entry(line).flags.has(F_Rd_Err);
}

// ---- The run of lines.

u32 offset_in_stripe(u64 tag)
{
    if (plan.volume().parity_volume)
        return static_cast<u32>(tag % plan.volume().flush_span);
    return unit_cfg(plan.unit)->distribution_factor >= SHORTEST_STRIP_TO_ALIGN
               ? static_cast<u16>(tag) & plan.volume().strip_mask
               : 0;
}

// The first line of the stripe, if that can be flushed too.
u32 start_of_flush(u32 line)
{
    const u64 tag = line_entry(line).tag;
    const u64 first_tag = tag - offset_in_stripe(tag);
    if (first_tag == tag)
        return line;

    if (!plan.priority && plan.options.has(FLUSH_AVOID_LOCKED_STRIPES) && plan.volume().flush_reqs != 0 &&
        stripe_locked_internal(first_tag * LINE_BLOCKS, LINE_BLOCKS, static_cast<u8>(plan.unit), unit_cfg(plan.unit)))
        plan.deferred_before = false;
    const u32 first = find_line_in_set(first_tag, plan.unit);
    return first != NO_LINE && (usage_of(first) & (Dirty_ | TOO_BUSY_TO_FLUSH)) == Dirty_ ? first : line;
}

void add_line(u32 line, u32 blocks)
{
    plan.flush_lines[plan.line_count++] = line;
    plan.blocks += blocks;
    plan.priority |= line_entry(line).flags.has(Priority);
    plan.deferred_before &= line_entry(line).flags.has(FSkipped);
}

// NO_LINE unless it is a write line that nobody else is using.
u32 line_after(u32 line)
{
    const u64 tag = line_entry(line).tag + 1;
    u32 next = line_entry(line).run_next;
    if (!line_holds(next, tag, plan.unit))
        next = find_line_in_set(tag, plan.unit);
    if (!is_write_line(next) || usage_of(next).has(TOO_BUSY_TO_FLUSH))
        return NO_LINE;

    line_entry(line).run_next = next;
    line_entry(next).run_prev = line;
    return next;
}

bool can_be_filler(u32 line)
{
    return line_entry(line).V_bits == ALL_BLOCKS && plan.may_widen() &&
           (plan.volume().parity_volume || (line_entry(line).tag & plan.volume().strip_mask) != 0);
}

// False when the run can't go on behind the line, whether that has been added or not.
bool add_following_line(u32 line)
{
    if (!usage_of(line).has(Dirty_ | Stuck_)) {
        if (!can_be_filler(line))
            return false;
        plan.fillers++;
        add_line(line, LINE_BLOCKS);
        return true;
    }

    widen_dirty_blocks(line, true);
    const block_run run = find_dirty_block(line);
    const bool ends_strip = plan.volume().parity_volume && plan.blocks == unit_cfg(plan.unit)->distribution_factor;
    if (run.first != 0 || (ends_strip && plan.options.has(FLUSH_STOP_BEFORE_FRAGMENTS) && is_fragmented(line)))
        return false;
    plan.fillers = 0;
    add_line(line, run.count);
    return run.count == LINE_BLOCKS;
}

void coalesce(u32 most_lines)
{
    while (plan.line_count < most_lines) {
        const u32 next = line_after(plan.lines().back());
        if (next == NO_LINE || !add_following_line(next))
            return;
    }
}

// Whole clean lines are worth writing only to complete a row.
void drop_useless_fillers()
{
    if (plan.volume().parity_volume && plan.line_count >= plan.volume().flush_span / 2)
        return;
    plan.line_count -= plan.fillers;
    plan.blocks -= plan.fillers * LINE_BLOCKS;
}

void plan_read_of_gaps(u32 line)
{
    plan.is_read = true;
    plan.valid_before_read = line_entry(line).V_bits;
    plan.first_block = std::countl_one(plan.valid_before_read);
    add_line(line, LINE_BLOCKS - plan.first_block - std::countr_one(plan.valid_before_read));
}

bool should_be_deferred()
{
    const cache_volume_record &volume = plan.volume();
    if (volume.seq_w_trend <= WEAK_TREND || plan.deferred_before || plan.is_read || plan.priority)
        return false;

    const u32 available = cache.available_write_lines;
    const bool at_ease = volume.seq_w_trend > STRONG_TREND || available > PLENTY_OF_LINES;
    const u32 limit = at_ease ? volume.flush_span : available < FEW_LINES ? 0 : 2 * available;
    return plan.blocks < limit && plan.blocks < unit_cfg(plan.unit)->blocks_per_row;
}

// ---- The request.

// A flush may keep the host's writes out of its lines until it ends. The parity is then made straight from the lines,
// which saves a copy.
bool may_claim_lines()
{
    const cache_cfg_bits options = global_ris->ctlr.cache_cfg_flags;
    return has_parity(unit_cfg(plan.unit)) &&
           (options.has(CACHE_CFG_DIRECT_PARITY_WRITES) ||
            (plan.volume().disable_DPW < DPW_LIMIT && !options.has(CACHE_CFG_NO_DIRECT_PARITY_WRITES)));
}

// The stored map gets the widened blocks too: the more of a torn row the next start has, the less it must trust.
void take_line(u32 line, line_flags flags)
{
    cache_line_entry &entry = line_entry(line);
    if (entry.D_bits == 0) {
        entry.D_bits = ALL_BLOCKS;
        entry.sequential_write = true;
    }
    make_line_dirty(line);
    store_dirty_map(line);
    DirtyQRemove(line);
    usage_of(line) |= F_Lock;
    entry.flags = flags | (entry.flags & RowInDoubt);
}

lreq_type type_of_flush()
{
    // A flush that has failed may have torn its row, so the next one repeats it as a retry does.
    const bool repeats =
        std::ranges::any_of(plan.lines(), [](u32 line) { return line_entry(line).flags.has(RowInDoubt); });
    return RT_CACHE_FLUSH | bit_if(plan.priority, RT_PRIORITIZED) | bit_if(may_claim_lines(), RT_PARITY_FLUSH) |
           bit_if(repeats, RT_REPEATED);
}

// The valid blocks between the gaps are discarded as they arrive.
void describe_gaps(logical_request *read)
{
    read->sg = read->simple_array;
    for (u32 block = plan.first_block, end = block + plan.blocks, count; block < end; block += count) {
        const u32 valid_from_here = plan.valid_before_read << block;
        const bool valid = valid_from_here >> (LINE_BLOCKS - 1);
        count = std::min<u32>(end - block, std::countl_one(valid ? valid_from_here : ~valid_from_here));
        const u64 address = address_of(cache_line_to_address(plan.flush_lines[0]) + block * BLOCK_BYTES);
        read->sg[read->sg_count++] = {valid ? BIT_BUCKET_ADDRESS : address, count * BLOCK_BYTES, 0};
    }
}

}  // namespace

bool plan_flush(flush_candidate candidate)
{
    assert_interrupts_off();
    if (!is_really_dirty(candidate.line))
        return false;
    plan.unit = line_entry(candidate.line).unit;
    plan.options = global_ris->ctlr.more_cache_cfg_flags;
    plan.write_through_in_flight = IoPathVars.active_write_thru_count != 0;
    plan.is_read = false;
    plan.priority = candidate.priority;
    plan.deferred_before = true;
    plan.blocks = plan.line_count = plan.fillers = 0;

    const u32 line = start_of_flush(candidate.line);
    const u64 tag = line_entry(line).tag;
    const u32 span = plan.volume().flush_span;
    const u32 span_left = span - std::min(offset_in_stripe(tag), span - 1);
    widen_dirty_blocks(line, plan.volume().parity_volume && line_entry(line).sequential_write);

    if (is_fragmented(line) && !plan.write_through_in_flight && !plan.options.has(FLUSH_NO_READS) &&
        (tag + 1) * LINE_BLOCKS <= get_logical_data(plan.unit)->blocks_on_volume) {
        plan_read_of_gaps(line);
    } else {
        const block_run run = find_dirty_block(line);
        plan.first_block = run.first;
        add_line(line, run.count);
        if (run.first + run.count == LINE_BLOCKS)
            coalesce(span_left);
    }
    dirtyQlastTag[plan.unit] = tag + (plan.options.has(FLUSH_SWEEP_BY_LINES) ? plan.line_count : span_left) - 1;

    if (should_be_deferred()) {
        cache.abandoned_flush_count++;
        for (u32 deferred : plan.lines())
            line_entry(deferred).flags |= FSkipped;
        return false;
    }
    drop_useless_fillers();
    return true;
}

void start_planned_flush(logical_request *flush)
{
    assert_interrupts_off();
    const u32 first_line = plan.flush_lines[0];
    const lreq_type type = type_of_flush();
    prepare_cache_request(flush, type, plan.is_read ? BMIC_READ : BMIC_WRITE, plan.unit,
                          line_entry(first_line).tag * LINE_BLOCKS + plan.first_block, plan.blocks);
    flush->cache.first_line_index = first_line;
    flush->cache.flush_start_time = HAL_API_Timer_ReadLPTimer();
    flush->callback = flush_request_complete;

    const line_flags flags = plan.is_read ? FRd_Pend | NoNewWrt | bit_if(plan.priority, Priority)
                                          : bit_if(type.has(RT_PARITY_FLUSH), NoNewWrt);
    for (u32 line : plan.lines())
        take_line(line, flags);

    cache.flush_read_reqs_pending += plan.is_read;
    cache.flush_write_reqs_pending++;
    plan.volume().flush_reqs++;
}

void describe_flush_data(logical_request *flush)
{
    if (plan.is_read) {
        pms_count(plan.unit, &pms_volume_data::VOL_flush_read_fills);
        return describe_gaps(flush);
    }

    pms_count(plan.unit, &pms_volume_data::VOL_flush_requests);
    pms_count(plan.unit, &pms_volume_data::VOL_sectors_flushed, plan.blocks);
    fill_sg_structure(flush, plan.lines());
    for (const sg_element &piece : std::span(flush->sg, flush->sg_count))
        HAL_API_RAM_CheckRead(piece.address, piece.length);
}

}  // namespace tarvo
