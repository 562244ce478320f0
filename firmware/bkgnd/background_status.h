// The console's view of background work.
#pragma once

namespace tarvo {

int cli_show_bkgnd(int argc, char **argv);

}  // namespace tarvo
