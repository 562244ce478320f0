// By this the firmware and the host's tools know a copy of the configuration record on a drive, and the volumes in it.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/wire.h"
#include "firmware/protocol/volume_codes.h"

namespace tarvo {

inline constexpr char ris_signature[] = "QVVX_RIS";
constexpr unsigned RIS_SIGNATURE_OFFSET = 8;

// The first copy's place in the last METADATA_BLOCKS of a drive, and its length.
constexpr u32 METADATA_RIS = 2048;
constexpr unsigned RIS_BLOCKS = 676;

// `logical::cfg` in its stored form, which has the spare map behind the first 128 drive states. There are MAX_UNITS of
// these, one behind the other.
constexpr unsigned RIS_VOLUMES_OFFSET = 28808;
struct ris_volume {
    u8 reserved_0[176];
    member_state_code drive_state[128];
    u8 reserved_304[136];
    be16 old_image_map[2];
    u8 reserved_444[144];
    u8 identifier[16];
    u8 reserved_604[308];
    be32 writing;  // the number under which the volume was written last: see `is_written_later`
    le32 age[14];  // the sets of drives that have served the volume, the latest first, and 0 where there were no more
    u8 reserved_972[1108];
};

// The firmware makes these numbers in `renew_writing` (volumes/ris/lineage.cpp). Bits 16 to 30 count, and begin anew.
// The lower ones differ where two controllers have counted on from one number: then neither knows the other's writes,
// and each counts as later.
constexpr bool is_written_later(u32 writing, u32 other)
{
    constexpr u32 COUNT_MASK = 0x7FFF;
    return writing != other && (((writing >> 16) - (other >> 16)) & COUNT_MASK) <= COUNT_MASK / 2;
}

}  // namespace tarvo
