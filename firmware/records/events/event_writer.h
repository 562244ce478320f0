// What the routines that describe events share. The parameters come from callers and from a log on the drives, so no
// index is trusted: a drive or box that can't exist has no port, box 0 and no serial number.
#pragma once
#include "firmware/protocol/event_fields.h"
#include "firmware/records/events/event_detail.h"

namespace tarvo {

struct event_writer {
    u64 p1, p2;
    u32 p3, p4, p5;
    event_notify_record *record;
    event_id id;
    bool from_log;

    template <typename Fields>
    Fields &fields() const
    {
        static_assert(sizeof(Fields) <= sizeof record->fields && alignof(Fields) == 1);
        return *reinterpret_cast<Fields *>(record->fields);
    }

    // Adds to the text what fits.
    PRINTF_LIKE(2, 3) void say(const char *format, ...) const;

    // The entry for the event's detail, if the list has one.
    template <size_t Count>
    const char *by_detail(const char *const (&texts)[Count], const char *otherwise = "") const
    {
        return id.detail < Count ? texts[id.detail] : otherwise;
    }
};

// A terminated text, to be used within the statement that made it.
struct event_text {
    char text[41];
};

event_port port_named(const char *connector_name);
event_port port_of_device(u64 device, u32 path);
u8 box_of_device(u64 device, u32 path);
event_text printable(event_port port);

// Fills the fields that a box's parts have in common, and says `what` of the box if it isn't null.
void describe_box_part(const event_writer &event, const char *what);

void fill_detail_hardware(const event_writer &event);

}  // namespace tarvo
