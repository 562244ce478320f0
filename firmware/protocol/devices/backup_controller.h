// The I2C registers of the cache module's backup microcontroller, "the PIC", and of its bootloader.
#pragma once
#include "platform/types.h"

// The key that opens the bootloader is a setting of the build, which the module's maker must share.
#ifndef TARVO_BOOTLOADER_KEY
#define TARVO_BOOTLOADER_KEY "k7Qm2xVd"
#endif

namespace tarvo {

// A byte each. A longer transfer goes on with the next register, except at PIC_KEY and PIC_PROGRAM_DATA.
enum pic_register : u8 {
    PIC_STATUS_1 = 0,
    PIC_STATUS_2 = 1,
    PIC_STATUS_3 = 2,
    PIC_TEMPERATURE = 6,
    PIC_VERSION = 14,
    PIC_IMAGE_ID = 15,
    PIC_BACKUP_COUNT = 16,    // the three counts have two registers each, the high byte first
    PIC_FAILURE_COUNT = 18,   // of backups, and of restores too
    PIC_CHARGER_STATUS = 19,  // during a charge error
    PIC_BROWNOUT_COUNT = 20,
    PIC_TEMPERATURE_HISTORY = 24,
    PIC_FLASH_STATUS = 30,
    PIC_KEY = 31,
    PIC_SUBVERSION = 36,
    PIC_PROGRAM_DATA = 58,
    PIC_PROGRAM_DONE = 60,
};
constexpr unsigned PIC_HEALTH_REGISTERS = 40;
constexpr unsigned PIC_TEMPERATURE_HISTORY_REGISTERS = 6;

// PIC_STATUS_1. Writing PIC_RESTORED clears all of PIC_POWER_EVENTS, and writing PIC_BROWNOUT sets that bit.
constexpr u8 PIC_STATE_MASK = 0x07;
constexpr u8 PIC_STATE_IDLE = 0x01;
constexpr u8 PIC_BROWNOUT = 0x08;  // BRN: the host was reset, and the memory has kept its power
constexpr u8 PIC_NOT_CHARGED = 0x10;
constexpr u8 PIC_ATTENTION = 0x20;
constexpr u8 PIC_BACKUP_BEGUN = 0x40;  // BDtF: without PIC_BROWNOUT, a backup that has failed
constexpr u8 PIC_RESTORED = 0x80;      // FCD: the memory comes from the flash
constexpr u8 PIC_POWER_EVENTS = PIC_BROWNOUT | PIC_BACKUP_BEGUN | PIC_RESTORED;

// PIC_STATUS_2: the voltage of the energy source.
constexpr u8 PIC_VOLTAGE_MASK = 0xE0;
constexpr u8 PIC_SHORT_CIRCUIT = 0x20;
constexpr u8 PIC_OPEN_CIRCUIT = 0x40;
constexpr u8 PIC_VOLTAGE_OUT_OF_SPEC = 0x80;

// PIC_STATUS_3. Writing PIC_ERASE_NEEDED clears it.
constexpr u8 PIC_ERASE_NEEDED = 0x01;
constexpr u8 PIC_PREVIOUS_CHARGE_ERROR = 0x04;
constexpr u8 PIC_CHARGING = 0x08;
constexpr u8 PIC_CHARGED = 0x10;
constexpr u8 PIC_NO_SOURCE = 0x20;
constexpr u8 PIC_CHARGE_ERROR = 0x40;

constexpr u8 PIC_CHARGER_FAILED = 0x01;     // in PIC_CHARGER_STATUS
constexpr u8 PIC_FLASH_WAS_MISSING = 0x01;  // in PIC_FLASH_STATUS; writing it clears it

// PIC_IMAGE_ID.
constexpr u8 PIC_APPLICATION = 'A';
constexpr u8 PIC_BOOTLOADER = 'S';

constexpr bool is_bootloader_id(u8 id)
{
    return id == PIC_BOOTLOADER || id == 'T' || id == 'c';
}

// ---- The bootloader.

// Written to PIC_KEY, it stops the application.
struct pic_key_block {
    char key[8];
    u8 new_version;
};
static_assert(sizeof(pic_key_block) == 9 && sizeof(TARVO_BOOTLOADER_KEY) == sizeof(pic_key_block::key) + 1);

// PIC_PROGRAM_DATA takes the records of an Intel HEX file as bytes: a count, two of address, a type, so many of data
// as the count says, and one that makes all of them sum to 0.
constexpr unsigned HEX_RECORD_TYPE_AT = 3;
constexpr unsigned HEX_RECORD_DATA_AT = 4;
constexpr unsigned HEX_RECORD_FRAME_BYTES = 5;

enum hex_record_type : u8 {
    HEX_DATA = 0,
    HEX_END_OF_FILE = 1,
    HEX_SEGMENT_ADDRESS = 2,
    HEX_SEGMENT_START = 3,
    HEX_LINEAR_ADDRESS = 4,
    HEX_LINEAR_START = 5,
};

constexpr u8 PIC_START_APPLICATION = 0xC4;  // for PIC_PROGRAM_DONE
constexpr u8 PIC_ACCEPTED = 0xAA;           // what both registers then read

}  // namespace tarvo
