// Plain sums.
#include "firmware/base/checksum.h"

#include "firmware/base/wire.h"
#include "firmware/runtime/resource/console_output.h"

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

u32 calculate_dword_checksum(const void *buffer, size_t bytes)
{
    if (!buffer)
        return 0;
    if (bytes % sizeof(le32) != 0)
        sob_alert("length is not divisible by DWORD, so extra bytes are not in checksum\n");

    const auto *words = static_cast<const le32 *>(buffer);
    u32 sum = 0;
    for (size_t i = 0; i < bytes / sizeof(le32); i++)
        sum += words[i];
    return sum;
}

bool is_buffer_zero(const void *buffer, size_t bytes)
{
    // Every byte equals the one before it, and the first is 0.
    const auto *data = static_cast<const u8 *>(buffer);
    return data && bytes != 0 && data[0] == 0 && __builtin_memcmp(data, data + 1, bytes - 1) == 0;
}

}  // namespace tarvo
