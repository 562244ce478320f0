// What the factory leaves in the board's two NVRAMs.
#pragma once
#include <vector>

#include "platform/types.h"

namespace tarvo::machine {

std::vector<u8> factory_bootstrap_nvram();
std::vector<u8> factory_local_nvram();

}  // namespace tarvo::machine
