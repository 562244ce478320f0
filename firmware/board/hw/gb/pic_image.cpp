// An image of the backup microcontroller's firmware.
#include "firmware/board/hw/gb/pic_image.h"

#include "firmware/base/checksum.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u8 RECORD_MARK = ':';
constexpr u8 END_OF_TEXT = 0xFF;

// Negative for any other character.
int digit_value(u8 character)
{
    if (character >= '0' && character <= '9')
        return character - '0';
    const int letter = character | ('a' ^ 'A');
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

bool is_line_end(u8 character)
{
    return character == '\r' || character == '\n';
}

}  // namespace

bool is_pic_image(const pic_image_header &header)
{
    static constexpr const char *identities[] = {"Tarn Backup PIC ", "BrackenWood PIC ", "Vossik Vandrist "};
    return std::ranges::any_of(
        identities, [&](const char *it) { return memcmp(header.identity, it, sizeof header.identity) == 0; });
}

u8 pic_image_number(const char (&digits)[2])
{
    return static_cast<u8>(std::max(digit_value(digits[0]), 0) << 4 | std::max(digit_value(digits[1]), 0));
}

pic_image_reader::pic_image_reader(const pic_image_header &header) : text_(reinterpret_cast<const u8 *>(&header + 1)) {}

// From behind a mark up to the next, or to the end of the text.
bool pic_image_reader::convert_line()
{
    u32 digits = 0;
    for (; *text_ != RECORD_MARK && *text_ != END_OF_TEXT && !is_line_end(*text_); text_++, digits++) {
        const int value = digit_value(*text_);
        if (value < 0) {
            sob_alert(" FAILED: ASCII digit can not be converted. data_line[%u ]=0x%02X \n", digits, *text_);
            return false;
        }
        if (digits / 2 == LONGEST_RECORD) {
            sob_alert("  FAILED: gb_pic_convert_line_to_hex: Buffer overflow. \n");
            return false;
        }
        u8 &byte = bytes_[digits / 2];
        byte = static_cast<u8>(digits % 2 ? byte | value : value << 4);
    }
    while (is_line_end(*text_))
        text_++;

    length_ = digits / 2;
    return digits % 2 == 0 && length_ >= HEX_RECORD_FRAME_BYTES && length_ == HEX_RECORD_FRAME_BYTES + bytes_[0] &&
           calculate_byte_checksum(bytes_, length_) == 0 && bytes_[HEX_RECORD_TYPE_AT] <= HEX_LINEAR_START;
}

// The bootloader writes only the first 64 KiB, and knows no records but data and the end.
bool pic_image_reader::is_for_microcontroller()
{
    const u8 type = bytes_[HEX_RECORD_TYPE_AT];
    if (type == HEX_LINEAR_ADDRESS)
        in_other_memory_ = bytes_[0] != 2 || bytes_[HEX_RECORD_DATA_AT] != 0 || bytes_[HEX_RECORD_DATA_AT + 1] != 0;
    return type == HEX_END_OF_FILE || (type == HEX_DATA && !in_other_memory_);
}

pic_image_reader::result pic_image_reader::next()
{
    while (*text_ == RECORD_MARK) {
        text_++;
        lines_++;
        if (!convert_line())
            break;
        if (!is_for_microcontroller())
            continue;
        if (bytes_[HEX_RECORD_TYPE_AT] == HEX_DATA)
            return result::record;
        if (*text_ == END_OF_TEXT)
            return result::last_record;
        break;
    }
    sob_alert("  FAILED: PIC ASCII Hex file contains invalid character.\n");
    return result::malformed;
}

// An image without data would leave the microcontroller without a program.
bool pic_image_is_complete(const pic_image_header &header)
{
    using enum pic_image_reader::result;
    pic_image_reader reader(header);
    pic_image_reader::result last = reader.next();
    if (last != record)
        return false;
    while (last == record)
        last = reader.next();
    return last == last_record;
}

}  // namespace tarvo
