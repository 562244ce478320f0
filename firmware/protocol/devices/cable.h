// The EEPROM of a managed cable (SFF-8636), and what the host is told of the cable.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/wire.h"

namespace tarvo {

// Addresses 0 to 127 show the lower page, and 128 to 255 the upper page that `page_select` names.
constexpr unsigned CABLE_PAGE_BYTES = 128;

constexpr u8 CABLE_STATUS_FLAT_MEMORY = 0x04;  // there is no upper page but 0
constexpr u8 CABLE_STILL_STARTING = 0x01;      // in `start_flags`

struct cable_interrupt_masks {
    u8 loss_of_signal;
    u8 transmitter_fault;
    u8 loss_of_lock;
    u8 temperature;
    u8 voltage;
    u8 vendor[2];
};

struct cable_lower_page {
    u8 identifier[2];
    u8 status;
    u8 start_flags;
    u8 monitors_and_controls[96];
    cable_interrupt_masks masks;
    u8 reserved_107[20];
    u8 page_select;
};
static_assert(offsetof(cable_lower_page, masks) == 100 && sizeof(cable_lower_page) == CABLE_PAGE_BYTES);

constexpr u8 CABLE_SAS_12G = 0x40;  // in `sas_compliance`
constexpr u8 CABLE_LENGTH_NOT_GIVEN = 255;
constexpr u8 CABLE_OPTION_PAGE_1 = 0x40;
constexpr u8 CABLE_OPTION_PAGE_2 = 0x80;

// The upper half of `technology`. Anything below these is optical.
constexpr u8 CABLE_FIRST_PASSIVE_COPPER = 0xA0;
constexpr u8 CABLE_FIRST_ACTIVE_COPPER = 0xC0;

// The company identifier that the controller's own world-wide name has too.
constexpr u32 CABLE_VENDOR_QV = 0x00F1A7;

// Upper page 0. The texts are padded with blanks.
struct cable_identity_page {
    u8 reserved_128[5];
    u8 sas_compliance;
    u8 reserved_134[12];
    u8 length_meters;
    u8 technology;
    char vendor_name[16];
    u8 reserved_164;
    be24 vendor_id;
    char part_number[16];
    char revision[2];
    u8 reserved_186[9];
    u8 options;
    char serial_number[16];
    u8 reserved_212[44];
};
static_assert(offsetof(cable_identity_page, vendor_id) == 165 - CABLE_PAGE_BYTES &&
              offsetof(cable_identity_page, options) == 195 - CABLE_PAGE_BYTES);

struct cable_channel_masks {
    u8 receive_power_and_bias[4];
    u8 others[8];
};

// Upper page 3.
struct cable_threshold_page {
    u8 thresholds_and_controls[114];
    cable_channel_masks masks;
    u8 reserved_254[2];
};

struct cable_eeprom {
    cable_lower_page lower;
    cable_identity_page identity;
    u8 application_page[CABLE_PAGE_BYTES];
    u8 user_page[CABLE_PAGE_BYTES];
    cable_threshold_page thresholds;
};
static_assert(sizeof(cable_eeprom) == 5 * CABLE_PAGE_BYTES);

// Empty: no cable.
using cable_state = flag_set<struct cable_state_tag, u32>;
constexpr cable_state CABLE_PRESENT{0x1};
constexpr cable_state CABLE_NOT_AUTHENTIC{0x2};
constexpr cable_state CABLE_MANAGEMENT_FAILED{0x10000};
constexpr cable_state CABLE_CONFIGURATION_FAILED{0x20000};
constexpr cable_state CABLE_FAILED_MASK{0xFFFF0000};

constexpr u16 HOST_CABLE_LENGTH_NOT_GIVEN = 0xFFFF;

struct host_cable_record {
    le32 state;
    char part_number[16];
    char revision[2];
    char serial_number[16];
    le16 length_meters;
};
static_assert(sizeof(host_cable_record) == 40);

}  // namespace tarvo
