// The CRC-32 of IEEE 802.3, which protects the records on the drives.
#pragma once
#include "platform/types.h"

namespace tarvo {

u32 crc32(const void *buffer, size_t length);

}  // namespace tarvo
