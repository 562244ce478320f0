// All text of the firmware. There is no serial port: a message goes into the console ring, from which a management
// tool reads it, and is copied to the kernel log.
#pragma once
#include <cstdarg>

#include "firmware/base/records.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

// The innermost of all locks.
extern OS_SpinLock uart_spinlock;

// Any context, under any other lock. A message is cut at 255 characters; `mute_this` keeps it out of the kernel log.
PRINTF_LIKE(2, 3) void UART_Print(int mute_this, const char *format, ...);
PRINTF_LIKE(2, 0) void vUART_Print(int mute_this, const char *format, va_list arguments);

void UART_mute();         // nothing calls it
void UART_unmute();       // nothing calls it
bool UART_mute_status();  // nothing calls it

void UART_disable_timestamps();
void UART_enable_timestamps();
bool UART_timestamps_enabled();

// "[date time] ", or nothing while the clock is not set.
void generate_timestamp(char *buffer, size_t length);

// The console command "uart".
cli_result UART_command_handler(int argc, char **argv);

// `UART_Print` with "INFO: ", "WARNING: ", "ERROR: ", "ALERT: ", and "FAILED: " or "PASSED: " in front.
PRINTF_LIKE(1, 2) void sob_info(const char *format, ...);
PRINTF_LIKE(1, 2) void sob_warning(const char *format, ...);
PRINTF_LIKE(1, 2) void sob_error(const char *format, ...);
PRINTF_LIKE(1, 2) void sob_alert(const char *format, ...);
PRINTF_LIKE(2, 3) void sob_passfail(bool failed, const char *format, ...);

// Messages since load; each count stops at 255.
struct sob_message_counters {
    u8 alerts;
    u8 errors;
    u8 warnings;
};
sob_message_counters get_sob_message_counters();

// The console ring. sob_put_data needs uart_spinlock held; the others take it.
void sob_put_data(u32 length, const char *text);
u32 sob_consume_message(u32 reader, char *buffer, u32 length);
u32 sob_data_available(u32 reader);
void sob_enable();  // nothing calls it
void sob_disable();
bool sob_enabled_status();
void sob_replay();

void hw_timer_print_elapsed(const char *name, u32 start, u32 limit_seconds);  // nothing calls it

void printScsiKCQ(u8 key, u8 code, u8 qualifier);

}  // namespace tarvo
