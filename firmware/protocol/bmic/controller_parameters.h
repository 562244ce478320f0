// The buffer of SENSE_CTLR_PARAMS and SET_CTLR_PARAMS.
#pragma once
#include "firmware/protocol/nvram/nvram_layout.h"

namespace tarvo {

struct controller_parameter_buffer {
    u8 parameter_byte;  // this, `parameter_block` and `parameter_word` are only kept for the host
    u8 validate_command_lists;
    u8 reserved_2[3];
    u8 misc_cfg_flags;
    le16 max_drive_queue_depth;  // 0 and 0xFFFF: no limit
    le16 elevator_trend_count;
    u8 disable_elevator;
    u8 force_scan_complete;  // an order, which reads as 0
    u8 reserved_12[2];
    u8 rebuild_priority;
    u8 expand_priority;
    u8 reserved_16;
    u8 host_prefetch_disable;  // can't be changed
    u8 parameter_block[64];
    u8 reserved_82[32];
    u8 bridge_revision;
    u8 reserved_115;
    le32 parameter_word;
    u8 post_prompt_timeout;
    u8 auto_drive_slamming;
    u8 device_path_selection_method;
    u8 nvram_flags;
    u8 cache_nvram_flags;
    u8 drive_cfg_flags;
    u8 reserved_126[5];
    u8 max_coalesce_commands;
    le32 max_coalesce_delay;
    u8 reserved_136[4];
    u8 access_id[16];
    u8 primary_boot_unit_id[BOOT_UNIT_ID_BYTES];
    u8 secondary_boot_unit_id[BOOT_UNIT_ID_BYTES];
    le32 length;
    le16 ram_drive_number;  // both always 0
    le16 ram_drive_mb;
    le32 more_cfg_flags;
    le32 more_nvram_flags;
    le16 elevator_latency_setting;
    nvram_ctrlr_mode next_boot_modes;
};
static_assert(offsetof(controller_parameter_buffer, bridge_revision) == 0x72);
static_assert(offsetof(controller_parameter_buffer, max_coalesce_commands) == 0x83);
static_assert(offsetof(controller_parameter_buffer, length) == 0xBC && sizeof(controller_parameter_buffer) == 223);

}  // namespace tarvo
