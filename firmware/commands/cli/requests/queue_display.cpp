// "show queues" and the queue watch. Both hold the global lock throughout, and each queue's own lock while they walk
// it.
#include "firmware/commands/cli/requests/queue_display.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "firmware/bkgnd/expand/host_requests.h"
#include "firmware/commands/cli/watchers.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/schedule_drive_request.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/drives/core/timeouts.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/request_log.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/ldd.h"
#include "firmware/runtime/console/display_guard.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/volumes/raid/recovery/error_task.h"

namespace tarvo {
namespace {

constexpr const char *cache_wait_names[CACHE_WAIT_KINDS] = {"Fl_Lock", "RA_Lock", "DMALock", "Wrt_RAM"};

u32 cli_last_queue_check_time;  // under the global lock

// Which requests of a queue are shown.
struct selection {
    u32 now;
    bool every;  // or else the oldest, if it passes the next two
    bool urgent_only;
    u32 least_age;
    bool at_drives;  // the requests have been sent, so their time-outs run
};

// ---- One line for a request

const logical_request *request_of(const logical_request *lreq)
{
    return lreq;
}

const logical_request *request_of(const preq_struct *preq)
{
    return preq->logical;
}

const logical_request *request_of(const stripe_lock_record *lock)
{
    return lock->owner;
}

u32 age_of(const logical_request *lreq, u32 now)
{
    const auto age = static_cast<s32>(lreq ? now - start_time_of(lreq, now) : 0);
    return std::max(age, 0);  // it may have arrived since
}

struct line_start {
    const char *label;
    unsigned depth;
    u32 seconds;
    u32 fraction;
    bool at_drive;
};

// What is shown of a logical request, or of the lack of one.
struct request_summary {
    u8 unit;
    u8 command;
    u64 block;
    u32 count;
    u32 type;
};

request_summary summary_of(const logical_request *lreq)
{
    if (!lreq)
        return {};
    return {lreq->unit, lreq->command, lreq->block, lreq->block_count, lreq->request_type.get().bits};
}

void print_line(const line_start &start, const preq_struct *preq)
{
    const request_summary logical = summary_of(preq->logical);
    u64 block;
    u32 count;
    scsi_cdb_to_lba(preq->cdb, &block, &count);
    UART_Print(
        0,
        "   * %s[D%03u] depth=%-2u preq=%p(op=0x%02X blk=0x%09lX c=0x%03X) lreq(U%02u blk=0x%09lX req_type=0x%X) "
        "DMA(f=0x%X sc=%u status_ptr=%p) T=%u.%05u TO=%u\n",
        start.label, preq->actual_drive, start.depth, preq, preq->cdb[0], block, count, logical.unit, logical.block,
        logical.type, preq->wcxc_transfer_status.flags.get(), preq->wcxc_transfer_status.sequence_count.get(),
        &preq->wcxc_transfer_status, start.seconds, start.fraction,
        start.at_drive ? preq->timeout_expiry - one_sec_tick : 0);
}

void print_line(const line_start &start, const logical_request *lreq)
{
    const request_summary logical = summary_of(lreq);
    UART_Print(0, "   * %s depth=%-2u, LR=%p(op=0x%02X b=0x%09lX c=0x%03X t=0x%X) DMA(f=0x%X sc=%u) T=%u.%05u\n",
               start.label, start.depth, lreq, logical.command, logical.block, logical.count, logical.type,
               lreq->wcxc_transfer_status.flags.get(), lreq->wcxc_transfer_status.sequence_count.get(), start.seconds,
               start.fraction);
}

void print_line(const line_start &start, const stripe_lock_record *lock)
{
    const request_summary owner = summary_of(lock->owner);
    UART_Print(0,
               "   * %s[U%02u] depth=%-2u, SL(b=0x%09lX c=0x%04X) LR(op=0x%02X b=0x%09lX c=0x%03X t=0x%X) T=%u.%05u\n",
               start.label, lock->unit, start.depth, lock->lba, lock->block_count, owner.command, owner.block,
               owner.count, owner.type, start.seconds, start.fraction);
}

template <typename Queue>
void print_waiting(const char *label, const Queue &queue, const selection &which)
{
    const auto print = [&](const auto *record, unsigned depth, u32 age) {
        if (!cli_check_break_requested())
            print_line({label, depth, age / LP_TIMER_PER_SECOND, age % LP_TIMER_PER_SECOND, which.at_drives}, record);
    };

    std::remove_cvref_t<decltype(*queue.begin())> oldest = nullptr;
    unsigned depth = 0, oldest_depth = 0;
    u32 oldest_age = 0;
    for (auto *record : queue) {
        if (++depth > LONGEST_LIST_SHOWN)
            break;
        const logical_request *lreq = request_of(record);
        const u32 age = age_of(lreq, which.now);
        const bool counts = !which.urgent_only || (lreq && is_urgent(lreq->request_type));
        if (which.every) {
            print(record, depth, age);
        } else if (counts && (!oldest || age > oldest_age)) {
            oldest = record;
            oldest_depth = depth;
            oldest_age = age;
        }
    }
    if (oldest && oldest_age >= which.least_age)
        print(oldest, oldest_depth, oldest_age);
}

// ---- The queues

void print_outstanding(const char *label, selection which)
{
    which.at_drives = true;
    display_guard guard(preq_timeout_Lock);
    print_waiting(label, IoPathVars.outstanding_physicals, which);
}

void print_cache_waits(const selection &which, bool with_heads)
{
    for (unsigned kind = 0; kind < CACHE_WAIT_KINDS; kind++) {
        const parked_requests &queue = kind < count_of(cache.retry_q) ? cache.retry_q[kind] : parked_requests{};
        const char *name = cache_wait_names[kind];
        if (with_heads && (cache.retries_queued[kind] != 0 || !queue.empty()))
            UART_Print(0, "   cache.retry_q_head[%s](lreq *) = 0x%lx, cache.retries_queued[%s] = %u\n", name,
                       address_of(queue.front()), name, cache.retries_queued[kind]);
        char label[24];
        snprintf(label, sizeof(label), "cache_rt[%s]", name);
        print_waiting(label, queue, which);
    }

    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        char label[24];
        snprintf(label, sizeof(label), "   cache_rt_wr[U%02u]", unit);
        print_waiting(label, cache.cache_volume[unit].waiting_for_lines,
                      {which.now, which.every, true, cli_queue_watch_threshold});
    }
}

void print_oldest_waiting_logicals(const selection &which)
{
    display_guard guard(ST_Lock);
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        for (const lock_bucket &bucket : st_lock_hash_table[unit])
            print_waiting("st_lock", bucket, which);
        print_waiting("st_wait", ldd[unit].stripe_waiters, which);
    }
}

void print_oldest_waiting_physicals(const selection &which)
{
    display_guard guard(Elevator_Lock);
    for (const physical_drive_data &drive : pdd) {
        print_waiting(" int_q", drive.int_q, which);
        print_waiting("re-Q'd", std::span(&drive.requeued_slot, drive.requeued_slot != nullptr), which);
        print_waiting("elev_q", drive.elev_q, which);
        print_waiting("spil_q", drive.spill_q, which);
        print_waiting("lowP_q", drive.lowP_q, which);
    }
}

// ---- The heads and the tables

void print_head(const char *name, const char *kind, const void *head)
{
    UART_Print(0, "   %-22s(%s *) = 0x%lx\n", name, kind, address_of(head));
}

void print_logical_heads()
{
    {
        display_guard guard(IoPathVars.inbound_lock);
        print_head("cmd_request_q_head", "list", IoPathVars.inbound.front());
        print_head("cmd_request_q_tail", "list", IoPathVars.inbound.back());
    }
    print_head("Retry_QHead", "lreq", IoPathVars.retries.front());
    print_head("queued_for_dispatch", "lreq", IoPathVars.to_dispatch.front());
    print_head("cache_ready_q_head", "lreq", cache.cache_ready_q.front());
    print_head("Flush_Retry_QHead", "lreq", cache.Flush_Retry_Q.front());
    print_head("quiesce_wait_logical", "lreq", quiesce_waiting_logical);
    print_head("using_old_cfg_expand", "lreq", newest_in_old_layout());
}

void print_physical_heads(const selection &which)
{
    print_head("wait_physical_head", "preq", wait_physical.front());
    print_head("wait_physical_tail", "preq", wait_physical.back());
    print_waiting("wait_p", wait_physical, which);
    {
        display_guard guard(preq_timeout_Lock);
        print_head("outstanding_physicals", "preq", IoPathVars.outstanding_physicals.front());
    }
    print_outstanding("outst_phys", which);
    print_head("recover_q_head", "preq", recover_q.front());
    print_waiting("recover_q", recover_q, which);
    if (const preq_struct *active = active_recover_request)
        print_head("active_recover_request", "preq", active);
    print_head("Phys_CompleteQHead", "preq", IoPathVars.to_complete.front());
    print_waiting("compl_q", IoPathVars.to_complete, which);
}

void print_unit_table()
{
    const char *heading = "\nLogical unit queues:\n"
                          "    ActHostReqs CacheRetries FlushReqs  STLHashTbl STWaitHead RtWRamHead\n"
                          "    ----------- ------------ ---------  ---------- ---------- ----------\n";
    display_guard guard(ST_Lock);
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        const cache_volume_record &cached = cache.cache_volume[unit];
        const u32 active = IoPathVars.unit_io_count[unit];
        const bool locked = !std::ranges::all_of(st_lock_hash_table[unit], &lock_bucket::empty);
        if (active == 0 && cached.retry_q_len == 0 && cached.flush_reqs == 0 && !locked &&
            ldd[unit].stripe_waiters.empty() && cached.waiting_for_lines.empty())
            continue;

        UART_Print(0, "%s", std::exchange(heading, ""));
        UART_Print(0, "U%02u %11u %12u %9u  0x%08lx 0x%08lx 0x%08lx\n", unit, active, cached.retry_q_len,
                   cached.flush_reqs, address_of(st_lock_hash_table[unit]),
                   address_of(ldd[unit].stripe_waiters.front()), address_of(cached.waiting_for_lines.front()));
    }
}

void print_drive_depths()
{
    const char *heading = "\nPhysical drive queue depths:\n"
                          "     !Outst (int  re-Q elev spill hostR lowP) Outst (hostR HoQ huge reset limit)  DS\n"
                          "     ---------------------------------------- ---------------------------------- ----\n";
    display_guard guard(Elevator_Lock);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const physical_drive_data &queues = pdd[drive];
        if (queues.pdd_outstanding == 0 && queues.pdd_queued == 0 && !queues.reset_check_pending)
            continue;

        UART_Print(0, "%s", std::exchange(heading, ""));
        UART_Print(0, "D%03u %6u  %4u %4u %4u %5u %5u %4u  %5u  %5u %3u %4u %5u %5u  0x%02X\n", drive,
                   queues.pdd_queued.get(), queues.int_q.size(), queues.requeued_slot != nullptr, queues.elev_q.size(),
                   queues.spill_q.size(), 0, queues.lowP_q.size(), queues.pdd_outstanding.get(), 0, 0,
                   queues.huge_outstanding.get(), queues.reset_check_pending.get(),
                   drive_params[drive].qdepth_limit.get(), pal_device(drive).DevState.get().bits);
    }
}

void print_drive_heads()
{
    const char *heading = "\nPhysical drive queue head pointers (HEX):\n"
                          "     int_q    re-Q     elev_q   spill_q  lowP_q\n"
                          "     -------- -------- -------- -------- --------\n";
    display_guard guard(Elevator_Lock);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const physical_drive_data &queues = pdd[drive];
        if (queues.pdd_queued == 0)
            continue;

        UART_Print(0, "%s", std::exchange(heading, ""));
        UART_Print(0, "D%03u %8lx %8lx %8lx %8lx %8lx\n", drive, address_of(queues.int_q.front()),
                   address_of(queues.requeued_slot), address_of(queues.elev_q.front()),
                   address_of(queues.spill_q.front()), address_of(queues.lowP_q.front()));
    }
}

}  // namespace

cli_result cli_show_queues(int argc, char **argv)
{
    interrupts_off lock;
    const selection which = {.now = locked_up() ? current_lockup_time.get() : OS_LP_Timer(),
                             .every = argc == 1 && strcmp(argv[0], "all") == 0};
    const bool all_are_timed = IoPathVars.logical_logging && IoPathVars.pms_running;

    print_logical_heads();
    print_physical_heads(which);
    print_cache_waits(which, true);
    print_unit_table();
    if (which.every || all_are_timed) {
        UART_Print(0, "\nOldest waiting logicals:\n");
        print_oldest_waiting_logicals(which);
    }

    print_drive_depths();
    print_drive_heads();
    if (which.every || all_are_timed) {
        UART_Print(0, "\nOldest waiting physicals:\n");
        print_oldest_waiting_physicals(which);
    }
    if (!all_are_timed)
        UART_Print(0, "(* Oldest request & elapsed time calculation requires lreq logging & PMS to be enabled)\n");
    return cli_result::done;
}

void cli_queue_watch()
{
    if (!IoPathVars.pms_running || !IoPathVars.request_logging || !IoPathVars.logical_logging)
        return;

    interrupts_off lock;
    const selection which = {.now = OS_LP_Timer(), .urgent_only = true, .least_age = cli_queue_watch_threshold};
    if (which.now - cli_last_queue_check_time < std::min(which.least_age, LP_TIMER_PER_SECOND))
        return;
    cli_last_queue_check_time = which.now;

    print_cache_waits(which, false);
    print_oldest_waiting_logicals(which);
    print_outstanding("QW:outs_phys", which);
    print_waiting("QW:recover_q", recover_q, which);
    print_oldest_waiting_physicals(which);
}

}  // namespace tarvo
