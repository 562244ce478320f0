// Plain sums.
#include "firmware/base/checksum.h"

namespace tarvo {

u32 byte_checksum(const void *buffer, size_t bytes)
{
    const auto *data = static_cast<const u8 *>(buffer);
    u32 sum = 0;
    for (size_t i = 0; data && i < bytes; i++)
        sum += data[i];
    return sum;
}

u8 calculate_byte_checksum(const void *buffer, size_t bytes)
{
    return static_cast<u8>(byte_checksum(buffer, bytes));
}

bool is_buffer_zero(const void *buffer, size_t bytes)
{
    // Every byte equals the one before it, and the first is 0.
    const auto *data = static_cast<const u8 *>(buffer);
    return data && bytes != 0 && data[0] == 0 && __builtin_memcmp(data, data + 1, bytes - 1) == 0;
}

}  // namespace tarvo
