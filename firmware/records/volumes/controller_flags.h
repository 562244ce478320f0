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
constexpr drive_cfg_bits DRIVE_CFG_EXPAND_EVERY_ZONE{0x04};
constexpr drive_cfg_bits DRIVE_CFG_NO_ZONE_SKIPPING{0x08};      // in a rebuild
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
constexpr cache_flag_bits CACHE_FLAG_TABLES_DESPITE_CODE{0x08};  // the start builds the line tables all the same

// `cache_cfg_flags`
using cache_cfg_bits = flag_set<struct cache_cfg_bits_tag, u8>;
constexpr cache_cfg_bits CACHE_CFG_WITHOUT_BACKUP_POWER{0x02};
constexpr cache_cfg_bits CACHE_CFG_POST_LONG_WRITES{0x04};  // also where the buses are slower than the drives
constexpr cache_cfg_bits CACHE_CFG_NEVER_WAIT_FOR_LINES{0x08};
constexpr cache_cfg_bits CACHE_CFG_DEEP_READ_AHEAD_UNDER_LOAD{0x10};
constexpr cache_cfg_bits CACHE_CFG_NO_DIRECT_PARITY_WRITES{0x20};
constexpr cache_cfg_bits CACHE_CFG_DIRECT_PARITY_WRITES{0x40};
constexpr cache_cfg_bits CACHE_CFG_POST_ONLY_STREAMS{0x80};

// `import_flags`
using import_flag_bits = flag_set<struct import_flag_bits_tag, u8>;
constexpr import_flag_bits IMPORT_FLAGS_RAID6_RESCAN{0x07};

// `more_cache_cfg_flags`, which tune the flushing.
using more_cache_cfg_bits = flag_set<struct more_cache_cfg_bits_tag, u32>;
constexpr more_cache_cfg_bits FLUSH_NO_RETURN_AFTER_WRITE{0x0001};  // the sweep doesn't go back to a half-flushed line
constexpr more_cache_cfg_bits FLUSH_RETURN_AFTER_READ{0x0002};
constexpr more_cache_cfg_bits FLUSH_DESPITE_BUSY_DRIVES{0x0004};
constexpr more_cache_cfg_bits FLUSH_AVOID_LOCKED_STRIPES{0x0008};  // on every volume
constexpr more_cache_cfg_bits FLUSH_STOP_BEFORE_FRAGMENTS{0x0010};
constexpr more_cache_cfg_bits FLUSH_YOUNG_LINES{0x0020};
constexpr more_cache_cfg_bits FLUSH_IN_ARRIVAL_ORDER{0x0040};
constexpr more_cache_cfg_bits FLUSH_NO_HOST_THROTTLE{0x0080};
constexpr more_cache_cfg_bits FLUSH_SWEEP_BY_LINES{0x0100};  // rather than by whole spans
constexpr more_cache_cfg_bits FLUSH_ONLY_ON_DEMAND{0x0400};
constexpr more_cache_cfg_bits FLUSH_NO_READS{0x0800};
constexpr more_cache_cfg_bits FLUSH_FIXED_SHARES{0x1000};  // `vol_max_write_cache_lines` stays as it is
constexpr more_cache_cfg_bits FLUSH_NO_WIDENING{0x2000};
constexpr more_cache_cfg_bits FLUSH_IGNORE_LOCKED_STRIPES{0x4000};

}  // namespace tarvo
