// The payloads of the health stream. stream_descriptors.cpp describes each field to the reader: change both together.
#pragma once
#include "firmware/protocol/devices/cable.h"
#include "firmware/protocol/management_processor/health_stream.h"

namespace tarvo {

// ---- The firmware group. Codes without a payload below are described, and never sent.

enum firmware_record_code : u8 {
    RECORD_CONTROLLER = 1,
    RECORD_CACHE_MODULE = 2,
    RECORD_CACHE_CONFIGURATION = 3,
    RECORD_ENCRYPTION = 4,
    RECORD_VOLUME = 5,
    RECORD_DRIVE = 6,
    RECORD_ENCLOSURE = 7,
    RECORD_CABLE = 8,
    RECORD_BACKUP_EVENT = 9,
    RECORD_BACKUP_ERROR = 10,
    RECORD_CRITICAL_EVENT = 11,
    RECORD_NON_CRITICAL_EVENT = 12,
    RECORD_INFORMATIONAL_EVENT = 13,
    RECORD_POST_MESSAGE = 14,
    RECORD_CRITICAL_POST_MESSAGE = 15,
    RECORD_POWER_SETTINGS = 16,
    RECORD_LAST_LOCKUP = 17,  // lines of text, each with its terminator
    RECORD_DRIVE_ERROR = 18,
    RECORD_CONSOLE_TEXT = 19,  // text and a terminator
    RECORD_CRASH_DUMP = 20,
};

struct health_controller {
    le16 pci_slot;
    char firmware_version[5];
    char bootblock_version[5];
    char hal_version[14];
    char product_id[17];
    u8 cpu_revision;
    char serial_number[17];
    char wwid[17];
    u8 undescribed[32];  // where field 8 would be
    u8 pci_revision;
    u8 pci_lanes;
    char pci_link_speed[10];
    le32 memory_MiB;
    u8 cache_pic_revision;
    le16 backup_power_sources;
    u8 max_volumes;
    u8 max_drives_per_volume;
    le16 max_drives;
    u8 drives;
    u8 volumes;
    u8 enclosures;
    u8 expanders;
    le32 configuration_signature;
    le32 board_id;
    char asic_revision;
    u8 cpld_revision;
    le16 pci_device_id;
    le16 pci_vendor_id;
    le16 build_number;
    le16 incarnation_number;
    u8 nvram_flags;
    u8 previous_host_serial_numbers[2][16];
    char part_number[16];
};
static_assert(sizeof(health_controller) == 204 && offsetof(health_controller, pci_revision) == 110);

struct health_cache_module {
    u8 pci_slot;
    char serial_number[16];
    char transfer_rate_reason[32];
    le16 transfer_rate;
    le16 data_width;
    u8 dram_manufacturer;
    u8 dram_die_revision;
    u8 buffer_manufacturer;
    u8 buffer_revision;
    u8 flash_manufacturer;
    u8 flash_revision;
    char flash_grade;  // 'I'ndustrial or 'C'ommercial
    u8 pcb_manufacturer;
    char part_number[16];
};
static_assert(sizeof(health_cache_module) == 77);

struct health_cache_configuration {
    u8 pci_slot;
    le16 read_MiB;
    le16 write_MiB;
    u8 write_percent;
    u8 disabled;
    le16 memory_MiB;
};
static_assert(sizeof(health_cache_configuration) == 9);

// A bit for each of 256 drives.
struct health_drive_map {
    le32 first_drives;
    u8 further_drives[28];
};

struct health_volume {
    u8 pci_slot;
    u8 unit;
    char level[4];
    le32 strip_bytes;
    char state[28];
    le16 drives;
    le16 data_drives;
    le16 parity_drives;
    u8 parity_groups;
    u8 spares;
    le64 size_MiB;
    char cache_attribute[9];
    health_drive_map drive_map;
    health_drive_map spare_map;
    char surface_status[11];
    u8 inconsistent;
    u8 waits_for_first_write;
    u8 unreadable_blocks;
    u8 new_unreadable_blocks;
    char data_security[10];
    le32 configuration_signature;
    le16 block_bytes;
    le64 blocks;
    u8 cache_enabled;
    char accelerator_status[9];
    u8 unique_id[16];
    u8 spare_status;
    health_drive_map active_spare_map;  // its descriptor covers `first_drives` only
};
static_assert(sizeof(health_volume) == 225 && offsetof(health_volume, surface_status) == 127);

struct health_drive {
    u8 pci_slot;
    le16 drive;
    be16 connector;  // "1I" as a number
    le16 box;
    le16 bay;
    u8 wwid[8];
    char type[5];
    char model[17];
    char revision[5];
    char serial_number[21];
    u8 authentication;
    u8 carrier_authentication;
    u8 carrier_firmware;
    u8 carrier_bootloader;
    u8 link_rate;
    le64 size_bytes;
    char long_revision[9];
    le32 rpm;
    u8 max_link_rate;
    u8 form_factor;
};
static_assert(sizeof(health_drive) == 93 && offsetof(health_drive, size_bytes) == 70);

struct health_enclosure {
    u8 pci_slot;
    le16 box;
    be16 connector;
    le16 box_on_port;
    u8 external;
    char model[21];
    char revision[5];
    char serial_number[21];
    le16 bay_count;
    u8 wwid[8];
    u8 protocol;
};
static_assert(sizeof(health_enclosure) == 66);

struct health_cable {
    u8 pci_slot;
    le16 connector;
    host_cable_record cable;
};
static_assert(sizeof(health_cable) == 43);

// Of the three codes of events. The text follows, behind its time stamp and with a terminator.
constexpr u8 HEALTH_EVENT_HAS_EXTENDED_CODE = 0xFF;

struct health_event_head {
    u8 event_code;
    le16 extended_code;
};

struct health_drive_error {
    u8 reserved;
    u8 error_type;
    u8 scsi_operation;
    u8 scsi_status;
    u8 cam_status;
    u8 sense_key;
    u8 qualifier;
    u8 sense_code;
    u8 block_valid;
    le32 block;
    le32 reference_time;
    le16 additional_info;
    le32 service_minutes;
    le32 errors_logged;
    u8 wwid[8];
};
static_assert(sizeof(health_drive_error) == 35);

// ---- The data-collection group: what is sampled at intervals.

enum polled_record_code : u8 {
    POLLED_DRIVE = 1,
    POLLED_VOLUME = 2,
    POLLED_PROCESSOR = 3,
    POLLED_CACHE = 4,
    POLLED_MEMORY_ERRORS = 5,  // one le32
    POLLED_TEMPERATURE = 6,    // likewise
};

struct polled_drive {
    le16 drive;
    le64 sectors_read;
    le64 sectors_written;
    le32 service_minutes;
    le32 hot_plugs;
    le32 errors_logged;
    le32 temperature;
    le32 hard_read_errors;
    le32 hard_write_errors;
    le16 media_failures;
    be16 connector;
    u8 box;
    u8 bay;
    le16 power_on_hours;
    le16 percent_used;
};
static_assert(sizeof(polled_drive) == 52);

struct polled_volume {
    u8 unit;
    le32 surface_passes;
    le32 last_pass_s;
    le32 reassigned_blocks;
    le32 repaired_inconsistencies;
};
static_assert(sizeof(polled_volume) == 17);

struct polled_processor {
    u8 number;
    le32 percent_busy;
};

struct polled_cache {
    le32 module_temperature;
    le32 supercap_temperature;
};

}  // namespace tarvo
