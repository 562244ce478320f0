// Displays of memory, and of records by tables that describe their fields.
#include "firmware/runtime/console/dump.h"

#include <algorithm>
#include <cstdio>

#include "firmware/base/shared.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

namespace {

constexpr size_t ROW_BYTES = 16;
constexpr size_t TEXT_PIECE_CHARACTERS = 80;

// What is shown may be in use. Others write it through `shared`, so it is read like that too, and never by memcpy() or
// memcmp().
template <typename Cell>
u64 load(const u8 *from)
{
    return reinterpret_cast<const shared<Cell> *>(from)->get();
}

// In the processor's byte order. An aligned cell is read in one piece, or it could be half old and half new.
u64 read_cell(const u8 *from, size_t width, bool swap_bytes = false)
{
    const bool aligned = reinterpret_cast<uintptr_t>(from) % width == 0;
    u64 value = 0;
    if (aligned && width == sizeof(u64))
        value = load<u64>(from);
    else if (aligned && width == sizeof(u32))
        value = load<u32>(from);
    else if (aligned && width == sizeof(u16))
        value = load<u16>(from);
    else
        for (size_t byte = 0; byte < width; byte++)
            value |= load<u8>(from + byte) << 8 * byte;
    return swap_bytes ? __builtin_bswap64(value) >> (64 - 8 * width) : value;
}

bool is_zero(const u8 *from, size_t bytes)
{
    return std::all_of(from, from + bytes, [](const u8 &byte) { return load<u8>(&byte) == 0; });
}

size_t cell_width_of(u64 flags)
{
    return flags & DUMP_WORDS ? 2 : flags & DUMP_DWORDS ? 4 : flags & DUMP_QWORDS ? 8 : 1;
}

// Printed in one piece, so that other messages don't cut into it.
class row_text {
public:
    PRINTF_LIKE(2, 3) void add(const char *format, ...)
    {
        va_list arguments;
        va_start(arguments, format);
        length_ += vsnprintf(text_ + length_, sizeof text_ - length_, format, arguments);
        va_end(arguments);
    }

    void print() const { UART_Print(0, "%s\n", text_); }

private:
    char text_[96] = "";  // a label and the widest row: bytes with their characters
    size_t length_ = 0;
};

void add_label(row_text &row, const u8 *start, size_t offset, u64 flags)
{
    if (!(flags & (DUMP_ADDRESSES | DUMP_FROM_BASE | DUMP_OFFSETS)))
        return;

    const u64 base = flags & DUMP_ADDRESSES   ? reinterpret_cast<uintptr_t>(start)
                     : flags & DUMP_FROM_BASE ? flags >> DUMP_BASE_SHIFT
                                              : 0;
    row.add(" 0x%04X: ", static_cast<u32>(base + offset));
}

void add_characters(row_text &row, const u8 *bytes, size_t count)
{
    row.add("%*s ", static_cast<int>(3 * (ROW_BYTES - count)), "");
    for (size_t i = 0; i < count; i++) {
        const char character = static_cast<char>(load<u8>(&bytes[i]));
        row.add("%c", character >= ' ' && character <= '~' ? character : '.');
    }
}

void dump_element(const field_description &field, unsigned index, const u8 *element, unsigned indent, bool swap_bytes)
{
    const int blanks = static_cast<int>(2 * indent);
    if (field.sub_table) {
        if (field.count == 1)
            UART_Print(0, "%*s  %s:\n", blanks, "", field.name);
        else
            UART_Print(0, "%*s  %s index 0x%X (%u):\n", blanks, "", field.name, index, index);
        dump_data_struct(element, field.width, field.sub_table, indent + 1, swap_bytes);
        return;
    }

    if (field.count == 1)
        UART_Print(0, "%*s  %-33s= ", blanks, "", field.name);
    else
        UART_Print(0, "%*s  %-27s[%3u] = ", blanks, "", field.name, index);
    dump_data_field(element, field.width, swap_bytes);
}

}  // namespace

void dump_data_struct(const void *record, size_t bytes, const field_description *fields, unsigned indent,
                      bool swap_bytes)
{
    for (const field_description *field = fields; field->name && field->width != 0; field++) {
        for (unsigned i = 0; i < field->count && !cli_check_break_requested(); i++) {
            const size_t offset = field->offset + size_t{i} * field->width;
            if (offset + field->width > bytes) {
                UART_Print(0, "**End of buffer**\n");
                break;
            }

            const u8 *element = static_cast<const u8 *>(record) + offset;
            const bool always_shown = field->count == 1 && !field->sub_table;
            if (always_shown || !is_zero(element, field->width))
                dump_element(*field, i, element, indent, swap_bytes);
        }
    }
}

void dump_data_field(const void *value, u32 width, bool swap_bytes)
{
    if (width == 1 || width == 2 || width == 4 || width == 8) {
        const u64 number = read_cell(static_cast<const u8 *>(value), width, swap_bytes);
        const int digits = static_cast<int>(2 * width);
        UART_Print(0, "0x%0*lX%*s = %lu\n", digits, number, std::max(8 - digits, 0), "", number);
        return;
    }

    if (width > ROW_BYTES)
        UART_Print(0, "\n");
    dump_hex(value, width, 0);
}

void dump_hex(const void *start, size_t bytes, u64 flags)
{
    const auto *data = static_cast<const u8 *>(start);
    const size_t width = cell_width_of(flags);

    for (size_t offset = 0; offset < bytes && !cli_check_break_requested(); offset += ROW_BYTES) {
        const size_t count = std::min(bytes - offset, ROW_BYTES);
        row_text row;
        add_label(row, data, offset, flags);
        for (size_t at = 0; at < count; at += width)
            row.add("%0*lX ", static_cast<int>(2 * width), read_cell(data + offset + at, std::min(width, count - at)));
        if (width == 1 && !(flags & DUMP_NO_CHARACTERS))
            add_characters(row, data + offset, count);
        row.print();
    }
}

void dump_string(const char *text, size_t length)
{
    for (size_t at = 0; at < length && !cli_check_break_requested(); at += TEXT_PIECE_CHARACTERS)
        UART_Print(0, "%.*s", static_cast<int>(std::min(length - at, TEXT_PIECE_CHARACTERS)), text + at);
}

void memdump(const void *start, size_t bytes)
{
    const auto *data = static_cast<const u8 *>(start);
    for (size_t i = 0; i < bytes; i++) {
        if (i % ROW_BYTES == 0)
            UART_Print(0, "%s%08X:", i == 0 ? "" : "\n", static_cast<u32>(reinterpret_cast<uintptr_t>(data + i)));
        UART_Print(0, " %02lX", load<u8>(data + i));
    }
    if (bytes != 0)
        UART_Print(0, "\n\n");
}

}  // namespace tarvo
