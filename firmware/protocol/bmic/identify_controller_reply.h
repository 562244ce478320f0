// The reply to ID_CTLR, as the host's tools read it.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

// One bit a device index, 16 to a word; the same bytes as one little-endian word of 32.
struct identify_drive_maps {
    le32 present;  // also the drives that are being sanitized
    le32 external;
    le32 non_disk;
};

// background_status
enum : u16 {
    IDC_REBUILD_NEEDED = 1 << 0,
    IDC_REBUILD_RUNNING = 1 << 1,
    IDC_EXPANSION_NEEDED = 1 << 2,
    IDC_EXPANSION_RUNNING = 1 << 3,
    IDC_SURFACE_SAFE_TO_RUN = 1 << 6,
    IDC_SURFACE_RUNNING = 1 << 7,
    IDC_MONITOR_NEEDED = 1 << 8,
    IDC_MONITOR_RUNNING = 1 << 9,
    IDC_STATISTICS_RUNNING = 1 << 10,
};

// What the port layer adds to more_swapped_cables.
enum : u8 { IDC_DEVICE_DROPPED = 0x20, IDC_DUAL_DOMAIN_REFUSED = 0x40, IDC_TOO_MANY_PATHS = 0x80 };

// What identification adds to yet_more_swapped_cables, for good.
enum : u16 { IDC_MIXED_BOXES = 0x01, IDC_PORT_LOOP = 0x02, IDC_EXPANDER_FOUND = 0x04, IDC_UNSUPPORTED_UNIT = 0x20 };

// yet_more_ctlr_flags
enum : u32 {
    IDC_RESTRICTED = 1u << 0,
    IDC_LOCKED_UP_BEFORE = 1u << 3,
    IDC_SOME_DRIVE_MULTIPATH = 1u << 6,
    IDC_EVERY_DRIVE_MULTIPATH = 1u << 7,
    IDC_COMMON_REDUNDANT_PATHS = 1u << 8,
    IDC_DUAL_DOMAIN_SUPPORTED = 1u << 17,
    IDC_EXTERNAL_CONNECTORS = 1u << 18,
    IDC_ZONING = 1u << 19,
    IDC_CISS_TRANSPORT = 1u << 29,
};

// The texts are not terminated.
struct identify_controller_reply {
    u8 configured_logical_drive_count;
    le32 configuration_signature;
    char running_firmware_revision[4];
    u8 reserved_09[4];
    u8 pci_revision;
    u8 reserved_0e[12];
    le16 subsystem_vendor_id;
    le16 subsystem_id;
    u8 swapped_cables;
    u8 reserved_1f[9];
    char asic_revision;
    u8 ctlr_flags;
    u8 host_flags;
    u8 expand_disable_code;  // bit 7: a rebuild is running
    u8 pal_root_count;
    le32 max_request_blocks;
    le32 clock_ticks;
    u8 reserved_35;
    le32 drive_present_map;
    u8 reserved_3a[12];
    le32 external_drive_map;
    u8 reserved_4a[12];
    le32 non_disk_map;
    u8 reserved_5a[12];
    le16 background_status;
    u8 reserved_68[6];
    u8 board_revision;
    u8 cpld_revision;
    u8 reserved_70[2];
    u8 more_swapped_cables;
    u8 reserved_73[5];
    le16 sw_raid_feature_flags;
    u8 reserved_7a;
    u8 advanced_capabilities;
    u8 reserved_7c[9];
    u8 running_image;  // 0 is image A
    u8 self_test_errors;
    u8 reserved_87[5];
    le16 cache_module_MiB;
    u8 battery_count;
    le16 total_memory_MiB;
    u8 more_ctlr_flags;
    u8 reserved_92;
    u8 backup_controller_revision;
    char interface_revision[4];
    le16 max_logical_drives;
    le16 extended_logical_drive_count;
    le16 max_physical_devices;
    le16 max_drives_per_logical;
    u8 enclosure_count;
    u8 expander_count;
    le16 offset_to_present_map;
    le16 offset_to_external_map;
    le16 offset_to_non_disk_map;
    u8 reserved_a8[16];
    le32 yet_more_ctlr_flags;
    u8 last_lockup;
    u8 pci_slot;
    le16 firmware_build;
    le32 max_safe_stripe_MiB;
    le32 total_length;
    char vendor_id[8];
    char product_id[16];
    u8 reserved_e0[4];
    le16 strip_size_limits[3];
    le16 yet_more_swapped_cables;
    u8 max_paths;
    u8 powerup_nvram_flags;
    u8 reserved_ee[2];
    le32 fixed_length;
    char compile_date[11];
    char compile_separator;
    char compile_time[8];
    u8 reserved_108[4];
    le32 capabilities;
    u8 reserved_110[4];
    char option_rom_version[4];
    le16 option_rom_build;
    le32 encryption_status;
    le32 led_and_phy_control;
    u8 pcie_link_speed;
    u8 pcie_link_width;
    u8 controller_mode;  // 0 RAID, 1 HBA, 2 mixed
    char part_number[15];
    u8 reserved_134[17];
    identify_drive_maps maps;
    u8 reserved_151[4];
};
static_assert(sizeof(identify_controller_reply) == 341);
static_assert(offsetof(identify_controller_reply, swapped_cables) == 0x1E);
static_assert(offsetof(identify_controller_reply, drive_present_map) == 0x36);
static_assert(offsetof(identify_controller_reply, background_status) == 0x66);
static_assert(offsetof(identify_controller_reply, more_swapped_cables) == 0x72);
static_assert(offsetof(identify_controller_reply, running_image) == 0x85);
static_assert(offsetof(identify_controller_reply, more_ctlr_flags) == 0x91);
static_assert(offsetof(identify_controller_reply, yet_more_ctlr_flags) == 0xB8);
static_assert(offsetof(identify_controller_reply, yet_more_swapped_cables) == 0xEA);
static_assert(offsetof(identify_controller_reply, encryption_status) == 0x11A);
static_assert(offsetof(identify_controller_reply, maps) == 0x145);

}  // namespace tarvo
