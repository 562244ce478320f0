// What each LED of a drive's bay is to show, and the host's overrides of that.
#pragma once
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

// The state of each LED. For a directly attached device outside RAID mode it is what the host has asked for.
bool drive_led_get_prdfail(unsigned drive);
bool drive_led_get_ok(unsigned drive);
bool drive_led_get_rebuild(unsigned drive);
bool drive_led_get_do_not_remove(unsigned drive);
bool drive_led_get_identify(unsigned drive);
bool drive_led_get_fault(unsigned drive);
void drive_led_set_overrides(unsigned drive, const drive_led_overrides *overrides);  // nothing calls it
void drive_led_initialize(unsigned drive);
void drive_led_show_overrides(unsigned drive);  // nothing calls it

}  // namespace tarvo
