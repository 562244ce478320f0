// The start of backed memory: whose data it holds, and which blocks of each line are dirty. It outlives the power, and
// the next start reads it.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

constexpr u32 CACHE_LAYOUT_VERSION = 2;
constexpr u32 CACHE_LAST_READABLE_LAYOUT = 100;
constexpr u32 CACHE_IDENTITY_DISARMED = 0x99999999;
constexpr unsigned CACHE_AREA_DRIVES = 64;

// A drive that the memory has been used with, and the last save of the record that it may have got meanwhile.
struct drive_in_cache_area {
    le32 identity;
    le32 save_count;
};

// The last save of the record with which a volume ran. Older firmware left the place as it was, so the entry also
// proves itself.
struct volume_in_cache_area {
    le32 save_count;
    le32 proof;  // ~save_count, XORed with the volume's identity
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
    drive_in_cache_area drives[CACHE_AREA_DRIVES];
    volume_in_cache_area volumes[64];
    u8 reserved[432];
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
