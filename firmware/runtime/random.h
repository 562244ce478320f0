// Random numbers for tests of the drives. They are no secret.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Any context.
u32 rand32();
u64 rand64();

}  // namespace tarvo
