// The health log: the events and the console's text that wait for the server's management processor to collect them.
#pragma once
#include "firmware/protocol/events.h"
#include "firmware/records/events/event_detail.h"
#include "firmware/records/hooks.h"

namespace tarvo {

// What a text is about. The codes below these belong to the host's events.
constexpr u16 ZHL_CONFIGURATION = 133;
constexpr u16 ZHL_TRANSFORMATION = 134;
constexpr u16 ZHL_CACHE_CONFIGURATION = 136;
constexpr u16 ZHL_PARAMETER_CHANGE = 139;
constexpr u16 ZHL_CONTROLLER_MODE = 140;
constexpr u16 ZHL_SANITIZE = 142;

// How much it matters. Each is also the code of the record in which the health stream carries it.
enum zhl_severity : u8 { ZHL_CRITICAL = 11, ZHL_CAUTION = 12, ZHL_INFORMATION = 13 };

struct bb_event {
    u16 code;
    zhl_severity severity;
    u16 length;
    char timestamp[sizeof("[yyyy-mm-dd hh:mm:ss] ")];  // empty while the clock is not set
    char text[256];                                    // not terminated
};

// Once at the start. Events that are logged before it are dropped.
void init_bb_event_data();

// Any context, with or without the global lock. Of the host's events only those with a code are logged.
void log_zhl_event(u16 code, zhl_severity severity, const char *format, ...) PRINTF_LIKE(3, 4);
void log_bb_host_event(event_id event, const event_parameters &parameters);

// Global lock held. Null when no event waits.
const bb_event *oldest_bb_event();
void drop_oldest_bb_event();

// The console's text that has not been collected. The second takes the next line, or what fits of it.
u32 bb_sob_data_available();
u32 bb_sob_consume_message(char *buffer, u32 length);

}  // namespace tarvo
