#include "firmware/bkgnd/bays/led_pass.h"

#include <algorithm>

#include "firmware/bkgnd/discovery/hot_plug.h"
#include "firmware/bkgnd/health/drive_test.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/ses/ses_control.h"
#include "firmware/drives/encl/ses/ses_poll.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

enum class drive_use { none, member, idle_spare };
enum class drive_trouble { none, fault, predicted_failure };

drive_use use_of(unsigned drive)
{
    if (drive_in_unit(drive, ANY_UNIT) || drive_in_old_unit(drive, ANY_UNIT))
        return drive_use::member;
    return spared(drive) ? drive_use::idle_spare : drive_use::none;
}

drive_status_code recorded_status(unsigned drive)
{
    return global_ris->array_config.drive_status[drive];
}

bool can_be_spared_by_its_volumes(unsigned drive)
{
    for (const unsigned unit : units_in_use()) {
        const logical_data &volume = *unit_cfg(unit);
        if (drive_in_unit(drive, unit) &&
            (volume.volume_state != VOL_OK || !is_redundant(&volume) || expand_pending(unit)))
            return false;
    }
    return !drive_in_old_unit(drive, ANY_UNIT);
}

// The LED invites the operator to pull the drive. Only a carrier can say "but not now" beside it.
bool shows_predicted_failure(unsigned drive)
{
    if (IoPathVars.abnormal_volume_state || mp_failure_predictions(drive, true) == 0)
        return false;
    return drive_params[drive].authentic_qv_vexal_carrier == CARRIER_AUTHENTIC || can_be_spared_by_its_volumes(drive);
}

drive_trouble trouble_of(unsigned drive, drive_use use)
{
    const drive_parms &params = drive_params[drive];
    if (is_drive_sanitizing(drive))
        return drive_trouble::none;

    const bool given_up = use != drive_use::none && params.drive_present && params.offline == FAIL_NONE &&
                          recorded_status(drive) == DRIVE_STATUS_MISSING;
    if (given_up || !device_is_present(drive))
        return params.drive_installed && drive != hot_plug_spinup_drive ? drive_trouble::fault : drive_trouble::none;
    return shows_predicted_failure(drive) ? drive_trouble::predicted_failure : drive_trouble::none;
}

led_control_flags role_of(unsigned drive, drive_use use, drive_trouble trouble)
{
    if (drive_being_erased(drive))
        return LED_CONTROL_REBUILD;
    if (use != drive_use::member || trouble == drive_trouble::fault || !drive_params[drive].drive_installed)
        return LED_CONTROL_NOT_A_MEMBER;
    if (drive_being_expanded(drive) || drive_being_rebuilt(drive))
        return LED_CONTROL_REBUILD;
    return recorded_status(drive) == DRIVE_STATUS_NORMAL ? LED_CONTROL_MEMBER : LED_CONTROL_NOT_A_MEMBER;
}

void show_use(drive_led &led, drive_use use)
{
    if (use == drive_use::member) {
        led.DriveActivity_OnlineLedState = LED_PATTERN_ONLINE;
    } else if (use == drive_use::idle_spare) {
        led.DriveActivity_OnlineLedState = LED_PATTERN_SPARE;
    } else {
        led.DriveActivity_OnlineLedState = LED_PATTERN_INITIAL;
        led.DriveFault_LocateLedState = LED_PATTERN_INITIAL;
    }
}

void show_trouble(drive_led &led, drive_trouble trouble)
{
    led.DriveControlLed.set(LED_CONTROL_FAULT, trouble == drive_trouble::fault);
    led.DriveControlLed.set(LED_CONTROL_PRDFAIL, trouble == drive_trouble::predicted_failure);
    if (trouble == drive_trouble::fault) {
        led.DriveFault_LocateLedState = LED_PATTERN_FAULT;
        led.DriveActivity_OnlineLedState = LED_PATTERN_FAILED;
    } else if (trouble == drive_trouble::predicted_failure) {
        led.DriveFault_LocateLedState = LED_PATTERN_PREDICTED_FAILURE;
    } else {
        led.DriveFault_LocateLedState &= ~(LED_PATTERN_PREDICTED_FAILURE | LED_PATTERN_FAULT);
    }
}

void compute_led_state(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    drive_led &led = params.led;
    interrupts_off lock;

    if (params.authentic_qv_vexal_carrier == CARRIER_AUTHENTIC)
        update_do_not_remove_status(drive);
    else
        led.do_not_remove = 0;

    const drive_use use = use_of(drive);
    const drive_trouble trouble = trouble_of(drive, use);
    led.DriveControlLed = role_of(drive, use, trouble);
    show_use(led, use);
    show_trouble(led, trouble);

    const bool located = (blink_data->drive[drive] & BLINK_LOCATE) && params.drive_installed;
    led.DriveFault_LocateLedState.set(LED_PATTERN_LOCATE, located);
    led.DriveControlLed.set(LED_CONTROL_IDENTIFY, located);
}

void expire_blinking()
{
    interrupts_off lock;
    if (blink_data->duration == 0)
        return;
    blink_data->elapsed = OS_time_get() - blink_start_time;
    if (blink_data->elapsed < blink_data->duration)
        return;

    blink_data->duration = 0;
    std::ranges::fill(blink_data->drive, 0);
    drive_test_needed = 0;
    update_locate_leds();
}

}  // namespace

void serve_drive_leds()
{
    assert_in_task(TASK_BKGND);
    expire_blinking();

    // A scan builds the boxes anew, and then has all their bays written.
    if (is_ssp_initiator_mode() || is_device_scan_in_progress())
        return;
    ses_check_wanted_status_pages();
    if (!led_update_needed.exchange(0))
        return;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!drive_params[drive].led.update_needed.exchange(0))
            continue;
        compute_led_state(drive);
        i2c_led_set(drive);
    }
    ses_led_commit_all();
}

}  // namespace tarvo
