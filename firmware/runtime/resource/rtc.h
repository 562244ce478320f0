// The real-time clock, which the host sets and the heartbeat advances.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

constexpr u32 SECONDS_PER_MINUTE = 60;

extern shared<u32> rtc_ymd;  // year << 16 | month << 8 | day; 0 until the host has set it
extern shared<u32> rtc_hms;  // seconds since midnight
extern shared<u32> irc_hms;  // seconds since the start, until then

// Heartbeats since the start.
extern shared<u32> one_sec_tick;

// False, and nothing changes, when there is no such day or no such time.
bool set_rtc(u8 century, u8 year, u8 month, u8 day, u8 hour, u8 minute, u8 second);
void rtc_tick();

bool rtc_initialized();
u16 rtc_year();
u8 rtc_month();
u8 rtc_day();
u8 rtc_hour();
u8 rtc_minute();
u8 rtc_second();

// rtc_ymd << 32 | rtc_hms, or irc_hms while the clock is not set.
u64 rtc_timestamp();  // nothing calls it

// The prefix may be null.
void rtc_print_ts(const char *prefix, u64 timestamp);  // nothing calls it

// Into the buffer or, when that is null, to the console.
void rtc_print_date(char *buffer, size_t size);  // nothing calls it
void rtc_print_time(char *buffer, size_t size);  // nothing calls it
void rtc_print_time_date(char *buffer, size_t size);

}  // namespace tarvo
