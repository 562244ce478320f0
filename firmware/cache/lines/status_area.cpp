// The dirty maps in backed memory, from which the next start learns what the cache held.
#include "firmware/cache/lines/status_area.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <span>

#include "firmware/base/bit_set.h"
#include "firmware/cache/lines/line_table.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

std::span<status_entry> status_area()
{
    return {reinterpret_cast<status_entry *>(cache_meta_start + sizeof(cache_configuration_area)),
            wcxc_ram_size / LINE_BYTES};
}

// The store reaches the memory after all earlier ones and before all later ones.
void store_map_in_order(u32 line, u32 dirty_bits)
{
    assert_interrupts_off();
    std::atomic_signal_fence(std::memory_order_seq_cst);
    status_area()[line].dirty_bits = dirty_bits;
    std::atomic_signal_fence(std::memory_order_seq_cst);
}

u64 unit_bit_of(const status_entry &entry)
{
    const u64 unit = entry.line_key >> LINE_KEY_UNIT_SHIFT;
    return entry.dirty_bits != 0 && unit < MAX_UNITS ? unit_bit(static_cast<unsigned>(unit)) : 0;
}

}  // namespace

void store_line_key(u32 line)
{
    status_area()[line].line_key = u64{line_entry(line).unit} << LINE_KEY_UNIT_SHIFT | line_entry(line).tag;
}

void store_dirty_map(u32 line)
{
    const u32 arrived = usage_of(line).has(DMA_Wr) ? status_area()[line].dirty_bits.get() : ALL_BLOCKS;
    store_map_in_order(line, line_entry(line).D_bits & arrived);
}

void clear_status_entry(u32 line)
{
    store_map_in_order(line, 0);
    status_area()[line].line_key = 0;
}

status_entry read_status_entry(u32 line)
{
    return status_area()[line];
}

bool status_area_names_dirty_lines()
{
    return std::ranges::any_of(status_area(), [](const status_entry &entry) { return entry.dirty_bits != 0; });
}

u64 units_with_stored_lines()
{
    u64 units = 0;
    for (const status_entry &entry : status_area())
        units |= unit_bit_of(entry);
    return units;
}

void clear_status_of_units(u64 units)
{
    interrupts_off lock;
    for (u32 line = 0; line < status_area().size(); line++)
        if (unit_bit_of(status_area()[line]) & units)
            clear_status_entry(line);
}

void renumber_status_of_unit(unsigned from, unsigned to)
{
    interrupts_off lock;
    constexpr u64 TAG = (u64{1} << LINE_KEY_UNIT_SHIFT) - 1;
    for (status_entry &entry : status_area())
        if (unit_bit_of(entry) & unit_bit(from))
            entry.line_key = u64{to} << LINE_KEY_UNIT_SHIFT | (entry.line_key & TAG);
}

void clear_status_area()
{
    interrupts_off lock;
    for (u32 line = 0; line < status_area().size(); line++)
        clear_status_entry(line);
}

}  // namespace tarvo
