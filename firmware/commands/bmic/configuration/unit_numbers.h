// Giving volumes other unit numbers.
#pragma once
#include "firmware/base/limits.h"

namespace tarvo {

// With the global lock held, host requests quiesced and background work suspended. All that the record and the
// firmware keep by unit number changes places.
void swap_units(unsigned a, unsigned b);

}  // namespace tarvo
