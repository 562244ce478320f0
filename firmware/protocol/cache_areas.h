// The start of backed memory: whose data it holds, and which blocks of each line are dirty. It outlives the power, and
// the next start reads it.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

constexpr u32 CACHE_LAYOUT_VERSION = 2;
constexpr u32 CACHE_LAST_READABLE_LAYOUT = 100;
constexpr u32 CACHE_IDENTITY_DISARMED = 0x99999999;
constexpr unsigned CACHE_AREA_DRIVES = 64;

// A save of the configuration record: the record's signature and its count.
struct save_in_cache_area {
    le32 config_signature;
    le32 save_count;
};

struct drive_in_cache_area {
    le32 identity;
    le32 save_count;  // of the last save that it has got here
};

// The drives that the memory has been used with, and which of them its volumes need.
struct cache_area_owners {
    drive_in_cache_area drives[CACHE_AREA_DRIVES];

    // Older firmware left or wrote something else from here on, so `proof` has the CRC of all that lies between.
    le64 drives_of_volume[64];                 // by unit: those of `drives` that had the volume when it last ran
    le32 config_signature[CACHE_AREA_DRIVES];  // of the record that the drive's count is of; 0 when not known
    save_in_cache_area save_under_way;
    le64 drives_of_save;  // those of `drives` that may have got it
    le32 proof;
};

struct cache_configuration_area {
    le32 battery_status_word;
    le32 config_signature;
    char identity_text[40];  // whole while backup power is on; else it begins with CACHE_IDENTITY_DISARMED
    le32 layout_version;
    le32 save_count;
    u8 expansion_progress[2][104];
    u8 unreadable_blocks[72];  // of the chunk that is being moved
    le32 volume_identity[64];  // 0 for a unit that is not in use
    cache_area_owners owners;
    u8 reserved[156];
};
static_assert(sizeof(cache_configuration_area) == 2048);
static_assert(offsetof(cache_configuration_area, save_count) == 52);

// One for each backed line, behind the configuration area. The key counts only while `dirty_bits` is not 0.
struct status_entry {
    le64 line_key;  // the unit above the tag
    le32 dirty_bits;
};
static_assert(sizeof(status_entry) == 12);

constexpr unsigned LINE_KEY_UNIT_SHIFT = 56;

}  // namespace tarvo
