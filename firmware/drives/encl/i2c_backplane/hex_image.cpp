#include "firmware/drives/encl/i2c_backplane/hex_image.h"

#include <algorithm>
#include <charconv>

#include "firmware/base/checksum.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/drives/encl/i2c_backplane/backplane_bus.h"
#include "firmware/protocol/devices/backplane.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u8 HEX_DATA = 0x00;

// The bytes of a record beside its data, and where two of them are.
constexpr unsigned FRAME_BYTES = 5;
constexpr unsigned ADDRESS_BYTE = 1;
constexpr unsigned TYPE_BYTE = 3;

// A record with this count is an order to the boot loader. Only that byte is sent, and it has no checksum.
constexpr u8 ORDER_COUNT = 0xFC;

constexpr size_t GAP_BEFORE_VERSION = 2;
constexpr unsigned RECORD_ATTEMPTS = 3;

std::string_view from(std::string_view text, size_t start)
{
    text.remove_prefix(std::min(start, text.size()));
    return text;
}

std::optional<u8> byte_at(std::string_view digits, size_t number)
{
    return hatoh(from(digits, 2 * number));
}

bool starts_application(const hex_record &record)
{
    return record.length >= FRAME_BYTES && record.type == HEX_DATA &&
           load_be16(record.bytes + ADDRESS_BYTE) == PIC_APPLICATION_ADDRESS;
}

u32 send_hex_record(u32 handle, const hex_record &record, const char *caller)
{
    for (unsigned attempt = 0; attempt < RECORD_ATTEMPTS; attempt++) {
        if (i2c_backplane_write_device(handle, PIC_FLASH_PORT, record.length, record.bytes) != record.length)
            continue;
        const std::optional<u8> answer = read_backplane_register(handle, PIC_FLASH_PORT);
        if (answer == PIC_RECORD_ACCEPTED)
            return record.length;
        if (answer)
            sob_alert("%s: temp=0x%02x\n", caller, *answer);
    }
    return 0;
}

// The microcontroller doesn't answer the closing record, so only the write itself can be checked.
u32 send_closing_hex_record(u32 handle, const hex_record &record)
{
    u32 written = 0;
    for (unsigned attempt = 0; attempt < RECORD_ATTEMPTS && written != record.length; attempt++)
        written = i2c_backplane_write_device(handle, PIC_FLASH_PORT, record.length, record.bytes);
    return written;
}

}  // namespace

std::optional<u8> hatoh(std::string_view text)
{
    u8 value = 0;
    if (text.size() < 2 || std::from_chars(text.data(), text.data() + 2, value, 16).ptr != text.data() + 2)
        return std::nullopt;
    return value;
}

std::optional<u8> hex_image_version(std::string_view image, std::string_view header)
{
    return image.starts_with(header) ? hatoh(from(image, header.size() + GAP_BEFORE_VERSION)) : std::nullopt;
}

hex_image_reader::hex_image_reader(std::string_view text, u8 closing_type)
    : rest_(from(text, text.find(':'))), closing_type_(closing_type)
{}

// Only line ends and blanks may stand between records: a search for the next colon would skip a record that has lost
// its own.
std::optional<hex_record> hex_image_reader::read_record()
{
    rest_ = from(rest_, rest_.find_first_not_of("\r\n\t "));
    if (!rest_.starts_with(':'))
        return std::nullopt;
    const std::string_view digits = from(rest_, 1);
    const std::optional<u8> count = byte_at(digits, 0);

    if (count == ORDER_COUNT) {
        rest_ = from(digits, digits.find_first_of(":\r\n"));
        return hex_record{{ORDER_COUNT}, 1, byte_at(digits, TYPE_BYTE).value_or(HEX_DATA)};
    }
    if (!count || *count + FRAME_BYTES > sizeof(hex_record::bytes))
        return std::nullopt;

    hex_record record = {.length = static_cast<u8>(*count + FRAME_BYTES)};
    for (unsigned i = 0; i < record.length; i++) {
        const std::optional<u8> byte = byte_at(digits, i);
        if (!byte)
            return std::nullopt;
        record.bytes[i] = *byte;
    }
    if (calculate_byte_checksum(record.bytes, record.length) != 0)
        return std::nullopt;
    record.type = record.bytes[TYPE_BYTE];
    rest_ = from(digits, 2 * record.length);
    return record;
}

std::optional<hex_record> hex_image_reader::next()
{
    while (!closed_) {
        const std::optional<hex_record> record = read_record();
        if (!record)
            break;
        started_ |= starts_application(*record);
        closed_ = record->type == closing_type_;
        if (started_)
            return record;
    }
    return std::nullopt;
}

hex_image_state check_hex_image(std::string_view text, u8 closing_type)
{
    hex_image_reader reader(text, closing_type);
    while (reader.next()) {
    }
    if (!reader.is_closed())
        return hex_image_state::damaged;
    return reader.has_started() ? hex_image_state::whole : hex_image_state::no_first_record;
}

u32 send_pic_bootloader_key(u32 handle, u32 key_register)
{
    for (const char character : PIC_BOOTLOADER_KEY)
        if (const u32 written = i2c_backplane_write_device(handle, key_register, 1, &character); written != 1)
            return written;
    return 1;
}

bool send_hex_image(u32 handle, std::string_view text, u8 closing_type, const char *caller)
{
    hex_image_reader reader(text, closing_type);
    hex_record record = *reader.next();

    sob_info("%s: Start sending flash data.\n", caller);
    I2C_Dev_State_Update(handle, record.bytes, PIC_FLASH_PORT, true);
    while (!reader.is_closed() && send_hex_record(handle, record, caller) == record.length)
        record = *reader.next();
    I2C_Dev_State_Update(handle, record.bytes, PIC_FLASH_PORT, false);

    if (!reader.is_closed()) {
        sob_error("%s: PIC Failure writing program data. handle = %u status = 0x%08X\n", caller, handle, 0);
        dump_hex(record.bytes, record.length, DUMP_OFFSETS);
        return false;
    }
    if (const u32 status = send_closing_hex_record(handle, record); status != record.length) {
        sob_error("%s: PIC Failure writing last data. handle = %u status = 0x%08X\n", caller, handle, status);
        return false;
    }
    sob_info("%s: End sending flash data. handle = %u\n", caller, handle);
    return true;
}

}  // namespace tarvo
