// The framing of the health stream, which is all that its reader has to know: the stream describes its own records.
// Each reply to OBEL_INIT carries one section of it: a 32-bit length that counts itself, and whole records.
#pragma once
#include "firmware/base/codes.h"
#include "firmware/base/wire.h"

namespace tarvo {

constexpr u32 STREAM_SECTION_ROOM = 4096;  // behind the length

// A record's code has its meaning within a group.
enum class stream_group : u8 { firmware = 0x30, data_collection = 8 };

enum stream_record_type : u32 { STREAM_SAMPLE_RATE = 3, STREAM_DESCRIPTORS = 17, STREAM_DATA = 18 };

struct stream_record_head {
    u8 version;
    u8 group_mark;
    le16 length;  // of what follows this field
    le32 type;
    le32 reserved;
};

constexpr u32 STREAM_UNCOUNTED_BYTES = offsetof(stream_record_head, type);

constexpr u8 stream_group_mark(stream_group group)
{
    return group == stream_group::firmware ? 0x30 : 9;
}

// ---- Descriptors: first one for each code, then one for each field of each code.

enum : u32 { DESCRIPTORS_OF_CODES = 2, DESCRIPTORS_OF_FIELDS = 3 };

struct stream_descriptor_group {
    stream_record_head head;
    le32 level;
    le32 descriptor_bytes;
};
static_assert(sizeof(stream_descriptor_group) == 20);

enum : u8 { DESCRIBES_CODE = 0x86, DESCRIBES_FIELD = 0x8E };

// An attribute is one of the first three and one of the rest.
constexpr u8 VALUE_BYTES = 0x00;
constexpr u8 VALUE_TEXT = 0x10;
constexpr u8 VALUE_NUMBER = 0x20;
constexpr u8 CLASS_CRITICAL = 1;
constexpr u8 CLASS_NON_CRITICAL = 2;
constexpr u8 CLASS_INFORMATIONAL = 3;
constexpr u8 CLASS_STATISTIC = 4;
constexpr u8 CLASS_CONFIGURATION = 5;

struct stream_descriptor {
    u8 kind;
    stream_group group;
    u8 code;
    u8 field;
    u8 reserved[4];
    u8 attribute;
    u8 size;  // 0: the rest of the record
    u8 version;
    u8 pci_slot;
    char name[32];
};
static_assert(sizeof(stream_descriptor) == 44);

// ---- Announces that records of a code will come at intervals.

struct stream_sample_rate {
    stream_record_head head;
    le32 subtype;
    le32 group;
    le32 code;
    le32 reserved;
};
static_assert(sizeof(stream_sample_rate) == 28);

// ---- Data. The payload follows the head.

constexpr u32 STREAM_SUBTYPE_PLAIN = 8;
constexpr u32 STREAM_SUBTYPE_LOCKUP = 5;

enum : u32 { STREAM_ONGOING = 0x4C, STREAM_INVENTORY = 0x5C };

struct stream_data_head {
    stream_record_head head;
    le32 subtype;
    le32 payload_bytes;
    le32 kind;
    le32 code;
    u8 reserved_28[20];
    le32 pci_slot;
    u8 reserved_52[16];
};
static_assert(sizeof(stream_data_head) == 68 && offsetof(stream_data_head, pci_slot) == 48);

}  // namespace tarvo
