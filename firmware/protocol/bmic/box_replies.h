// The replies that describe the boxes, their backplanes, and the board with its connectors.
#pragma once
#include "firmware/protocol/devices/backplane.h"
#include "firmware/protocol/devices/cable.h"

namespace tarvo {

// ---- SENSE_BUS_PARAMS: one box.

enum box_status_bits : u16 {
    BOX_STATUS_EXTERNAL = 0x0001,
    BOX_STATUS_INTERNAL = 0x0002,
    BOX_STATUS_SEP_FEATURE_1 = 0x0100,
    BOX_STATUS_SEP_FEATURE_2 = 0x0200,
    BOX_STATUS_IO_MODULE_ERRORS = 0x0400,
    BOX_STATUS_NO_LINK_ON_SECOND_MODULE = 0x1000,
    BOX_STATUS_RESERVED = 0x2000,
    BOX_STATUS_MODULES_ON_ONE_CONNECTOR = 0x4000,
    BOX_STATUS_NO_SEP = 0x8000,
};

enum box_fan_bits : u8 { BOX_FANS_DEGRADED = 0x01, BOX_FANS_FAILED = 0x02 };
enum box_trait_bits : u8 { BOX_TRAIT_NO_BAYS = 0x40, BOX_TRAIT_REDUNDANT_MODULES = 0x80 };

constexpr unsigned BOX_REPLY_PATHS = 8;  // those of both I/O modules

struct box_reply {
    u8 inquiry[36];
    u8 inquiry_valid;
    u8 reserved_025[4];
    le16 first_hot_plug_counts[32];
    u8 box_on_port;
    u8 reserved_06A;
    u8 alarm_status;
    u8 temp_status;
    u8 valid_alarm_bits;
    le16 alarm_count;
    le16 specific_alarm_counts[8];
    le16 status;
    u8 pci_revision;
    u8 fan_status;
    u8 more_inquiry[24];
    u8 additional_inquiry[40];
    le32 pci_device_id;
    u8 reserved_0C8[14];
    char connector[2];
    le32 device_map;  // what is there
    u8 reserved_0DC[12];
    le32 bay_map;  // the drive indexes that belong to the box
    u8 reserved_0EC[12];
    le32 third_map;  // the same
    u8 reserved_0FC[13];
    u8 traits;
    u8 bay_count;
    u8 num_expanders;
    char serial_number[40];
    u8 reserved_134[16];
    u8 num_seps;
    u8 protocol;
    u8 reserved_146[15];
    le16 sep_index;
    u8 reserved_157[30];
    le16 expander_index[16];
    le16 extended_map_offset[3];
    u8 format;
    le32 length;
    u8 reserved_1A0[2];
    le16 map_entries;
    u8 io_module_present_map;
    u8 active_io_module;
    u8 io_module_failed_map;
    u8 paths_present;
    u8 paths_failed;
    u8 active_path;
    char path_connector[BOX_REPLY_PATHS][2];
    u8 path_box_on_port[BOX_REPLY_PATHS];
    u8 reserved_1C2[32];
    le32 extension_offset;
    le16 hot_plug_counts[256];
    u8 reserved_3E6[60];
    le32 io_module_err_map;
    struct {
        le32 expander;
        le32 flags;
    } expander_errors[2][8];  // of the modules that are present, one after the other
    u8 pic_application_version;
    u8 pic_bootloader_version;
    u8 pic_type;
    u8 pic_in_bootloader;
    char pic_product[16];
    char path_connector_name[BOX_REPLY_PATHS][8];
    le32 extended_map[3];  // the three maps again
};
static_assert(sizeof(box_reply) == 0x506);
static_assert(offsetof(box_reply, box_on_port) == 0x069 && offsetof(box_reply, status) == 0x080);
static_assert(offsetof(box_reply, connector) == 0x0D6 && offsetof(box_reply, bay_count) == 0x10A);
static_assert(offsetof(box_reply, protocol) == 0x145 && offsetof(box_reply, expander_index) == 0x175);
static_assert(offsetof(box_reply, io_module_present_map) == 0x1A4 && offsetof(box_reply, hot_plug_counts) == 0x1E6);
static_assert(offsetof(box_reply, pic_application_version) == 0x4A6 && offsetof(box_reply, extended_map) == 0x4FA);

// ---- GET_BP_INVENTORY.

enum backplane_attachment : u8 { BACKPLANE_ON_I2C = 0x01, BACKPLANE_IN_SHELF = 0x81 };

struct backplane_inventory_entry {
    backplane_attachment kind;
    u8 address;  // of its NVRAM
    u8 reserved;
    u8 box_number;
    u8 sep_address[8];
    backplane_nvram image;
};

struct backplane_inventory_reply {
    u8 version;
    u8 reserved;
    le16 length;  // up to the end of the last entry in use
    backplane_inventory_entry entry[14];
};
static_assert(sizeof(backplane_inventory_reply) == 1964);

// ---- SENSE_SUBSYS: the board. Its tables have the internal connectors in the first half.

constexpr unsigned SUBSYSTEM_CONNECTORS = 16;

struct subsystem_reply {
    u8 reserved_000;
    u8 pcie_ssc_requirements;
    u8 reserved_002[2];
    char host_serial_number[16];
    u8 reserved_014[16];
    u8 wwid[8];
    char board_serial_number[15];
    u8 reserved_03B[17];
    char cache_serial_number[15];
    u8 reserved_05B[115];
    u8 bootloader_revision;
    u8 platform_id;
    u8 platform_image_format;
    u8 platform_image_revision;
    u8 reserved_0D2[282];
    u8 internal_connectors;
    u8 external_connectors;
    u8 reserved_1EE[2];
    struct {
        le64 phy_map;
        char name[2];
        u8 reserved[2];
    } connector[SUBSYSTEM_CONNECTORS];
    u8 reserved_2B0[16];
    le32 length;
    struct {
        be64 sas_address;
        u8 id;
        u8 mode;
        u8 reserved[22];
    } connector_detail[SUBSYSTEM_CONNECTORS];
    u8 board_temperature;
    u8 cache_module_temperature;
    u8 capacitor_temperature;
    u8 reserved_4C7;
    char port_layer_revision[16];
    char option_rom_revision[16];
    le16 cache_data_width;
    le16 cache_transfer_rate;
    host_cable_record cable[SUBSYSTEM_CONNECTORS / 2];
    le32 total_power;  // all ones when it isn't known
    char connector_name[SUBSYSTEM_CONNECTORS][8];
};
static_assert(sizeof(subsystem_reply) == 0x6B0);
static_assert(offsetof(subsystem_reply, bootloader_revision) == 0x0CE && offsetof(subsystem_reply, connector) == 0x1F0);
static_assert(offsetof(subsystem_reply, board_temperature) == 0x4C4 && offsetof(subsystem_reply, cable) == 0x4EC);

}  // namespace tarvo
