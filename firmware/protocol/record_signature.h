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

// `ris_disk::device`: what the record knows of each drive.
constexpr unsigned RIS_DEVICES_OFFSET = 16416;
struct ris_stored_device {
    char serial_number[20];
    u8 reserved_20[8];
};

// `logical::cfg` in its stored form, which has the spare map behind the first 128 drive states. There are MAX_UNITS of
// these, one behind the other.
constexpr unsigned RIS_VOLUMES_OFFSET = 28808;
struct ris_volume {
    u8 reserved_0[9];
    u8 physical_drive_count;
    u8 reserved_10;
    fault_tolerance_code fault_tolerance_mode;
    u8 reserved_12[4];
    u8 drive_map[128];
    u8 reserved_144[32];
    member_state_code drive_state[128];
    u8 spare_map[128];
    u8 reserved_432[4];
    be16 catching_up_map[2];
    be16 old_image_map[2];
    u8 reserved_444[144];
    u8 identifier[16];
    u8 reserved_604[1476];
};

}  // namespace tarvo
