// The event notifier. All of its state is guarded by the global lock.
#include "firmware/records/events/event_notifier.h"

#include <algorithm>
#include <cstring>

#include "firmware/board/hooks.h"
#include "firmware/drives/hooks.h"
#include "firmware/records/events/event_detail.h"
#include "firmware/records/events/health_log.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

// The host's request that waits for an event, or null when none is held. event_to_host clears it
// before answering, so that a request is completed once.
logical_request *event_notify_request;

// Ticks left until the held request is answered without an event. Zero means that no timeout is
// running.
shared<u32> async_event_timeout;

namespace {

constexpr u32 QUEUE_SLOTS = 300;
constexpr u32 LONGEST_UNSAVED_TICKS = 60 * 60 * TICKS_PER_SECOND;
constexpr u32 HOST_CONSOLE_READER = 0;

// The part of a record that is ever filled.
struct event_queue_entry {
    // Entries stop where the reserved tail of a record begins; record_at puts that tail back as
    // zeros.
    u8 bytes[offsetof(event_notify_record, reserved)];
};

// A ring. Its last slot is kept for the event that says that it has overflowed.
event_queue_entry *event_data;
u32 event_pointer;  // the slot of the oldest event
shared<u32> pending_events;
// Also the source of sequence numbers. Overflow events don't advance it and carry sequence 0.
u32 total_events_logged;
// Keeps a full queue from being told of its overflow again for each event that is dropped.
bool last_event_was_overflow;

// The host's position in the kept log: at `next` it has read everything.
u16 ris_host_event_ptr;

bool same_subclass(event_id a, event_id b)
{
    return a.event_class == b.event_class && a.subclass == b.subclass;
}

// A controller that only serves as an initiator reports only what concerns that, and only it reports broadcasts.
bool is_wanted(event_id event)
{
    if (!is_ssp_initiator_mode())
        return event.event_class != EVENT_CLASS_BROADCAST;

    return event.event_class == EVENT_CLASS_NOTIFIER || event.event_class == EVENT_CLASS_BROADCAST ||
           same_subclass(event, EVENT_ECC_LIMIT) || same_subclass(event, EVENT_DRIVE_REMOVED) ||
           same_subclass(event, EVENT_DEVICE_REMOVED) || same_subclass(event, EVENT_ENCLOSURE_REMOVED);
}

// These come often and mean little: they aren't queued twice, and aren't kept.
bool unimportant_event(event_id event)
{
    return event.event_class == EVENT_CLASS_NOTIFIER || same_subclass(event, EVENT_CACHE_DISABLED) ||
           same_subclass(event, EVENT_BUS_DOWNSHIFTED) || same_subclass(event, EVENT_DRIVE_ERROR_LOGGED);
}

bool changes_what_host_sees(event_id event)
{
    for (event_id kind : {EVENT_DRIVE_REMOVED, EVENT_CONTROLLER_REMOVED, EVENT_DEVICE_REMOVED, EVENT_ENCLOSURE_REMOVED,
                          EVENT_DRIVE_PATH_REMOVED, EVENT_MANAGEMENT_LOST, EVENT_VOLUME_STATE_CHANGED})
        if (same_subclass(event, kind))
            return true;
    return event == EVENT_DRIVE_FAILED || event == EVENT_DRIVE_OFFLINE || event == EVENT_DRIVE_ONLINE;
}

u32 seconds_since_start()
{
    return OS_time_get() / TICKS_PER_SECOND;
}

// ---- The queue.

event_queue_entry &queued(u32 place)
{
    // Places count from the oldest event and wrap: with the oldest in slot 298, place 5 is slot 3.
    // Place pending_events is the first free slot.
    return event_data[(event_pointer + place) % QUEUE_SLOTS];
}

event_notify_record record_at(u32 place)
{
    event_notify_record record{};
    memcpy(static_cast<void *>(&record), &queued(place), sizeof(event_queue_entry));
    return record;
}

void drop_oldest(u32 count)
{
    event_pointer = (event_pointer + count) % QUEUE_SLOTS;
    pending_events -= count;
}

event_notify_record dequeue_event()
{
    const event_notify_record record = record_at(0);
    drop_oldest(1);
    return record;
}

// The subject is the first 16 bits of the detail fields, compared with the low 16 bits of p1. This
// works for events whose fields begin with that parameter.
bool is_pending(event_id event, u16 subject)
{
    for (u32 place = 0; place < pending_events; place++)
        if (const event_notify_record record = record_at(place);
            record.id() == event && load_le16(record.fields) == subject)
            return true;
    return false;
}

void append(event_id event, const event_parameters &parameters, u32 sequence)
{
    event_notify_record record{.time_s = seconds_since_start(),
                               .event_class = event.event_class,
                               .subclass = event.subclass,
                               .detail = event.detail,
                               .sequence = sequence,
                               .rtc_ymd = rtc_ymd.get(),
                               .rtc_hms = rtc_hms.get()};
    // The detail must be filled in before the copy below, since the queue holds finished records
    // and not the parameters.
    fill_detail(&record, parameters, false);
    // The old count is the place of the first free slot. The caller must have made sure that there
    // is one.
    memcpy(&queued(pending_events++), &record, sizeof(event_queue_entry));
    last_event_was_overflow = event == EVENT_QUEUE_OVERFLOW;
}

void queue_event(event_id event, const event_parameters &parameters)
{
    // Ordinary events stop at 299 pending, and the overflow event takes the 300th slot. Later
    // events are dropped until the host has read enough to bring the count below 299.
    if (pending_events >= QUEUE_SLOTS - 1) {
        if (!last_event_was_overflow)
            append(EVENT_QUEUE_OVERFLOW, {}, 0);
    } else if (!unimportant_event(event) || !is_pending(event, static_cast<u16>(parameters.p1))) {
        append(event, parameters, ++total_events_logged);
    }
}

// True when it has answered the held request, for which it gives up the lock.
bool event_to_host()
{
    assert_interrupts_off();
    // Outside a task nothing is sent: the event stays queued, and a later call such as
    // check_for_event_to_host delivers it.
    if (!event_notify_request || pending_events == 0 || current_task_id() == TASK_NONE)
        return false;

    // The event is taken and the request cleared while the lock is still held, so whoever runs
    // during the copy finds neither of them.
    const event_notify_record record = dequeue_event();
    logical_request *lreq = event_notify_request;
    event_notify_request = nullptr;
    async_event_timeout = 0;

    interrupts_on unlocked;
    MEM_SGHostCopy(lreq, &record, sizeof record, 0, SGCOPY_TO_HOST | SGCOPY_DIRECT);
    logical_request_complete(lreq);
    return true;
}

// ---- The log in the configuration record.

u16 entry_after(u16 index)
{
    return (index + 1) % RIS_EVENTS;
}

void keep_event(event_id event, const event_parameters &p)
{
    ris_event_log &log = global_ris->event_log;
    // The first two parameters are cut to 32 bits. The sequence number is that of the event just
    // queued, so queue_event has to run first.
    log.entry[log.next] = {.event_class = event.event_class,
                           .subclass = event.subclass,
                           .detail = event.detail,
                           .parameter = {static_cast<u32>(p.p1), static_cast<u32>(p.p2), p.p3, p.p4, p.p5},
                           .rtc_ymd = rtc_ymd,
                           .rtc_hms = rtc_hms,
                           .time_s = seconds_since_start(),
                           .sequence = total_events_logged};
    log.next = entry_after(log.next);
    log.count = std::min<u16>(log.count + 1, RIS_EVENTS);

    // The write position has caught up with the host's. Since equality means that everything has
    // been read, the host is moved on by one and loses its oldest unread entry, not the whole log.
    if (ris_host_event_ptr == log.next)
        ris_host_event_ptr = entry_after(ris_host_event_ptr);
    // An event alone doesn't force a save. One is requested when the last lies more than an hour
    // back.
    if (OS_time_get() - last_save_ris_time > LONGEST_UNSAVED_TICKS)
        save_ris_needed = true;
}

// ---- The held request.

void hold(logical_request *lreq)
{
    event_notify_request = lreq;
    // Clears what an earlier request may have left of its timeout.
    async_event_timeout = 0;
    leave_logical_io_count(&lreq->host);
}

bool log_next_console_line()
{
    if (is_ssp_initiator_mode() || sob_data_available(HOST_CONSOLE_READER) == 0)
        return false;

    // The buffer has to outlive just the _log_event call, which formats the line into a record.
    // The event is marked as not kept because its parameter is an address.
    char line[sizeof(event_notify_record::text)]{};
    const u32 length = sob_consume_message(HOST_CONSOLE_READER, line, sizeof line - 1);
    if (length != 0)
        _log_event(EVENT_CONSOLE_LINE.not_kept(), reinterpret_cast<uintptr_t>(line), length);
    return length != 0;
}

}  // namespace

void init_event_notifier()
{
    init_bb_event_data();
    reset_ris_host_event_ptr();
    // Allocated before the lock is taken, as the allocation may wait. _log_event takes a non-null
    // event_data as the sign that the notifier is ready.
    event_queue_entry *slots = mem_alloc_zeroed<event_queue_entry>(MEM_LPRAM, MEM_WAIT, QUEUE_SLOTS);

    interrupts_off lock;
    event_data = slots;
}

void _log_event(event_id event, u64 p1, u64 p2, u32 p3, u32 p4, u32 p5)
{
    if (!is_wanted(event))
        return;

    // Worked out before the next line strips the flag from the class, after which the mark would
    // be lost.
    const bool kept = !(event.event_class & EVENT_NOT_KEPT) && !unimportant_event(event);
    event.event_class &= ~EVENT_NOT_KEPT;

    interrupts_off lock;
    if (!event_data) {
        LOCKUP(LU_ASSERTION_ERROR, 0, "init_event_notifier_done");
        return;
    }

    const event_parameters parameters{p1, p2, p3, p4, p5};
    log_bb_host_event(event, parameters);
    queue_event(event, parameters);
    if (kept && global_ris)
        keep_event(event, parameters);
    if (changes_what_host_sees(event) && IoPathVars.transport.notify_host_rescan)
        IoPathVars.transport.notify_host_rescan();
    // Tries at once to answer a held request, which is why callers that need an answer can simply
    // log an event.
    event_to_host();
}

void reset_ris_host_event_ptr()
{
    interrupts_off lock;
    const bool full = global_ris && global_ris->event_log.count == RIS_EVENTS;
    // In a full log the oldest entry is at next, but a position equal to next means that nothing
    // is unread. Reading therefore starts one entry later.
    ris_host_event_ptr = full ? entry_after(global_ris->event_log.next) : 0;
}

void check_for_event_to_host()
{
    // A quick test without the lock; event_to_host tests again under it.
    if (pending_events == 0)
        return;

    interrupts_off lock;
    event_to_host();
}

void event_timeout_elapse(u32 elapsed_ticks)
{
    interrupts_off lock;
    if (async_event_timeout == 0)
        return;

    // The smaller value is subtracted so that the count can't wrap: with 30 ticks left and 50
    // elapsed it becomes 0, and the timeout event then answers the request.
    async_event_timeout -= std::min(async_event_timeout.get(), elapsed_ticks);
    if (async_event_timeout == 0)
        _log_event(EVENT_NOTIFIER_TIMED_OUT);
}

event_notify_record read_kept_event(bool from_oldest)
{
    interrupts_off lock;
    if (from_oldest)
        reset_ris_host_event_ptr();

    // With nothing left to read, the entry stays zero and the record is built from zeros.
    ris_event_log_entry entry{};
    if (global_ris && ris_host_event_ptr != global_ris->event_log.next) {
        entry = global_ris->event_log.entry[ris_host_event_ptr];
        ris_host_event_ptr = entry_after(ris_host_event_ptr);
    }

    event_notify_record record{.time_s = entry.time_s,
                               .event_class = entry.event_class,
                               .subclass = entry.subclass,
                               .detail = entry.detail,
                               .sequence = entry.sequence,
                               .rtc_ymd = entry.rtc_ymd,
                               .rtc_hms = entry.rtc_hms};
    const u32 *p = entry.parameter;
    fill_detail(&record, {p[0], p[1], p[2], p[3], p[4]}, true);
    return record;
}

void event_hold_request(logical_request *lreq, u32 options)
{
    assert_interrupts_off();
    hold(lreq);
    // The logged line has already gone through event_to_host, so nothing more is to be done. With
    // events pending, those go first.
    if (pending_events == 0 && (options & NOTIFY_CONSOLE_LINES) && log_next_console_line())
        return;
    // Must come before event_to_host, which would otherwise answer with one of the events to be
    // discarded.
    if (options & NOTIFY_DISCARD_QUEUED)
        drop_oldest(pending_events);
    if (event_to_host())
        return;

    // Logging EVENT_NONE answers the request through the queue. Otherwise the upper bits of the
    // options give the timeout in seconds, where 0 leaves the request waiting without a limit.
    if (options & NOTIFY_ANSWER_AT_ONCE)
        _log_event(EVENT_NONE);
    else
        async_event_timeout = (options >> NOTIFY_TIMEOUT_SHIFT) * TICKS_PER_SECOND;
}

void event_release_request()
{
    assert_interrupts_off();
    // A queued event answers the request if there is one; otherwise the disabled event is logged
    // so that the request still gets an answer.
    if (!event_to_host())
        _log_event(EVENT_NOTIFIER_DISABLED);
}

}  // namespace tarvo
