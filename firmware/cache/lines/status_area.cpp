// The dirty maps in backed memory, from which the next start learns what the cache held.
#include "firmware/cache/lines/status_area.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "firmware/base/bit_set.h"
#include "firmware/cache/lines/line_table.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

cache_configuration_area *configuration_area()
{
    return reinterpret_cast<cache_configuration_area *>(cache_meta_start);
}

std::span<status_entry> status_area()
{
    return {reinterpret_cast<status_entry *>(configuration_area() + 1), wcxc_ram_size / LINE_BYTES};
}

// The store reaches the memory after all earlier ones and before all later ones.
void store_in_order(le32 &word, u32 value)
{
    std::atomic_signal_fence(std::memory_order_seq_cst);
    word = value;
    std::atomic_signal_fence(std::memory_order_seq_cst);
}

void store_map_in_order(u32 line, u32 dirty_bits)
{
    assert_interrupts_off();
    store_in_order(status_area()[line].dirty_bits, dirty_bits);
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

std::span<u8> overwriting_buffer()
{
    return {reinterpret_cast<u8 *>(status_area().data() + status_area().size()),
            bytes_at(cache_meta_start + cache.reserved_line_count * LINE_BYTES)};
}

void overwrite(u8 *memory, u32 bytes)
{
    cache_configuration_area *area = configuration_area();
    area->overwriting_offset = static_cast<u32>(address_of(memory) - cache_meta_start);
    store_in_order(area->overwriting_bytes, bytes);
    memcpy(memory, overwriting_buffer().data(), bytes);
    store_in_order(area->overwriting_bytes, 0);
}

// Older firmware doesn't know of a copy that was cut, and may have posted newer data there since.
void finish_overwriting()
{
    cache_configuration_area *area = configuration_area();
    const u32 offset = area->overwriting_offset, bytes = area->overwriting_bytes;
    if (area->owners.proof_of_latest == area->owners.proof && bytes <= overwriting_buffer().size() &&
        offset >= cache.reserved_line_count * LINE_BYTES && offset <= wcxc_ram_size - bytes)
        memcpy(bytes_at(cache_meta_start + offset), overwriting_buffer().data(), bytes);
    store_in_order(area->overwriting_bytes, 0);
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
