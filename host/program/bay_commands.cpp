// The bays: what their LEDs show, lighting one, and where a disk sits.
#include "host/boxes.h"
#include "host/program/commands.h"
#include "host/program/detail.h"
#include "platform/wait.h"

namespace tarvo::host {
namespace {

constexpr u64 USUAL_LOCATE_SECONDS = 60;
constexpr u64 LONGEST_LOCATE_SECONDS = 24 * 60 * 60;

// The controller lights a bay in its own time, which is usually a few hundredths of a second.
constexpr unsigned LIGHT_POLL_MS = 10;
constexpr unsigned LIGHT_POLLS = 500;

std::string leds_text(bay_leds leds)
{
    // A fault lights the LED of a predicted failure too.
    if (leds & BAY_LED_FAULT)
        leds &= ~BAY_LED_PREDICTED_FAILURE;

    constexpr std::pair<bay_leds, const char *> NAMES[] = {
        {BAY_LED_FAULT, "fault"},     {BAY_LED_PREDICTED_FAILURE, "failing"},   {BAY_LED_ONLINE, "online"},
        {BAY_LED_REBUILD, "rebuild"}, {BAY_LED_DO_NOT_REMOVE, "do-not-remove"}, {BAY_LED_IDENTIFY, "locate"},
    };
    std::string text;
    for (const auto &[led, name] : NAMES)
        if (leds & led)
            text += (text.empty() ? "" : ",") + std::string(name);
    return text.empty() ? "dark" : text;
}

}  // namespace

void bays_command(call &it)
{
    it.arguments.expect_end();
    if (!it.machine.server().controller_function())
        throw user_error("this board has no backplane");

    const unsigned bays = it.machine.server().bays();
    for (unsigned bay = 0; bay < bays; bay++) {
        if (bay % machine::BAYS_PER_BACKPLANE == 0)
            it.answer += "box " + std::to_string(bay / machine::BAYS_PER_BACKPLANE + 1) + ":";
        it.answer += "  " + drive_name(bay) + " " + leds_text({it.machine.server().leds(bay).value_or(0)});
        if ((bay + 1) % machine::BAYS_PER_BACKPLANE == 0 || bay + 1 == bays)
            it.answer += "\n";
    }
}

void locate_command(call &it)
{
    const unsigned drive = it.arguments.take_drive();
    const u64 seconds = it.arguments.empty() ? USUAL_LOCATE_SECONDS : it.arguments.take_number("SECONDS");
    it.arguments.expect_end();
    if (seconds > LONGEST_LOCATE_SECONDS)
        throw user_error("a bay is lit for a day at most");
    it.machine.disk_in(drive);
    if (!it.machine.server().leds(drive))
        throw user_error("the bay of " + drive_name(drive) + " has no LEDs");

    locate_drive(drive, seconds);
    for (unsigned polls = 0; polls < LIGHT_POLLS; polls++) {
        if (bay_leds{it.machine.server().leds(drive).value_or(0)}.has(BAY_LED_IDENTIFY) == (seconds != 0))
            return;
        msleep(LIGHT_POLL_MS);
    }
    throw user_error("the bay of " + drive_name(drive) + " has not followed: its disk may still be settling");
}

void describe_place(device_report &report, unsigned drive)
{
    const drive_place place = place_of(drive);
    const std::string box = place.box ? "box " + std::to_string(*place.box) + ", " : "";
    report.add("place", "port " + place.port + ", " + box + "bay " + std::to_string(place.bay));
    if (const std::optional<u8> leds = report.machine.server().leds(drive))
        report.add("LEDs", leds_text({*leds}));
}

}  // namespace tarvo::host
