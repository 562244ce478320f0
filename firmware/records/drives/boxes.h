// The boxes that drives sit in: backplanes on the internal connectors, and enclosures behind expanders.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/shared.h"

namespace tarvo {

constexpr unsigned MAX_BOXES = 16;

// A drive's `box_index` when it is in none. Every index from MAX_BOXES up means the same.
constexpr u8 NO_BOX = 255;

constexpr unsigned MAX_BOX_EXPANDERS = 16;
constexpr unsigned MAX_MODULE_EXPANDERS = 8;
constexpr unsigned MAX_IO_MODULES = 2;
constexpr u8 NO_IO_MODULE = 2;
constexpr u16 I2C_BOX_SEP_INDEX = 28;
constexpr u16 NO_SEP_INDEX = 29;

enum box_protocol : u8 {
    BOX_UNMANAGED = 0,
    BOX_SES = 3,
    BOX_I2C_CARRIERS = 4,
    BOX_I2C_BACKPLANE_CONTROLLER = 5,
};

using box_flags = flag_set<struct box_flags_tag, u16>;
constexpr box_flags BOX_TEMPERATURE_ALARM{0x0001};
constexpr box_flags BOX_DRIVE_OVERHEATED{0x0002};
constexpr box_flags BOX_HAS_REDUNDANT_MODULES{0x0004};
constexpr box_flags BOX_WITHOUT_BAYS{0x0040};
constexpr box_flags BOX_IO_MODULE_ERRORS{0x0080};
constexpr box_flags BOX_IO_MODULE_LOSS_LOGGED{0x0100};
constexpr box_flags BOX_IO_MODULE_CHANGE_PENDING{0x0200};

// The `sep_mode` in which the host may address the enclosure processor.
constexpr u8 SEP_MODE_HOST_VISIBLE = 1;

using expander_error_flags = flag_set<struct expander_error_flags_tag, u32>;
constexpr expander_error_flags EXPANDER_HAS_ERRORS{0x1};

struct expander_err_info {
    u32 exp_dev_index;
    expander_error_flags flags;
};

struct enclosure_io_module {
    u64 wwn_id;
    u8 state;
    char connector_name[8];
    u16 parent_dev_index;
    u16 sep_index;
    u16 module_exp_dev_index[MAX_MODULE_EXPANDERS];  // nearest to the controller first
    expander_err_info exp_err_info[MAX_MODULE_EXPANDERS];
    u8 fatal_cmd_errors;
};

struct box_record {
    u8 present;
    u8 external;
    u8 bay_count;
    box_protocol protocol;
    u64 drive_present_map;
    u64 drive_installed_map;
    u8 internal_connector;
    u8 type;
    char connector_name[8];
    u8 num_enclosure_elem;
    u8 num_seps;
    u8 num_power_supplies;
    u8 num_fans;
    u8 num_temp_sensors;
    u8 num_expanders;
    u16 drive;             // the device index of the active enclosure processor
    u16 *bay_hotplug_cnt;  // `bay_count` counters, or null
    u8 box_on_port;
    u8 first_bay_index;
    u8 num_drive_entries;
    u8 first_bay_phy_index;
    shared_flags<box_flags> flags;
    u16 exp_dev_index[MAX_BOX_EXPANDERS];  // 0 is a free slot
    enclosure_io_module io_module[MAX_IO_MODULES];
    u8 io_module_present_map;
    u8 num_io_module;
    u8 active_io_module;
    u8 io_module_failed_map;
    u32 io_module_err_map;
    u16 num_hops;
    u16 i2c_drive_bp_id;
    u8 i2c_box_phy_rate;
    u32 ghost_bandwidth;
    u8 sep_mode;
};

// The last record is never a box: it stands for "unknown".
extern box_record sas_enclosure[MAX_BOXES + 1];

// The number of the device's box on its port, 0 for none. A path above 3 means the active one.
u8 get_box_number_for_device(u32 device, u32 path);

// 0, 1 or NO_IO_MODULE.
u32 get_io_module_index_of_exp(u32 box, u32 expander);

// The number of boxes that are present. `summary` may be null.
struct box_summary;
u32 total_number_of_enclosures(box_summary *summary = nullptr);

// What has happened to a device, for the hot-plug hooks of the enclosures and backplanes.
enum enclosure_change : u32 { ENCLOSURE_DEVICE_REMOVED = 1, ENCLOSURE_DEVICE_ADDED = 2, ENCLOSURE_DEVICE_FAILED = 3 };

bool is_switch_exp_upstream(u32 device);

// The name of the switch connector above the device, else that of the board's connector; null when there is neither.
const char *get_switch_connector_name(u32 device, u32 connector);

}  // namespace tarvo
