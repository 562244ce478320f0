// Firmware images for the cache module's microcontroller.
#pragma once
#include "tests/support/rig.h"

namespace tarvo::test {

// One line of an Intel HEX file.
inline std::string hex_record(u8 type, u16 address, const bytes &data)
{
    bytes record = {u8(data.size()), u8(address >> 8), u8(address), type};
    record.insert(record.end(), data.begin(), data.end());
    u8 sum = 0;
    for (const u8 byte : record)
        sum += byte;
    record.push_back(-sum);

    std::string line = ":";
    for (const u8 byte : record)
        line += {"0123456789ABCDEF"[byte >> 4], "0123456789abcdef"[byte & 0xF]};
    return line + "\r\n";
}

constexpr unsigned PIC_PROGRAM_RECORDS = 4;

inline bytes pic_program(u8 version)
{
    bytes program = random_blocks(1, version);
    program.resize(PIC_PROGRAM_RECORDS * 16);
    return program;
}

// Among the program's records are some that the bootloader must not get.
inline std::string pic_image(u8 version)
{
    char header[41];
    snprintf(header, sizeof header, "Tarn Backup PIC %10s%02X00%10s", "", version, "");

    const bytes program = pic_program(version);
    std::string image = header + hex_record(4, 0, {0, 0});
    for (u16 at = 0; at < program.size(); at += 16) {
        image += hex_record(0, at, {&program[at], &program[at] + 16});
        if (at == 16)
            image += hex_record(4, 0, {0, 0x30}) + hex_record(0, 0, {1, 2}) + hex_record(4, 0, {0, 0});
    }
    return image + hex_record(5, 0, {0, 0, 0, 0}) + hex_record(1, 0, {});
}

}  // namespace tarvo::test
