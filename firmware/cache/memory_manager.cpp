// The manager of cache memory that is lent to other users.
#include "firmware/cache/memory_manager.h"

namespace tarvo {

void *cmm_alloc(u32)
{
    return nullptr;
}

}  // namespace tarvo
