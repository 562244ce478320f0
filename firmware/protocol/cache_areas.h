// The start of backed memory: whose data it holds, and which blocks of each line are dirty. It outlives the power, and
// the next start reads it.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

constexpr u32 CACHE_LAYOUT_VERSION = 2;
constexpr u32 CACHE_LAST_READABLE_LAYOUT = 100;
constexpr u32 CACHE_IDENTITY_DISARMED = 0x99999999;

// What the record said of a volume's past (volumes/ris/lineage.h) when the volume last ran with the memory. The second
// of each pair is from a save that may not have reached all of its drives.
struct volume_in_cache_area {
    le32 age[2];
    le32 writing[2];
    le32 save_count;
};

struct cache_area_owners {
    volume_in_cache_area volume[64];  // by unit
    u8 reserved[12];
    le32 proof_of_latest;  // the same as `proof`, unless older firmware was the last to write here
    le32 proof;            // a checksum of the volumes, because older firmware left or wrote something else here
};
static_assert(sizeof(cache_area_owners) == 1300);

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
    le32 overwriting_offset;  // in backed memory: where the blocks behind the status entries are being copied to
    le32 overwriting_bytes;   // 0 if they aren't
    u8 reserved[148];
};
static_assert(sizeof(cache_configuration_area) == 2048);
static_assert(offsetof(cache_configuration_area, save_count) == 52);

// One for each backed line, behind the configuration area. The key counts only while `dirty_bits` is not 0. The rest of
// the line in which they end is for blocks on their way over posted data.
struct status_entry {
    le64 line_key;  // the unit above the tag
    le32 dirty_bits;
};
static_assert(sizeof(status_entry) == 12);

constexpr unsigned LINE_KEY_UNIT_SHIFT = 56;

}  // namespace tarvo
