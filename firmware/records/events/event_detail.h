// What an event says: its text and its detail fields.
#pragma once
#include "firmware/protocol/events.h"

namespace tarvo {

struct event_parameters {
    u64 p1, p2;
    u32 p3, p4, p5;
};

// Fills `fields` and `text` of a record that is zero but for its class, subclass and detail. An event `from_log` gets
// no serial numbers: another device may be in that place by now.
void fill_detail(event_notify_record *record, const event_parameters &parameters, bool from_log);

}  // namespace tarvo
