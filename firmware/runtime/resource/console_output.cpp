#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/hooks.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/ob_ring.h"
#include "firmware/runtime/resource/rtc.h"

namespace tarvo {

constinit OS_SpinLock uart_spinlock = {{.rank = RANK_CONSOLE}};  // the first lines are printed before any start-up

namespace {

constexpr size_t MESSAGE_BYTES = 256;
constexpr u32 MAX_UART_DELAY = 10000;

shared<bool> mute_uart;
shared<bool> no_rtc;
shared<u32> uart_delay;

// Under uart_spinlock.
bool last_print_had_newline;
sob_message_counters counts;
char sob_buffer[160 * KiB];
ob_reader sob_reader = {.crlf = true};
ob_ring sob = {.valid = true,
               .enabled = true,
               .overwrite = true,
               .size = sizeof(sob_buffer),
               .reader_count = 1,
               .buffer = sob_buffer,
               .readers = &sob_reader};

// A line that is cut still ends.
PRINTF_LIKE(3, 0) void format_line(char *text, size_t room, const char *format, va_list arguments)
{
    const int length = vsnprintf(text, room, format, arguments);
    if (length >= static_cast<int>(room) && room >= 2 && format[strlen(format) - 1] == '\n')
        text[room - 2] = '\n';
}

// Newlines at the start of the format come before the time stamp, which belongs to the line that they begin.
PRINTF_LIKE(2, 0) void format_message(char (&text)[MESSAGE_BYTES], const char *format, va_list arguments)
{
    size_t length = 0;
    for (; *format == '\n' && length < MESSAGE_BYTES - 1; format++)
        text[length++] = '\n';
    text[length] = '\0';

    if (*format && (length || last_print_had_newline) && !no_rtc) {
        generate_timestamp(text + length, MESSAGE_BYTES - length);
        length = strlen(text);
    }
    format_line(text + length, MESSAGE_BYTES - length, format, arguments);
}

PRINTF_LIKE(2, 0) void print_message(bool to_kernel_log, const char *format, va_list arguments)
{
    spin_guard guard(uart_spinlock);
    char text[MESSAGE_BYTES];
    format_message(text, format, arguments);

    const auto length = static_cast<u32>(strlen(text));
    sob_put_data(length, text);
    if (to_kernel_log)
        linux_printk(text);
    last_print_had_newline = length && text[length - 1] == '\n';
}

PRINTF_LIKE(1, 2) void print_despite_mute(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    print_message(true, format, arguments);
    va_end(arguments);
}

PRINTF_LIKE(3, 0) void prefix_printf(const char *prefix, u8 *count, const char *format, va_list arguments)
{
    char text[MESSAGE_BYTES];
    const int length = snprintf(text, sizeof(text), "%s: ", prefix);
    format_line(text + length, sizeof(text) - length, format, arguments);
    UART_Print(0, "%s", text);

    spin_guard guard(uart_spinlock);
    if (count && *count < UINT8_MAX)
        ++*count;
}

void set_sob_enabled(bool enabled)
{
    spin_guard guard(uart_spinlock);
    sob.enabled = enabled;
}

}  // namespace

void vUART_Print(int mute_this, const char *format, va_list arguments)
{
    print_message(!mute_this && !mute_uart, format, arguments);
}

void UART_Print(int mute_this, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vUART_Print(mute_this, format, arguments);
    va_end(arguments);
}

void UART_mute()
{
    mute_uart = true;
}

void UART_unmute()
{
    mute_uart = false;
}

bool UART_mute_status()
{
    return mute_uart;
}

void UART_disable_timestamps()
{
    no_rtc = true;
}

void UART_enable_timestamps()
{
    no_rtc = false;
}

bool UART_timestamps_enabled()
{
    return !no_rtc;
}

void generate_timestamp(char *buffer, size_t length)
{
    if (!buffer || length == 0)
        return;
    buffer[0] = '\0';
    if (!rtc_initialized())
        return;

    char now[sizeof("yyyy-mm-dd hh:mm:ss")];
    rtc_print_time_date(now, sizeof(now));
    snprintf(buffer, length, "[%s] ", now);
}

cli_result UART_command_handler(int argc, char **argv)
{
    const auto is = [&](const char *word) { return argc > 0 && strcmp(argv[0], word) == 0; };

    if (is("mute") || is("unmute") || is("toggle")) {
        mute_uart = is("toggle") ? !mute_uart : is("mute");
    } else if (is("status")) {
        print_despite_mute("The uart is %scurrently muted\n", mute_uart ? "" : "not ");
    } else if (is("delay")) {
        if (argc > 1 && aton(argv[1]) <= MAX_UART_DELAY)
            uart_delay = static_cast<u32>(aton(argv[1]));
        UART_Print(0, "   uart delay=%u\n", uart_delay.get());
    } else if (is("counters")) {
        const sob_message_counters now = get_sob_message_counters();
        UART_Print(0, "Since reset: %u alerts, %u errors, %u warnings\n", now.alerts, now.errors, now.warnings);
    } else {
        UART_Print(0, "Usage: uart [mute|unmute|toggle|status|delay|counters]\n");
    }
    return cli_result::done;
}

// ---- Prefixed messages.

void sob_info(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    prefix_printf("INFO", nullptr, format, arguments);
    va_end(arguments);
}

void sob_warning(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    prefix_printf("WARNING", &counts.warnings, format, arguments);
    va_end(arguments);
}

void sob_error(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    prefix_printf("ERROR", &counts.errors, format, arguments);
    va_end(arguments);
}

void sob_alert(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    prefix_printf("ALERT", &counts.alerts, format, arguments);
    va_end(arguments);
}

void sob_passfail(bool failed, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    prefix_printf(failed ? "FAILED" : "PASSED", nullptr, format, arguments);
    va_end(arguments);
}

sob_message_counters get_sob_message_counters()
{
    spin_guard guard(uart_spinlock);
    return counts;
}

// ---- The console ring.

void sob_put_data(u32 length, const char *text)
{
    assert_spin_held(uart_spinlock);
    ob_put_data(&sob, length, text);
    bb_sob_put_data(length, text);
}

u32 sob_consume_message(u32 reader, char *buffer, u32 length)
{
    spin_guard guard(uart_spinlock);
    return ob_consume_message(&sob, reader, buffer, length);
}

u32 sob_data_available(u32 reader)
{
    spin_guard guard(uart_spinlock);
    return ob_data_available(&sob, reader);
}

void sob_enable()
{
    set_sob_enabled(true);
}

void sob_disable()
{
    set_sob_enabled(false);
}

bool sob_enabled_status()
{
    spin_guard guard(uart_spinlock);
    return sob.enabled;
}

// The ring takes no text meanwhile, so it stands still and the replay does not feed itself.
void sob_replay()
{
    const bool was_enabled = sob_enabled_status();
    sob_disable();

    const u32 before_end = std::min(sob.used, sob.size - sob.start);
    UART_Print(0, "*****Dumping previous SOB output:*****\n");
    dump_string(sob.buffer + sob.start, before_end);
    dump_string(sob.buffer, sob.used - before_end);
    UART_Print(0, "\n*****End of previous SOB output*****\n\n");
    set_sob_enabled(was_enabled);
}

// ---- Small reports.

void hw_timer_print_elapsed(const char *name, u32 start, u32 limit_seconds)
{
    const u32 elapsed = OS_LP_Timer() - start;
    const u32 seconds = elapsed / LP_TIMER_PER_SECOND + (elapsed % LP_TIMER_PER_SECOND > LP_TIMER_PER_SECOND / 2);
    UART_Print(0, "%s took %02u:%02u mm:ss, limit is %02u:%02u mm:ss\n", name, seconds / 60, seconds % 60,
               limit_seconds / 60, limit_seconds % 60);
    if (seconds >= limit_seconds)
        sob_error("%s took longer than the timeout limit\n", name);
}

void printScsiKCQ(u8 key, u8 code, u8 qualifier)
{
    UART_Print(0, " KCQ=%1X:%02X:%02X\n", key, code, qualifier);
}

}  // namespace tarvo
