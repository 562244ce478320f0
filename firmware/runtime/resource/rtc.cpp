// The real-time clock, which the host sets and the heartbeat advances.
#include "firmware/runtime/resource/rtc.h"

#include <cstdio>

#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

shared<u32> rtc_ymd;
shared<u32> rtc_hms;
shared<u32> irc_hms;
shared<u32> one_sec_tick;

namespace {

constexpr u32 SECONDS_PER_HOUR = 60 * SECONDS_PER_MINUTE;
constexpr u32 SECONDS_PER_DAY = 24 * SECONDS_PER_HOUR;
constexpr u32 FEBRUARY = 2;
constexpr u32 DECEMBER = 12;

struct date {
    u32 year, month, day;

    static date unpack(u32 ymd) { return {ymd >> 16, ymd >> 8 & 0xFF, ymd & 0xFF}; }
    u32 pack() const { return year << 16 | month << 8 | day; }
};

struct time_of_day {
    u32 hour, minute, second;

    static time_of_day unpack(u32 hms)
    {
        return {hms / SECONDS_PER_HOUR, hms % SECONDS_PER_HOUR / SECONDS_PER_MINUTE, hms % SECONDS_PER_MINUTE};
    }
};

u32 days_in_month(date when)
{
    constexpr u8 days_per_month[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const bool leap_year = when.year % 4 == 0 && (when.year % 100 != 0 || when.year % 400 == 0);
    return days_per_month[when.month - 1] + (when.month == FEBRUARY && leap_year);
}

date day_after(date when)
{
    if (when.day < days_in_month(when))
        return {when.year, when.month, when.day + 1};
    if (when.month < DECEMBER)
        return {when.year, when.month + 1, 1};
    return {when.year + 1, 1, 1};
}

struct clock_text {
    char date[16];
    char time[16];
};

clock_text format_clock()
{
    const date today = date::unpack(rtc_ymd);
    const time_of_day now = time_of_day::unpack(rtc_hms);

    clock_text text;
    snprintf(text.date, sizeof text.date, "%04u-%02u-%02u", today.year, today.month, today.day);
    snprintf(text.time, sizeof text.time, "%02u:%02u:%02u", now.hour, now.minute, now.second);
    return text;
}

void deliver(char *buffer, size_t size, const char *text)
{
    if (buffer)
        snprintf(buffer, size, "%s", text);
    else
        UART_Print(0, "%s", text);
}

}  // namespace

bool set_rtc(u8 century, u8 year, u8 month, u8 day, u8 hour, u8 minute, u8 second)
{
    const date today = {century * 100u + year, month, day};
    if (century > 99 || year > 99 || month < 1 || month > DECEMBER || day < 1 || day > days_in_month(today) ||
        hour >= 24 || minute >= 60 || second >= 60)
        return false;

    // The heartbeat ticks under this lock, and must not carry the old day into the new date.
    interrupts_off lock;
    rtc_ymd = today.pack();
    rtc_hms = hour * SECONDS_PER_HOUR + minute * SECONDS_PER_MINUTE + second;
    return true;
}

void rtc_tick()
{
    if (!rtc_initialized()) {
        ++irc_hms;
    } else if (rtc_hms + 1 < SECONDS_PER_DAY) {
        ++rtc_hms;
    } else {
        rtc_hms = 0;
        rtc_ymd = day_after(date::unpack(rtc_ymd)).pack();
    }
}

bool rtc_initialized()
{
    return rtc_ymd != 0;
}

u16 rtc_year()
{
    return static_cast<u16>(date::unpack(rtc_ymd).year);
}

u8 rtc_month()
{
    return static_cast<u8>(date::unpack(rtc_ymd).month);
}

u8 rtc_day()
{
    return static_cast<u8>(date::unpack(rtc_ymd).day);
}

u8 rtc_hour()
{
    return static_cast<u8>(time_of_day::unpack(rtc_hms).hour);
}

u8 rtc_minute()
{
    return static_cast<u8>(time_of_day::unpack(rtc_hms).minute);
}

u8 rtc_second()
{
    return static_cast<u8>(time_of_day::unpack(rtc_hms).second);
}

u64 rtc_timestamp()
{
    return rtc_initialized() ? u64{rtc_ymd} << 32 | rtc_hms : irc_hms.get();
}

void rtc_print_ts(const char *prefix, u64 timestamp)
{
    const date day = date::unpack(static_cast<u32>(timestamp >> 32));
    const time_of_day time = time_of_day::unpack(static_cast<u32>(timestamp));
    UART_Print(0, "%s%04u-%02u-%02u %u:%02u:%02u\n", prefix ? prefix : "", day.year, day.month, day.day, time.hour,
               time.minute, time.second);
}

void rtc_print_date(char *buffer, size_t size)
{
    deliver(buffer, size, format_clock().date);
}

void rtc_print_time(char *buffer, size_t size)
{
    deliver(buffer, size, format_clock().time);
}

void rtc_print_time_date(char *buffer, size_t size)
{
    const clock_text now = format_clock();
    char both[sizeof now];
    snprintf(both, sizeof both, "%s %s", now.date, now.time);
    deliver(buffer, size, both);
}

}  // namespace tarvo
