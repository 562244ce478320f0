// The pages and logs that the firmware reads from its drives.
#pragma once
#include "firmware/protocol/devices/scsi.h"

namespace tarvo {

// The head of a VPD, log or diagnostic page.
struct page_header {
    u8 first;
    u8 second;
    be16 length;  // of what follows
};

// ---- Mode pages

constexpr u8 MODE_BLOCK_DESCRIPTOR_BYTES = 8;
constexpr u8 MODE_PAGE_SAVEABLE = 0x80;
constexpr u8 MODE_PAGE_PROTOCOL_UNIT = 0x18;

// One page behind one block descriptor, as MODE SENSE (6) returns it.
struct mode_parameters {
    u8 data_length;
    u8 medium_type;
    u8 device_specific;
    u8 block_descriptor_length;
    be32 density_and_blocks;
    u8 reserved;
    be24 block_length;
    u8 page[54];  // its code, its length, its parameters

    // Every switch that the firmware sets is in the page's first parameter byte.
    u8 &switches() { return page[2]; }
};
static_assert(sizeof(mode_parameters) == 66 && offsetof(mode_parameters, page) == 12);

constexpr u8 CACHING_READ_CACHE_DISABLE = 0x01;
constexpr u8 CACHING_WRITE_CACHE_ENABLE = 0x04;
constexpr u8 RECOVERY_POST_ERROR = 0x04;
constexpr u8 CONTROL_DESCRIPTOR_SENSE = 0x04;
constexpr u8 EXCEPTIONS_DISABLED = 0x08;
constexpr u8 PORT_READY_LED_MEANING = 0x10;
constexpr u8 UNIT_TRANSPORT_LAYER_RETRIES = 0x10;

// ---- VPD pages

constexpr u8 VPD_TAPE_VENDOR = 0xCC;
constexpr u8 VPD_DRIVE_VENDOR = 0xD0;

struct vpd_serial_number {
    u8 peripheral;
    u8 page;
    u8 reserved;
    u8 length;
    char text[40];
};
static_assert(sizeof(vpd_serial_number) == 44);

struct vpd_ata_information {
    page_header header;
    u8 translator[32];
    u8 signature[20];
    u8 command;
    u8 reserved[3];
    le16 word[256];  // IDENTIFY DEVICE
};
static_assert(sizeof(vpd_ata_information) == 572);

// ---- Log pages

constexpr u8 LOG_VALUES_CUMULATIVE = 0x40;
constexpr u8 LOG_PAGE_CODE_MASK = 0x3F;

enum : u8 {
    LOG_PAGE_SUPPORTED = 0x00,
    LOG_PAGE_APPLICATION_CLIENT = 0x0F,
    LOG_PAGE_SELF_TEST = 0x10,
    LOG_PAGE_BACKGROUND_SCAN = 0x15,
    LOG_PAGE_PROTOCOL_PORT = 0x18,
    LOG_PAGE_INFORMATIONAL_EXCEPTIONS = 0x2F,
    LOG_PAGE_WORKLOAD = 0x36,
};

// ---- ATA

// Byte 1 of the CDB.
constexpr u8 ATA_PASS_THROUGH_EXTEND = 0x01;

// Byte 2.
constexpr u8 ATA_PASS_THROUGH_CK_COND = 0x20;
constexpr u8 ATA_PASS_THROUGH_FROM_DEVICE = 0x08;
constexpr u8 ATA_PASS_THROUGH_IN_BLOCKS = 0x04;
constexpr u8 ATA_PASS_THROUGH_LENGTH_MASK = 0x03;
constexpr u8 ATA_PASS_THROUGH_LENGTH_IN_COUNT = 0x02;

enum : u8 {
    ATA_LOG_DIRECTORY = 0x00,
    ATA_LOG_DEVICE_STATISTICS = 0x04,
    ATA_LOG_WORKLOAD = 0xB6,
    ATA_LOG_SCT_STATUS = 0xE0,
};

// Pages of the device statistics.
enum : u8 { STATISTICS_PAGE_LIST = 0x00, STATISTICS_PAGE_TRANSPORT = 0x06 };

}  // namespace tarvo
