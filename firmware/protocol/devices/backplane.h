// What a backplane has on its I2C bus: the NVRAM that describes it, and the microcontroller that works its bays.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/wire.h"

namespace tarvo {

constexpr unsigned BAYS_PER_GROUP = 4;

// ---- The NVRAM.

enum backplane_type : u8 { BACKPLANE_LEGACY = 0, BACKPLANE_WITH_CARRIERS = 1, BACKPLANE_WITH_CONTROLLER = 2 };
enum backplane_speed : u8 { BACKPLANE_6G = 0, BACKPLANE_12G = 1 };

constexpr u8 BACKPLANE_PORT_MULTIPATH = 0x10;

struct backplane_port {
    u8 bay_count;
    u8 features;
    u8 bay_of_phy[BAYS_PER_GROUP];  // from 1
};

// A backplane with two connectors answers at 0xA0 on the first and at 0xA2 on the second. That *position* says which
// of the bay counts and ports applies.
struct backplane_nvram {
    u8 record_type;
    u8 nvram_version;
    be16 BP_ID;
    u8 total_bay_count;
    u8 bay_count[2];
    u8 reserved_7;
    char name[20];
    u8 server_gen;
    backplane_speed sas_speed;
    u8 pcie_bay_info;
    u8 link_width;
    u8 hotplug_type;
    backplane_type bp_type;
    backplane_port port[8];
    u8 reserved_82[45];
    u8 checksum;  // makes all bytes sum to 0

    bool has_valid_id() const { return BP_ID >= 0x0080 && BP_ID <= 0xFFFE; }
};
static_assert(sizeof(backplane_nvram) == 128);
static_assert(offsetof(backplane_nvram, sas_speed) == 29 && offsetof(backplane_nvram, port) == 34);

// ---- The LEDs of a bay, for the backplane's microcontroller and for a drive carrier's.

using bay_leds = flag_set<struct bay_leds_tag, u8>;
constexpr bay_leds BAY_LED_FAULT{0x01};  // always with the next
constexpr bay_leds BAY_LED_PREDICTED_FAILURE{0x02};
constexpr bay_leds BAY_LED_IDENTIFY{0x08};
constexpr bay_leds BAY_LED_ONLINE{0x10};
constexpr bay_leds BAY_LED_DO_NOT_REMOVE{0x20};
constexpr bay_leds BAY_LED_REBUILD{0x40};

// ---- The microcontroller, which is called Tully.

constexpr u8 TULLY_STATUS_BOOTLOADER = 0x01;

struct tully_pic_registers {
    u8 application_version;
    u8 bootloader_version;
    u8 type;
    u8 status;
    u8 control_1;
    u8 control_2;  // takes the boot loader's key
    u8 box_number;
    u8 box_strap;
    u8 drive_install_bits;
    u8 activity_one_shot_bits;  // cleared by a read
    u8 reserved_10[6];
    char id_string[16];
    u8 reserved_32[8];
    bay_leds led[BAYS_PER_GROUP];
    u8 reserved_44[4];
};
static_assert(sizeof(tully_pic_registers) == 48 && offsetof(tully_pic_registers, led) == 40);

constexpr u8 QJ_PIC_CONTROL_REG_2 = offsetof(tully_pic_registers, control_2);
constexpr u8 TULLY_INSTALL_REGISTER = offsetof(tully_pic_registers, drive_install_bits);
constexpr u8 TULLY_ONE_SHOT_REGISTER = offsetof(tully_pic_registers, activity_one_shot_bits);
constexpr u8 TULLY_FIRST_LED_REGISTER = offsetof(tully_pic_registers, led);

// ---- The boot loader of both kinds of microcontroller.

// The key only keeps a stray write from entering the boot loader: it is no secret.
constexpr char PIC_BOOTLOADER_KEY[9] = {'N', 'e', 'w', 'I', 'm', 'a', 'g', 'e', '!'};
constexpr u8 PIC_KEY_ACCEPTED = 0x5A;

// The port takes one Intel HEX record a transfer, as bytes, and then reads whether it has stored it.
constexpr u8 PIC_FLASH_PORT = 58;
constexpr u8 PIC_RECORD_ACCEPTED = 0xAA;
constexpr u16 PIC_APPLICATION_ADDRESS = 0x1800;

}  // namespace tarvo
