// The CRC-32 of IEEE 802.3, which protects the records on the drives.
#include "firmware/base/crc32.h"

#include <array>

namespace tarvo {
namespace {

constexpr u32 REFLECTED_POLYNOMIAL = 0xEDB88320;

constexpr std::array<u32, 256> crcTable = [] {
    std::array<u32, 256> table = {};
    for (u32 byte = 0; byte < table.size(); byte++) {
        u32 crc = byte;
        for (int bit = 0; bit < 8; bit++)
            crc = crc >> 1 ^ (crc & 1 ? REFLECTED_POLYNOMIAL : 0);
        table[byte] = crc;
    }
    return table;
}();

}  // namespace

u32 crc32(const void *buffer, size_t length)
{
    const u8 *bytes = static_cast<const u8 *>(buffer);
    u32 crc = ~0u;
    for (size_t i = 0; i < length; i++)
        crc = crc >> 8 ^ crcTable[static_cast<u8>(crc ^ bytes[i])];
    return ~crc;
}

}  // namespace tarvo
