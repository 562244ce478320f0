// Reaching a drive carrier: over a backplane's I2C bus, or through the enclosure processor of a shelf. For tasks that
// may wait for drives; a transfer gives up the global lock. True means that all of it was moved.
#pragma once
#include "firmware/protocol/devices/carrier.h"
#include "firmware/protocol/devices/tray_record.h"

namespace tarvo {

// The way to one carrier. Every operation fails on a route that leads nowhere.
struct carrier_route {
    enum { NOWHERE, BY_I2C, BY_SEP } kind;
    u32 device;  // a backplane handle, or the index of the enclosure processor
    u8 bay;      // in the shelf
};

// The first leads nowhere unless the drive's carrier is authentic; the others don't ask. All take any numbers.
carrier_route carrier_of_drive(u32 drive);
carrier_route carrier_in_bay(u32 box, u32 bay);
carrier_route carrier_at_handle(u32 handle);

[[nodiscard]] bool get_vexal_carrier_registers(carrier_route carrier, carrier_registers *registers);
[[nodiscard]] bool write_vexal_carrier_register(carrier_route carrier, carrier_register number, u8 value);
[[nodiscard]] bool vexal_carrier_write_protect(carrier_route carrier, bool on);

// A range beyond CARRIER_TRAY_BYTES is refused. A carrier that is protected takes a write, and ignores it.
[[nodiscard]] bool get_tray_data(carrier_route carrier, void *buffer, u32 offset, u32 length);
[[nodiscard]] bool put_tray_data(carrier_route carrier, const void *buffer, u32 offset, u32 length);

// What a shelf wants to have in the tray record of that bay.
[[nodiscard]] bool get_logging_data_exp(carrier_route carrier, tray_enclosure_info *data);

// Lights one LED, or one stage of the activity ring, for the patterns 1 to 10. Any other puts them all out.
[[nodiscard]] bool test_write_led_control(carrier_route carrier, u32 pattern);

// Has every shelf reset its carriers, and returns when they answer again.
void vc_reset_all_exp_devices();

}  // namespace tarvo
