// How far the load of the configuration has come, and what it has found wrong.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// What the load has to tell the host's tools, which read it with ID_CONTROLLER.
extern shared<u8> swapped_cables;
constexpr u8 IMPORT_INVALID_CABLING = 0x01;
constexpr u8 IMPORT_DRIVES_MOVED = 0x02;
constexpr u8 IMPORT_CONFIG_REJECTED = 0x04;
constexpr u8 IMPORT_VOLUME_ADDED = 0x10;
constexpr u8 IMPORT_TOO_MANY_VOLUMES = 0x20;
constexpr u8 IMPORT_BAD_DRIVE_INDEX = 0x40;
constexpr u8 IMPORT_UNSUPPORTED_RECORD = 0x80;

extern shared<u8> more_swapped_cables;
constexpr u8 IMPORT_SPARE_UNRESOLVED = 0x01;

extern shared<u32> yet_more_swapped_cables;
constexpr u32 IMPORT_RECORD_HAS_TOO_MANY_UNITS = 0x08;
constexpr u32 IMPORT_RECORD_HAS_TOO_MANY_DRIVES = 0x40;
constexpr u32 IMPORT_OUT_OF_MEMORY = 0x800;

// Until it is set, a drive's failure doesn't save the record.
extern shared<bool> ris_load_complete;

// While it is set, a volume that lost data stays FAILED although replacements for its drives are there. The commands
// that bring such a volume back clear it for a moment, under the global lock.
extern shared<bool> latch_failed_drives;

}  // namespace tarvo
