// The OCSD table: the place in host memory where the server's management processor reads the controller's sensors.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

constexpr u32 OCSD_TYPE_THERMAL = 1;

// An entry's `location`.
enum ocsd_place : u32 {
    OCSD_PLACE_FREE = 0,
    OCSD_PLACE_IN_ASIC = 1,
    OCSD_PLACE_BOARD_OTHER = 5,
    OCSD_PLACE_OFF_BOARD = 6,
    OCSD_PLACE_INLET = 7,
};

// An entry's `status`.
constexpr u16 OCSD_UPDATES_ENABLED = 0x1;
constexpr u16 OCSD_CREATED = 0x2;
constexpr u16 OCSD_READ_FAILED = 0x4;
constexpr u16 OCSD_VALID = 0x8;

// Temperatures are in degrees Celsius.
struct ocsd_entry {
    le32 type;
    le32 location;
    le32 caution_threshold;
    le32 max_continuous;
    le16 config;
    le16 status;
    le32 reading;
    le32 update_count;
    le32 checksum;  // makes the entry's 32-bit words, and the word at the table's `pci_bus`, sum to 0
};
static_assert(sizeof(ocsd_entry) == 32);

constexpr unsigned OCSD_ENTRIES = 3;

// The host fills the head of the table, and the controller the entries.
struct ocsd_table {
    le32 version;
    le16 pci_bus;
    le16 pci_device;
    u8 reserved_8[12];
    le32 capabilities;
    u8 reserved_24[36];
    le32 checksum;
    ocsd_entry entries[OCSD_ENTRIES];
};
static_assert(offsetof(ocsd_table, entries) == 64 && sizeof(ocsd_table) == 160);

}  // namespace tarvo
