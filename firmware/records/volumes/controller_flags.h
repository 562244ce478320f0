// The flag words among the controller's parameters in the configuration record (`ris_controller`).
#pragma once
#include "firmware/base/flag_set.h"

namespace tarvo {

// `drive_cfg_flags`
using drive_cfg_bits = flag_set<struct drive_cfg_bits_tag, u8>;
constexpr drive_cfg_bits DRIVE_CFG_HONOUR_FUA{
    0x01};  // also: saved rebuild progress counts despite a drive's write cache
constexpr drive_cfg_bits DRIVE_CFG_WRITE_CACHE_ON = DRIVE_CFG_HONOUR_FUA;  // of every drive
constexpr drive_cfg_bits DRIVE_CFG_RETENTION_TEST{0x02};
constexpr drive_cfg_bits DRIVE_CFG_NO_ZONE_SKIPPING{0x08};
constexpr drive_cfg_bits DRIVE_CFG_SKIP_UNWRITTEN_ZONES{0x10};  // rather than only those never accessed
constexpr drive_cfg_bits DRIVE_CFG_WRITE_CACHE_OFF{0x20};
constexpr drive_cfg_bits DRIVE_CFG_FAIL_ON_PREDICTION{0x40};
constexpr drive_cfg_bits DRIVE_CFG_PREDICTIVE_SPARES{0x80};

// `misc_cfg_flags`
using misc_cfg_bits = flag_set<struct misc_cfg_bits_tag, u8>;
constexpr misc_cfg_bits MISC_CFG_DEGRADED_ROW_READS{0x08};
constexpr misc_cfg_bits MISC_CFG_REPORT_MIRROR_INCONSISTENCY{0x10};
constexpr misc_cfg_bits MISC_CFG_QUIET_PARITY_INCONSISTENCY{0x20};
constexpr misc_cfg_bits MISC_CFG_DOUBLE_BUFFER_MIRRORS{0x40};

// `more_cfg_flags`
using more_cfg_bits = flag_set<struct more_cfg_bits_tag, u32>;
constexpr more_cfg_bits MORE_CFG_MANUAL_REBUILD{0x04};

// `cache_flags`
using cache_flag_bits = flag_set<struct cache_flag_bits_tag, u8>;
constexpr cache_flag_bits CACHE_FLAG_CONFIGURED{0x01};
constexpr cache_flag_bits CACHE_FLAG_DISABLE_CODE_SAVED{0x02};
constexpr cache_flag_bits CACHE_FLAG_WAIT_FOR_CHARGE{0x04};

// `cache_cfg_flags`
using cache_cfg_bits = flag_set<struct cache_cfg_bits_tag, u8>;
constexpr cache_cfg_bits CACHE_CFG_WITHOUT_BACKUP_POWER{0x02};

// `import_flags`
using import_flag_bits = flag_set<struct import_flag_bits_tag, u8>;
constexpr import_flag_bits IMPORT_FLAGS_RAID6_RESCAN{0x07};

// `more_cache_cfg_flags`: no bit has a meaning here, and the word is carried along.
using more_cache_cfg_bits = flag_set<struct more_cache_cfg_bits_tag, u32>;

}  // namespace tarvo
