// The console's "ctrlr" commands, which show and set the modes of the controller and its connectors.
#pragma once

namespace tarvo {

void ctrlr_mode_cli_init();

}  // namespace tarvo
