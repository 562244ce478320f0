// The console's way to the I2C buses and to what hangs on them.
#pragma once

namespace tarvo {

// Registers "hal i2c".
void hal_i2c_cli_init();

}  // namespace tarvo
