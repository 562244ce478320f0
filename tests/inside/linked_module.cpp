// In this program the module is linked in, so that tests can reach into it.
#include <utility>

#include "tests/support/rig.h"

std::string tarvo::test::load_module_under_test(const module_parameters &parameters)
{
    static bool has_run = false;
    if (std::exchange(has_run, true))
        return "a module that is linked in starts only once: see in_own_process";
    return load_module(this_module, parameters);
}
