// The first half of identification: inquiry data, serial number and, of a SATA drive, its ATA identity.
#include "firmware/drives/drive/identify/identify.h"

#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/tape.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

constexpr unsigned INQUIRY_ATTEMPTS = 8;
constexpr u32 BUSY_PORT_PAUSE_TICKS = 500;
constexpr unsigned INQUIRY_HEADER_BYTES = 5;  // which the additional length leaves out
constexpr unsigned MAX_ADDITIONAL_INQUIRY_BYTES = 40;
constexpr unsigned REPORT_LUNS_BYTES = 1032;
constexpr unsigned LUN_BYTES = 8;

// An enclosure processor at this index is the controller's own.
constexpr unsigned INTERNAL_SEP_INDEX = 27;

constexpr u16 NO_QUEUE_DEPTH_LIMIT = 0xFFFF;
constexpr u16 UNQUEUED_DEPTH = 2;
constexpr u16 MIN_NCQ_DEPTH = 4;
constexpr u16 MAX_NCQ_DEPTH = 32;
constexpr u8 DEFAULT_TEMPERATURE_LIMIT = 65;

// Words of IDENTIFY DEVICE, then their bits.
enum : unsigned {
    ID_FIRMWARE = 23,
    ID_QUEUE_DEPTH = 75,
    ID_SATA_CAPABILITIES = 76,
    ID_SUPPORTED = 82,
    ID_SUPPORTED_2 = 83,
    ID_ENABLED = 85,
    ID_ENABLED_2 = 86,
    ID_FORM_FACTOR = 168,
    ID_SCT = 206,
    ID_ROTATION_RATE = 217,
};
enum : u16 { SATA_GEN1 = 1 << 1, SATA_GEN2 = 1 << 2, SATA_GEN3 = 1 << 3, SATA_NCQ = 1 << 8 };
enum : u16 { FEATURE_SMART = 1 << 0, FEATURE_WRITE_CACHE = 1 << 5, FEATURE_2_48_BIT = 1 << 10 };
enum : u16 { SCT_SUPPORTED = 1 << 0, FORM_FACTOR_MASK = 0xF, MIN_RPM = 0x0401, MAX_RPM = 0xFFFE };

struct vpd_extended_inquiry {
    page_header header;
    u8 protection;
    u8 task_attributes;
    u8 block_features;
    u8 rest[57];
};
static_assert(sizeof(vpd_extended_inquiry) == 64);

struct firmware_requirement {
    const char *model_prefix;
    const char *least_revision;  // four characters
    bad_model_flags model_flags;
    bad_fw_flags firmware_flags;
};

constexpr firmware_requirement bad_device_fw[] = {
    {"QVS0300F", "QVD4", {}, {}},
    {"QVS0600F", "QVD3", {}, BAD_FW_NO_WRITE_CACHE},
    {"QVA2000G", "QVG2", BAD_MODEL_NEVER_SPIN_DOWN, {}},
};

// The host is told of each row once, however many drives it concerns.
bool bad_device_fw_logged[count_of(bad_device_fw)];  // under the global lock

bool starts_with(const char *text, const char *prefix)
{
    return memcmp(text, prefix, strlen(prefix)) == 0;
}

const pal_dev_path_info &path_of(unsigned device)
{
    return active_path(pal_device(device));
}

// The flags of the expander that the device hangs on; none when there is no such expander.
device_flags parent_flags(unsigned device)
{
    const pal_dev_path_info &path = path_of(device);
    return path.NumHops > 1 && path.ParentDevIndex < PAL_MAX_DEVICES ? pal_device(path.ParentDevIndex).Flags.get()
                                                                     : device_flags{};
}

// The processor of an external enclosure has more to say than other devices.
u32 inquiry_length(unsigned device)
{
    constexpr device_flags kinds = DEV_FLAG_EXPANDER | DEV_FLAG_ONBOARD_EXPANDER | DEV_FLAG_SWITCH_EXPANDER;
    if (pal_device(device).DeviceType != PAL_DEV_SES || (parent_flags(device) & kinds) != DEV_FLAG_EXPANDER)
        return sizeof(drive_inquiry);

    const u8 box = pal_expander(path_of(device).ParentDevIndex).BoxIndex;
    const bool external = box >= PALReservedIntBoxIndices && box < MAX_BOXES;
    return sizeof(drive_inquiry) + (external ? MAX_ADDITIONAL_INQUIRY_BYTES : 0);
}

void store_inquiry(unsigned device, const u8 *reply, u32 length)
{
    drive_parms &params = drive_params[device];
    const auto &inquiry = *reinterpret_cast<const drive_inquiry *>(reply);

    const u32 returned = std::min<u32>(length, inquiry.additional_length + INQUIRY_HEADER_BYTES);
    const u32 beyond = returned > sizeof(inquiry) ? returned - u32{sizeof(inquiry)} : 0;
    u8 *additional = beyond ? static_cast<u8 *>(__mem_alloc(MEM_LPRAM, MEM_NO_WAIT, beyond)) : nullptr;
    if (additional)
        memcpy(additional, reply + sizeof(inquiry), beyond);

    interrupts_off lock;
    if (inquiry.additional_length > 2) {
        params.orvexa_vendor_id = starts_with(inquiry.vendor, "ORVEXA  ") || starts_with(inquiry.vendor, "QV");
        params.inquiry_data = inquiry;
        params.addnl_inq_data = additional;
        params.addnl_inq_len = static_cast<u8>(additional ? beyond : 0);
        params.inquiry_valid = 1;
    }
    params.orvexa_drive = params.orvexa_vendor_id.get();
    params.inquiry_data.peripheral = inquiry.peripheral;
}

void tell_port_driver(const drive_commands &commands)
{
    const pal_dev_path_info &path = path_of(commands.drive);
    const pal_root *root = path.PALRootPtr;
    if (root && root->CallIn.InquiryDataNotify) {
        interrupts_on unlocked;
        root->CallIn.InquiryDataNotify(0, path.Handle, commands.buffer, sizeof(drive_inquiry));
    }
}

bool read_standard_inquiry(const drive_commands &commands)
{
    const u32 length = inquiry_length(commands.drive);
    for (unsigned attempt = 1; !status_succeeded(commands.fetch(SCSI_INQUIRY, length)); attempt++) {
        if (attempt == INQUIRY_ATTEMPTS)
            return false;
        if (commands.iop_error() == IOP_SELECTION_TIMEOUT)
            OS_sleep(BUSY_PORT_PAUSE_TICKS);
    }

    store_inquiry(commands.drive, commands.buffer, length);
    tell_port_driver(commands);
    return true;
}

bool read_serial_number(const drive_commands &commands)
{
    const auto &page = commands.as<vpd_serial_number>();
    if (status_failed(commands.fetch(op::vpd_page(VPD_SERIAL_NUMBER), sizeof(page), retry::once)) || page.length == 0)
        return false;

    drive_set_serial_number(commands.drive, page.text, page.length);
    return true;
}

void forget_position(drive_parms &params)
{
    params.box_index = NO_BOX;
    params.phys_bay_in_box = 0;
}

// ---- Each kind of device. False ends its identification.

bool identify_enclosure_processor(const drive_commands &commands)
{
    const unsigned device = commands.drive;
    drive_parms &params = drive_params[device];

    params.qdepth_limit = params.wce_queue_depth_limit = params.wcd_queue_depth_limit = 1;
    check_sep_sob_support(device, commands.buffer);
    if ((parent_flags(device) & DEV_FLAG_ONBOARD_EXPANDER) || device == INTERNAL_SEP_INDEX)
        forget_position(params);

    if (read_serial_number(commands))
        return true;
    UART_Print(0, "D%03u - Inquiry to SEP for VPD page to get serial # failed.\n", device);
    params.init_failure_reason = FAIL_VPD_PAGE;
    return commands.as<vpd_serial_number>().length == 0;
}

bool identify_removable_medium_device(const drive_commands &commands)
{
    const unsigned device = commands.drive;

    enable_TLR(device);
    get_tape_drive_params(device, commands.physical, commands.buffer);
    forget_position(drive_params[device]);
    if (path_of(device).NumHops == 1) {
        UART_Print(0, "Direct attached SEQUENTIAL_DEVICE drive = %X\n", device);
        if (path_of(device).CtlrPhyMap == 0)
            UART_Print(0, "PALMGR.PALDeviceInfo[drive].Path[p].CtlrPhyMap == 0\n");
    }

    if (!status_succeeded(commands.fetch(SCSI_REPORT_LUNS, REPORT_LUNS_BYTES, retry::once))) {
        UART_Print(0, "Report LUNs to device, D%03u failed\n", device);
        return false;
    }
    drive_params[device].lun_cnt = static_cast<u8>(load_be16(commands.buffer + 2) / LUN_BYTES);
    return true;
}

bool identify_other_device(const drive_commands &commands, u8 peripheral)
{
    drive_parms &params = drive_params[commands.drive];
    params.drive_present = 0;
    params.non_disk_device_present = 1;
    params.lun_cnt = 1;

    switch (peripheral & SCSI_TYPE_MASK) {
    case SCSI_TYPE_ENCLOSURE:
    case SCSI_TYPE_PROCESSOR:
        return identify_enclosure_processor(commands);
    case SCSI_TYPE_OPTICAL:
    case SCSI_TYPE_TAPE:
        return identify_removable_medium_device(commands);
    default:
        return true;
    }
}

u8 fastest_link_rate(u16 capabilities)
{
    if (capabilities & SATA_GEN3)
        return LINK_RATE_6G;
    if (capabilities & SATA_GEN2)
        return LINK_RATE_3G;
    return capabilities & SATA_GEN1 ? LINK_RATE_1_5G : LINK_RATE_UNKNOWN;
}

void store_ata_features(unsigned drive, const le16 *word)
{
    drive_parms &params = drive_params[drive];
    PALDeviceInfo &device = pal_device(drive);

    if (word[ID_SATA_CAPABILITIES] & SATA_NCQ) {
        const u16 depth = word[ID_QUEUE_DEPTH];
        device.Flags |= DEV_FLAG_NCQ;
        params.wce_queue_depth_limit = params.wcd_queue_depth_limit =
            depth >= MIN_NCQ_DEPTH && depth <= MAX_NCQ_DEPTH ? depth : MAX_NCQ_DEPTH;
    }

    if (word[ID_SCT] & SCT_SUPPORTED) {
        params.support_flags |= SUPPORTS_SCT;
    } else {
        params.support_flags &= ~SUPPORTS_SCT;
        params.current_temp = TEMPERATURE_UNKNOWN;
        params.max_temp = 0;
        params.threshold_temp = DEFAULT_TEMPERATURE_LIMIT;
    }

    if (word[ID_SUPPORTED_2] & word[ID_ENABLED_2] & FEATURE_2_48_BIT)
        device.Flags |= DEV_FLAG_48_BIT_LBA;
    else
        UART_Print(0, "SATA drive D%03u in 28-bit addressing mode\n", drive);

    params.smart_supported = (word[ID_SUPPORTED] & FEATURE_SMART ? SMART_SUPPORTED : smart_flags{}) |
                             (word[ID_ENABLED] & FEATURE_SMART ? SMART_ENABLED : smart_flags{});
    params.write_cache_changeable = (word[ID_SUPPORTED] & FEATURE_WRITE_CACHE) != 0;

    const u16 rate = word[ID_ROTATION_RATE];
    params.rpm = rate == RPM_SOLID_STATE || (rate >= MIN_RPM && rate <= MAX_RPM) ? rate : 0;
    params.max_link_rate = fastest_link_rate(word[ID_SATA_CAPABILITIES]);
    params.form_factor = word[ID_FORM_FACTOR] & FORM_FACTOR_MASK;
}

bool identify_sata_disk(const drive_commands &commands)
{
    const unsigned drive = commands.drive;
    drive_parms &params = drive_params[drive];
    params.orvexa_vendor_id = params.orvexa_drive = 1;
    params.wce_queue_depth_limit = params.wcd_queue_depth_limit = UNQUEUED_DEPTH;

    const auto &page = commands.as<vpd_ata_information>();
    const request_status status = commands.fetch(op::vpd_page(VPD_ATA_INFORMATION), sizeof(page), retry::once);
    if (status_failed(status) || page.header.length == 0) {
        UART_Print(0, "Inquiry to SATA drive D%03u for VPD page to get ATA info failed.\n", drive);
        drive_refuse(drive, FAIL_VPD_PAGE);
        return false;
    }

    store_ata_features(drive, page.word);

    // An ATA text has the first of each two characters in the upper byte.
    interrupts_off lock;
    memcpy(pal_device(drive).SATA_Signature, page.signature, sizeof(page.signature));
    for (unsigned i = 0; i < sizeof(params.firmware_version) / 2; i++)
        store_be16(&params.firmware_version[2 * i], page.word[ID_FIRMWARE + i]);
    return true;
}

void identify_sas_disk(const drive_commands &commands)
{
    const auto &page = commands.as<vpd_extended_inquiry>();
    const bool read = status_succeeded(commands.fetch(op::vpd_page(VPD_EXTENDED_INQUIRY), sizeof(page), retry::once));
    drive_params[commands.drive].ext_inq_support_flags =
        read ? ext_inq_flags{page.block_features} & (EXT_INQ_CORRECTION_DISABLE | EXT_INQ_WRITE_UNCORRECTABLE)
             : ext_inq_flags{};
}

bool identify_disk(const drive_commands &commands)
{
    if (!read_serial_number(commands)) {
        drive_refuse(commands.drive, FAIL_VPD_PAGE);
        return false;
    }

    const u8 type = pal_device(commands.drive).DeviceType;
    if (type == PAL_DEV_SATA && !identify_sata_disk(commands))
        return false;
    if (type == PAL_DEV_SAS)
        identify_sas_disk(commands);

    check_drive_sanitizing(commands.logical, commands.drive);
    return true;
}

bool identify(const drive_commands &commands)
{
    if (!read_standard_inquiry(commands)) {
        drive_refuse(commands.drive, FAIL_INQUIRY, "INQUIRY FAILED");
        return false;
    }

    const u8 peripheral = commands.as<drive_inquiry>().peripheral;
    return peripheral == SCSI_TYPE_DISK ? identify_disk(commands) : identify_other_device(commands, peripheral);
}

void forget_identity(drive_parms &params)
{
    memset(params.serial_number, 0, sizeof(params.serial_number));
    memset(params.firmware_version, 0, sizeof(params.firmware_version));
    params.inquiry_data = {};
    params.inquiry_data.peripheral = PERIPHERAL_NO_DEVICE;
    params.inquiry_valid = 0;
    params.addnl_inq_len = 0;
    params.non_disk_device_present = 0;
    params.init_failure_reason = FAIL_NONE;
    params.write_cache_was_enabled = 0;
    params.orvexa_vendor_id = 0;
    params.orvexa_drive = 0;
    params.ssd_gas_gauge_flags.clear();
    params.power_on_hours = params.ssd_percentage_used = params.global_spin_up_time = 0;
    params.supported_log_page_flags.clear();
    params.remembered_len_inf_excpt = 0;
    params.smart_supported.clear();
    params.predictive_failure_logged = 0;
    params.predictive_failure_detected = 0;
    params.predictive_failure_save_tray_data = 0;
    params.lun_cnt = 0;
    params.accel_io_path_enabled = 0;
    params.bandwidth = {};
    params.qdepth_exceeded_printed = 0;
    params.hot_added = 0;
    params.qdepth_limit = NO_QUEUE_DEPTH_LIMIT;
}

void forget_everything(drive_parms &params)
{
    const u8 multipath = params.i2c_multipath_bp;
    const u64 test_block = params.drive_test_block;
    memset(static_cast<void *>(&params), 0, sizeof(params));
    params.i2c_multipath_bp = multipath;
    params.drive_test_block = test_block;

    // Zeros would name the first box, and the NVRAM of its backplane as the drive's carrier.
    params.box_index = NO_BOX;
    params.i2c_device_id = NO_BACKPLANE_HANDLE;
}

}  // namespace

void get_drive_params_pre_spinup(unsigned drive, logical_request *lreq, void *buffer)
{
    assert_may_wait_for_drives();
    // As an SSP initiator the controller leaves the devices to the host.
    const u8 type = pal_device(drive).DeviceType;
    if (is_ssp_initiator_mode() && type != PAL_DEV_SES && type != PAL_DEV_CNTRL) {
        if (lreq == hot_logical)
            drive_params[drive].drive_present = 1;
        return;
    }

    sanitize_drive_params_entry(drive, false);
    if (!identify(drive_commands(drive, lreq, buffer)))
        return;

    drive_params[drive].rebuild_queue_depth = 0;
    check_device_fw_update_needed(drive);
    if (IoPathVars.all_connectors_hba)
        configure_drive_cache(drive, buffer);
    else
        configure_queue_depth(drive);
}

void sanitize_drive_params_entry(unsigned drive, bool full)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;

    u8 *additional = params.addnl_inq_data;
    params.addnl_inq_data = nullptr;
    if (full) {
        forget_everything(params);
        reset_monitor_data(drive);
    } else {
        forget_identity(params);
    }

    // Last, because it may give up the lock.
    __mem_free(MEM_LPRAM, additional);
}

void check_device_fw_update_needed(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;

    const auto *row = std::find_if(std::begin(bad_device_fw), std::end(bad_device_fw), [&](const auto &candidate) {
        return starts_with(params.inquiry_data.product, candidate.model_prefix);
    });
    if (row == std::end(bad_device_fw) || !device_is_present(drive)) {
        params.bad_drive_model_flags.clear();
        params.bad_drive_fw_flags.clear();
        return;
    }

    params.bad_drive_model_flags = row->model_flags;
    memcpy(params.min_fw, row->least_revision, sizeof(params.min_fw));
    const bool too_old = memcmp(params.inquiry_data.revision, params.min_fw, sizeof(params.min_fw)) < 0;
    params.bad_drive_fw_flags = too_old ? row->firmware_flags | BAD_FW_UPDATE_NEEDED : bad_fw_flags{};
    if (too_old && !std::exchange(bad_device_fw_logged[row - bad_device_fw], true))
        _log_event(EVENT_DRIVE_FIRMWARE_TOO_OLD, address_of(row->model_prefix), address_of(row->least_revision), drive,
                   drive_bay_word(drive));
}

void check_sep_sob_support(unsigned device, const void *inquiry_data)
{
    const u8 offer = static_cast<const drive_inquiry *>(inquiry_data)->vendor_specific[SEP_LOG_BYTE];
    if ((offer & (SEP_LOG_OFFERED | SEP_LOG_WITHHELD)) != SEP_LOG_OFFERED ||
        is_switch_exp_upstream(path_of(device).ParentDevIndex))
        return;

    pal_device(device).Flags |= DEV_FLAG_SEP_LOG;
    pal_device(device).Flags &= ~DEV_FLAG_SEP_ONE_LOG;
}

request_status set_drive_capacity(unsigned, u64, preq_struct *, void *)
{
    return STATUS_FAILED;
}

}  // namespace tarvo
