// What the host's tools exchange with the controller about one volume, apart from its configuration buffer.
// Every map has a bit for each drive index.
#pragma once
#include "firmware/protocol/bmic/config_buffer.h"

namespace tarvo {

// ID_UNIT, ID_UNIT_EXT
struct identify_unit_reply {
    le16 block_size;
    le32 narrow_block_count;
    parameter_table drive_parameter_table;
    fault_tolerance_code fault_tolerance_mode;
    u8 reserved_23;
    bios_disable_bits bios_disable;
    u8 bios_unit;
    le32 volume_identifier;
    char volume_label[64];
    le64 block_count;
    u8 inquiry_vpd_page_83_id[16];
};
static_assert(sizeof(identify_unit_reply) == 118 && offsetof(identify_unit_reply, block_count) == 94);

// Why an expansion has ended.
enum expand_end : u8 {
    EXPAND_COMPLETED = 0,
    EXPAND_NO_MODULE = 1,  // it goes on when the module is back
    EXPAND_PROGRESS_LOST = 2,
    EXPAND_UNIT_FAILED = 3,
    EXPAND_ENDED_BY_HOST = 4,
};

// SENSE_UNIT_STATUS, SENSE_ORIG_UNIT_STATUS. The reply has grown with the number of drives, so that several things
// are said twice: for older tools in the fixed part, and in the extension that the offsets point to.
struct unit_status_reply {
    volume_state_code unit_status;
    u8 reserved_1[420];
    le32 narrow_blocks_left_to_recover;
    u8 oldest_drive_rebuilding;
    u8 reserved_426[72];
    spare_status_bits spare_status;
    u8 reserved_499[36];
    u8 media_exchanged;
    u8 cache_data_lost;
    u8 expand_failure;  // EXPAND_FAILED and the `expand_end`
    unit_flag_bits unit_flags;
    le32 old_failed_map;
    u8 reserved_543[12];
    le16 old_remapped_blocks[128];
    le32 old_rebuilding_map;
    u8 reserved_815[12];
    le32 old_active_spare_map;
    u8 reserved_831[12];
    u8 old_spare_replaces[128];
    le32 old_replaced_marked_ok_map;
    u8 reserved_975[12];
    u8 old_drive_rebuilding;
    le64 blocks_left_to_recover;
    le16 no_access_yet_zones;
    le16 no_write_yet_zones;
    u8 reserved_1000[2];
    le16 drive_rebuilding;
    le16 offset_to_failed_map;
    le16 offset_to_rebuilding_map;
    le16 offset_to_active_spare_map;
    le16 offset_to_replaced_marked_ok_map;
    le16 offset_to_spare_replaces;
    le16 offset_to_remapped_blocks;
    le16 offset_to_rebuild_percentage;
    le16 drives_covered;
    le32 total_length;
    le16 offset_to_single_path_map;
    unit_encryption_bits unit_encryption_flags;
    redundant_path_bits redundant_path_flags;
    le32 old_single_path_map;
    u8 reserved_1032[12];
    le32 fixed_length;
    le16 offset_to_offline_map;
    volume_state_code raw_state;  // without what encryption makes of it
    u8 additional_unit_encryption_flags;
    le32 logical_drive_state_bits;

    le32 failed_map;
    le32 rebuilding_map;
    le32 active_spare_map;
    le32 replaced_marked_ok_map;
    le16 spare_replaces[MAX_DRIVES];
    le16 remapped_blocks[MAX_DRIVES];
    u8 drive_rebuild_percentage[MAX_DRIVES];
    le32 single_path_map;
    le32 offline_map;

    // Behind `total_length`, and so not sent to a tool that asks for no more. Of a failed unit: the drives, there or
    // absent, that have all its writes, and those that lack some, unless ACCEPT_MEDIA can do without them.
    le32 latest_map;
    le32 outdated_map;

    // Of any unit, as `ris_volume` has them: its ages, with 0 for those that its data has never been through, and the
    // last numbers under which it was written in age[0], age[1] and age[2], or 0 where that isn't known.
    le32 age[14];
    le32 writing[3];

    static constexpr u8 EXPAND_FAILED = 0x80;
};
static_assert(offsetof(unit_status_reply, latest_map) == 1240);
static_assert(offsetof(unit_status_reply, spare_status) == 498 && offsetof(unit_status_reply, old_failed_map) == 539);
static_assert(offsetof(unit_status_reply, blocks_left_to_recover) == 988);
static_assert(offsetof(unit_status_reply, total_length) == 1020 && offsetof(unit_status_reply, failed_map) == 1056);

// SENSE_MIRROR_PAIRS. By drive: its partner in a two-way mirror, the number of its group in an n-way mirror.
struct mirror_pairs_reply {
    le16 old_partner[256];
    le16 offset_to_partner;
    le16 drives_covered;
    le32 total_length;
    le32 fixed_length;
    le16 partner[MAX_DRIVES];
};
static_assert(sizeof(mirror_pairs_reply) == 588);

// LABEL_UNIT
struct label_unit_request {
    le32 volume_identifier;
    char volume_label[64];
};
static_assert(sizeof(label_unit_request) == 68);

// REORDER_UNITS. By new unit number: the unit that takes that place.
struct reorder_units_request {
    u8 old_unit[32];
    le16 offset_to_list;  // of a list of 16-bit entries that holds instead; 0 for none
    le16 list_entries;
    u8 reserved[4];
};
static_assert(sizeof(reorder_units_request) == 40);

}  // namespace tarvo
