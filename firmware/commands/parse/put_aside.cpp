// The requests that have to wait.
#include "firmware/commands/parse/put_aside.h"

#include "firmware/bkgnd/surface/surface.h"
#include "firmware/commands/bmic/bmic.h"
#include "firmware/commands/hooks.h"
#include "firmware/commands/parse/read_write.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/raid/common/nwy_zones.h"
#include "firmware/volumes/raid/mirror/raid1.h"
#include "firmware/volumes/raid/parity/parity_segment.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

#include <algorithm>
#include <bit>

namespace tarvo {
namespace {

using request_list = watched_queue<&logical_request::next_dispatch>;

// All change under the global lock.
request_list first_writes;
request_list commands;
request_list queues[MAX_UNITS];  // of each volume, for memory
u32 queued[MAX_UNITS];
unsigned next_turn;  // the unit that is asked first when there is memory again

void put_aside(request_list &list, logical_request *lreq)
{
    interrupts_off lock;
    list.push_back(lreq);
    OS_event_flags_set(EVENT_IDLE);
}

bool must_not_wait()
{
    return serves_host_requests() || current_task_id() == TASK_FLUSH;
}

// ---- First writes

shared<bool> drives_are_being_told;
shared<u32> zones_in_news[MAX_UNITS];  // of which they are being told; every write reads it without a lock
constexpr u32 ALL_ZONES = ~u32{0};

u32 unwritten_zones(const logical_data *layout)
{
    return layout->surface.wait_for_first_write ? ALL_ZONES : layout->no_write_yet_zones.get();
}

// `zones_in_news` is set before all that is noted here, and so it is looked at last.
bool is_known(const logical_data *layout, const logical_request *write)
{
    const u32 unwritten = unwritten_zones(layout);
    const u32 unknown = unwritten | zones_in_news[write->unit];
    return unknown == 0 || !(unknown & map_lba_range_to_nwy_zones(layout, write->block, write->block_count));
}

// Until the write sets out, a move may change the layout that it goes through. The move's own writes know theirs: they
// must not mark zones of the old one that they only touch, or those would be moved too.
logical_data *other_layout(const logical_request *write)
{
    const unsigned unit = write->unit;
    if (!expand_pending(unit) || write->request_type.has(RT_EXPANSION))
        return write->volume;
    return write->volume == unit_cfg(unit) ? unit_old_cfg(unit) : unit_cfg(unit);
}

bool drives_know_of(const logical_request *write)
{
    return is_being_written(write->unit) && IoPathVars.volume_written && is_known(write->volume, write) &&
           is_known(other_layout(write), write);
}

void note_write(logical_data *layout, const logical_request *write)
{
    const u32 zones = map_lba_range_to_nwy_zones(layout, write->block, write->block_count);
    layout->no_access_yet_zones &= ~zones;
    layout->no_write_yet_zones &= ~zones;
    layout->surface.wait_for_first_write = 0;
}

// One save serves all of them.
void tell_drives_of(const request_list &writes)
{
    const turn_guard turn(drives_are_being_told);
    u64 units = 0;
    {
        interrupts_off lock;
        for (const logical_request *write : writes) {
            // A volume that has failed meanwhile takes no write, and its record must not say that it does.
            if (drives_know_of(write) || is_down(write->volume->volume_state))
                continue;
            const unsigned unit = write->unit;
            units |= unit_bit(unit);
            // A write to any other zone goes on, if they know that the volume is being written.
            zones_in_news[unit] |= is_being_written(unit) && IoPathVars.volume_written
                                       ? unwritten_zones(write->volume) | unwritten_zones(other_layout(write))
                                       : ALL_ZONES;
            begin_writing(unit);
            if (IoPathVars.volume_written.exchange(1) == 0)
                write->volume->surface.starts_this_pass++;
            surface_notify_write_occurred();
            note_write(write->volume, write);
            note_write(other_layout(write), write);
        }
    }
    if (units == 0)
        return;
    save_ris_and_wait();
    for (unsigned unit : bits_in(units))
        zones_in_news[unit] = 0;
}

void serve_first_writes()
{
    request_list writes = {};
    {
        interrupts_off lock;
        writes = std::exchange(first_writes, {});
    }
    if (writes.empty())
        return;
    tell_drives_of(writes);
    while (logical_request *write = writes.pop_front())
        queue_logical_for_dispatch(write);
    request_dispatch_round();
}

// ---- Memory
//
// A request is mapped piece by piece: a row of a parity volume, a chunk of another. When there is no memory for the
// next piece it waits in its volume's queue, and later requests to the volume wait behind it. The memory comes back in
// any case, because a piece has all of its own before it asks for its stripe lock. But a silent disk can keep it for a
// minute. So the more a volume has out, the more its next piece must leave to the others: two eighths of all; one if
// few requests are out; nothing if none is.

struct piece_needs {
    u32 drive_requests;
    u32 buffers;
    u32 buffer_blocks;
};

// At most.
piece_needs needs_of_next_piece(const logical_request *lreq)
{
    const logical_data *ld = lreq->volume;
    const u32 drive_requests = 2 * ld->physical_drive_count;  // it reads and writes each member
    const u32 blocks = lreq->block_count - lreq->mapped_blocks;
    if (has_parity(ld) && (lreq->command != BMIC_READ || maps_as_degraded(ld))) {
        // Whoever sets `backed_out_write_drives` may have old data and old parity read for a whole row. Otherwise that
        // is done for half the data at most. Then a buffer for each member is enough, and three more because the first
        // strip and the last may be written in part.
        const u32 members = ld->drives_per_parity_group;
        const u32 buffers = ld->backed_out_write_drives != 0 ? 2 * members : members + 3;
        const u32 strip = ld->distribution_factor;
        const u64 strip_offset = (lreq->block + lreq->mapped_blocks) % strip;
        return {drive_requests, buffers, strip_offset + blocks <= strip ? blocks : strip};
    }
    if (is_double_buffered(lreq))
        return {drive_requests, 1, std::min(blocks, get_max_safe_parity_stripe_blocks())};
    return {drive_requests, 0, 0};
}

bool leaves_free(const logical_request *lreq, u32 eighths)
{
    constexpr u32 UNPAIRED = MAX_PHYSICAL_REQUESTS - MAX_LOGICAL_REQUESTS;
    const auto [drive_requests, buffers, blocks] = needs_of_next_piece(lreq);
    if (physical_requests_available() < drive_requests + eighths * UNPAIRED / 8)
        return false;
    return buffers == 0 || (XRRAM_Avail() >= buffers * blocks + eighths * get_xrram_size_in_sectors() / 8 &&
                            XRRAM_Fits(buffers, blocks));
}

// Counts the volume's requests that have been mapped, and what is out of this one.
bool has_less_out_than(const logical_request *lreq, u32 limit)
{
    interrupts_off lock;
    const unsigned unit = lreq->unit;
    return IoPathVars.unit_io_count[unit] + cache.cache_volume[unit].flush_reqs + lreq->physical_count <=
           queued[unit] + limit;
}

bool finds_memory(const logical_request *lreq)
{
    constexpr u32 FEW = 8;
    return leaves_free(lreq, 2) || (leaves_free(lreq, 1) && has_less_out_than(lreq, FEW));
}

// Other tasks may take of the last eighth meanwhile. So it is the Idle task's, which can wait.
bool finds_last_memory(const logical_request *lreq)
{
    return has_less_out_than(lreq, 1) && leaves_free(lreq, 0);
}

// The volumes take turns, or one would take all that is freed. Null if none may go on.
logical_request *take_next(bool (*may_go_on)(const logical_request *))
{
    interrupts_off lock;
    for (unsigned i : bits_in(std::rotr(IoPathVars.units_short_of_memory.get(), next_turn))) {
        const unsigned unit = (next_turn + i) % MAX_UNITS;
        request_list &queue = queues[unit];
        if (!may_go_on(queue.front()))
            continue;
        if (--queued[unit] == 0)
            IoPathVars.units_short_of_memory &= ~unit_bit(unit);
        next_turn = (unit + 1) % MAX_UNITS;
        return queue.pop_front();
    }
    return nullptr;
}

logical_request *take_command()
{
    interrupts_off lock;
    return commands.pop_front();
}

}  // namespace

bool put_aside_until_drives_know(logical_request *write)
{
    if (drives_know_of(write))
        return false;
    if (must_not_wait()) {
        put_aside(first_writes, write);
        return true;
    }
    request_list only_this = {};
    only_this.push_back(write);
    tell_drives_of(only_this);
    return false;
}

bool put_aside_for_memory(logical_request *lreq)
{
    // A task that waits for the request can wait for its memory too. It may also hold a stripe lock that those in the
    // queue need.
    if (lreq->request_type.has(RT_TASK_WAITS))
        return false;
    const unsigned unit = lreq->unit;
    const bool has_begun = lreq->mapped_blocks != 0;
    const bool others_are_first = !has_begun && (IoPathVars.units_short_of_memory & unit_bit(unit));
    if (!others_are_first && finds_memory(lreq))
        return false;

    interrupts_off lock;
    ++queued[unit];
    IoPathVars.units_short_of_memory |= unit_bit(unit);
    if (has_begun)
        queues[unit].push_front(lreq);
    else
        queues[unit].push_back(lreq);
    OS_event_flags_set(EVENT_IDLE);
    return true;
}

void go_on_with_freed_memory()
{
    while (logical_request *lreq = take_next(finds_memory))
        map_to_drives(lreq);
}

void have_idle_task_execute(logical_request *command)
{
    put_aside(commands, command);
}

void serve_requests_put_aside()
{
    assert_in_task(TASK_IDLE);
    for (;;) {
        serve_first_writes();
        if (threads_should_stop)
            return;
        if (logical_request *command = take_command())
            execute_logical_request(command);
        else if (IoPathVars.units_short_of_memory == 0)
            return;
        else if (logical_request *lreq = take_next(finds_last_memory))
            map_to_drives(lreq);
        else {
            OS_sleep(1);
            request_dispatch_round();  // what the background task gives back wakes nobody
        }
    }
}

}  // namespace tarvo
