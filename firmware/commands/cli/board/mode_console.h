// The "ctrlr" commands, which show and set the modes of the controller and its connectors. The console doesn't have
// them: only nvram_init adds them, for a board that keeps all its settings in NVRAM, and nothing calls that.
#pragma once

namespace tarvo {

void ctrlr_mode_cli_init();

}  // namespace tarvo
