// Puts the dirty lines that backed memory has preserved back into the tables and the dirty queue.
#include "firmware/cache/restore.h"

#include <bit>

#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/line_states.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

struct preserved_line {
    u32 line;
    u64 key;
    u32 dirty_bits;

    unsigned unit() const { return static_cast<unsigned>(key >> LINE_KEY_UNIT_SHIFT); }
    u64 tag() const { return key & ((u64{1} << LINE_KEY_UNIT_SHIFT) - 1); }
    u64 end_block() const { return (tag() + 1) * LINE_BLOCKS - std::countr_zero(dirty_bits); }
};

bool can_be_right(const preserved_line &found)
{
    if (reserved_region(found.line) || !unit_in_use(found.unit()) ||
        found.end_block() > unit_cfg(found.unit())->blocks_on_volume) {
        sob_alert("load_cache_status: invalid status, tag=0x%lX vol=U%02u\n", found.key, found.unit());
        return false;
    }
    if (const u32 twin = find_line_in_set(found.tag(), found.unit()); twin != NO_LINE) {
        sob_alert("load_cache_status: duplicate tag=0x%lX vol=U%02u, index %u and %u\n", found.key, found.unit(),
                  found.line, twin);
        return false;
    }
    return true;
}

void restore_line(const preserved_line &found)
{
    move_line_to_new_set(found.line, found.tag(), found.unit());
    cache_line_entry &entry = line_entry(found.line);
    entry.V_bits = entry.D_bits = found.dirty_bits;
    entry.flags = RowInDoubt;
    make_line_dirty(found.line);
    DirtyQAdd(found.line);
}

}  // namespace

u32 load_cache_status(u64 units)
{
    UART_Print(0, "load_cache_status: Checking data held in write cache\n");
    interrupts_off lock;
    for (u32 line = cache.first_write_line; line < cache.num_write_cache_lines; line++) {
        const status_entry stored = read_status_entry(line);
        const preserved_line found{line, stored.line_key, stored.dirty_bits};
        if (found.dirty_bits == 0 || (found.unit() < MAX_UNITS && !(units & unit_bit(found.unit()))))
            continue;

        // Where one entry is wrong, others may name a wrong place, so none is believed. The next start tells of the
        // loss, and must not meet them again. Backup power stays on if the memory also holds data of volumes that are
        // not here, and that data stays with it.
        if (!can_be_right(found)) {
            cache_nvram_contents.cache_nvram_flags |= CACHE_NVRAM_UNCORRECTABLE_ERRORS;
            {
                interrupts_on unlocked;
                cache_nvram_write();
            }
            clear_status_entry(line);
            clear_status_of_units(units);
            turn_batteries_off();
            LOCKUP(HAL_BOGUS_DATA_AT_RESET, 0, nullptr);
            return 0;
        }
        restore_line(found);
    }

    const u32 lines = DirtyQLength();
    UART_Print(0, "load_cache_status: %u dirty lines found\n", lines);
    return lines;
}

}  // namespace tarvo
