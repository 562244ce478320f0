// A backplane whose bays have no LEDs of their own: each disk brings them along, in a carrier with a microcontroller.
// Task context.
#pragma once
#include "firmware/protocol/devices/carrier.h"

namespace tarvo {

// A carrier can count boxes only up to 4; the next two are told by a strap. 0 when it doesn't know.
u8 get_vc_box_number(const carrier_registers &registers, u32 bay);

// Looks which bays of a box that has just been described have a carrier.
void init_vc_enclosure(u32 first_drive, u32 group, u32 box);

// After that, for all boxes together: authenticates these carriers, and gives the drives their bays.
void authenticate_seated_carriers();

// `change` is an enclosure_change.
void vc_update_enclosure_drive_presentmap(u32 drive, u32 change);

// False when the carrier hangs: its whole box is then left alone for a minute.
[[nodiscard]] bool vexal_carrier_set_led_state(u32 drive, bay_leds leds);

// For a carrier whose disk has no link. True when it is authentic, and then the drive has its handle and its versions.
[[nodiscard]] bool vc_authenticate_without_drive(u32 drive, u32 handle);

// Looks whether the carrier of a drive that was reported with FAIL_NO_LINK is still the same.
void vc_check_for_new_dead_drive(u32 drive);

}  // namespace tarvo
