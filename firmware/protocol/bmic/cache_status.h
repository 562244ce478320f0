// The cache's state as SENSE_CACHE and the events report it, and the settings that SET_CACHE takes.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/wire.h"
#include "firmware/protocol/nvram/nvram_layout.h"

namespace tarvo {

// Why the cache is off. From 16 on a code is permanent: it is saved, and holds again after the next start.
enum cache_disable_code : u16 {
    DISABLE_WRONG_CONFIGURATION = 0,  // also the code of a cache that is on, or not configured
    DISABLE_BATTERY_CHARGING = 1,
    DISABLE_BY_HOST = 2,
    DISABLE_BUSY = 3,
    DISABLE_NO_MEMORY = 4,
    DISABLE_EXPANDING = 5,
    DISABLE_SUPERCAP_CHARGING = 12,
    DISABLE_FLASH_ERASING = 13,

    DISABLE_MEMORY_ERROR = 16,
    DISABLE_RAM_READ_ERROR = 17,
    DISABLE_RAM_WRITE_ERROR = 18,
    DISABLE_CODE_19 = 19,
    DISABLE_TOO_MANY_BAD_LINES = 20,
    DISABLE_SOURCE_REMOVED = 22,
    DISABLE_NO_BATTERY = 23,
    DISABLE_UNSUPPORTED_MODULE = 24,
    DISABLE_NO_SUPERCAP = 26,
    DISABLE_BACKUP_FAILED = 27,
    DISABLE_RESTORE_FAILED = 28,
    DISABLE_BACKUP_HARDWARE_ERROR = 29,
    DISABLE_CHARGE_ERROR = 30,
    DISABLE_INCOMPATIBLE_MODULE = 31,
    DISABLE_CHARGER_FAILURE = 32,
    DISABLE_SOURCE_MISSING = 33,
    DISABLE_UNKNOWN = 255,
};

constexpr bool is_permanent(u16 code)
{
    return code >= DISABLE_MEMORY_ERROR;
}

using cache_status_bits = flag_set<struct cache_status_bits_tag, u32>;
constexpr cache_status_bits CACHE_STATUS_ENABLED{0x1};
constexpr cache_status_bits CACHE_STATUS_OFF_FOR_NOW{0x2};
constexpr cache_status_bits CACHE_STATUS_OFF_FOR_GOOD{0x4};
constexpr cache_status_bits CACHE_STATUS_DATA_RESTORED{0x8};
constexpr cache_status_bits CACHE_STATUS_DATA_LOST_WITH_POWER{0x10};
constexpr cache_status_bits CACHE_STATUS_OBSOLETE_DATA_DISCARDED{0x80};
constexpr cache_status_bits CACHE_STATUS_LINES_STUCK{0x100};
constexpr cache_status_bits CACHE_STATUS_MOST_LINES_STUCK{0x200};
constexpr cache_status_bits CACHE_STATUS_LINES_REMOVED{0x400};
constexpr cache_status_bits CACHE_STATUS_DATA_LOST_BY_ERROR{0x800};
constexpr cache_status_bits CACHE_STATUS_AUTO_RECONFIGURED{0x1000};
constexpr cache_status_bits CACHE_STATUS_SOURCE_BIT_STUCK{0x4000};
constexpr cache_status_bits CACHE_STATUS_FLASH_BACKED{0x10000};
constexpr cache_status_bits CACHE_STATUS_INCOMPATIBLE_MODULE{0x80000};
constexpr cache_status_bits CACHE_STATUS_MEMORY_ERROR{0x40000000};

// The start of both commands' buffers.
struct cache_settings {
    le32 uncached_units;  // the first 32; SET_CACHE takes them from the extended map if there is one
    le16 mbytes_for_read_cache;
    le16 mbytes_for_write_cache;
    u8 disable_flag;  // 1: the cache is not configured
    le16 uncached_map_offset;
    le16 failure_map_offset;
    u8 reserved_13[2];
    u8 cache_cfg_flags;
    le32 reply_length;
    le16 map_bits;
    u8 reserved_22[2];
    le32 settings_length;  // SET_CACHE takes `cache_cfg_flags` from 28 on, and `more_cache_cfg_flags` from 32 on
    le32 more_cache_cfg_flags;
};
static_assert(sizeof(cache_settings) == 32 && offsetof(cache_settings, cache_cfg_flags) == 15);

struct cache_status_reply {
    cache_settings settings;
    le32 status;
    le16 disable_code;
    le16 total_memory_size;  // in MiB, like all sizes
    le16 battery_count;
    le16 good_battery_count;
    le16 read_errors;
    le16 write_errors;
    cache_error_record error_log[CACHE_ERROR_LOG_ENTRIES];
    u8 reserved_144[64];
    le16 failed_batteries;
    u8 board_present;
    le32 failed_units;  // the first 32 of `extended_cache_failure_map`
    u8 error_log_entries;
    u8 nvram_load_status;
    u8 always_10;
    le16 read_only_memory_size;
    u8 reserved_220;
    u8 cache_hw_rev;
    le16 module_size;
    u8 reserved_224[4];
    le16 installed_batteries;
    u8 cache_support_flags;
    u8 reserved_231;
    u8 detailed_batt_status[16];
    u8 fbwc_hw_status[8];  // the microcontroller's three status registers, 0, the flash's flags
    u8 required_backup_power_type;
    le32 backup_power_needed;  // in mW
    le32 backup_time;          // in ms
    le64 extended_cache_disabled_unit_map;
    le64 extended_cache_failure_map;  // the volumes that have lost cached data
    u8 reserved_281[8];
};
static_assert(offsetof(cache_status_reply, failed_batteries) == 208 &&
              offsetof(cache_status_reply, module_size) == 222);
static_assert(offsetof(cache_status_reply, extended_cache_disabled_unit_map) == 265 &&
              sizeof(cache_status_reply) == 289);

}  // namespace tarvo
