// The phases of the health stream, and the last of them. A section belongs to one phase.
#include "firmware/commands/bmic/management_processor/health_stream.h"

#include <algorithm>
#include <cstring>

#include "firmware/commands/bmic/management_processor/stream_descriptors.h"
#include "firmware/commands/bmic/management_processor/stream_inventory.h"
#include "firmware/commands/bmic/management_processor/stream_samples.h"
#include "firmware/records/events/health_log.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

constexpr u32 LONGEST_EVENT_RECORD = 350;
constexpr u32 CONSOLE_LINE_ROOM = 81;

// Whoever has set this owns the stream's progress, here and in the modules that fill its sections.
shared<bool> stream_is_being_read;

enum class stream_phase { descriptors, inventory, ongoing };
stream_phase bb_next_data;

char console_text[STREAM_SECTION_ROOM];

bool send_event(stream_section &section, const bb_event &event)
{
    struct {
        health_event_head head;
        char message[sizeof(event.timestamp) + sizeof(event.text)];
    } payload = {{HEALTH_EVENT_HAS_EXTENDED_CODE, event.code}};

    const size_t stamp_length = strlen(event.timestamp);
    memcpy(payload.message, event.timestamp, stamp_length);
    memcpy(payload.message + stamp_length, event.text, event.length);
    return bb_com_check_if_room(section, LONGEST_EVENT_RECORD) &&
           bb_com_send_xlog(section, firmware_record_code(event.severity), &payload,
                            sizeof(payload.head) + stamp_length + event.length + 1);
}

void send_events(stream_section &section)
{
    while (oldest_bb_event() && send_event(section, *oldest_bb_event()))
        drop_oldest_bb_event();
}

// Text that has been taken out of the ring can't be put back, so no more is taken than fits.
void send_console_text(stream_section &section)
{
    constexpr u32 overhead = sizeof(stream_data_head) + 2;  // the terminator, and the byte that stays free
    const u32 unread = bb_sob_data_available();
    if (unread == 0 || section.bytes_available < overhead)
        return;

    const u32 room = section.bytes_available - overhead;
    u32 length = 0;
    while (length < unread && room - length >= CONSOLE_LINE_ROOM)
        length += bb_sob_consume_message(console_text + length, room - length);
    console_text[length] = '\0';
    (void)bb_com_send_xlog(section, RECORD_CONSOLE_TEXT, console_text, length + 1);  // there is room
}

// A reply carries events, or else samples, or else console text: the less urgent kinds wait for the next one.
void send_ongoing(stream_section &section)
{
    interrupts_off lock;
    send_events(section);
    if (section.empty())
        send_due_samples(section);
    if (section.empty())
        send_console_text(section);
}

}  // namespace

void fill_bb_data(stream_section &section)
{
    assert_task_context();
    if (stream_is_being_read.exchange(true))
        return;

    switch (bb_next_data) {
    case stream_phase::descriptors:
        if (fill_bb_desc_records(section))
            bb_next_data = stream_phase::inventory;
        break;
    case stream_phase::inventory:
        if (fill_bb_config_data(section))
            bb_next_data = stream_phase::ongoing;
        break;
    case stream_phase::ongoing:
        send_ongoing(section);
        break;
    }
    stream_is_being_read = false;
}

}  // namespace tarvo
