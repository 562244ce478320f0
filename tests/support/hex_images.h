// Firmware images for the microcontrollers of backplanes and carriers.
#pragma once
#include <numeric>
#include <span>
#include <string>
#include <vector>

#include "platform/types.h"

namespace tarvo::test {

inline std::string hex_line(u16 address, u8 type, std::span<const u8> data = {})
{
    std::vector<u8> record = {u8(data.size()), u8(address >> 8), u8(address), type};
    record.insert(record.end(), data.begin(), data.end());
    record.push_back(-std::accumulate(record.begin(), record.end(), 0));

    std::string line = ":";
    for (const u8 byte : record)
        line += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    return line + "\r\n";
}

// The first byte of the application is its version. The record in front of it is the boot loader's own, and not sent.
inline std::string hex_image(std::string header, std::span<const u8> application, u8 closing_type = 1)
{
    constexpr size_t RECORD_BYTES = 16;
    header += "0x" + hex_line(0, 0, application.first(1)).substr(9, 2);
    header.resize(39, ' ');

    std::string image = header + "\r\n" + hex_line(0, 0, application.first(2));
    for (size_t at = 0; at < application.size(); at += RECORD_BYTES)
        image += hex_line(0x1800 + at, 0, application.subspan(at, std::min(RECORD_BYTES, application.size() - at)));
    return image + hex_line(0, closing_type);
}

}  // namespace tarvo::test
