// "show stripe_locks": lists the locks, and checks that each is where it belongs and that none is lost.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

cli_result cli_show_stripe_locks(int argc, char **argv);

}  // namespace tarvo
