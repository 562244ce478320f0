// Lists of the I2C devices that answer. Task context, with the engine mutex held.
#pragma once

namespace tarvo {

// Looks for the devices that the board and its backplanes may have.
void discover_hal_i2c_devices();

// Tries every address of the bus that is selected.
void scan_hal_i2c_devices();

}  // namespace tarvo
