// By this the firmware and the host's tools know a copy of the configuration record on a drive, and the volumes in it.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/wire.h"

namespace tarvo {

inline constexpr char ris_signature[] = "QVVX_RIS";
constexpr unsigned RIS_SIGNATURE_OFFSET = 8;

// The first copy's place in the last METADATA_BLOCKS of a drive, and its length.
constexpr u32 METADATA_RIS = 2048;
constexpr unsigned RIS_BLOCKS = 676;

// `logical::cfg` from its `page_83_data` on. There are MAX_UNITS of these, one behind the other.
constexpr unsigned RIS_VOLUMES_OFFSET = 29396;
struct ris_volume {
    u8 identifier[16];
    u8 reserved_16[312];
    le32 age[14];  // the sets of drives that have served the volume, the latest first, and 0 behind the first
    u8 reserved_384[1696];
};

}  // namespace tarvo
