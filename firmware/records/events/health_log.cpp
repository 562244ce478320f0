// The health log: a ring of events that keeps its last slot for saying that it is full, and a copy of the console.
#include "firmware/records/events/health_log.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/ob_ring.h"

namespace tarvo {
namespace {

struct host_event_descriptor {
    event_id event;
    u16 code;
    zhl_severity severity;
};

constexpr zhl_severity CRITICAL = ZHL_CRITICAL;
constexpr zhl_severity CAUTION = ZHL_CAUTION;
constexpr zhl_severity INFO = ZHL_INFORMATION;

// By class, subclass and detail. The management processor knows the codes: a new event gets a new one.
// clang-format off
constexpr host_event_descriptor HostEventToDescriptorMap[] = {
    {{0, 1, 0}, 1, CRITICAL},
    {{1, 0, 0}, 2, CRITICAL}, {{1, 0, 1}, 3, CAUTION}, {{1, 1, 0}, 4, CRITICAL}, {{1, 1, 1}, 5, CAUTION},
    {{1, 2, 0}, 6, CRITICAL}, {{1, 2, 1}, 7, CAUTION}, {{1, 5, 0}, 8, CRITICAL}, {{1, 5, 1}, 9, CAUTION},
    {{1, 6, 0}, 10, CRITICAL}, {{1, 6, 1}, 11, CAUTION}, {{1, 6, 2}, 12, CRITICAL}, {{1, 6, 3}, 13, CAUTION},
    {{1, 6, 4}, 14, INFO}, {{1, 6, 5}, 15, CAUTION}, {{1, 6, 8}, 16, CRITICAL}, {{1, 6, 9}, 17, CAUTION},
    {{1, 7, 0}, 18, CRITICAL},
    {{2, 0, 0}, 72, INFO}, {{2, 0, 1}, 73, CRITICAL}, {{2, 0, 2}, 74, CRITICAL}, {{2, 0, 3}, 75, CRITICAL},
    {{2, 1, 0}, 58, CRITICAL}, {{2, 2, 0}, 19, CRITICAL}, {{2, 2, 1}, 20, CAUTION}, {{2, 2, 2}, 21, INFO},
    {{2, 4, 0}, 22, CAUTION}, {{2, 4, 1}, 23, CAUTION}, {{2, 4, 2}, 68, CAUTION}, {{2, 4, 4}, 69, CRITICAL},
    {{2, 4, 5}, 70, CRITICAL}, {{2, 4, 6}, 71, CRITICAL}, {{2, 6, 0}, 24, CAUTION}, {{2, 6, 8}, 25, CAUTION},
    {{2, 6, 10}, 26, CAUTION}, {{2, 6, 11}, 27, CAUTION}, {{2, 6, 12}, 64, CRITICAL}, {{2, 7, 0}, 28, CRITICAL},
    {{2, 8, 0}, 29, CRITICAL}, {{2, 9, 0}, 30, INFO}, {{2, 9, 1}, 31, CRITICAL}, {{2, 9, 2}, 32, CRITICAL},
    {{2, 10, 0}, 76, CRITICAL},
    {{3, 0, 0}, 33, CRITICAL}, {{3, 0, 1}, 34, CAUTION}, {{3, 0, 2}, 35, INFO}, {{3, 1, 0}, 36, CRITICAL},
    {{3, 1, 2}, 37, INFO}, {{3, 4, 0}, 61, CRITICAL}, {{3, 4, 1}, 62, CAUTION}, {{3, 4, 2}, 63, INFO},
    {{3, 5, 0}, 132, INFO}, {{3, 5, 1}, 129, CRITICAL}, {{3, 5, 2}, 130, INFO},
    {{4, 0, 0}, 38, CRITICAL}, {{4, 0, 1}, 39, CRITICAL}, {{4, 0, 2}, 40, CAUTION}, {{4, 0, 3}, 41, CAUTION},
    {{4, 0, 4}, 65, CRITICAL}, {{4, 1, 0}, 42, INFO}, {{4, 1, 1}, 43, INFO}, {{4, 1, 3}, 66, CAUTION},
    {{4, 2, 0}, 67, CAUTION},
    {{5, 0, 0}, 44, CAUTION}, {{5, 0, 1}, 45, CAUTION}, {{5, 0, 2}, 46, CRITICAL}, {{5, 0, 3}, 47, CRITICAL},
    {{5, 1, 0}, 48, CRITICAL}, {{5, 1, 1}, 49, CAUTION}, {{5, 2, 0}, 50, CAUTION}, {{5, 2, 1}, 51, CAUTION},
    {{5, 2, 2}, 52, INFO}, {{5, 2, 3}, 53, CAUTION}, {{5, 2, 4}, 54, INFO}, {{5, 2, 5}, 55, INFO},
    {{5, 2, 6}, 59, CAUTION}, {{5, 2, 7}, 60, INFO}, {{5, 5, 0}, 131, CRITICAL},
    {{10, 1, 0}, 56, CAUTION}, {{10, 2, 0}, 57, CAUTION},
    {{13, 0, 1}, 77, INFO}, {{13, 0, 2}, 78, INFO},
    {{14, 0, 0}, 79, INFO}, {{14, 0, 1}, 80, INFO}, {{14, 0, 2}, 81, INFO}, {{14, 0, 3}, 82, INFO},
    {{14, 0, 4}, 83, INFO}, {{14, 0, 5}, 84, INFO}, {{14, 0, 6}, 85, INFO}, {{14, 0, 7}, 126, INFO},
    {{14, 1, 0}, 86, INFO}, {{14, 1, 1}, 87, CAUTION}, {{14, 1, 2}, 88, INFO}, {{14, 1, 3}, 89, INFO},
    {{14, 1, 4}, 90, INFO}, {{14, 1, 5}, 91, CAUTION}, {{14, 1, 6}, 92, INFO}, {{14, 1, 7}, 93, CAUTION},
    {{14, 1, 8}, 94, CAUTION}, {{14, 1, 9}, 95, INFO}, {{14, 1, 10}, 127, INFO}, {{14, 1, 11}, 128, INFO},
    {{14, 2, 0}, 96, CAUTION}, {{14, 2, 1}, 97, CRITICAL}, {{14, 2, 2}, 98, INFO}, {{14, 2, 3}, 99, CAUTION},
    {{14, 2, 4}, 100, CRITICAL}, {{14, 2, 5}, 101, CAUTION}, {{14, 2, 6}, 102, CRITICAL}, {{14, 2, 7}, 103, INFO},
    {{14, 2, 8}, 104, CAUTION}, {{14, 2, 9}, 105, CRITICAL}, {{14, 2, 10}, 106, INFO}, {{14, 3, 0}, 107, CAUTION},
    {{14, 3, 1}, 108, CRITICAL}, {{14, 4, 0}, 117, CRITICAL}, {{14, 4, 1}, 118, CRITICAL}, {{14, 4, 2}, 119, CAUTION},
    {{14, 5, 0}, 109, CRITICAL}, {{14, 5, 1}, 110, CRITICAL}, {{14, 5, 2}, 111, CRITICAL}, {{14, 5, 3}, 112, CRITICAL},
    {{14, 6, 0}, 120, CAUTION}, {{14, 6, 1}, 121, CAUTION}, {{14, 6, 2}, 122, CAUTION}, {{14, 6, 3}, 123, CAUTION},
    {{14, 7, 0}, 113, INFO}, {{14, 7, 1}, 114, INFO}, {{14, 7, 2}, 115, CAUTION}, {{14, 7, 3}, 116, INFO},
    {{14, 8, 0}, 125, INFO},
};
// clang-format on

constexpr u16 ZHL_OVERFLOW = 1;
constexpr u32 BB_EVENT_SLOTS = 300;

// Under the global lock.
bb_event *bb_event_data;
u32 oldest_slot;
u32 pending_bb_events;
bool last_bb_event_was_overflow;

// Under uart_spinlock.
char bbob_buffer[160 * KiB];
ob_reader bbob_reader;
ob_ring bbob = {.valid = true,
                .enabled = true,
                .overwrite = true,
                .size = sizeof(bbob_buffer),
                .reader_count = 1,
                .buffer = bbob_buffer,
                .readers = &bbob_reader};

// The first event that finds only the last slot free is lost, and the news of that takes the slot.
bool admit(u16 code)
{
    assert_interrupts_off();
    if (!bb_event_data || pending_bb_events == BB_EVENT_SLOTS)
        return false;

    if (pending_bb_events < BB_EVENT_SLOTS - 1) {
        last_bb_event_was_overflow &= code == ZHL_OVERFLOW;
        return true;
    }
    if (last_bb_event_was_overflow)
        return code == ZHL_OVERFLOW;

    last_bb_event_was_overflow = true;
    log_bb_host_event(EVENT_QUEUE_OVERFLOW, {});
    return false;
}

}  // namespace

void init_bb_event_data()
{
    bb_event *slots = mem_alloc_zeroed<bb_event>(MEM_LPRAM, MEM_WAIT, BB_EVENT_SLOTS);

    interrupts_off lock;
    bb_event_data = slots;
}

void log_zhl_event(u16 code, zhl_severity severity, const char *format, ...)
{
    char text[sizeof(bb_event::text) + 1];
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);

    interrupts_off lock;
    if (length <= 0 || !admit(code))
        return;

    bb_event &event = bb_event_data[(oldest_slot + pending_bb_events++) % BB_EVENT_SLOTS];
    event = {
        .code = code, .severity = severity, .length = static_cast<u16>(std::min<size_t>(length, sizeof(event.text)))};
    generate_timestamp(event.timestamp, sizeof(event.timestamp));
    memcpy(event.text, text, event.length);
}

void log_bb_host_event(event_id event, const event_parameters &parameters)
{
    const auto *row = std::ranges::find(HostEventToDescriptorMap, event, &host_event_descriptor::event);
    if (row == std::end(HostEventToDescriptorMap))
        return;

    event_notify_record record{.event_class = event.event_class, .subclass = event.subclass, .detail = event.detail};
    fill_detail(&record, parameters, false);
    log_zhl_event(row->code, row->severity, "%.*s", static_cast<int>(sizeof(record.text)), record.text);
}

const bb_event *oldest_bb_event()
{
    assert_interrupts_off();
    return pending_bb_events != 0 ? &bb_event_data[oldest_slot] : nullptr;
}

void drop_oldest_bb_event()
{
    assert_interrupts_off();
    oldest_slot = (oldest_slot + 1) % BB_EVENT_SLOTS;
    pending_bb_events--;
}

void bb_sob_put_data(u32 length, const char *text)
{
    assert_spin_held(uart_spinlock);
    ob_put_data(&bbob, length, text);
}

u32 bb_sob_data_available()
{
    spin_guard guard(uart_spinlock);
    return ob_data_available(&bbob, 0);
}

u32 bb_sob_consume_message(char *buffer, u32 length)
{
    spin_guard guard(uart_spinlock);
    return ob_consume_message(&bbob, 0, buffer, length);
}

}  // namespace tarvo
