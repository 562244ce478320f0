// The second half of identification: a disk's capacity, the mode pages that RAID needs, and what else it can do.
#include "firmware/drives/drive/identify/identify.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/identify/vendor_pages.h"
#include "firmware/drives/drive/link_errors.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>

#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

bool is_sas(unsigned drive)
{
    return pal_device(drive).DeviceType == PAL_DEV_SAS;
}

bool is_sata(unsigned drive)
{
    return pal_device(drive).DeviceType == PAL_DEV_SATA;
}

// ---- Capacity

constexpr u32 SATURATED_BLOCK = 0xFFFFFFFF;
constexpr u8 PHYSICAL_EXPONENT_MASK = 0x0F;
constexpr u16 ALIGNED_BLOCK_MASK = 0x3FFF;

void store_capacity(drive_parms &params, u64 last_block, u32 block_bytes, u8 physical_exponent)
{
    params.blocks = last_block + 1;
    params.block_size = block_bytes;
    params.physical_block_size_shift_factor = physical_exponent;
    params.metadata_start = last_block + 1 - METADATA_BLOCKS;
}

// A drive in a format that can't be used works all the same, so the host's tools may talk to it and format it anew.
bool refuse_format(unsigned drive, const char *why)
{
    drive_refuse(drive, FAIL_BLOCK_FORMAT, why);
    drive_params[drive].non_disk_device_present = 1;
    return false;
}

bool read_capacity(const drive_commands &commands)
{
    const unsigned drive = commands.drive;
    drive_parms &params = drive_params[drive];

    if (!status_succeeded(commands.fetch(op::capacity_of_whole_medium(), sizeof(capacity_10), retry::once))) {
        drive_refuse(drive, FAIL_READ_CAPACITY, "READ_CAPACITY FAILED");
        return false;
    }
    const capacity_10 small = commands.as<capacity_10>();

    const auto &large = commands.as<capacity_16>();
    if (!status_failed(
            commands.fetch(op::service_action_in(SCSI_SA_READ_CAPACITY_16), sizeof(large), retry::unless_refused))) {
        store_capacity(params, large.last_block, large.block_bytes, large.physical_exponent & PHYSICAL_EXPONENT_MASK);
        if (const unsigned alignment = large.lowest_aligned_block & ALIGNED_BLOCK_MASK) {
            sob_error("READ_CAPACITY_16: D%03u physical block alignment 0x%08X != 0\n", drive, alignment);
            return refuse_format(drive, "INVALID PBLOCK ALIGNMENT");
        }
    } else if (!commands.refused() && small.last_block == SATURATED_BLOCK) {
        drive_refuse(drive, FAIL_READ_CAPACITY, "READ_CAPACITY_16 FAILED");
        return false;
    } else {
        store_capacity(params, small.last_block, small.block_bytes, 0);
    }

    return params.block_size == BLOCK_BYTES || refuse_format(drive, "INVALID BLOCK SIZE");
}

// ---- Mode pages

constexpr unsigned EXCEPTIONS_METHOD_BYTE = 3;
constexpr u8 EXCEPTIONS_METHOD_MASK = 0x0F;
constexpr u8 EXCEPTIONS_AS_RECOVERED_ERRORS = 4;
constexpr unsigned GEOMETRY_RPM_BYTE = 20;

// Has the drive report a predicted failure with the next command. Returns the status of the last sense.
[[nodiscard]] request_status set_up_failure_prediction(const drive_commands &commands)
{
    drive_parms &params = drive_params[commands.drive];
    mode_parameters &mode = commands.mode();

    request_status status =
        commands.mode_sense(MODE_VALUES_CHANGEABLE | MODE_PAGE_INFORMATIONAL_EXCEPTIONS, retry::unless_refused);
    if (!status_succeeded(status) || !(mode.switches() & EXCEPTIONS_DISABLED))
        return status;
    params.smart_supported = SMART_SUPPORTED;

    status = commands.mode_sense(MODE_VALUES_SAVED | MODE_PAGE_INFORMATIONAL_EXCEPTIONS);
    if (!status_succeeded(status) || (mode.switches() & EXCEPTIONS_DISABLED))
        return status;
    params.smart_supported |= SMART_ENABLED;

    u8 &method = mode.page[EXCEPTIONS_METHOD_BYTE];
    if (is_device_raid_mode(commands.drive) && (method & EXCEPTIONS_METHOD_MASK) != EXCEPTIONS_AS_RECOVERED_ERRORS) {
        method = (method & ~EXCEPTIONS_METHOD_MASK) | EXCEPTIONS_AS_RECOVERED_ERRORS;
        // A drive that refuses keeps its own way of reporting.
        (void)commands.mode_select(true);
    }
    return status;
}

void switch_write_cache_off(const drive_commands &commands)
{
    drive_parms &params = drive_params[commands.drive];
    const bool saved = is_sas(commands.drive);

    // A cache that stays on, or may be on, must at least be flushed when the others are.
    if (!status_succeeded(commands.mode_sense((saved ? MODE_VALUES_SAVED : MODE_VALUES_CURRENT) | MODE_PAGE_CACHING))) {
        params.write_cache_is_enabled = !commands.refused();
        return;
    }
    if (!(commands.mode().switches() & CACHING_WRITE_CACHE_ENABLE))
        return;
    params.write_cache_was_enabled = 1;
    if (!is_device_raid_mode(commands.drive))
        return;

    commands.mode().switches() &= ~CACHING_WRITE_CACHE_ENABLE;
    params.write_cache_is_enabled = status_failed(commands.mode_select(saved));
}

void set_up_scsi_disk(const drive_commands &commands)
{
    drive_parms &params = drive_params[commands.drive];
    mode_parameters &mode = commands.mode();

    params.write_cache_changeable = params.orvexa_vendor_id &&
                                    status_succeeded(commands.mode_sense(MODE_VALUES_DEFAULT | MODE_PAGE_CACHING)) &&
                                    (mode.switches() & CACHING_WRITE_CACHE_ENABLE);

    if (status_succeeded(commands.mode_sense(MODE_VALUES_SAVED | MODE_PAGE_ERROR_RECOVERY)) &&
        is_device_raid_mode(commands.drive) && !(mode.switches() & RECOVERY_POST_ERROR)) {
        mode.switches() |= RECOVERY_POST_ERROR;
        // A drive that refuses still serves, but is silent about errors that it recovers.
        (void)commands.mode_select(true);
    }
}

// Fixed-format sense has only 32 bits for the number of a bad block.
void select_descriptor_sense(const drive_commands &commands)
{
    if (!status_succeeded(commands.mode_sense(MODE_PAGE_CONTROL, retry::unless_refused))) {
        sob_error("Mode Sense - Control mode page.\n");
        return;
    }
    if (commands.mode().switches() & CONTROL_DESCRIPTOR_SENSE)
        return;

    commands.mode().switches() |= CONTROL_DESCRIPTOR_SENSE;
    if (!status_succeeded(commands.mode_select(is_sas(commands.drive))) && commands.refused())
        sob_error("Mode select: Control mode page - Setting D_SENSE bit. \n");
}

// A drive may lack any of these pages, but one that doesn't even say so is refused.
bool set_up_mode_pages(const drive_commands &commands)
{
    const unsigned drive = commands.drive;
    const bool scsi = is_sas(drive) || pal_device(drive).DeviceType == PAL_DEV_PSCSI;

    if (scsi && status_failed(set_up_failure_prediction(commands)) && commands.iop_error() != IOP_SCSI_STATUS) {
        drive_refuse(drive, FAIL_MODE_SENSE);
        return false;
    }

    switch_write_cache_off(commands);
    if (scsi)
        set_up_scsi_disk(commands);
    if (is_device_raid_mode(drive) && drive_params[drive].blocks > u64{SATURATED_BLOCK} + 1)
        select_descriptor_sense(commands);
    return true;
}

// ---- What only a SAS drive is asked

struct vpd_block_characteristics {
    page_header header;
    be16 rotation_rate;
    u8 product_type;
    u8 form_factor;
    u8 rest[56];
};
static_assert(sizeof(vpd_block_characteristics) == 64);

constexpr u8 SUBPAGE_PHY_CONTROL = 1;
constexpr u8 HARDWARE_RATE_MASK = 0x0F;

struct phy_control_page {
    u8 headers[19];
    u8 phy_count;
    u8 first_phy[33];
    u8 first_phy_max_rates;  // programmed, then what the hardware can do
    u8 rest[14];
};
static_assert(sizeof(phy_control_page) == 68);

struct vpd_drive_vendor {
    page_header header;
    u8 reserved_4[16];
    be16 depth_without_cache;
    be16 depth_with_cache;
    u8 reserved_24[29];
    u8 features;
    u8 rest[6];
};
static_assert(sizeof(vpd_drive_vendor) == 60 && offsetof(vpd_drive_vendor, features) == 53);

constexpr unsigned VENDOR_PAGE_WITH_DEPTHS = 28;  // the least length
constexpr u16 MAX_DEPTH_WITH_CACHE = 64;
constexpr u16 SAS_DEPTH_WITHOUT_CACHE = 64;
constexpr u16 SAS_DEPTH_WITH_CACHE = 32;

void read_rotation_rate(const drive_commands &commands)
{
    drive_parms &params = drive_params[commands.drive];
    const auto &page = commands.as<vpd_block_characteristics>();

    params.form_factor = 0;
    if (status_succeeded(
            commands.fetch(op::vpd_page(VPD_BLOCK_CHARACTERISTICS), sizeof(page), retry::unless_refused))) {
        params.rpm = page.rotation_rate.get();
        params.form_factor = page.form_factor;
    } else if (status_succeeded(commands.mode_sense(MODE_PAGE_DISK_GEOMETRY, retry::unless_refused))) {
        params.rpm = load_be16(&commands.mode().page[GEOMETRY_RPM_BYTE]);
    } else {
        params.rpm = 0;
        UART_Print(0, "Can't get RPM for SAS drive D%03u\n", commands.drive);
    }
}

void set_up_sas_ports(const drive_commands &commands)
{
    const auto &page = commands.as<phy_control_page>();
    internal_cmd phy_control = commands.describe(op::mode_sense(MODE_PAGE_PROTOCOL_PORT), sizeof(page));
    phy_control.subpage = SUBPAGE_PHY_CONTROL;
    if (status_succeeded(commands.fetch(phy_control, retry::once)) && page.phy_count != 0) {
        pal_device(commands.drive).NumPhys =
            static_cast<u16>(std::min<unsigned>(page.phy_count, PAL_MAX_EXPANDER_PHYS));
        drive_params[commands.drive].max_link_rate = page.first_phy_max_rates & HARDWARE_RATE_MASK;
    }

    request_status status = commands.mode_sense(MODE_PAGE_PROTOCOL_PORT, retry::never);
    if (!status_succeeded(status) && commands.iop_error() != IOP_DATA_UNDERRUN)
        status = commands.mode_sense(MODE_PAGE_PROTOCOL_PORT, retry::never);
    if (status_succeeded(status) && !(commands.mode().switches() & PORT_READY_LED_MEANING)) {
        commands.mode().switches() |= PORT_READY_LED_MEANING;
        // Only the meaning of an LED depends on it.
        (void)commands.mode_select(true);
    }
}

void read_recommended_depths(const drive_commands &commands)
{
    drive_parms &params = drive_params[commands.drive];
    const auto &page = commands.as<vpd_drive_vendor>();

    if (!status_succeeded(commands.fetch(op::vpd_page(VPD_DRIVE_VENDOR), sizeof(page), retry::once)) ||
        page.header.length < VENDOR_PAGE_WITH_DEPTHS || page.depth_without_cache == 0) {
        params.wcd_queue_depth_limit = params.wce_queue_depth_limit = 0;
        return;
    }

    const bool implausible = page.depth_with_cache == 0 || page.depth_with_cache > MAX_DEPTH_WITH_CACHE;
    params.wcd_queue_depth_limit = page.depth_without_cache.get();
    params.wce_queue_depth_limit =
        implausible && is_device_raid_mode(commands.drive) ? page.depth_without_cache / 2 : page.depth_with_cache.get();
}

// ---- Capabilities

struct vpd_first_designator {
    page_header header;
    u8 code_set;
    u8 type;
    u8 reserved;
    u8 length;
    u8 designator[24];
};
static_assert(sizeof(vpd_first_designator) == 32);

void read_maker(const drive_commands &commands)
{
    const auto &page = commands.as<vpd_first_designator>();
    const request_status status = commands.fetch(op::vpd_page(VPD_DEVICE_IDENTIFICATION), sizeof(page));
    drive_params[commands.drive].naa_vendor_match =
        status == STATUS_GOOD && get_device_vendor(page.designator, page.length);
}

void read_vendor_features(const drive_commands &commands)
{
    static constexpr struct {
        u8 bit;
        drive_support_flags support;
    } features[] = {
        {0x80, SUPPORTS_ONLINE_FW_UPDATE},
        {0x40, SUPPORTS_VENDOR_FEATURE_6},
        {0x10, SUPPORTS_VENDOR_FEATURE_4},
        {0x08, SUPPORTS_VENDOR_FEATURE_3},
        {0x04, SUPPORTS_SEGMENTED_DOWNLOAD | SUPPORTS_ONLINE_FW_UPDATE},
        {0x02, SUPPORTS_DEFERRED_DOWNLOAD | SUPPORTS_ONLINE_FW_UPDATE},
    };
    const bool read =
        drive_read_vpd_page(commands.logical, commands.drive, VPD_DRIVE_VENDOR, commands.buffer, BLOCK_BYTES);

    // What the last drive at this index could do says nothing about this one.
    drive_support_flags flags = drive_params[commands.drive].support_flags;
    for (const auto &feature : features)
        flags &= ~feature.support;
    for (const auto &feature : features)
        if (read && (commands.as<vpd_drive_vendor>().features & feature.bit))
            flags |= feature.support;
    drive_params[commands.drive].support_flags = flags;
}

// The port page of these versions of SAS has no phy events in it.
bool is_first_generation_sas(u16 version_descriptor)
{
    static constexpr u16 versions[] = {0x0BE1, 0x0BF5, 0x0BFA, 0x0BFB, 0x0BFC, 0x0BFD,
                                       0x0C00, 0x0C07, 0x0C0F, 0x0C11, 0x0C12};
    return std::find(std::begin(versions), std::end(versions), version_descriptor) != std::end(versions);
}

log_page_flags log_page_flag(const drive_parms &params, u8 page)
{
    switch (page) {
    case LOG_PAGE_APPLICATION_CLIENT:
        return HAS_LOG_APPLICATION_CLIENT;
    case LOG_PAGE_SELF_TEST:
        return HAS_LOG_SELF_TEST;
    case LOG_PAGE_BACKGROUND_SCAN:
        return HAS_LOG_BACKGROUND_SCAN;
    case LOG_PAGE_INFORMATIONAL_EXCEPTIONS:
        return HAS_LOG_INFORMATIONAL_EXCEPTIONS;
    case LOG_PAGE_WORKLOAD:
        return HAS_LOG_WORKLOAD;
    case LOG_PAGE_PROTOCOL_PORT:
        return is_first_generation_sas(params.inquiry_data.version_descriptor) ? log_page_flags{}
                                                                               : HAS_LOG_PROTOCOL_PORT;
    default:
        return {};
    }
}

void read_supported_log_pages(const drive_commands &commands)
{
    struct supported_pages {
        page_header header;
        u8 page[256];
    };
    const auto &list = commands.as<supported_pages>();
    drive_parms &params = drive_params[commands.drive];

    if (status_failed(
            commands.fetch(op::log_sense(LOG_VALUES_CUMULATIVE | LOG_PAGE_SUPPORTED), sizeof(list), retry::once)))
        return;

    interrupts_off lock;
    for (unsigned i = 0; i < std::min<unsigned>(list.header.length, sizeof(list.page)); i++)
        params.supported_log_page_flags |= log_page_flag(params, list.page[i]);
    if ((params.supported_log_page_flags & HAS_LOG_WORKLOAD) && is_sas(commands.drive) && params.rpm == RPM_SOLID_STATE)
        params.ssd_gas_gauge_flags = GAS_GAUGE_PRESENT;
}

void read_supported_ata_logs(const drive_commands &commands)
{
    struct statistics_pages {
        u8 header[8];
        u8 count;
        u8 page[255];
    };
    constexpr unsigned SHOWN_BYTES = 128;
    const auto &list = commands.as<statistics_pages>();
    drive_parms &params = drive_params[commands.drive];

    params.support_flags &= ~SUPPORTS_TRANSPORT_STATISTICS;
    if (!status_failed(commands.read_ata_log(ATA_LOG_DEVICE_STATISTICS, STATISTICS_PAGE_LIST))) {
        if (verbose_link_monitor) {
            UART_Print(0, "ATA Read Log EXT. log address = %d, page = %d, drive = %d\n", ATA_LOG_DEVICE_STATISTICS,
                       STATISTICS_PAGE_LIST, commands.drive);
            dump_hex(commands.buffer, SHOWN_BYTES, DUMP_OFFSETS);
        }
        if (memchr(list.page, STATISTICS_PAGE_TRANSPORT, list.count))
            params.support_flags |= SUPPORTS_TRANSPORT_STATISTICS;
    }

    if (params.rpm == RPM_SOLID_STATE && !status_failed(commands.read_ata_log(ATA_LOG_WORKLOAD, 0)))
        params.ssd_gas_gauge_flags = GAS_GAUGE_PRESENT;
}

void read_capabilities(const drive_commands &commands)
{
    const unsigned drive = commands.drive;

    if (is_sas(drive))
        read_rotation_rate(commands);
    read_maker(commands);
    RPI_check_drive_capability();
    if (is_sas(drive)) {
        drive_params[drive].wcd_queue_depth_limit = SAS_DEPTH_WITHOUT_CACHE;
        drive_params[drive].wce_queue_depth_limit = SAS_DEPTH_WITH_CACHE;
        set_up_sas_ports(commands);
        read_recommended_depths(commands);
    }
    read_vendor_features(commands);
    read_supported_log_pages(commands);
    if (is_sata(drive))
        read_supported_ata_logs(commands);
}

// ---- Key names

constexpr unsigned KEY_SERIAL_CHARACTERS = 20;
constexpr u64 BYTES_PER_GB = 1000000000;

// Appends exactly `width` characters, with an underscore for each blank and for what the text lacks.
char *append_key_piece(char *to, const char *text, size_t length, size_t width)
{
    length = strnlen(text, std::min(length, width));
    for (size_t i = 0; i < width; i++)
        *to++ = i < length && text[i] != ' ' ? text[i] : '_';
    return to;
}

char *append_key_piece(char *to, const char *text, size_t width)
{
    return append_key_piece(to, text, width, width);
}

void append_model_and_serial(char *to, const drive_parms &params)
{
    const size_t blanks = leading_blanks(params.serial_number, sizeof(params.serial_number));
    to = append_key_piece(to, params.inquiry_data.product, sizeof(params.inquiry_data.product));
    *to++ = '_';
    append_key_piece(to, params.serial_number + blanks, sizeof(params.serial_number) - blanks, KEY_SERIAL_CHARACTERS);
}

}  // namespace

void get_drive_params_post_spinup(unsigned drive, logical_request *lreq, void *buffer)
{
    assert_may_wait_for_drives();
    if (is_ssp_initiator_mode())
        return;
    if (is_certification_rescan()) {
        configure_queue_depth(drive);
        return;
    }

    {
        const drive_commands commands(drive, lreq, buffer);
        if (!read_capacity(commands) || !set_up_mode_pages(commands))
            return;
        read_capabilities(commands);
    }

    if (drive_params[drive].ssd_gas_gauge_flags & GAS_GAUGE_PRESENT)
        check_drive_workload_page(drive);
    check_initial_drive_power_on_hours(drive);
    configure_queue_depth(drive);
    build_drive_key_name(drive);
    drive_params[drive].disk_has_RIS_present = drive_has_orlan_metadata(drive, lreq, buffer);
    update_sanitize_support(lreq, drive);
}

void build_drive_key_name(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;

    memset(params.drive_key_name, 0, sizeof(params.drive_key_name));
    memset(params.short_drive_key_name, 0, sizeof(params.short_drive_key_name));
    if (params.inquiry_data.peripheral & ~SCSI_TYPE_MASK)
        return;

    // The blanks in front of the capacity become underscores, and so do all its digits when it is 0.
    char capacity[32];
    char rotation[16];
    snprintf(capacity, sizeof(capacity), "%6.0luGB_", params.blocks * params.block_size / BYTES_PER_GB);
    snprintf(rotation, sizeof(rotation), "%02uK_", params.rpm / RPM_PER_K);

    char *at = append_key_piece(params.drive_key_name, "QV_", 3);
    at = append_key_piece(at, params.rpm == RPM_SOLID_STATE ? "SSD_" : "HDD_", 4);
    at = append_key_piece(at, is_sas(drive) ? "SAS__" : "SATA_", 5);
    at = append_key_piece(at, capacity, 9);
    at = append_key_piece(at, rotation, 4);
    append_model_and_serial(at, params);
    append_model_and_serial(append_key_piece(params.short_drive_key_name, "QV_", 3), params);
}

bool get_device_vendor(const u8 *designator, unsigned length)
{
    // The identifier lies between the NAA nibble and the maker's own number.
    constexpr u32 COMPANY = 0x000C50;
    return length >= sizeof(u32) && (load_be32(designator) >> 4 & 0xFFFFFF) == COMPANY;
}

}  // namespace tarvo
