// The manufacturing records, and the two forms in which an NVRAM may hold them.
#include "firmware/board/nvram/manufacturing.h"

#include "firmware/base/checksum.h"
#include "firmware/base/wire.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

using byte_span = std::span<const u8>;

constexpr u8 VALID_WWID_MARK = 'P';
constexpr u32 CACHE_NVRAM_BYTES = 256;

constexpr manufacturing_record blank_record()
{
    manufacturing_record record = {.wwid = {VALID_WWID_MARK, 0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC, 0x00}};
    std::ranges::fill(record.serial_number, ' ');
    std::ranges::fill(record.part_number, ' ');
    return record;
}

constinit manufacturing_record board_record = blank_record();
constinit manufacturing_record cache_record = blank_record();

// Null when the board has no such device, or it can't be read whole.
owned_buffer read_device()
{
    const u32 size = board_get_i2c_device_size(I2C_DEV_HOST_NVRAM);
    owned_buffer contents = size ? heap_buffer(size, MEM_NO_WAIT) : owned_buffer();
    if (contents && board_get_manufacture_nv_data(contents, 0, size) == size)
        return contents;
    return {};
}

// ---- The first form: a chain of records, one of which is ours.

constexpr u16 RECORD_SIGNATURE = 0x534D;
constexpr u16 ERASED_LENGTH = 0xFFFF;
constexpr u8 KNOWN_FORMAT = 0;

struct chain_header {
    le16 signature;
    le16 length;
    u8 format;
    u8 reserved;
};

struct stored_record {
    chain_header header;
    manufacturing_record record;
};
static_assert(sizeof(stored_record) == 57);

const chain_header *find_record(byte_span device)
{
    for (size_t offset = 0; offset + sizeof(chain_header) <= device.size();) {
        const auto *header = reinterpret_cast<const chain_header *>(&device[offset]);
        if (header->signature == RECORD_SIGNATURE)
            return header;
        if (header->length == 0 || header->length == ERASED_LENGTH)
            break;
        offset += header->length;
    }
    return nullptr;
}

u32 offset_in(byte_span device, const chain_header *header)
{
    return static_cast<u32>(reinterpret_cast<const u8 *>(header) - device.data());
}

void parse_zek_board_mfg_data(byte_span device, manufacturing_record *record)
{
    const chain_header *header = find_record(device);
    if (!header || header->format != KNOWN_FORMAT || offset_in(device, header) + sizeof(stored_record) > device.size())
        return;

    manufacturing_record stored = reinterpret_cast<const stored_record *>(header)->record;
    if (stored.wwid[0] != VALID_WWID_MARK)
        memcpy(stored.wwid, record->wwid, sizeof(stored.wwid));
    *record = stored;
}

// A cache module has no record in this form.
void parse_zek_cache_mfg_data(byte_span device, manufacturing_record *record) {}

nvram_status read_zek_board_mfg_data(manufacturing_record *record)
{
    const owned_buffer contents = read_device();
    if (!contents) {
        sob_error("Cannot read manufacturing data\n");
        return NVRAM_FAILED;
    }
    parse_zek_board_mfg_data({contents.data(), contents.size()}, record);
    return NVRAM_OK;
}

nvram_status write_zek_board_mfg_data(const manufacturing_record *record)
{
    if (record->wwid[0] != VALID_WWID_MARK) {
        sob_error("Cannot write manufacturing data. WWID is invalid\n");
        return NVRAM_FAILED;
    }
    const owned_buffer contents = read_device();
    if (!contents) {
        sob_error("Cannot read manufacturing data\n");
        return NVRAM_FAILED;
    }

    const byte_span device = {contents.data(), contents.size()};
    const chain_header *found = find_record(device);
    if (found && found->format != KNOWN_FORMAT) {
        UART_Print(0, "Cannot write manufacturing data, The data is in a newer format\n");
        return NVRAM_FAILED;
    }
    const u32 offset = found ? offset_in(device, found) : 0;
    const stored_record stored = {found ? *found : chain_header{RECORD_SIGNATURE, sizeof(stored_record)}, *record};
    if (offset + sizeof(stored) > device.size()) {
        sob_error("Cannot write manufacturing data. Offset (0x%X) is to large for NVRAM\n", offset);
        return NVRAM_FAILED;
    }
    return board_write_manufacture_nv_data(&stored, offset, sizeof(stored)) == sizeof(stored) ? NVRAM_OK : NVRAM_FAILED;
}

// ---- The second form: blocks of tagged items, of which the first sound one counts.

constexpr size_t ITEM_BLOCK_BYTES = 128;
constexpr unsigned BOARD_ITEM_BLOCKS = 2;
constexpr unsigned CACHE_ITEM_BLOCKS = 1;

// A large item and a sub-record both begin with a byte that names them and a length of two.
constexpr size_t LONG_HEADER_BYTES = 3;
constexpr u8 LARGE_ITEM = 0x80;
constexpr unsigned SMALL_TAG_SHIFT = 3;
constexpr u8 SMALL_LENGTH_MASK = 0x07;
constexpr u8 KEY_MASK = 0x3F;

enum large_tag : u8 { TAG_WELLNESS_LOG = 4, TAG_SUB_RECORDS = 13, TAG_PART_NUMBER = 17 };
enum small_tag : u8 { TAG_MARK = 13, TAG_REVISION = 14, TAG_END = 15 };
enum item_key : u8 { KEY_UNSUMMED_START = ';', KEY_SERIAL_NUMBER = '=', KEY_COMPLETE = '>' };
constexpr size_t UNSUMMED_BYTES = 6;

struct block_reader {
    manufacturing_record record;
    size_t checksum_start;
    size_t last_sub_record_length;
    bool complete;
};

byte_span at_most(byte_span bytes, size_t length)
{
    return bytes.first(std::min(bytes.size(), length));
}

template <size_t Width>
void take_text(char (&field)[Width], byte_span text)
{
    std::ranges::copy(at_most(text, Width), field);
}

void read_sub_records(block_reader &reader, byte_span rest)
{
    while (rest.size() >= LONG_HEADER_BYTES) {
        const u8 key = rest[0] & KEY_MASK;
        reader.last_sub_record_length = key == KEY_UNSUMMED_START ? UNSUMMED_BYTES : load_le16(&rest[1]);
        const byte_span data = at_most(rest.subspan(LONG_HEADER_BYTES), reader.last_sub_record_length);
        if (key == KEY_SERIAL_NUMBER)
            take_text(reader.record.serial_number, data);
        else if (key == KEY_UNSUMMED_START)
            reader.checksum_start = UNSUMMED_BYTES;
        rest = rest.subspan(LONG_HEADER_BYTES + data.size());
    }
}

void read_large_item(block_reader &reader, u8 tag, byte_span data)
{
    if (tag == TAG_SUB_RECORDS)
        read_sub_records(reader, data);
    else if (tag == TAG_WELLNESS_LOG)
        take_text(reader.record.wellness_log, data);
    else if (tag == TAG_PART_NUMBER)
        take_text(reader.record.part_number, at_most(data, reader.last_sub_record_length));
}

void read_small_item(block_reader &reader, u8 tag, byte_span data)
{
    if (data.empty())
        return;
    if (tag == TAG_REVISION)
        reader.record.revision = data[0] == 0 && data.size() > 1 ? data[1] : data[0];
    else if (tag == TAG_MARK && (data[0] & KEY_MASK) == KEY_COMPLETE)
        reader.complete = true;
}

// The record changes only when the whole block is sound.
bool read_block(byte_span block, manufacturing_record *record)
{
    block_reader reader = {*record};
    for (size_t position = 0; position < block.size();) {
        const u8 first = block[position];
        const bool large = first & LARGE_ITEM;
        const size_t start = position + (large ? LONG_HEADER_BYTES : 1);
        if (start > block.size())
            return false;
        position = start + (large ? load_le16(&block[position + 1]) : first & SMALL_LENGTH_MASK);
        if (position > block.size())
            return false;

        const byte_span data = block.subspan(start, position - start);
        if (large) {
            read_large_item(reader, first & ~LARGE_ITEM, data);
        } else if (first >> SMALL_TAG_SHIFT != TAG_END) {
            read_small_item(reader, first >> SMALL_TAG_SHIFT, data);
        } else {
            const byte_span summed = block.first(position).subspan(reader.checksum_start);
            const bool sound = reader.complete && calculate_byte_checksum(summed.data(), summed.size()) == 0;
            if (sound)
                *record = reader.record;
            return sound;
        }
    }
    return false;
}

void read_blocks(byte_span device, unsigned blocks, manufacturing_record *record)
{
    for (byte_span rest = at_most(device, blocks * ITEM_BLOCK_BYTES); !rest.empty();) {
        const byte_span block = at_most(rest, ITEM_BLOCK_BYTES);
        if (read_block(block, record))
            return;
        rest = rest.subspan(block.size());
    }
}

// Tagged items have no WWID. It lies in the bootstrap NVRAM.
void parse_qv_board_mfg_data(byte_span device, manufacturing_record *record)
{
    read_blocks(device, BOARD_ITEM_BLOCKS, record);
    u8 wwid[BOARD_WWID_BYTES];
    if (board_get_bootstrap_nv_data(wwid, get_bootnvram_bootloader_size(), sizeof(wwid)) == sizeof(wwid) &&
        wwid[0] == VALID_WWID_MARK)
        assign_board_wwid(wwid);
}

void parse_qv_cache_mfg_data(byte_span device, manufacturing_record *record)
{
    read_blocks(device, CACHE_ITEM_BLOCKS, record);
}

nvram_status write_qv_board_mfg_data(const manufacturing_record *record)
{
    return NVRAM_FAILED;
}

nvram_status read_qv_board_mfg_data(manufacturing_record *record)
{
    return NVRAM_FAILED;
}

struct format_operations {
    void (*parse_board)(byte_span device, manufacturing_record *record);
    void (*parse_cache)(byte_span device, manufacturing_record *record);
    nvram_status (*write_board)(const manufacturing_record *record);
    nvram_status (*read_board)(manufacturing_record *record);
};

constexpr format_operations record_chain = {parse_zek_board_mfg_data, parse_zek_cache_mfg_data,
                                            write_zek_board_mfg_data, read_zek_board_mfg_data};
constexpr format_operations tagged_items = {parse_qv_board_mfg_data, parse_qv_cache_mfg_data, write_qv_board_mfg_data,
                                            read_qv_board_mfg_data};

const format_operations *current_format = &record_chain;

void print_numbers(const manufacturing_record &record)
{
    constexpr int part_width = BOARD_PART_NUMBER_CHARS;
    UART_Print(0, "   Serial Number = %.*s\n", int{BOARD_SERIAL_NUMBER_CHARS}, record.serial_number);
    UART_Print(0, "   Part Number   = %*.*s\n", part_width, part_width, record.part_number);
    UART_Print(0, "   Revision      = %u\n", record.revision);
}

}  // namespace

const u8 *get_board_wwid()
{
    return board_record.wwid;
}

const char *get_board_serial_number()
{
    return board_record.serial_number;
}

const char *get_board_part_number()
{
    return board_record.part_number;
}

u8 get_board_revision()
{
    return board_record.revision;
}

const char *get_cache_serial_number()
{
    return cache_record.serial_number;
}

const char *get_cache_part_number()
{
    return cache_record.part_number;
}

u8 get_cache_revision()
{
    return cache_record.revision;
}

void assign_board_wwid(const void *wwid)
{
    memcpy(board_record.wwid, wwid, sizeof(board_record.wwid));
}

void board_manufacturing_data_init()
{
    assert_task_context();
    if (const owned_buffer contents = read_device())
        parse_board_manufacturing_data(contents, static_cast<u32>(contents.size()), &board_record);

    UART_Print(0, "Board Manufacturing Data:\n");
    UART_Print(0, "   WWID          = %016lX\n", load_be64(board_record.wwid));
    print_numbers(board_record);
    UART_Print(0, "   Wellness Log  = %.*s\n", int{sizeof(board_record.wellness_log)}, board_record.wellness_log);
}

void cache_manufacturing_data_init()
{
    assert_task_context();
    if (!cache_module_has_nvram())
        return;
    u8 contents[CACHE_NVRAM_BYTES];
    if (board_get_cache_nv_data(contents, 0, sizeof(contents)) == sizeof(contents))
        parse_cache_manufacturing_data(contents, sizeof(contents), &cache_record);

    UART_Print(0, "Cache Manufacturing Data:\n");
    print_numbers(cache_record);
}

void set_manufacturing_nvram_format(u32 format)
{
    current_format = format == MANUFACTURING_TAGGED_ITEMS ? &tagged_items : &record_chain;
}

void parse_board_manufacturing_data(const u8 *buffer, u32 length, manufacturing_record *record)
{
    current_format->parse_board({buffer, length}, record);
}

void parse_cache_manufacturing_data(const u8 *buffer, u32 length, manufacturing_record *record)
{
    current_format->parse_cache({buffer, length}, record);
}

nvram_status write_manufacturing_data(const manufacturing_record *record)
{
    return current_format->write_board(record);
}

nvram_status read_manufacturing_data(manufacturing_record *record)
{
    return current_format->read_board(record);
}

}  // namespace tarvo
