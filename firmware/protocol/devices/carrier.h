// The microcontroller in a drive carrier: its registers, its keys, and the commands by which a shelf reaches it.
#pragma once
#include <array>

#include "firmware/protocol/devices/backplane.h"

namespace tarvo {

enum carrier_type : u8 { CARRIER_TYPE_1 = 1, CARRIER_TYPE_3 = 3 };

using carrier_status = flag_set<struct carrier_status_tag, u8>;
constexpr carrier_status CARRIER_IN_BOOTLOADER{0x01};
constexpr carrier_status CARRIER_ACTIVITY_SEEN{0x08};
constexpr carrier_status CARRIER_ENHANCED_BOOTLOADER{0x80};  // a plain one doesn't tell the carrier's type

struct carrier_registers {
    u8 i2c_address;
    carrier_type type;
    u8 application_version;
    bay_leds leds;
    u8 control_2;  // takes the keys, a byte at a time
    u8 activity_test;
    carrier_status status;
    u8 eeprom_page;
    u8 strap_taps;  // of strap 2 in the upper half
    u8 box_number;
    u8 capability;
    u8 write_protect;
    u8 bootloader_version;
    u8 control_3;
    u8 slot_status;
    u8 slot_control;
};
static_assert(sizeof(carrier_registers) == 16);

enum carrier_register : u8 {
    VC_I2C_ADDRESS_REG = offsetof(carrier_registers, i2c_address),
    VC_TYPE_REG = offsetof(carrier_registers, type),
    VC_VERSION_REG = offsetof(carrier_registers, application_version),
    VC_LED_REG = offsetof(carrier_registers, leds),
    VC_CONTROL_REG_2 = offsetof(carrier_registers, control_2),
    VC_ACTIVITY_TEST_REG = offsetof(carrier_registers, activity_test),
    VC_STATUS_REG = offsetof(carrier_registers, status),
    VC_EEPROM_PAGE_REG = offsetof(carrier_registers, eeprom_page),
    VC_WRITE_PROTECT_REG = offsetof(carrier_registers, write_protect),
    VC_CONTROL_REG_3 = offsetof(carrier_registers, control_3),
    VC_CHALLENGE_WINDOW = 16,
    VC_RESPONSE_WINDOW = 32,
    VC_EEPROM_WINDOW = 128,  // the tray from the selected page on; one transfer runs through to its end
};

// In VC_CONTROL_REG_3: clears CARRIER_ACTIVITY_SEEN.
constexpr u8 CARRIER_RESET_ACTIVITY = 0x02;

constexpr unsigned CARRIER_TRAY_BYTES = 256;
constexpr unsigned CARRIER_PAGE_BYTES = 128;

// A challenge, or the response to one.
using carrier_text = std::array<u8, 16>;

// Written before a key index, this has the carrier answer its challenge. Like the boot loader's key, it is no secret.
constexpr char CARRIER_AUTHENTICATION_KEY[8] = {'W', 'h', 'o', 'A', 'r', 'e', 'U', '?'};

// The `command` of a relayed CDB.
enum carrier_relay_command : u8 {
    RELAY_WRITE_TRAY = 0x20,
    RELAY_READ_TRAY = 0x21,
    RELAY_WRITE_CARRIER_REGISTER = 0x22,
    RELAY_READ_CARRIER_REGISTERS = 0x23,
    RELAY_RESET_CARRIERS = 0x24,
    RELAY_READ_LOGGING_DATA = 0x25,
    RELAY_SEND_CHALLENGE = 0x30,  // the first two fields of a relayed_challenge
    RELAY_CHECK_AUTHENTICATION = 0x31,
    RELAY_READ_RESPONSE = 0x32,
};

struct relayed_challenge {
    carrier_text challenge;
    u8 key_index;
    carrier_text response;
};
static_assert(sizeof(relayed_challenge) == 33);

}  // namespace tarvo
