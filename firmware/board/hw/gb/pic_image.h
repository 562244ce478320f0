// An image of the backup microcontroller's firmware: a header, then the text of an Intel HEX file, then a byte 0xFF.
#pragma once
#include <span>

#include "firmware/protocol/devices/backup_controller.h"

namespace tarvo {

struct pic_image_header {
    char identity[16];
    u8 reserved_16[10];
    char version[2];  // both in hexadecimal
    char subversion[2];
    u8 reserved_30[10];
};
static_assert(sizeof(pic_image_header) == 40 && offsetof(pic_image_header, version) == 26);

bool is_pic_image(const pic_image_header &header);

// A character that is no digit counts as 0.
u8 pic_image_number(const char (&digits)[2]);

// Goes through the records that are meant for the microcontroller. It never reads beyond the first byte 0xFF.
class pic_image_reader {
public:
    explicit pic_image_reader(const pic_image_header &header);

    // The record that ends the file is the last one, and nothing but line ends may follow it.
    // After `malformed` an alert has said what is wrong.
    enum class [[nodiscard]] result{record, last_record, malformed};
    result next();

    std::span<const u8> record() const { return {bytes_, length_}; }
    u32 line_number() const { return lines_ - 1; }

private:
    static constexpr u32 LONGEST_RECORD = 31;

    bool convert_line();
    bool is_for_microcontroller();

    const u8 *text_;
    u32 lines_ = 0;
    bool in_other_memory_ = false;
    u8 bytes_[LONGEST_RECORD];
    u32 length_ = 0;
};

// Whether every record is whole, and the file has its end.
[[nodiscard]] bool pic_image_is_complete(const pic_image_header &header);

}  // namespace tarvo
