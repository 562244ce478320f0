// The codes that describe a volume: its state, the states of its members, its RAID level and its layout. They are
// stored on the drives and reported to the host, whose tools include this file too.
#pragma once
#include "firmware/base/codes.h"
#include "firmware/base/flag_set.h"

namespace tarvo {

enum class volume_state_code : u8 {
    VOL_OK = 0,
    VOL_FAILED = 1,
    VOL_UNUSED = 2,
    VOL_DEGRADED = 3,
    VOL_NEEDS_REBUILD = 4,
    VOL_REBUILDING = 5,
    VOL_WRONG_REPLACE = 6,
    VOL_LOOSE_CABLE = 7,
    VOL_OVERHEATING = 8,
    VOL_OVERHEATED = 9,
    VOL_EXPANDING = 10,
    VOL_NOT_AVAILABLE = 11,
    VOL_NEEDS_EXPAND = 12,
    VOL_SCSI_ID_CONFLICT = 13,
    VOL_EJECTED = 14,
    VOL_ERASING = 15,
    VOL_RESERVED = 16,
    VOL_NEEDS_PS_REBUILD = 17,
    VOL_RPI_ONGOING = 18,
    VOL_RPI_PENDING = 19,
    VOL_NEED_CRYPTO_KEY = 20,
    VOL_PLAINTEXT_LOCKOUT = 21,
    VOL_PLAINTEXT_CONVERTING = 22,
    VOL_DEK_REKEYING = 23,
    VOL_CIPHERTEXT_LOCKOUT = 24,
    VOL_PLAINTEXT_CONVERSION_QUEUED = 25,
    VOL_DEK_REKEY_QUEUED = 26,
    VOL_UNSUPPORTED = 27,  // only ever reported: this controller can't serve the layout
};
using enum volume_state_code;

inline constexpr const char *vol_state_ascii[] = {"OK",
                                                  "FAILED",
                                                  "UNUSED",
                                                  "DEGRADED",
                                                  "NEEDS_REBUILD",
                                                  "REBUILDING",
                                                  "WRONG_REPLACE",
                                                  "LOOSE_CABLE",
                                                  "OVERHEATING",
                                                  "OVERHEATED",
                                                  "EXPANDING",
                                                  "NOT_AVAILABLE",
                                                  "NEEDS_EXPAND",
                                                  "SCSI_ID_CONFLICT",
                                                  "EJECTED",
                                                  "ERASING",
                                                  "RESERVED",
                                                  "NEEDS_PS_REBUILD",
                                                  "RPI_ONGOING",
                                                  "RPI_PENDING",
                                                  "NEED_CRYPTO_KEY",
                                                  "PLAINTEXT_LOCKOUT",
                                                  "PLAINTEXT_CONVERTING",
                                                  "DEK_REKEYING",
                                                  "CIPHERTEXT_LOCKOUT",
                                                  "PLAINTEXT_CONVERSION_QUEUED",
                                                  "DEK_REKEY_QUEUED"};

constexpr const char *volume_state_ascii(volume_state_code state)
{
    return code_of(state) < count_of(vol_state_ascii) ? vol_state_ascii[code_of(state)] : "INVALID";
}

// What follows from a state.
using volume_attribute_bits = flag_set<struct volume_attribute_bits_tag, u8>;
constexpr volume_attribute_bits VOL_ATTR_CANNOT_FLUSH{0x10};
constexpr volume_attribute_bits VOL_ATTR_DROP_CACHED_DATA{0x20};
constexpr volume_attribute_bits VOL_ATTR_HIDDEN_FROM_BIOS{0x80};

constexpr volume_attribute_bits volume_state_attributes(volume_state_code state)
{
    switch (state) {
    case VOL_FAILED:
    case VOL_UNUSED:
    case VOL_EJECTED:
    case VOL_ERASING:
    case VOL_RPI_ONGOING:
    case VOL_RPI_PENDING:
        return VOL_ATTR_HIDDEN_FROM_BIOS | VOL_ATTR_CANNOT_FLUSH | VOL_ATTR_DROP_CACHED_DATA;
    case VOL_WRONG_REPLACE:
    case VOL_LOOSE_CABLE:
    case VOL_SCSI_ID_CONFLICT:
        return VOL_ATTR_HIDDEN_FROM_BIOS | VOL_ATTR_CANNOT_FLUSH;
    case VOL_NOT_AVAILABLE:
    case VOL_PLAINTEXT_LOCKOUT:
    case VOL_CIPHERTEXT_LOCKOUT:
        return VOL_ATTR_HIDDEN_FROM_BIOS;
    default:
        return {};
    }
}

// `drive_state`: what a drive is to one volume. An idle spare is MEMBER_REBUILD: it holds none of the data yet.
enum class member_state_code : u8 { MEMBER_OK = 0, MEMBER_FAILED = 1, MEMBER_REBUILD = 2, MEMBER_WRONG = 3 };
using enum member_state_code;

// `drive_status`: what a drive is to the whole configuration.
enum class drive_status_code : u8 {
    DRIVE_STATUS_NORMAL = 0,
    DRIVE_STATUS_MISSING = 1,
    DRIVE_STATUS_REPLACED = 2,
    DRIVE_STATUS_WRONG = 3,
};
using enum drive_status_code;

// `fault_tolerance_mode`. This one converts to a number by itself, since it indexes the tables of levels.
enum fault_tolerance_code : u8 {
    FT_RAID0 = 0,
    FT_RAID4 = 1,
    FT_RAID1 = 2,  // also 1+0
    FT_RAID5 = 3,
    FT_RAID51 = 4,
    FT_RAID6 = 5,
    FT_NWAY_MIRROR = 6,
};
constexpr unsigned FAULT_TOLERANCE_CODES = 8;

// `data_distribution_mode`
enum class distribution_code : u8 { DISTRIBUTION_DIRECT = 1, DISTRIBUTION_STRIPED = 2, DISTRIBUTION_PARITY_GROUPS = 7 };
using enum distribution_code;

// `drive_type_mix_allowance`: the drives that may serve a volume.
enum class drive_type_rule : u8 {
    DRIVE_RULE_NONE = 0,
    DRIVE_RULE_ANY = 1,
    DRIVE_RULE_SAS_HDD = 2,
    DRIVE_RULE_SATA_HDD = 3,
    DRIVE_RULE_SSD = 4,
    DRIVE_RULE_SAS_SSD = 5,
    DRIVE_RULE_SATA_SSD = 6,
    DRIVE_RULE_SAS = 7,
    DRIVE_RULE_SATA = 8,
};
using enum drive_type_rule;

// `spare_status`
using spare_status_bits = flag_set<struct spare_status_bits_tag, u8>;
constexpr spare_status_bits SPARE_ASSIGNED{0x01};
constexpr spare_status_bits SPARE_REBUILDING{0x02};
constexpr spare_status_bits SPARE_REBUILT{0x04};
constexpr spare_status_bits SPARE_FAILED{0x08};
constexpr spare_status_bits SPARE_ACTIVE{0x10};
constexpr spare_status_bits SPARE_AVAILABLE{0x20};
constexpr spare_status_bits SPARE_PREDICTIVE_REBUILDING{0x40};
constexpr spare_status_bits SPARE_PREDICTIVE_REBUILT{0x80};

// `unit_flags`
using unit_flag_bits = flag_set<struct unit_flag_bits_tag, u8>;
constexpr unit_flag_bits UNIT_REBUILD_READ_ERROR{0x01};   // the last rebuild was given up because its source failed
constexpr unit_flag_bits UNIT_REBUILD_WRITE_ERROR{0x02};  // ... because its target failed
constexpr unit_flag_bits UNIT_FAILED_BY_REPLACEMENT{0x04};
constexpr unit_flag_bits UNIT_EXPAND_SKIPPED_ZONES{0x08};
constexpr unit_flag_bits UNIT_REBUILD_SKIPPED_ZONES{0x10};
constexpr unit_flag_bits UNIT_EJECTED{0x40};
constexpr unit_flag_bits UNIT_ERASE_PENDING{0x80};  // only ever reported

// `more_unit_flags`
using more_unit_bits = flag_set<struct more_unit_bits_tag, u8>;
constexpr more_unit_bits UNIT_ROAMING_SPARES{0x01};
constexpr more_unit_bits UNIT_RAID_OFFLOAD{0x08};

// `miscellaneous_unit_flags`
using misc_unit_bits = flag_set<struct misc_unit_bits_tag, u32>;
constexpr misc_unit_bits UNIT_NOT_SUPPORTED{0x01};

// `bios_disable`
using bios_disable_bits = flag_set<struct bios_disable_bits_tag, u8>;
constexpr bios_disable_bits BIOS_DISABLED{0x01};
constexpr bios_disable_bits BIOS_HIDDEN_LUN{0x02};
constexpr bios_disable_bits BIOS_REMOVABLE{0x04};

// `redundant_path_flags`
using redundant_path_bits = flag_set<struct redundant_path_bits_tag, u8>;
constexpr redundant_path_bits PATHS_REDUNDANT{0x01};
constexpr redundant_path_bits PATHS_REDUNDANCY_LOST{0x02};
constexpr redundant_path_bits PATHS_LOSS_ACCEPTED{0x04};

// `unit_encryption_flags`
using unit_encryption_bits = flag_set<struct unit_encryption_bits_tag, u8>;
constexpr unit_encryption_bits CRYPT_ENCRYPTED{0x01};
constexpr unit_encryption_bits CRYPT_NEEDS_KEY{0x02};
constexpr unit_encryption_bits CRYPT_REKEY_QUEUED{0x04};
constexpr unit_encryption_bits CRYPT_REKEYING{0x08};
constexpr unit_encryption_bits CRYPT_CONVERSION_QUEUED{0x10};
constexpr unit_encryption_bits CRYPT_CONVERTING{0x20};

// `surface.control`, set by the host
using surface_control_bits = flag_set<struct surface_control_bits_tag, u8>;
constexpr surface_control_bits SURFACE_CHECK_ONLY{0x01};
constexpr surface_control_bits SURFACE_NO_REPAIR_ONCE_INITIALISED{0x02};
constexpr surface_control_bits SURFACE_NEVER_SCAN{0x04};
constexpr surface_control_bits SURFACE_REBUILD_BY_COPY{0x08};
constexpr surface_control_bits SURFACE_NO_ZONE_SKIPPING{0x10};
constexpr surface_control_bits SURFACE_READS_REFUSED{0x20};
constexpr surface_control_bits SURFACE_RESCAN_REQUESTED{0x40};
constexpr surface_control_bits SURFACE_WRITES_REFUSED{0x80};

// `surface.flags`, kept by the scan
using surface_flag_bits = flag_set<struct surface_flag_bits_tag, u8>;
constexpr surface_flag_bits SURFACE_INIT_COMPLETE{0x01};
constexpr surface_flag_bits SURFACE_INCONSISTENT{0x02};
constexpr surface_flag_bits SURFACE_RESCAN_INCONSISTENT{0x08};
constexpr surface_flag_bits SURFACE_UNREADABLE_BLOCKS{0x10};
constexpr surface_flag_bits SURFACE_UNREADABLE_THIS_PASS{0x20};
constexpr surface_flag_bits SURFACE_INIT_REQUIRED{0x40};
constexpr surface_flag_bits SURFACE_RPI_REQUESTED{0x80};

}  // namespace tarvo
