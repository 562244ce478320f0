// The sum of 32-bit words.
#include "firmware/runtime/dword_checksum.h"

#include "firmware/base/wire.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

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

}  // namespace tarvo
