// The event notifier: queues events for the host, keeps the important ones in the configuration record, and holds the
// host's NOTIFY_ON_EVENT until there is something to tell.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/events.h"

namespace tarvo {

// The host's request that is held until there is an event, or null. Under the global lock.
extern logical_request *event_notify_request;

// Once at start-up. An event logged before it is a lock-up.
void init_event_notifier();

// Any context, with or without the global lock, which a delivery to the host gives up for a moment. It never sleeps.
// events.h says what the parameters mean.
void _log_event(event_id event, u64 p1 = 0, u64 p2 = 0, u32 p3 = 0, u32 p4 = 0, u32 p5 = 0);

// For the events that name a volume's blocks.
inline void log_block_event(event_id event, unsigned unit, u64 block, u32 count, u32 drive = 0)
{
    _log_event(event, unit, block >> 32, static_cast<u32>(block), count, drive);
}

// Points the host's position in the kept log at the oldest entry.
void reset_ris_host_event_ptr();

// For the background task: on every pass, to deliver what was logged outside a task; and about once a second, to run
// down the time-out of a held request.
void check_for_event_to_host();
void event_timeout_elapse(u32 elapsed_ticks);

// The entry of the kept log at the host's position, which moves on. An empty event when all have been read.
event_notify_record read_kept_event(bool from_oldest);

// Global lock held, and no request held yet. Holds this one as its NOTIFY_ options say, or answers it at once.
void event_hold_request(logical_request *lreq, u32 options);

// Global lock held. Answers the held request: with a queued event, or else with EVENT_NOTIFIER_DISABLED.
void event_release_request();

// The ticks left until a held request times out; 0 when none is running down.
extern shared<u32> async_event_timeout;

}  // namespace tarvo
