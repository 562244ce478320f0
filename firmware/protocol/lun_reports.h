// The replies of REPORT LUNS and REPORT PHYSICAL LUNS, as the host reads them.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

// Byte 1 of REPORT LUNS.
constexpr u8 REPORT_LOGICAL_EXTENDED = 0x01;
constexpr u8 REPORT_LOGICAL_ECHOED = 0x10;

// The low bits of byte 1 of REPORT PHYSICAL LUNS.
enum report_physical_form : u8 {
    REPORT_PHYSICAL_PLAIN = 0,
    REPORT_PHYSICAL_NODE_IDS = 1,
    REPORT_PHYSICAL_DETAILS = 2,
    REPORT_PHYSICAL_TOPOLOGY = 3,
};
constexpr u8 REPORT_PHYSICAL_FORM_MASK = 0x07;

// The entries follow it.
struct lun_list_header {
    be32 list_length;
    u8 flags;
    u8 reserved[3];
};
static_assert(sizeof(lun_list_header) == 8);

enum lun_addressing_mode : u8 { LUN_MODE_PERIPHERAL = 0, LUN_MODE_VOLUME = 1, LUN_MODE_MASKED = 3 };
constexpr unsigned LUN_MODE_SHIFT = 6;
constexpr u8 LUN_NAMES_PATH = 0x80;

// An entry of the plain lists, and the start of every extended one.
struct reported_lun {
    u8 unit;
    u8 reserved[2];
    u8 mode;  // shifted by LUN_MODE_SHIFT
    u8 lun;
    u8 path;  // with LUN_NAMES_PATH
    u8 target;
    u8 bus;
};
static_assert(sizeof(reported_lun) == 8);

struct extended_logical_lun {
    reported_lun address;
    u8 unique_id[16];
};

struct physical_lun_node_ids {
    reported_lun address;
    u8 node_id[8];
    u8 wwid[8];
};

// `device_flags`.
constexpr u8 LUN_DEVICE_NON_DISK = 0x01;
constexpr u8 LUN_DEVICE_FLAGS_VALID = 0x02;
constexpr u8 LUN_DEVICE_UNCONFIGURED = 0x04;
constexpr u8 LUN_DEVICE_ACCELERATED = 0x08;

struct physical_lun_details {
    reported_lun address;
    u8 wwid[8];
    u8 device_type;
    u8 device_flags;
    u8 lun_count;
    u8 path_map;
    le32 handle;
};
static_assert(sizeof(extended_logical_lun) == 24 && sizeof(physical_lun_node_ids) == 24 &&
              sizeof(physical_lun_details) == 24);

}  // namespace tarvo
