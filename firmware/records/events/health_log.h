// The health log, which the server's management processor collects.
#pragma once
#include "firmware/records/hooks.h"
#include "platform/types.h"

namespace tarvo {

// What a text is about.
constexpr u16 ZHL_CONFIGURATION = 133;
constexpr u16 ZHL_TRANSFORMATION = 134;
constexpr u16 ZHL_PARAMETER_CHANGE = 139;
constexpr u16 ZHL_CONTROLLER_MODE = 140;
constexpr u16 ZHL_SANITIZE = 142;

// How much it matters.
constexpr u8 ZHL_CRITICAL = 11;
constexpr u8 ZHL_CAUTION = 12;
constexpr u8 ZHL_INFORMATION = 13;

void init_bb_event_data();

// Any context, with or without the global lock.
void log_zhl_event(u16 code, u8 severity, const char *format, ...) PRINTF_LIKE(3, 4);
void log_bb_host_event(u16 event_class, u16 subclass, u16 detail, u64 p1, u64 p2, u32 p3, u32 p4, u32 p5);

}  // namespace tarvo
