// What a management tool learns about drives: their identification, and the events that concern them.
#pragma once
#include "firmware/protocol/bmic/identify_controller_reply.h"
#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/events.h"
#include "tests/support/rig.h"

namespace tarvo::test {

inline identify_controller_reply controller_identity()
{
    const host::reply answer = host::bmic_read(BMIC_ID_CTLR, sizeof(identify_controller_reply));
    EXPECT_TRUE(ok(answer));
    return answer.as<identify_controller_reply>();
}

inline identify_physical_drive_reply drive_identity(unsigned drive)
{
    const host::reply answer =
        host::bmic_read(BMIC_ID_PHYS_DRIVE, sizeof(identify_physical_drive_reply), {.drive = u16(drive)});
    EXPECT_TRUE(ok(answer));
    return answer.as<identify_physical_drive_reply>();
}

// A text field without its padding.
template <size_t Width>
std::string text_of(const char (&field)[Width])
{
    const std::string text(field, strnlen(field, Width));
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

// Takes the queued events away, and returns those of one kind.
inline std::vector<event_notify_record> take_events(event_id kind)
{
    host::command notify{.cdb = {SCSI_BMIC_DATA_IN, 0, 0, 0, 0, NOTIFY_ANSWER_AT_ONCE, BMIC_NOTIFY_ON_EVENT, 2, 0, 0},
                         .in_bytes = sizeof(event_notify_record)};
    std::vector<event_notify_record> found;
    for (;;) {
        const auto event = host::ciss(host::CONTROLLER_LUN, notify).as<event_notify_record>();
        if (event.id() == EVENT_NONE)
            return found;
        if (event.id() == kind)
            found.push_back(event);
    }
}

inline bool contains(std::string_view text, std::string_view part)
{
    return text.find(part) != text.npos;
}

}  // namespace tarvo::test
