// The stored images of the controller's own NVRAM and of the cache module's.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/limits.h"
#include "firmware/base/shared.h"
#include "firmware/base/wire.h"

namespace tarvo {

// `nvram_flags`, which last until the next start.
using nvram_flag_set = flag_set<struct nvram_flag_set_tag, u8>;
constexpr nvram_flag_set NVRAM_FLAG_WELLNESS{0x01};
constexpr nvram_flag_set NVRAM_FLAGS_OF_FORMAT_1{0x0C};
constexpr nvram_flag_set NVRAM_FLAG_CERTIFICATION_MODE{0x80};

// `more_nvram_flags`.
using more_nvram_flag_set = flag_set<struct more_nvram_flag_set_tag, u32>;
constexpr more_nvram_flag_set MORE_NVRAM_FVB_BOARD{0x04};
constexpr more_nvram_flag_set MORE_NVRAM_OVERRIDE_SAS_SPEED{0x08};
constexpr more_nvram_flag_set MORE_NVRAM_CISS_TRANSPORT{
    0x10};  // adds a transport method to the CISS configuration table
constexpr more_nvram_flag_set MORE_NVRAM_SSP_INITIATOR{0x40};
constexpr more_nvram_flag_set MORE_NVRAM_FORCE_ZMR{0x80};

// `io_logging_flags`.
using io_logging_flag_set = flag_set<struct io_logging_flag_set_tag, le32>;
constexpr io_logging_flag_set IO_LOGGING_LOGICAL{1u << 0};
constexpr io_logging_flag_set IO_LOGGING_LOGICAL_WRAP{1u << 1};
constexpr io_logging_flag_set IO_LOGGING_PHYSICAL{1u << 16};
constexpr io_logging_flag_set IO_LOGGING_PHYSICAL_WRAP{1u << 17};

constexpr unsigned MAX_CONNECTORS = 16;
constexpr unsigned BOOT_UNIT_ID_BYTES = 16;
constexpr unsigned NVRAM_ERROR_LOG_ENTRIES = 16;

// Volumes of which posted writes were given up while their drives were away: the CRC of each one's identifier.
constexpr unsigned GIVEN_UP_VOLUMES = 64;

struct nvram_pci_info {
    u8 slot;
    u8 bus;
    u8 device;
    u8 function;
};

// Free when `log_code` is 0.
struct nvram_error_log_entry {
    le16 info_high;
    le16 log_code;
    le32 config_update_count;
    le16 fw_revision;
    le16 info_low;
};

struct nvram_lockup_context {
    le32 registers[10];
    le32 call_stack[8];
    u8 code;
};

struct nvram_phy_map {
    u8 enable;
    le32 disable_map;
};

struct nvram_bandwidth {
    u8 flags;
    u8 reserved[3];
};

struct nvram_power_mode {
    le32 mode;
    u8 reserved[9];
};

// The modes for the next start, as they are stored and as they are asked for.
struct nvram_ctrlr_mode {
    u8 controller_mode;
    u8 connector_mode[MAX_CONNECTORS];
};

struct local_nvram_image {
    u8 device_header[6];  // not the firmware's: never written, and outside both checksums
    le16 format_major;
    le16 format_minor;
    shared_flags<nvram_flag_set> nvram_flags;
    u8 misc_flags;
    shared_flags<more_nvram_flag_set> more_nvram_flags;
    u8 reserved_16[14];
    u8 tdp_level;
    u8 reserved_31[224];
    u8 hal_checksum;  // makes the bytes from `format_major` to here sum to 0

    le32 version;
    le32 global_config_sig;
    le32 config_sigs[MAX_UNITS];
    le16 incarnation_number;
    u8 primary_boot_unit_id[BOOT_UNIT_ID_BYTES];
    u8 secondary_boot_unit_id[BOOT_UNIT_ID_BYTES];
    le16 ram_drive_mb_bak;
    le16 ram_drive_number_bak;
    le32 service_flags;  // a set bit disables its service
    u8 bridge_revision;
    u8 reserved_563;
    u8 access_id[16];
    u8 host_serial_number[16];
    u8 old_host_serial_numbers[3][16];
    nvram_pci_info pci;
    le32 obel_addr_l;
    le32 obel_addr_h;
    le32 ocsd_addr_l;
    le32 ocsd_addr_h;
    u8 reserved_664[100];
    nvram_error_log_entry error_log[NVRAM_ERROR_LOG_ENTRIES];
    u8 reserved_956[2];
    u8 clp_flags;
    u8 phy_enable;
    u8 clpdefined_boot_unit_id[16];
    u8 clp_wwid_number[4][8];
    u8 sas_phy_settings[3][128];
    nvram_lockup_context last_lockup_context;
    nvram_phy_map phy_map;
    nvram_bandwidth bandwidth;
    nvram_power_mode power_mode;
    le32 zhl_crash_dump_log_time;
    nvram_lockup_context zhl_crash_dump_lockup;
    nvram_ctrlr_mode ctrlr_mode;  // the connector modes of the next start
    u8 reserved_1581[20];
    io_logging_flag_set io_logging_flags;
    le32 logical_log_entries;
    le32 physical_log_entries;
    u8 factory_mark;
    le32 reserved_1614;  // a count in older images
    le32 given_up_volumes[GIVEN_UP_VOLUMES];
    u8 reserved_1874[2220];
    u8 checksum;  // makes the bytes from `format_major` to the end sum to 0
    u8 reserved_4095;
};
static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "more_nvram_flags is stored as the processor has it");
static_assert(sizeof(local_nvram_image) == 4096);
static_assert(offsetof(local_nvram_image, more_nvram_flags) == 12);
static_assert(offsetof(local_nvram_image, tdp_level) == 30);
static_assert(offsetof(local_nvram_image, hal_checksum) == 255);
static_assert(offsetof(local_nvram_image, primary_boot_unit_id) == 522);
static_assert(offsetof(local_nvram_image, pci) == 644);
static_assert(offsetof(local_nvram_image, error_log) == 764);
static_assert(offsetof(local_nvram_image, last_lockup_context) == 1392);
static_assert(offsetof(local_nvram_image, ctrlr_mode) == 1564);
static_assert(offsetof(local_nvram_image, io_logging_flags) == 1601);
static_assert(offsetof(local_nvram_image, checksum) == 4094);

constexpr unsigned CACHE_ERROR_LOG_ENTRIES = 12;

// Free when `length` is 0.
struct cache_error_record {
    le32 address;
    le32 length;
};

// `cache_nvram_flags`: what has cost preserved data, until the host has been told.
constexpr u8 CACHE_NVRAM_UNCORRECTABLE_ERRORS = 0x02;
constexpr u8 CACHE_NVRAM_SOURCES_DEPLETED = 0x04;
constexpr u8 CACHE_NVRAM_SOURCES_DISCONNECTED = 0x08;
constexpr u8 CACHE_NVRAM_FLASH_MISSING = 0x10;

// `loss_not_reported`.
constexpr u8 LOSS_BY_BACKUP = 0x01;
constexpr u8 LOSS_BY_RESTORE = 0x02;

struct cache_nvram_image {
    le16 read_errors;
    le16 write_errors;
    cache_error_record error_log[CACHE_ERROR_LOG_ENTRIES];
    u8 perm_disabled;
    u8 charging_hours;
    u8 test_flags;
    u8 cache_nvram_flags;
    le32 global_config_sig;
    le16 incarnation_number;
    le16 ram_drive_mb;
    le16 ram_drive_number;
    u8 diags_data_retention_reboots;
    u8 mated_controller;
    u8 loss_not_reported;      // what has failed, and no host has asked since
    le16 next_backup_failure;  // its number, as the microcontroller counts them; 0 when not known
    u8 reserved[7];
    u8 checksum[2];  // the second makes all bytes up to it sum to 0
    u8 write_protected[128];
};
static_assert(sizeof(cache_nvram_image) == 256);
static_assert(offsetof(cache_nvram_image, global_config_sig) == 104);
static_assert(offsetof(cache_nvram_image, write_protected) == 128);

}  // namespace tarvo
