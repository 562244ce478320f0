// In this program the module is loaded as a kernel loads it.
#include "host/module_path.h"
#include "tests/support/rig.h"

std::string tarvo::test::load_module_under_test(const module_parameters &parameters)
{
    return load_module(host::module_path(), parameters);
}
