// The console's group "vc_test", for drive carriers and their tray records.
#pragma once

namespace tarvo {

void cli_vc_test_init();

}  // namespace tarvo
