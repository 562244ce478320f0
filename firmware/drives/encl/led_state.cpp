// What each LED of a drive's bay is to show, and the host's overrides of that.
#include "firmware/drives/encl/led_state.h"

#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/records/drives/drive.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

// The host works the LEDs of the drives that it runs itself, where no enclosure stands between.
bool led_state(unsigned drive, u8 drive_led_overrides::*wanted, bool own_state)
{
    interrupts_off lock;
    const bool overridden = device_is_present(drive) && drive_direct_attached(drive) && !is_device_raid_mode(drive);
    return overridden ? drive_params[drive].led.overrides.*wanted : own_state;
}

bool led_control(unsigned drive, led_control_flags bit)
{
    return drive_params[drive].led.DriveControlLed.has(bit);
}

}  // namespace

bool drive_led_get_prdfail(unsigned drive)
{
    return led_state(drive, &drive_led_overrides::prdfail, led_control(drive, LED_CONTROL_PRDFAIL));
}

bool drive_led_get_ok(unsigned drive)
{
    return led_state(drive, &drive_led_overrides::ok,
                     drive_params[drive].led.DriveActivity_OnlineLedState.has(LED_PATTERN_ONLINE));
}

bool drive_led_get_rebuild(unsigned drive)
{
    return led_state(drive, &drive_led_overrides::rebuild, led_control(drive, LED_CONTROL_REBUILD));
}

bool drive_led_get_do_not_remove(unsigned drive)
{
    return led_state(drive, &drive_led_overrides::do_not_remove, drive_params[drive].led.do_not_remove);
}

bool drive_led_get_identify(unsigned drive)
{
    return led_state(drive, &drive_led_overrides::identify, led_control(drive, LED_CONTROL_IDENTIFY));
}

bool drive_led_get_fault(unsigned drive)
{
    return led_state(drive, &drive_led_overrides::fault, led_control(drive, LED_CONTROL_FAULT));
}

void drive_led_set_overrides(unsigned drive, const drive_led_overrides *overrides)
{
    interrupts_off lock;
    drive_params[drive].led.overrides = *overrides;
    drive_params[drive].led.update_needed = 1;
    led_update_needed = 1;
}

void drive_led_initialize(unsigned drive)
{
    drive_led &led = drive_params[drive].led;
    interrupts_off lock;
    led.overrides = {};
    led.DriveControlLed = LED_CONTROL_NOT_A_MEMBER;
    led.DriveActivity_OnlineLedState = LED_PATTERN_INITIAL;
    led.DriveFault_LocateLedState = LED_PATTERN_INITIAL;
}

void drive_led_show_overrides(unsigned drive)
{
    const auto state = [](u8 on) { return on ? "Enabled" : "Disabled"; };
    const drive_led_overrides &overrides = drive_params[drive].led.overrides;

    interrupts_off lock;
    UART_Print(0, "LED Overrides for drive %d\n", drive);
    UART_Print(0, "prdfail:       %s\n", state(overrides.prdfail));
    UART_Print(0, "ok:            %s\n", state(overrides.ok));
    UART_Print(0, "rebuild:       %s\n", state(overrides.rebuild));
    UART_Print(0, "do_not_remove: %s\n", state(overrides.do_not_remove));
    UART_Print(0, "identify:      %s\n", state(overrides.identify));
    UART_Print(0, "fault:         %s\n", state(overrides.fault));
}

}  // namespace tarvo
