// The reply to ID_PHYS_DRIVE, as the host's tools read it. The device index is in CDB bytes 2 (low) and 9 (high).
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

// physical_drive_flags
enum : u8 { IDP_PRESENT = 0x01, IDP_NON_DISK = 0x02 };

// more_flags
enum : u8 {
    IDP_SMART_SUPPORTED = 0x01,
    IDP_SMART_ERRORS_RECENT = 0x02,
    IDP_SMART_ERRORS_EVER = 0x08,
    IDP_EXTERNAL = 0x10,
    IDP_CONFIGURED = 0x20,
    IDP_SPARE = 0x40,
    IDP_WRITE_CACHE_WAS_ON = 0x80,
};

// yet_more_flags
enum : u8 { IDP_SINGLE_PORTED = 0x20, IDP_WRITE_CACHE_ON = 0x40, IDP_WRITE_CACHE_CHANGEABLE = 0x80 };

// even_more_flags
enum : u8 { IDP_OVERHEATED = 0x08, IDP_LOCATION_VALID = 0x10, IDP_NCQ_SUPPORTED = 0x40, IDP_NCQ_ENABLED = 0x80 };

// extra_flags
enum : u16 {
    IDP_WAS_OVERHEATED = 1 << 1,
    IDP_FW_UPDATE_NEEDED = 1 << 2,
    IDP_OFFLINE = 1 << 3,
    IDP_OFFLINE_FOR_ERASE = 1 << 4,
    IDP_SOLID_STATE = 1 << 5,
    IDP_FIRST_OF_MODEL_TO_UPDATE = 1 << 7,
    IDP_SPUN_DOWN = 1 << 8,
    IDP_WORN_OUT = 1 << 9,
    IDP_HAS_WEAR_GAUGE = 1 << 10,
    IDP_SAS_NOT_LICENSED = 1 << 12,
    IDP_RAPID_PARITY_INIT = 1 << 14,
    IDP_ONLINE_FW_UPDATE = 1 << 15,
};

// support_bits
enum : u32 {
    IDP_SEGMENTED_DOWNLOAD = 0x008,
    IDP_DEFERRED_DOWNLOAD = 0x010,
    IDP_VENDOR_FEATURE_3 = 0x020,
    IDP_VENDOR_FEATURE_4 = 0x040,
    IDP_EXPOSED_TO_HOST = 0x100,
};

// carrier_flags
enum : u8 { IDP_CARRIER_DATA_VALID = 0x80 };

constexpr unsigned IDP_MAX_PHYS = 256;
constexpr unsigned IDP_MAX_PATHS = 4;

// The texts are not terminated when they fill their field.
struct identify_physical_drive_reply {
    u8 bus;     // the index divided by 16
    u8 target;  // and the remainder
    le16 block_size;
    le32 blocks_32;  // all ones when they don't fit
    le32 reserved_blocks;
    char vendor[8];
    char model[32];
    char serial_number[40];
    char firmware_revision[8];
    u8 inquiry_support_bits;
    u8 own_brand;
    u8 last_failure_reason;
    u8 physical_drive_flags;
    u8 more_flags;
    u8 reserved_069;
    u8 yet_more_flags;
    u8 even_more_flags;
    u8 reserved_06c[4];
    char phys_connector[2];
    u8 phys_box_on_port;
    u8 phys_bay_in_box;
    le32 rpm;       // 1 for a solid-state drive
    u8 drive_type;  // 1 SATA, 2 SAS, 5 expander, 6 enclosure processor
    u8 reserved_079;
    le64 total_blocks;
    le64 record_block;  // where the configuration record lies
    le32 record_blocks;
    u8 wwn[8];
    u8 reserved_096[12];
    le32 controller_phy_map;
    u8 reserved_0a6[28];
    le16 phy_count;
    u8 attached_type[IDP_MAX_PHYS];
    u8 attached_bay[IDP_MAX_PHYS];
    le16 attached_index[IDP_MAX_PHYS];
    u8 box_index;
    u8 reserved_4c5;
    le16 extra_flags;
    u8 negotiated_link_rate[IDP_MAX_PHYS];
    u8 far_side_phys[IDP_MAX_PHYS];
    u8 path_present_map;
    u8 path_failure_map;
    u8 active_path_number;
    char path_connector[IDP_MAX_PATHS][2];
    u8 reserved_6d3[8];
    u8 path_box_on_port[IDP_MAX_PATHS];
    u8 reserved_6df[4];
    u8 lun_count;
    char minimum_firmware[4];
    u8 reserved_6e8[4];
    u8 inquiry_vendor_specific[20];
    u8 temperature_current;
    u8 temperature_threshold;
    u8 temperature_max;
    u8 phys_block_size_shift_factor;
    le16 current_qdepth_limit;
    u8 reserved_706[60];
    le16 power_on_hours;
    le16 ssd_percentage_used;
    u8 carrier_flags;
    u8 carrier_authentication;
    u8 carrier_firmware;
    u8 carrier_bootloader;
    u8 sanitize_support_flags;
    u8 drive_key_flags;
    char drive_key_name[64];
    le32 support_bits;
    u8 reserved_790[2];
    le16 hba_drive_encryption_flags;
    le16 sanitize_time_estimates[3];
    u8 connector_info[5];
    char path_connector_name[IDP_MAX_PATHS][8];
    u8 reserved_7bf[65];
};
static_assert(sizeof(identify_physical_drive_reply) == 2048);
static_assert(offsetof(identify_physical_drive_reply, phys_connector) == 0x070);
static_assert(offsetof(identify_physical_drive_reply, total_blocks) == 0x07A);
static_assert(offsetof(identify_physical_drive_reply, phy_count) == 0x0C2);
static_assert(offsetof(identify_physical_drive_reply, extra_flags) == 0x4C6);
static_assert(offsetof(identify_physical_drive_reply, path_box_on_port) == 0x6DB);
static_assert(offsetof(identify_physical_drive_reply, temperature_current) == 0x700);
static_assert(offsetof(identify_physical_drive_reply, drive_key_name) == 0x74C);
static_assert(offsetof(identify_physical_drive_reply, path_connector_name) == 0x79F);

}  // namespace tarvo
