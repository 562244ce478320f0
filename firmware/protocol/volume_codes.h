// The codes that describe a volume: its state, the states of its members, its RAID level and its layout. They are
// stored on the drives and reported to the host, whose tools include this file too.
#pragma once
#include "platform/types.h"

namespace tarvo {

enum volume_state_code : u8 {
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

constexpr const char *volume_state_ascii(u32 state)
{
    return state < count_of(vol_state_ascii) ? vol_state_ascii[state] : "INVALID";
}

// What follows from a state.
constexpr u8 VOL_ATTR_CANNOT_FLUSH = 0x10;
constexpr u8 VOL_ATTR_DROP_CACHED_DATA = 0x20;
constexpr u8 VOL_ATTR_HIDDEN_FROM_BIOS = 0x80;

constexpr u8 volume_state_attributes(u32 state)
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
        return 0;
    }
}

// `drive_state`: what a drive is to one volume. An idle spare is MEMBER_REBUILD: it holds none of the data yet.
enum member_state_code : u8 { MEMBER_OK = 0, MEMBER_FAILED = 1, MEMBER_REBUILD = 2, MEMBER_WRONG = 3 };

// `drive_status`: what a drive is to the whole configuration.
enum drive_status_code : u8 {
    DRIVE_STATUS_NORMAL = 0,
    DRIVE_STATUS_MISSING = 1,
    DRIVE_STATUS_REPLACED = 2,
    DRIVE_STATUS_WRONG = 3,
};

// `fault_tolerance_mode`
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
enum distribution_code : u8 { DISTRIBUTION_DIRECT = 1, DISTRIBUTION_STRIPED = 2, DISTRIBUTION_PARITY_GROUPS = 7 };

// `drive_type_mix_allowance`: the drives that may serve a volume.
enum drive_type_rule : u8 {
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

// `spare_status`
constexpr u8 SPARE_ASSIGNED = 0x01;
constexpr u8 SPARE_REBUILDING = 0x02;
constexpr u8 SPARE_REBUILT = 0x04;
constexpr u8 SPARE_FAILED = 0x08;
constexpr u8 SPARE_ACTIVE = 0x10;
constexpr u8 SPARE_AVAILABLE = 0x20;
constexpr u8 SPARE_PREDICTIVE_REBUILDING = 0x40;
constexpr u8 SPARE_PREDICTIVE_REBUILT = 0x80;

// `unit_flags`
constexpr u8 UNIT_REBUILD_READ_ERROR = 0x01;   // the last rebuild was given up because its source failed
constexpr u8 UNIT_REBUILD_WRITE_ERROR = 0x02;  // ... because its target failed
constexpr u8 UNIT_FAILED_BY_REPLACEMENT = 0x04;
constexpr u8 UNIT_EXPAND_SKIPPED_ZONES = 0x08;
constexpr u8 UNIT_REBUILD_SKIPPED_ZONES = 0x10;
constexpr u8 UNIT_EJECTED = 0x40;
constexpr u8 UNIT_ERASE_PENDING = 0x80;  // only ever reported

// `more_unit_flags`
constexpr u8 UNIT_ROAMING_SPARES = 0x01;
constexpr u8 UNIT_RAID_OFFLOAD = 0x08;

// `miscellaneous_unit_flags`
constexpr u32 UNIT_NOT_SUPPORTED = 0x01;

// `bios_disable`
constexpr u8 BIOS_DISABLED = 0x01;
constexpr u8 BIOS_HIDDEN_LUN = 0x02;
constexpr u8 BIOS_REMOVABLE = 0x04;

// `redundant_path_flags`
constexpr u8 PATHS_REDUNDANT = 0x01;
constexpr u8 PATHS_REDUNDANCY_LOST = 0x02;
constexpr u8 PATHS_LOSS_ACCEPTED = 0x04;

// `unit_encryption_flags`
constexpr u8 CRYPT_ENCRYPTED = 0x01;
constexpr u8 CRYPT_NEEDS_KEY = 0x02;
constexpr u8 CRYPT_REKEY_QUEUED = 0x04;
constexpr u8 CRYPT_REKEYING = 0x08;
constexpr u8 CRYPT_CONVERSION_QUEUED = 0x10;
constexpr u8 CRYPT_CONVERTING = 0x20;

// `surface.control`, set by the host
constexpr u8 SURFACE_CHECK_ONLY = 0x01;
constexpr u8 SURFACE_NO_REPAIR_ONCE_INITIALISED = 0x02;
constexpr u8 SURFACE_NEVER_SCAN = 0x04;
constexpr u8 SURFACE_REBUILD_BY_COPY = 0x08;
constexpr u8 SURFACE_NO_ZONE_SKIPPING = 0x10;
constexpr u8 SURFACE_READS_REFUSED = 0x20;
constexpr u8 SURFACE_RESCAN_REQUESTED = 0x40;
constexpr u8 SURFACE_WRITES_REFUSED = 0x80;

// `surface.flags`, kept by the scan
constexpr u8 SURFACE_INIT_COMPLETE = 0x01;
constexpr u8 SURFACE_INCONSISTENT = 0x02;
constexpr u8 SURFACE_RESCAN_INCONSISTENT = 0x08;
constexpr u8 SURFACE_UNREADABLE_BLOCKS = 0x10;
constexpr u8 SURFACE_UNREADABLE_THIS_PASS = 0x20;
constexpr u8 SURFACE_INIT_REQUIRED = 0x40;
constexpr u8 SURFACE_RPI_REQUESTED = 0x80;

}  // namespace tarvo
