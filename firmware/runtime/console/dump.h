// Displays of memory, and of records by tables that describe their fields.
#pragma once
#include "platform/types.h"

namespace tarvo {

// A table ends with an empty row.
struct field_description {
    const char *name;
    u16 count;
    u32 width;  // of one element
    size_t offset;
    const field_description *sub_table;  // the element's own fields, if it is a record
};

// Rows for a member, for an array whose elements are shown one by one, and for a member that is shown under another
// name. The sub-table is optional.
#define FIELD(record, member, ...) FIELD_NAMED(#member, record, member, __VA_ARGS__)
#define FIELD_ARRAY(record, member, ...) FIELD_ARRAY_NAMED(#member, record, member, __VA_ARGS__)
#define FIELD_NAMED(name, record, member, ...)                                                                         \
    {                                                                                                                  \
        name, 1, sizeof(record::member), offsetof(record, member), __VA_ARGS__                                         \
    }
#define FIELD_ARRAY_NAMED(name, record, member, ...)                                                                   \
    {                                                                                                                  \
        name, sizeof(record::member) / sizeof(record::member[0]), sizeof(record::member[0]), offsetof(record, member), \
            __VA_ARGS__                                                                                                \
    }

// Array elements and sub-records that are all zero are left out.
void dump_data_struct(const void *record, size_t bytes, const field_description *fields, unsigned indent = 0,
                      bool swap_bytes = false);
void dump_data_field(const void *value, u32 width, bool swap_bytes = false);

// Flags of dump_hex: what each row begins with, and the width of its cells.
constexpr u64 DUMP_ADDRESSES = 0x01;
constexpr u64 DUMP_OFFSETS = 0x02;
constexpr u64 DUMP_FROM_BASE = 0x04;
constexpr u64 DUMP_NO_CHARACTERS = 0x08;
constexpr u64 DUMP_WORDS = 0x10;
constexpr u64 DUMP_DWORDS = 0x20;
constexpr u64 DUMP_QWORDS = 0x40;
constexpr unsigned DUMP_BASE_SHIFT = 8;

constexpr u64 dump_from_base(u64 base)
{
    return base << DUMP_BASE_SHIFT | DUMP_FROM_BASE;
}

void dump_hex(const void *start, size_t bytes, u64 flags);
void dump_string(const char *text, size_t length);
void memdump(const void *start, size_t bytes);  // nothing calls it

}  // namespace tarvo
