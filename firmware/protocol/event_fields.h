// The detail fields of an event record, by the kind of event. A "box" is a box's number on its port, and a "port" the
// two characters by which the host knows a connector.
#pragma once
#include "firmware/base/wire.h"
#include "firmware/protocol/volume_codes.h"

namespace tarvo {

struct event_port {
    char name[2];
};

// A drive or another device came or went, or lost a path.
struct hot_plug_fields {
    le16 drive;
    u8 configured;
    u8 spare;
    u8 narrow_drive;
    u8 bay;
    u8 box_index;
    u8 box;
    event_port port;
    u8 path;
};

// A box's power supplies, fans, temperature and door.
struct box_part_fields {
    le16 first;
    le16 second;
    le16 box_index;
    event_port port;
    u8 box;
    u8 fan;
};

struct enclosure_fields {
    u8 box_index;
    u8 box;
    event_port port;
    u8 first;
    u8 second;
    char upstream_connector[2];
    u8 wwn[8];
    le16 device;
    le16 parent;
    be32 identifier;
};

struct cache_status_fields {
    le16 disable_code;
    le32 status;
};

// Both ends of a link: the expander's, then that of what is attached to it.
struct expander_phy_fields {
    event_port port;
    u8 box_index;
    u8 box;
    u8 expander;  // its place in the box, from 1
    u8 phy;
    le16 attached;
    le32 first;
    le32 second;
    u8 reserved_16[8];
    u8 device_type;
    u8 expander_kind;
    u8 io_module;
    u8 connector_kind;
    u8 port_on_module;
    u8 reserved_29[3];

    u8 attached_wwn[8];
    u8 attached_type;
    u8 attached_expander_kind;
    u8 attached_box_index;
    u8 attached_box;
    u8 attached_io_module;
    u8 attached_connector_kind;
    u8 attached_bay;
};
static_assert(offsetof(expander_phy_fields, device_type) == 24 && sizeof(expander_phy_fields) == 47);

struct device_phy_fields {
    u8 device_type;
    event_port port;
    u8 box;
    u8 bay;
    u8 attached_type;
    u8 attached_box;
    u8 attached_bay;
};

struct cabling_fields {
    u8 box_index;
    u8 box;
    event_port port;
    u8 problem;
};

struct two_word_fields {
    le32 first;
    le32 second;
};

struct management_module_fields {
    event_port old_port;
    u8 reserved[2];
    le16 box;
    event_port port;
};

struct cable_fields {
    le16 connector;  // its signal group
    event_port port;
};

struct sensor_fields {
    le16 controller;
    le16 sensor;
    u8 index;
    u8 temperature;
    u8 limit;
};

struct power_mode_fields {
    le32 mode;
    le32 next_mode;
    le32 warning;
    le32 d_state;
    u8 p_rate;
};

struct drive_state_fields {
    le16 drive;
    u8 reason;
    u8 configured;
    u8 spare;
    u8 narrow_drive;
    u8 bay;
    u8 box_index;
    event_port port;
    u8 box;
};

struct drive_firmware_fields {
    char model[16];
    char least_revision[4];
};

struct drive_wear_fields {
    le16 drive;
    u8 bay;
    u8 box_index;
    event_port port;
    u8 box;
    u8 value;
    u8 is_percent;
};

struct volume_state_fields {
    le16 unit;
    volume_state_code old_state;
    volume_state_code new_state;
    spare_status_bits spare_status;
    u8 extra;
};

struct event_drive_place {
    u8 bay;
    u8 box_index;
    u8 box;
    event_port port;
};

struct rebuild_abort_fields {
    le16 unit;
    u8 drives[2][2];  // the failed and the other one, twice
    u8 reserved[4];
    event_drive_place failed;
    event_drive_place other;
};

struct fatal_error_fields {
    le16 unit;
    le32 narrow_block;
    le16 block_count;
    u8 opcode;
    u8 reserved;
    u8 drive;
    le64 block;
    u8 box_index;
    u8 box;
    event_port port;
    u8 bay;
};
static_assert(sizeof(fatal_error_fields) == 24);

// What a rebuild or a surface scan has found. The rebuild fills only the range.
struct block_range_fields {
    le16 unit;
    le64 block;
    le32 block_count;
    le16 drive;
    event_drive_place place;
    fault_tolerance_code fault_tolerance_mode;
};
static_assert(sizeof(block_range_fields) == 22);

struct lockup_fields {
    u8 code;
    le32 detail;
};

}  // namespace tarvo
