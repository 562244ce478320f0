// The dirty lines that wait for the Flush task.
#include "firmware/cache/lines/dirty_queue.h"

#include "firmware/cache/lines/dirty_tree.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

u32 sorted_lines;  // of all volumes

bool in_arrival_order(u32 line)
{
    return line_entry(line).dq_prev != line;
}

void DirtyQRemoveSimple(u32 line)
{
    cache_line_entry &entry = line_entry(line);
    cache_volume_record &volume = volume_of_line(line);
    (entry.dq_prev == NO_LINE ? volume.dq_head : line_entry(entry.dq_prev).dq_next) = entry.dq_next;
    (entry.dq_next == NO_LINE ? volume.dq_tail : line_entry(entry.dq_next).dq_prev) = entry.dq_prev;
    entry.dq_prev = entry.dq_next = line;
    volume.simple_dq_len--;
    cache.simple_dirty_list_length--;
}

u32 slot_after(u32 slot)
{
    return (slot + 1) % PRIORITY_RING_SLOTS;
}

}  // namespace

void DirtyQInit(dirty_node *nodes)
{
    dirty_trees_init(nodes);
    for (cache_volume_record &volume : cache.cache_volume) {
        volume.dq_head = volume.dq_tail = NO_LINE;
        volume.simple_dq_len = volume.sorted_dq_len = 0;
    }
    cache.simple_dirty_list_length = sorted_lines = 0;
    cache.priority_ring_head = cache.priority_ring_tail = 0;
}

void DirtyQAdd(u32 line)
{
    DirtyQRemove(line);
    RBTInsertKey(line);
    volume_of_line(line).sorted_dq_len++;
    sorted_lines++;
}

void DirtyQAddSimple(u32 line)
{
    DirtyQRemove(line);
    cache_line_entry &entry = line_entry(line);
    cache_volume_record &volume = volume_of_line(line);
    entry.dq_next = NO_LINE;
    entry.dq_prev = std::exchange(volume.dq_tail, line);
    (entry.dq_prev == NO_LINE ? volume.dq_head : line_entry(entry.dq_prev).dq_next) = line;
    volume.simple_dq_len++;
    cache.simple_dirty_list_length++;
}

void DirtyQRemove(u32 line)
{
    assert_interrupts_off();
    if (in_arrival_order(line)) {
        DirtyQRemoveSimple(line);
    } else if (line_entry(line).dq_node) {
        RBTDeleteKey(line);
        volume_of_line(line).sorted_dq_len--;
        sorted_lines--;
    }
}

// A line that finds the ring full keeps its flag, and is flushed in its turn.
void DirtyQPrioritize(u32 line)
{
    assert_interrupts_off();
    line_entry(line).flags |= Priority;
    if (slot_after(cache.priority_ring_head) == cache.priority_ring_tail)
        return;
    cache.priority_ring[cache.priority_ring_head] = line;
    cache.priority_ring_head = slot_after(cache.priority_ring_head);
}

u32 DirtyQNextPriorityLine()
{
    assert_interrupts_off();
    for (u32 &tail = cache.priority_ring_tail; tail != cache.priority_ring_head; tail = slot_after(tail)) {
        const u32 line = cache.priority_ring[tail];
        if ((usage_of(line) & (Dirty_ | F_Lock)) == Dirty_ && line_entry(line).flags.has(Priority))
            return line;
    }
    return NO_LINE;
}

u32 DirtyQLength()
{
    interrupts_off lock;
    return sorted_lines + cache.simple_dirty_list_length;
}

bool DirtyQPriorityLinesWaiting()
{
    interrupts_off lock;
    return cache.priority_ring_head != cache.priority_ring_tail && DirtyQLength() != 0;
}

u32 DirtyQCheckLinePresent(u32 line)
{
    return (line_entry(line).dq_node ? 1 : 0) | (in_arrival_order(line) ? 2 : 0);
}

bool cache_holds_dirty_data()
{
    if (wcxc_ram_size == 0)
        return false;
    interrupts_off lock;
    return DirtyQLength() != 0 || cache.flush_write_reqs_pending != 0 || cache.lines_perm_locked != 0;
}

}  // namespace tarvo
