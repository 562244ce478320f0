// What the load of the configuration has to tell the host's tools, which read it with ID_CTLR.
#pragma once
#include "platform/types.h"

namespace tarvo {

// swapped_cables
constexpr u8 IMPORT_INVALID_CABLING = 0x01;
constexpr u8 IMPORT_DRIVES_MOVED = 0x02;
constexpr u8 IMPORT_CONFIG_REJECTED = 0x04;
constexpr u8 IMPORT_VOLUME_ADDED = 0x10;
constexpr u8 IMPORT_TOO_MANY_VOLUMES = 0x20;
constexpr u8 IMPORT_BAD_DRIVE_INDEX = 0x40;
constexpr u8 IMPORT_UNSUPPORTED_RECORD = 0x80;

// more_swapped_cables
constexpr u8 IMPORT_SPARE_UNRESOLVED = 0x01;

// yet_more_swapped_cables
constexpr u32 IMPORT_RECORD_HAS_TOO_MANY_UNITS = 0x08;
constexpr u32 IMPORT_RECORD_HAS_TOO_MANY_DRIVES = 0x40;
constexpr u32 IMPORT_OUT_OF_MEMORY = 0x800;

}  // namespace tarvo
