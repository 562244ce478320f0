// The kernel log. Every routine may be called from any context.
#pragma once
#include <cstdarg>

#include "platform/types.h"

namespace tarvo {

// A text that begins with "<n>" has level n, any other level 6. Texts are joined until a newline ends the line.
PRINTF_LIKE(1, 2) void printk(const char *format, ...);
PRINTF_LIKE(1, 2) void vmk_LogNoLevel(const char *format, ...);
void vmk_LogBacktraceMessage(const char *message);

// A rule of the kernel was broken. It is logged with a backtrace and counted; a test that causes one fails.
PRINTF_LIKE(1, 2) void kernel_fault(const char *format, ...);

[[noreturn]] PRINTF_LIKE(1, 2) void panic(const char *format, ...);

}  // namespace tarvo
