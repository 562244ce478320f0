// The boxes that drives sit in: backplanes on the internal connectors, and enclosures behind expanders.
//
// A record changes under the global lock, and what its pointers lead to is used only under it. The shared fields are
// also read without it, by the background task's chores and by the management commands.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/devices/backplane.h"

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
constexpr box_flags BOX_SEP_FEATURE_1{0x0010};  // two bits of the processor's inquiry data, only passed on to the host
constexpr box_flags BOX_SEP_FEATURE_2{0x0020};
constexpr box_flags BOX_WITHOUT_BAYS{0x0040};
constexpr box_flags BOX_IO_MODULE_ERRORS{0x0080};
constexpr box_flags BOX_IO_MODULE_LOSS_LOGGED{0x0100};
constexpr box_flags BOX_IO_MODULE_CHANGE_PENDING{0x0200};
constexpr box_flags BOX_NO_LINK_ON_SECOND_MODULE{0x0400};  // a drive has no link, and only I/O module 1 is there
constexpr box_flags BOX_MODULES_ON_ONE_CONNECTOR{0x0800};
constexpr box_flags BOX_RESERVED_FOR_HOST{0x1000};
constexpr box_flags BOX_UNLISTED_MODEL{0x8000};

// A box of this `type` has 35 bays, and power supplies to spare.
constexpr u8 BOX_TYPE_35_BAYS = 0x40;

// The `sep_mode` in which the host may address the enclosure processor.
constexpr u8 SEP_MODE_HOST_VISIBLE = 1;
constexpr u8 SEP_MODE_CONTROLLER = 2;

using expander_error_flags = flag_set<struct expander_error_flags_tag, u32>;
constexpr expander_error_flags EXPANDER_HAS_ERRORS{0x1};

struct expander_err_info {
    u32 exp_dev_index;
    expander_error_flags flags;
};

// A diagnostic page in the general heap, which the module's record owns.
struct ses_page {
    u8 *bytes;
    u32 size;  // as allocated, whatever the page says of itself
};

// The status and the control page have room for every element that the configuration lists.
struct ses_config_pages {
    ses_page ses_config_page;
    ses_page ses_status_page;
    ses_page ses_add_status_page;
    ses_page ses_control_page;  // the slots, as they were last sent
};

enum io_module_state : u8 { IO_MODULE_IN_SERVICE = 0, IO_MODULE_REMOVED = 1, IO_MODULE_FAILED_OVER = 4 };

struct enclosure_io_module {
    u64 wwn_id;
    io_module_state state;
    char connector_name[8];
    u16 parent_dev_index;
    shared<u16> sep_index;
    u16 module_exp_dev_index[MAX_MODULE_EXPANDERS];  // nearest to the controller first
    expander_err_info exp_err_info[MAX_MODULE_EXPANDERS];
    ses_config_pages ses_pages;
    shared<u8> fatal_cmd_errors;
};

// `alarm_status`, and but for the last also `valid_alarm_bits`.
using box_alarms = flag_set<struct box_alarms_tag, u8>;
constexpr box_alarms ALARM_FANS{0x01};  // all have failed
constexpr box_alarms ALARM_TEMPERATURE{0x02};
constexpr box_alarms ALARM_POWER{0x08};
constexpr box_alarms ALARM_SOME_FANS{0x10};

using box_temperature = flag_set<struct box_temperature_tag, u8>;
constexpr box_temperature TEMPERATURE_WARNING{0x01};
constexpr box_temperature TEMPERATURE_CRITICAL{0x02};

enum alarm_counter : unsigned { COUNT_FAN_ALARMS = 0, COUNT_TEMPERATURE_ALARMS = 1, COUNT_POWER_ALARMS = 3 };

struct sas_local_alarm_data {
    box_alarms alarm_status;
    box_temperature temp_status;
    box_alarms valid_alarm_bits;
    u16 alarm_count;
    u16 specific_alarm_counts[8];

    void count(alarm_counter kind)
    {
        specific_alarm_counts[kind]++;
        alarm_count++;
    }
};
static_assert(sizeof(sas_local_alarm_data) == 22);

// A backplane behind an expander, as its enclosure processor has read it.
struct backplane_inventory {
    u8 slot_byte;
    u8 box_number;
    u8 sep_address[8];
    backplane_nvram image;
    backplane_inventory *next;
};

struct box_record {
    shared<u8> present;
    shared<u8> external;
    shared<u8> bay_count;
    shared<box_protocol> protocol;

    // A bit for each slot, the first in bit 0. In a backplane `i2c_detected_map` has one for each drive index instead.
    shared<u64> drive_present_map;
    shared<u64> drive_installed_map;
    shared<u64> i2c_detected_map;  // seated, but without a link

    u8 internal_connector;
    u8 type;
    char connector_name[8];
    u8 num_enclosure_elem;
    u8 num_seps;
    u8 num_power_supplies;
    u8 num_fans;
    u8 num_temp_sensors;
    u8 num_expanders;
    shared<u16> drive;              // the device index of the active enclosure processor
    u16 *bay_hotplug_cnt;           // at least `bay_count` counters, or null
    u8 control_page_update_needed;  // even if it is what was last sent
    shared<bool> leds_lost;         // they may show anything: they are left alone until the next minute's check
    shared<u8> box_on_port;
    u8 debug_enable;
    shared<u8> first_bay_index;
    u8 num_drive_entries;
    u8 first_bay_phy_index;
    shared_flags<box_flags> flags;
    u16 exp_dev_index[MAX_BOX_EXPANDERS];  // 0 is a free slot
    sas_local_alarm_data *alarm_data;      // or null
    enclosure_io_module io_module[MAX_IO_MODULES];
    shared<u8> io_module_present_map;
    u8 num_io_module;
    shared<u8> active_io_module;
    u8 io_module_failed_map;
    u32 io_module_err_map;
    u16 num_hops;
    u8 group_id;
    u8 second_group_phy_index;
    u16 i2c_drive_bp_id;
    backplane_inventory *quorin_bp_inventory_head;  // the newest first
    shared<u8> tully_pic_application_firmware_version;
    u8 tully_pic_bootloader_firmware_version;
    u8 tully_pic_type;
    shared<u8> tully_pic_in_bootloader;
    char tully_pic_product_string[16];
    shared<u8> i2c_box_phy_rate;
    u32 ghost_bandwidth;
    u8 supported_pages_info[260];
    u8 qv_ses_2_sep_supported;
    u32 ps_outstanding_alarm_bits;  // the power supplies that have failed or were pulled
    shared<u8> sep_mode;

    bool is_backplane() const { return protocol == BOX_I2C_CARRIERS || protocol == BOX_I2C_BACKPLANE_CONTROLLER; }
    bool has_io_module(u32 module) const { return module < MAX_IO_MODULES && (io_module_present_map >> module & 1); }

    // Null when there is none.
    enclosure_io_module *active_module()
    {
        const u32 module = active_io_module;
        return has_io_module(module) ? &io_module[module] : nullptr;
    }
};

// The last record is never a box: it stands for "unknown".
extern box_record sas_enclosure[MAX_BOXES + 1];

// Null unless the index is that of a box which is there.
box_record *present_box(u32 box);

// The backplane that a directly attached drive index belongs to, whatever the drive's own record says; or null.
box_record *backplane_of_drive(u32 drive);

// The number of the device's box on its port, 0 for none. A path above 3 means the active one.
u8 get_box_number_for_device(u32 device, u32 path);

// These give 0, 1 or NO_IO_MODULE. The last gives the other module if it is there, and for NO_IO_MODULE the first.
u32 get_io_module_index(u32 box, u32 sep);
u32 get_io_module_index_of_exp(u32 box, u32 expander);
u32 next_io_module(u32 box, u32 module);

struct box_counts {
    u8 one_module;
    u8 two_modules;
    u8 one_of_two_modules;  // BOX_HAS_REDUNDANT_MODULES, but only one is there
    u8 no_module;
};

struct box_summary {
    box_counts internal;
    box_counts external;
    char external_dual_connector[8];  // of the last box with two modules
    char internal_dual_connector[8];
};

// The number of boxes that are present. `summary` may be null.
u32 total_number_of_enclosures(box_summary *summary = nullptr);

// What has happened to a device, for the hot-plug hooks of the enclosures and backplanes.
enum enclosure_change : u32 { ENCLOSURE_DEVICE_REMOVED = 1, ENCLOSURE_DEVICE_ADDED = 2, ENCLOSURE_DEVICE_FAILED = 3 };

bool is_switch_exp_upstream(u32 device);

// The name of the switch connector above the device, else that of the board's connector; null when there is neither.
const char *get_switch_connector_name(u32 device, u32 connector);

}  // namespace tarvo
