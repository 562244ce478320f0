// Firmware for the microcontrollers of backplanes and carriers: a line of text, and then Intel HEX records.
#pragma once
#include <optional>
#include <string_view>

#include "firmware/base/wire.h"

namespace tarvo {

// The types of record that end an image.
constexpr u8 HEX_END_OF_FILE = 0x01;
constexpr u8 HEX_END_OF_CARRIER_IMAGE = 0xFF;

// The byte that the text's first two characters spell, if they are hexadecimal digits.
std::optional<u8> hatoh(std::string_view text);

// The version that follows the header; nothing when the image doesn't begin like that.
std::optional<u8> hex_image_version(std::string_view image, std::string_view header);

// As the boot loader takes it: count, address, type, data and checksum.
struct hex_record {
    u8 bytes[32];
    u8 length;
    u8 type;
};

// Gives the records that are sent: from the first of the application on, the closing one last.
class hex_image_reader {
public:
    // What stands before the first colon is skipped.
    hex_image_reader(std::string_view text, u8 closing_type);

    // Nothing after the closing record, or when the image is not sound.
    std::optional<hex_record> next();

    bool has_started() const { return started_; }
    bool is_closed() const { return closed_; }

private:
    std::optional<hex_record> read_record();

    std::string_view rest_;
    const u8 closing_type_;
    bool started_ = false;
    bool closed_ = false;
};

enum class hex_image_state { whole, no_first_record, damaged };

// A boot loader erases the application at the first record, so an image is read to its end before anything is sent.
[[nodiscard]] hex_image_state check_hex_image(std::string_view text, u8 closing_type);

// Task context; these give up the global lock. The first returns the result of its last transfer: 1 is success. The
// second takes an image that is whole, and begins its messages with `caller`.
[[nodiscard]] u32 send_pic_bootloader_key(u32 handle, u32 key_register);
[[nodiscard]] bool send_hex_image(u32 handle, std::string_view text, u8 closing_type, const char *caller);

}  // namespace tarvo
