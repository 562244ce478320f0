// Building the line tables for a configuration, sharing the write lines out, and lending memory to an expansion.
#include "firmware/cache/tables.h"

#include <algorithm>
#include <bit>

#include "firmware/cache/cache_memory.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/flush/flush_complete.h"
#include "firmware/cache/flush/flush_tuning.h"
#include "firmware/cache/lines/allocation.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/dirty_tree.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/status/memory_loan.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {
namespace {

// Divides the cache's memory into lines and keeps the tables that describe them: write lines from
// 0, read lines behind them, and virtual lines after the last real one. `initialize_cache` checks
// the sizes, allocates the tables once, and rebuilds them only when the cache could be emptied.
// `adjust_vol_max_write_cache_lines` then shares the write lines among the volumes in use.
// `allocate_cache_ram` and `free_cache_ram` lend the data area to an expansion, and
// `bkgnd_using_cache_ram` marks the time between them.
constexpr u32 MANY_DRIVES = 20;
constexpr u32 FEWEST_LINES_TO_SHARE = 64;

dirty_node *dirty_nodes;

template <typename T>
bool allocate_once(T *&table, size_t count)
{
    // A table that exists is kept and `count` ignored, so the count must not grow between calls.
    // After a failure the pointer is still null, and the next call tries again for just what is
    // missing.
    if (!table)
        table = mem_alloc_zeroed<T>(MEM_LPRAM, MEM_NO_WAIT, count);
    return table != nullptr;
}

// The tables are made for all of the memory, so they serve every later split of it.
bool allocate_tables()
{
    const u32 real_lines = cache.num_real_cache_lines;
    if (!dirty_nodes)
        UART_Print(0, "Initializing DirtyQ (numLines=0x%04X, MemBytes=%zu)\n", real_lines,
                   real_lines * sizeof(dirty_node));

    // Virtual lines have table and usage entries but no dirty nodes. The chain stops at the first
    // failure.
    return allocate_once(cache.cache_table, real_lines + VIRTUAL_LINES) &&
           allocate_once(cache.cache_usage, real_lines + VIRTUAL_LINES) &&
           allocate_once(cache.clean_line_list, CLEAN_LINE_LIST_ENTRIES) && allocate_once(dirty_nodes, real_lines) &&
           std::ranges::all_of(cache.hash_table, [](u32 *&table) { return allocate_once(table, CACHE_SETS); });
}

// A range is empty, or lies in its memory and has room for the longest request.
bool sizes_fit(u32 read_lines, u32 write_lines)
{
    const auto fits = [](u32 lines, u32 bytes) {
        return lines == 0 || (lines >= MAX_REQUEST_CACHE_LINES && lines <= bytes / LINE_BYTES);
    };
    // There must be more write lines than reserved ones, as the reserved ones are locked and can't
    // be handed out.
    return cache.num_real_cache_lines != 0 && fits(read_lines, rc_ram_size) && fits(write_lines, wcxc_ram_size) &&
           (write_lines == 0 || write_lines > cache.reserved_line_count);
}

void set_ranges(u32 read_lines, u32 write_lines)
{
    cache.write_cache_present = write_lines != 0;
    cache.num_write_cache_lines = cache.available_write_lines = cache.vol_max_write_cache_lines = write_lines;
    cache.first_write_line = cache.write_scan_cursor = cache.clean_line_list_index = 0;
    // With no write lines this is 0 rather than a wrapped number, so `write_cache_present` has to
    // be tested before the index is used.
    cache.last_write_line_index = write_lines != 0 ? write_lines - 1 : 0;
    // The smallest shift that brings a count of up to `write_lines` below `WRITE_LEVELS`. If the
    // quotient is 100 the shift is 7, and if it is 0 the shift is 0.
    cache.write_level_shift = static_cast<u8>(std::bit_width(write_lines / WRITE_LEVELS));
    cache.write_through_reasons = write_lines == 0 ? WRITE_THROUGH_NO_WRITE_LINES : write_through_bits{};

    // The very last line of the memory stays unused.
    cache.read_cache_present = read_lines != 0;
    cache.num_read_cache_lines = cache.available_read_lines = read_lines;
    cache.first_read_line = read_lines != 0 ? write_lines : 0;
    cache.last_read_line = read_lines != 0 ? std::min(write_lines + read_lines, cache.num_real_cache_lines - 1) - 1 : 0;

    cache.num_virtual_lines = VIRTUAL_LINES;
    cache.first_virtual_line = cache.num_real_cache_lines;
    cache.total_cache_lines = cache.num_real_cache_lines + VIRTUAL_LINES;
    cache.last_virtual_line = cache.total_cache_lines - 1;
}

void link_in_order(u32 first, u32 last, u32 &least_recent, u32 &most_recent)
{
    for (u32 line = first; line <= last; line++) {
        line_entry(line).lru_prev = line == first ? NO_LINE : line - 1;
        line_entry(line).lru_next = line == last ? NO_LINE : line + 1;
    }
    least_recent = first;
    most_recent = last;
}

void empty_tables()
{
    for (u32 line = 0; line < cache.total_cache_lines; line++) {
        // A line whose queue links name itself is in no queue but its own ring of one.
        line_entry(line) = {.tag = NO_TAG,
                            .unit = NO_LINE_UNIT,
                            .set = NO_SET,
                            .run_prev = NO_LINE,
                            .run_next = NO_LINE,
                            .set_prev = NO_LINE,
                            .set_next = NO_LINE,
                            .dq_prev = line,
                            .dq_next = line};
        usage_of(line) = {};
        // Takes the reserved lines off the counts that `set_ranges` has just filled, so each call
        // needs a fresh `set_ranges` before it, or they would be subtracted twice.
        if (reserved_region(line)) {
            usage_of(line) = Locked;
            (is_write_line(line) ? cache.available_write_lines : cache.available_read_lines)--;
        }
    }
    // Has to come after the loop, which resets whole entries and would wipe the links. Write lines
    // get no such chain here.
    if (cache.read_cache_present) {
        link_in_order(cache.first_read_line, cache.last_read_line, cache.read_lru, cache.read_mru);
        link_in_order(cache.first_virtual_line, cache.last_virtual_line, cache.virtual_lru, cache.virtual_mru);
    }

    for (u32 *table : cache.hash_table)
        std::fill_n(table, CACHE_SETS, NO_LINE);
    DirtyQInit(dirty_nodes);
    cache.cache_holds_data = false;
    cache.ecc_lines_pending = false;
    cache.invalidate_pending = false;
    cache.ecc_removed_lines = 0;
}

// An uncached volume is tuned too, since the start may restore dirty lines of it.
void describe_volumes(u64 uncached)
{
    cache.last_pwrite_configured_unit = 0;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        cache.cache_volume[unit].uncached = uncached & unit_bit(unit);
        tune_flushes(unit);
    }
    // The last unit visited wins. It stays 0 if no unit is in use.
    for (unsigned unit : units_in_use())
        cache.last_pwrite_configured_unit = unit;
}

}  // namespace

bool initialize_cache(u16 read_MiB, u16 write_MiB, u32 uncached_low, u32 uncached_high)
{
    UART_Print(0, "Initializing cache: Write=%u MiB, Read=%u MiB\n", write_MiB, read_MiB);
    const u64 uncached = u64{uncached_high} << 32 | uncached_low;
    const u32 read_lines = read_MiB * LINES_PER_MiB;
    const u32 write_lines = write_MiB * LINES_PER_MiB;
    // Refusals come before any activity is stopped, so a bad size or a failed allocation leaves a
    // running cache as it was.
    if (uncached == ALL_UNITS || read_lines + write_lines == 0 || !sizes_fit(read_lines, write_lines) ||
        !allocate_tables())
        return false;

    // Stuck lines must be kept, but the volumes may have changed all the same.
    interrupts_off lock;
    // The lock is held from here to the end, so nobody sees half-built tables. If lines remain,
    // the old split stays and the result is false, though the volumes are described anew.
    const bool empty = cease_cache_activity(true);
    if (empty) {
        set_ranges(read_lines, write_lines);
        empty_tables();
        cache.tables_allocated = true;
    }
    describe_volumes(uncached);
    return empty;
}

// The sizes in the record are those of whichever controller wrote it.
bool initialize_cache_from_record()
{
    const unit_bitmap &uncached = global_ris->ctlr.uncached_volume_map;
    return initialize_cache(static_cast<u16>(rc_ram_size / MiB), static_cast<u16>(wcxc_ram_size / MiB),
                            uncached.word[0], uncached.word[1]);
}

void adjust_vol_max_write_cache_lines()
{
    interrupts_off lock;
    if (!cache.enabled || !global_ris || cache.num_write_cache_lines <= FEWEST_LINES_TO_SHARE)
        return;

    u32 drives = 0;
    cache.active_volume_count = 0;
    for (cache_volume_record &volume : cache.cache_volume) {
        // Clearing `active` makes each call count the volumes used since the last one. A volume
        // whose requests still wait for lines counts even without new activity.
        if (std::exchange(volume.active, false) || !volume.waiting_for_lines.empty()) {
            cache.active_volume_count++;
            drives += volume.data_drives;
        }
    }
    cache.many_drives = drives > MANY_DRIVES;
    // With 1000 lines and 3 active volumes each may have 333. With none active the divisor is 1,
    // and the limit is the whole. Fixed shares leave the limit alone, but the counts above are
    // still updated.
    if (!global_ris->ctlr.more_cache_cfg_flags.has(FLUSH_FIXED_SHARES))
        cache.vol_max_write_cache_lines = cache.num_write_cache_lines / std::max(cache.active_volume_count, 1u);
}

u32 allocate_cache_ram(u32 *blocks)
{
    {
        interrupts_off lock;
        // Tested and claimed in one hold of the lock, so neither dirty data nor a diagnostic's
        // loan can slip in between. On refusal `*blocks` isn't written.
        if (cache_holds_dirty_data() || cache_memory_loan != MEMORY_NOT_LENT)
            return NO_CACHE_RAM;
        cache.bkgnd_using_cache_ram = true;
    }
    update_cache_status();
    // Comes after the flag is set, because `turn_batteries_off_if_cache_empty` leaves the power on
    // only while it sees that flag.
    turn_batteries_on();

    // The Parse task has yet to wait for the fills in flight, and to empty the lines.
    request_cache_status_update();
    *blocks = cache_data_only_size / BLOCK_BYTES;
    return cache_offset_to_data;
}

void free_cache_ram()
{
    // Makes a second call, or one without a loan, harmless.
    if (!cache.bkgnd_using_cache_ram)
        return;
    // Called directly, as `turn_batteries_off_if_cache_empty` would return early while the memory
    // is still marked as in use.
    turn_batteries_off();

    const cache_flag_bits flags = global_ris->ctlr.cache_flags;
    if (flags.has(CACHE_FLAG_CONFIGURED) && !flags.has(CACHE_FLAG_DISABLE_CODE_SAVED))
        (void)initialize_cache_from_record();  // the old tables have been emptied, and serve too
    if (cache_memory_failed())
        fail_all_dirty_volumes();

    // Cleared after the tables are rebuilt, since `borrow_cache_memory` may take the memory as
    // soon as this is false. The status update follows so that it sees the memory as returned.
    cache.bkgnd_using_cache_ram = false;
    update_cache_status();
}

}  // namespace tarvo
