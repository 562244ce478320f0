// The data of WRITE_WELLNESS, in which the host tells the controller about itself.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

constexpr u32 WELLNESS_SIGNATURE = 0x3E57483C;  // "<HW>"

struct wellness_buffer {
    le32 signature;
    u8 records[508];  // each a wellness_record_head and its data
    u8 reserved_512[12288];
    char post_log[2048];  // what the option ROM has shown on the screen
    u8 reserved_14848[1536];
};
static_assert(offsetof(wellness_buffer, post_log) == 12800 && sizeof(wellness_buffer) == 16384);

constexpr u16 wellness_tag(const char (&letters)[3])
{
    return static_cast<u16>(letters[0] | letters[1] << 8);
}

enum : u16 {
    WELLNESS_BUS_POSITION = wellness_tag("BD"),  // bus, device and function
    WELLNESS_DONT_WRITE = wellness_tag("DW"),    // there is no log, and nothing is to be kept on the drives
    WELLNESS_BIOS_DRIVE = wellness_tag("IV"),
    WELLNESS_PCI_SLOT = wellness_tag("PS"),
    WELLNESS_SERIAL_NUMBER = wellness_tag("SN"),
    WELLNESS_TIME = wellness_tag("TD"),
    WELLNESS_END = wellness_tag("ZZ"),
};

struct wellness_record_head {
    le16 tag;
    le16 length;
};

// Every byte is two decimal digits.
struct wellness_time {
    u8 hour, minute, second;
    u8 reserved;
    u8 month, day, century, year;
};

// The number under which the BIOS knows a device. An entry without flags is free.
constexpr u8 BIOS_DRIVE_IN_USE = 0x01;
constexpr u8 BIOS_DRIVE_TAPE_OR_CD = 0x02;

struct bios_drive {
    u8 flags;
    u8 bios_unit;
    u8 lun_address[8];
};

}  // namespace tarvo
