// Putting the answers of the SAS models together.
#pragma once
#include "tests/support/sas_devices.h"

namespace tarvo::test {

inline void append(bytes &to, const bytes &more)
{
    to.insert(to.end(), more.begin(), more.end());
}

inline void put_text(bytes &to, size_t at, size_t width, const std::string &text)
{
    for (size_t i = 0; i < width; i++)
        to[at + i] = i < text.size() ? text[i] : ' ';
}

inline bytes big_endian(u64 value, unsigned width)
{
    bytes result(width);
    for (unsigned i = width; i-- > 0; value >>= 8)
        result[i] = static_cast<u8>(value);
    return result;
}

inline bytes with_header(u8 first, u8 second, const bytes &body)
{
    bytes page{first, second};
    append(page, big_endian(body.size(), 2));
    append(page, body);
    return page;
}

// A device never sends more than the CDB's allocation length.
inline sas_answer up_to(size_t allocation, bytes data)
{
    data.resize(std::min(allocation, data.size()));
    return {.data = std::move(data)};
}

}  // namespace tarvo::test
