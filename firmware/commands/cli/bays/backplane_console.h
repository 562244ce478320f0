// The console's group "tully_test", for backplanes and their microcontrollers.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

void cli_tully_test_init();

// Shared with the group "vc_test". The display prints nothing for a box that is no backplane.
cli_result cli_reset_i2c_bus(int argc, char **argv, const char *group);
void vc_test_display_bp_info_single(u32 box);

}  // namespace tarvo
