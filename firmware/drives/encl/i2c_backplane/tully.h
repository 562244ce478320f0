// Tully, the microcontroller that works all bays of a backplane. Task context; a transfer gives up the global lock.
// tully_relay.h reaches one that sits in a shelf.
#pragma once
#include "firmware/protocol/devices/backplane.h"

namespace tarvo {

// Always reads all registers, whatever `size` asks for.
[[nodiscard]] bool get_tully_pic_registers(u32 handle, tully_pic_registers *registers,
                                           int size = sizeof(tully_pic_registers));

// Gives the drives of a box that has just been described their bays.
void init_tully_bkpl_enclosure(u32 first_drive, u32 group, u32 box);

// After an update: takes the new version and the box's number, and has the LEDs written again.
void tully_application_started(u32 group, const tully_pic_registers &registers);

// Enters box and bay in the record of a drive index, which a device that was no disk may have cleared.
void tully_place_drive(u32 drive);

// `change` is an enclosure_change.
void tully_update_enclosure_drive_presentmap(u32 drive, u32 change);

// False when the backplane's microcontroller has not taken the LEDs. A drive whose bay has none is no failure.
[[nodiscard]] bool tully_set_led_state(u32 drive, bay_leds leds);

// Whether the drive has been active since the last look.
bool get_tully_oneshot_val(u32 drive);

// For a drive that was reported with FAIL_NO_LINK. When its bay has lost its fault LED it is looked at anew.
void tully_check_for_new_dead_drive(u32 drive);

}  // namespace tarvo
