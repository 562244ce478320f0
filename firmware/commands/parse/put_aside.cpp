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
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

#include <algorithm>

namespace tarvo {
namespace {

using request_list = watched_queue<&logical_request::next_dispatch>;

// All change under the global lock.
request_list first_writes;
request_list commands;
request_list queues[MAX_UNITS];  // of each volume, for memory
u32 queued[MAX_UNITS];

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
// next piece it waits in its volume's queue, and later requests to the volume wait behind it. The first of a queue goes
// on when there is memory again, or when its volume has few requests out: then the Idle task maps the piece, and waits
// for whatever that takes. The memory comes back in any case, because a piece has all of its own before it asks for its
// stripe lock.

// Counts the volume's requests that have been mapped, and what is out of this one.
bool has_few_out(const logical_request *lreq)
{
    constexpr u32 FEW = 8;
    interrupts_off lock;
    const unsigned unit = lreq->unit;
    return IoPathVars.unit_io_count[unit] + cache.cache_volume[unit].flush_reqs + lreq->physical_count <=
           queued[unit] + FEW;
}

// Whether the next piece leaves so many eighths of the drive requests and buffers free. At most it reads and writes
// each member.
bool leaves_free(const logical_request *lreq, u32 eighths)
{
    constexpr u32 UNPAIRED = MAX_PHYSICAL_REQUESTS - MAX_LOGICAL_REQUESTS;
    const logical_data *ld = lreq->volume;
    if (physical_requests_available() < 2 * ld->physical_drive_count + eighths * UNPAIRED / 8)
        return false;
    if (lreq->command == BMIC_READ && !has_parity(ld))
        return true;
    const u32 row = ld->physical_drive_count * ld->distribution_factor;
    return XRRAM_Avail() >= row + eighths * get_xrram_size_in_sectors() / 8;
}

// One eighth is for what other tasks may take meanwhile. Another is for volumes with few requests out, because the disk
// of one with many may be silent.
bool finds_memory(const logical_request *lreq)
{
    return leaves_free(lreq, 2) || (leaves_free(lreq, 1) && has_few_out(lreq));
}

logical_request *take_first(unsigned unit, bool (*may_go_on)(const logical_request *))
{
    interrupts_off lock;
    request_list &queue = queues[unit];
    if (queue.empty() || !may_go_on(queue.front()))
        return nullptr;
    if (--queued[unit] == 0)
        IoPathVars.units_short_of_memory &= ~unit_bit(unit);
    return queue.pop_front();
}

// False if none may go on.
bool map_first_of_queues(bool (*may_go_on)(const logical_request *))
{
    bool any = false;
    for (unsigned unit : bits_in(IoPathVars.units_short_of_memory))
        if (logical_request *lreq = take_first(unit, may_go_on)) {
            map_to_drives(lreq);
            any = true;
        }
    return any;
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
    while (map_first_of_queues(finds_memory)) {
    }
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
        else if (!map_first_of_queues(has_few_out)) {
            OS_sleep(1);
            request_dispatch_round();  // what the background task gives back wakes nobody
        }
    }
}

}  // namespace tarvo
