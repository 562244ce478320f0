// "test alloc" and "test free", which take memory and requests out of use, and put them back.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

cli_result cli_test_alloc(int argc, char **argv);
cli_result cli_test_free(int argc, char **argv);

}  // namespace tarvo
