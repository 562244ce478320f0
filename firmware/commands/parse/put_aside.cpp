// The requests that have to wait.
#include "firmware/commands/parse/put_aside.h"

#include "firmware/bkgnd/surface/surface.h"
#include "firmware/commands/bmic/bmic.h"
#include "firmware/commands/hooks.h"
#include "firmware/commands/parse/read_write.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/records/io_path.h"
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

// Both change under the global lock. The second has what only has to be mapped, and commands.
request_list first_writes;
request_list late_requests;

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
shared<u64> units_in_news;  // of which they are being told; every write reads it without a lock

bool is_known(const logical_data *layout, const logical_request *write)
{
    const u32 unwritten = layout->no_write_yet_zones;
    return !layout->surface.wait_for_first_write &&
           (unwritten == 0 || !(unwritten & map_lba_range_to_nwy_zones(layout, write->block, write->block_count)));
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

// `units_in_news` is set before all that is noted here, and so it is looked at last.
bool drives_know_of(const logical_request *write)
{
    return is_being_written(write->unit) && IoPathVars.volume_written && is_known(write->volume, write) &&
           is_known(other_layout(write), write) && !(units_in_news & unit_bit(write->unit));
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
    {
        interrupts_off lock;
        for (const logical_request *write : writes) {
            // A volume that has failed meanwhile takes no write, and its record must not say that it does.
            if (drives_know_of(write) || is_down(write->volume->volume_state))
                continue;
            const unsigned unit = write->unit;
            units_in_news |= unit_bit(unit);
            begin_writing(unit);
            if (IoPathVars.volume_written.exchange(1) == 0)
                write->volume->surface.starts_this_pass++;
            surface_notify_write_occurred();
            note_write(write->volume, write);
            note_write(other_layout(write), write);
        }
    }
    if (units_in_news == 0)
        return;
    save_ris_and_wait();
    units_in_news = 0;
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

// Whether there are more drive requests and buffers than the mapping can take, and what other tasks may take meanwhile.
bool finds_memory(const logical_request *lreq)
{
    const logical_data *ld = lreq->volume;
    const u32 rows = lreq->block_count / std::max<u32>(ld->blocks_per_row, 1) + 2;
    if (physical_requests_available() < 4 * rows * ld->physical_drive_count + MAX_PHYSICAL_REQUESTS / 16)
        return false;
    if (lreq->command == BMIC_READ && !has_parity(ld))
        return true;
    return XRRAM_Avail() >= 2 * lreq->block_count + 4 * ld->distribution_factor + get_xrram_size_in_sectors() / 4;
}

// Under the global lock. When its volume has nothing more at the drives that could give memory back, the request is
// mapped in any case: it may need more than there ever is, and the Idle task can wait for that piece by piece.
bool may_be_mapped_now(const logical_request *lreq)
{
    u32 put_aside = 0;
    for (const logical_request *each : late_requests)
        put_aside += each->unit == lreq->unit;
    return IoPathVars.unit_io_count[lreq->unit] <= put_aside || finds_memory(lreq);
}

// The first that need not wait for memory. One that has to holds up only those behind it to the same volume.
logical_request *take_late_request()
{
    interrupts_off lock;
    u64 waiting = 0;
    for (logical_request *previous = nullptr; logical_request *lreq = late_requests.after(previous); previous = lreq) {
        const bool is_command = !bmic_command_is_read_or_write(lreq->command);
        if (is_command || (!(waiting & unit_bit(lreq->unit)) && may_be_mapped_now(lreq)))
            return late_requests.remove_after(previous);
        waiting |= unit_bit(lreq->unit);
    }
    return nullptr;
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
    if (finds_memory(lreq) || !must_not_wait())
        return false;
    put_aside(late_requests, lreq);
    return true;
}

void have_idle_task_execute(logical_request *command)
{
    put_aside(late_requests, command);
}

void serve_requests_put_aside()
{
    assert_in_task(TASK_IDLE);
    for (;;) {
        serve_first_writes();
        if (late_requests.empty() || threads_should_stop)
            return;

        logical_request *lreq = take_late_request();
        if (!lreq)
            OS_sleep(1);
        else if (bmic_command_is_read_or_write(lreq->command))
            map_to_drives(lreq);
        else
            execute_logical_request(lreq);
    }
}

}  // namespace tarvo
