// ID_PHYS_DRIVE: who sits at one index of the device table, where that is, and how it is.
#include "firmware/commands/bmic/identify/identify.h"

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/drives/drive/expander.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/start_flags.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/raid/state/spares.h"

#include <algorithm>
#include <cstring>

namespace tarvo {
namespace {

using drive_reply = identify_physical_drive_reply;

constexpr unsigned DRIVES_PER_BUS = 16;
constexpr u8 NOTHING = 0xFF;  // as the type or the bay of what a phy is attached to
constexpr u16 FEATURE_SAS_DRIVES = 0x0100;

bool holds_disk(unsigned drive)
{
    return drive_params[drive].drive_present || is_drive_sanitizing(drive);
}

void describe_identity(drive_reply &reply, unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    const drive_inquiry &inquiry = params.inquiry_data;

    reply.bus = static_cast<u8>(drive / DRIVES_PER_BUS);
    reply.target = drive % DRIVES_PER_BUS;
    reply.drive_type = pal_device(drive).DeviceType;
    reply.physical_drive_flags =
        bit_if(holds_disk(drive), IDP_PRESENT) | bit_if(params.non_disk_device_present, IDP_NON_DISK);

    memcpy(reply.vendor, inquiry.vendor, sizeof(inquiry.vendor));
    memcpy(reply.model, inquiry.product, sizeof(inquiry.product));
    memcpy(reply.serial_number, params.serial_number, sizeof(reply.serial_number));
    if (reply.drive_type == PAL_DEV_SATA)
        memcpy(reply.firmware_revision, params.firmware_version, sizeof(params.firmware_version));
    else
        memcpy(reply.firmware_revision, inquiry.revision, sizeof(inquiry.revision));
    memcpy(reply.inquiry_vendor_specific, inquiry.vendor_specific, sizeof(inquiry.vendor_specific));
}

// ---- Where it is

// The connector that a missing member was attached to; null when none has its phy.
const char *connector_of_phy(unsigned phy)
{
    for (unsigned connector = 0; connector < board_get_internal_connector_count(); connector++)
        if (board_get_internal_connector_logical_phy_map(connector) >> phy & 1)
            return board_get_connector_name(connector, false);
    return nullptr;
}

void describe_location_without_box(drive_reply &reply, unsigned drive)
{
    PALDeviceInfo &device = pal_device(drive);
    const pal_dev_path_info &path = active_path(device);
    const char *connector = board_get_connector_name(path.connector_number, device.External);

    if (is_management_device(device) || device.DeviceType == PAL_DEV_SGPIO ||
        device.DeviceType == PAL_DEV_THIS_CONTROLLER) {
        if (device.DeviceType == PAL_DEV_SES && board_reports_switch_connector_instead_of_board_connector())
            board_connector_name_to_qv_format(reply.phys_connector, connector);
        return;
    }

    reply.phys_bay_in_box = static_cast<u8>(drive + 1);
    if (!holds_disk(drive) && !drive_params[drive].non_disk_device_present) {
        if (configured(drive) && drive_direct_attached(drive))
            board_connector_name_to_qv_format(reply.phys_connector, connector_of_phy(drive));
        return;
    }

    board_connector_name_to_qv_format(reply.phys_connector, connector);
    if (is_behind_expander(path) && !(device.Flags & (DEV_FLAG_DIRECT_ATTACHED | DEV_FLAG_BEHIND_ONBOARD_EXPANDER))) {
        const u8 box_above = drive_params[path.ParentDevIndex].box_index;
        reply.phys_box_on_port = 1 + (box_above < MAX_BOXES ? sas_enclosure[box_above].box_on_port.get() : 0);
    }
}

void describe_location(drive_reply &reply, unsigned drive)
{
    reply.box_index = drive_params[drive].box_index;
    reply.phys_bay_in_box = drive_params[drive].phys_bay_in_box;
    if (reply.box_index == NO_BOX) {
        describe_location_without_box(reply, drive);
        return;
    }

    const box_record &box = sas_enclosure[std::min<unsigned>(reply.box_index, MAX_BOXES)];
    board_connector_name_to_qv_format(reply.phys_connector, box.connector_name);
    reply.phys_box_on_port = box.box_on_port;
}

// The phy at the other end of the n-th link between the device and what it is attached to; 0 when that is unknown.
u8 far_side_phy(unsigned drive, u16 attached, ptrdiff_t nth)
{
    for (unsigned phy = 0; phy < PAL_MAX_EXPANDER_PHYS; phy++) {
        bool links;
        if (attached == PAL_ATTACHED_CONTROLLER)
            links = std::ranges::any_of(pal_device(drive).Path, [&](const pal_dev_path_info &path) {
                return path.NumHops == 1 && path.ParentPhyMap.has(phy);
            });
        else
            links = phy < pal_device(attached).NumPhys && pal_device(attached).PhytoIndex[phy] == drive;
        if (links && nth-- == 0)
            return static_cast<u8>(phy);
    }
    return 0;
}

// Of the two ends of a link, the one that is a drive has the bay.
u8 bay_of_link(const drive_reply &reply, unsigned drive, u16 attached)
{
    if (is_sas_or_sata(pal_device(drive)))
        return reply.phys_bay_in_box;
    const bool to_drive = attached < MAX_DRIVES && is_sas_or_sata(pal_device(attached));
    return to_drive ? drive_params[attached].phys_bay_in_box.get() : NOTHING;
}

void describe_phys(drive_reply &reply, unsigned drive)
{
    const PALDeviceInfo &device = pal_device(drive);
    reply.phy_count = device.NumPhys.get();

    for (unsigned phy = 0; phy < device.NumPhys; phy++) {
        const u16 attached = device.PhytoIndex[phy];
        reply.attached_index[phy] = attached;
        reply.negotiated_link_rate[phy] = device.DevPresStatus ? device.NegLinkRate[phy].get() : 0;
        if (attached >= MAX_DRIVES && attached != PAL_ATTACHED_CONTROLLER) {
            reply.attached_type[phy] = reply.attached_bay[phy] = NOTHING;
            continue;
        }

        reply.attached_type[phy] = attached < MAX_DRIVES ? pal_device(attached).DeviceType.get() : PAL_DEV_CNTRL;
        reply.attached_bay[phy] = bay_of_link(reply, drive, attached);
        reply.far_side_phys[phy] =
            far_side_phy(drive, attached, std::count(device.PhytoIndex, device.PhytoIndex + phy, attached));
    }
    if (reply.box_index == NO_BOX)
        memset(reply.attached_bay, 0, sizeof(reply.attached_bay));
}

// The name that a switch on the way has for its connector, or null.
const char *switch_connector_of(const pal_dev_path_info *path)
{
    for (unsigned hops = 0; hops < PAL_MAX_DEVICES; hops++) {
        const unsigned above = path->ParentDevIndex;
        if (above > PAL_TOP_MGMT_INDEX || drive_direct_attached(above))
            break;
        if (pal_device(above).Flags & DEV_FLAG_SWITCH_EXPANDER) {
            const u8 phy = lowest_parent_phy(*path);
            const bool named = phy < pal_device(above).NumPhys && pal_expander(above).PhyConnName[phy][0] != 0;
            return named ? pal_expander(above).PhyConnName[phy] : nullptr;
        }
        path = &active_path(pal_device(above));
    }
    return nullptr;
}

void describe_path(drive_reply &reply, unsigned drive, unsigned number)
{
    const PALDeviceInfo &device = pal_device(drive);
    const pal_dev_path_info &path = device.Path[number];

    const char *name = nullptr;
    if (board_reports_switch_connector_instead_of_board_connector() && !(device.Flags & DEV_FLAG_SWITCH_EXPANDER))
        name = switch_connector_of(&path);
    if (!name)
        name = backplane_of_drive(drive) ? get_connector_name_for_device(drive, number)
                                         : board_get_connector_name(path.connector_number, device.External);

    board_connector_name_to_qv_format(reply.path_connector[number], name);
    if (name)
        memcpy(reply.path_connector_name[number], name, CONNECTOR_NAME_BYTES);
    if (reply.phys_box_on_port != 0)
        reply.path_box_on_port[number] = get_box_number_for_device(drive, number);
}

void describe_paths(drive_reply &reply, unsigned drive)
{
    PALDeviceInfo &device = pal_device(drive);

    memcpy(reply.wwn, active_path(device).WWN, sizeof(reply.wwn));
    reply.controller_phy_map = active_path(device).CtlrPhyMap.get();
    reply.path_present_map = device.PathPresentMap;
    reply.path_failure_map = device.PathFailureMap;
    reply.active_path_number = device.ActivePath;
    for (unsigned path = 0; path < PAL_MAX_PATHS; path++)
        if ((reply.path_present_map | reply.path_failure_map) >> path & 1)
            describe_path(reply, drive, path);
}

// ---- How it is

void describe_capacity(drive_reply &reply, const drive_parms &params)
{
    reply.block_size = static_cast<u16>(std::min<u32>(params.block_size, UINT16_MAX));
    reply.blocks_32 = static_cast<u32>(std::min<u64>(params.blocks, UINT32_MAX));
    reply.total_blocks = params.blocks.get();
    reply.phys_block_size_shift_factor = params.physical_block_size_shift_factor;
    reply.reserved_blocks = METADATA_BLOCKS;
    reply.record_block = params.metadata_start + METADATA_RIS;
    reply.record_blocks = RIS_BLOCKS;
    reply.rpm = params.rpm.get();
    reply.lun_count = params.lun_cnt;
    reply.current_qdepth_limit = params.bmic_qdepth_limit.get();
}

bool needs_firmware(unsigned drive)
{
    return drive_params[drive].drive_present && (drive_params[drive].bad_drive_fw_flags & BAD_FW_UPDATE_NEEDED);
}

// The server's start-up screen names each such model once.
bool is_first_of_model_to_update(unsigned drive)
{
    const auto &model = drive_params[drive].inquiry_data.product;
    for (unsigned other = 0; other < drive; other++)
        if (needs_firmware(other) && memcmp(drive_params[other].inquiry_data.product, model, sizeof(model)) == 0)
            return false;
    return needs_firmware(drive);
}

u16 extra_flags_of(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    const bool unlicensed =
        pal_device(drive).DeviceType == PAL_DEV_SAS && !(sw_raid_feature_flags & FEATURE_SAS_DRIVES);

    return bit_if(params.previously_overheated, IDP_WAS_OVERHEATED) |
           bit_if(params.bad_drive_fw_flags.has(BAD_FW_UPDATE_NEEDED), IDP_FW_UPDATE_NEEDED) |
           bit_if(is_first_of_model_to_update(drive), IDP_FIRST_OF_MODEL_TO_UPDATE) |
           bit_if(params.offline, IDP_OFFLINE) | bit_if(params.offline == OFFLINE_FOR_ERASE, IDP_OFFLINE_FOR_ERASE) |
           bit_if(params.rpm == RPM_SOLID_STATE, IDP_SOLID_STATE) |
           bit_if(params.drive_spin_state == DRIVE_SPUN_DOWN, IDP_SPUN_DOWN) |
           bit_if(params.ssd_gas_gauge_flags.has(GAS_GAUGE_WORN_OUT), IDP_WORN_OUT) |
           bit_if(params.ssd_gas_gauge_flags.has(GAS_GAUGE_PRESENT), IDP_HAS_WEAR_GAUGE) |
           bit_if(unlicensed, IDP_SAS_NOT_LICENSED) |
           bit_if(params.support_flags.has(SUPPORTS_PARITY_INIT_MASK), IDP_RAPID_PARITY_INIT) |
           bit_if(params.support_flags.has(SUPPORTS_ONLINE_FW_UPDATE), IDP_ONLINE_FW_UPDATE);
}

void describe_flags(drive_reply &reply, unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    const PALDeviceInfo &device = pal_device(drive);
    const bool queues = device.DeviceType == PAL_DEV_SATA && (device.Flags & DEV_FLAG_NCQ);

    reply.inquiry_support_bits = params.inquiry_data.support_bits;
    reply.own_brand = params.orvexa_vendor_id;
    reply.more_flags = bit_if(bool(params.smart_supported.get()), IDP_SMART_SUPPORTED) |
                       bit_if(mp_failure_predictions(drive, true), IDP_SMART_ERRORS_RECENT) |
                       bit_if(mp_failure_predictions(drive, false), IDP_SMART_ERRORS_EVER) |
                       bit_if(device.External, IDP_EXTERNAL) | bit_if(configured(drive), IDP_CONFIGURED) |
                       bit_if(spared(drive), IDP_SPARE) |
                       bit_if(params.write_cache_was_enabled, IDP_WRITE_CACHE_WAS_ON);
    reply.yet_more_flags = bit_if(device.NumPhys < 2, IDP_SINGLE_PORTED) |
                           bit_if(params.write_cache_is_enabled, IDP_WRITE_CACHE_ON) |
                           bit_if(params.write_cache_changeable, IDP_WRITE_CACHE_CHANGEABLE);
    reply.even_more_flags |= bit_if<u8>(params.overheated, IDP_OVERHEATED);
    reply.even_more_flags |= bit_if<u8>(queues, IDP_NCQ_SUPPORTED | IDP_NCQ_ENABLED);
    reply.extra_flags = extra_flags_of(drive);
    reply.support_bits = bit_if(params.support_flags.has(SUPPORTS_SEGMENTED_DOWNLOAD), IDP_SEGMENTED_DOWNLOAD) |
                         bit_if(params.support_flags.has(SUPPORTS_DEFERRED_DOWNLOAD), IDP_DEFERRED_DOWNLOAD) |
                         bit_if(params.support_flags.has(SUPPORTS_VENDOR_FEATURE_3), IDP_VENDOR_FEATURE_3) |
                         bit_if(params.support_flags.has(SUPPORTS_VENDOR_FEATURE_4), IDP_VENDOR_FEATURE_4) |
                         bit_if(holds_disk(drive) && !is_device_raid_mode(drive), IDP_EXPOSED_TO_HOST);
}

void describe_health(drive_reply &reply, unsigned drive)
{
    const drive_parms &params = drive_params[drive];

    reply.last_failure_reason = last_failure_reason_of(drive);
    reply.temperature_current = holds_disk(drive) ? params.current_temp.get() : TEMPERATURE_UNKNOWN;
    reply.temperature_threshold = params.threshold_temp;
    reply.temperature_max = params.max_temp;
    reply.power_on_hours = params.power_on_hours.get();
    reply.ssd_percentage_used = params.ssd_percentage_used.get();
    memcpy(reply.minimum_firmware, params.min_fw, sizeof(reply.minimum_firmware));
    memcpy(reply.drive_key_name, params.drive_key_name, sizeof(reply.drive_key_name));

    reply.sanitize_support_flags = params.sanitize_support.get().bits;
    for (unsigned i = 0; i < count_of(params.sanitize_time_estimates); i++)
        reply.sanitize_time_estimates[i] = params.sanitize_time_estimates[i].get();
}

void describe_carrier(drive_reply &reply, const drive_parms &params)
{
    reply.carrier_flags = IDP_CARRIER_DATA_VALID;
    reply.carrier_authentication = params.authentic_qv_vexal_carrier;
    if (reply.carrier_authentication == CARRIER_AUTHENTIC) {
        reply.carrier_firmware = params.vc_fw_version;
        reply.carrier_bootloader = params.vc_bootloader_fw_version;
    }
}

// Under the lock, so that a hot plug can't mix two drives into one reply.
void describe(drive_reply &reply, unsigned drive)
{
    interrupts_off lock;
    describe_identity(reply, drive);
    describe_location(reply, drive);
    describe_phys(reply, drive);
    describe_paths(reply, drive);
    reply.even_more_flags = IDP_LOCATION_VALID;
    if (is_expander(pal_device(drive)) && !drive_params[drive].drive_present)
        return;

    describe_capacity(reply, drive_params[drive]);
    describe_flags(reply, drive);
    describe_health(reply, drive);
    if (holds_disk(drive))
        describe_carrier(reply, drive_params[drive]);
    set_device_connector_info(drive, reply.connector_info);
}

}  // namespace

// The record doesn't learn of a drive that identification has refused: what it has is about an earlier one.
failure_reason last_failure_reason_of(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    const bool refused = !params.drive_present && params.init_failure_reason != FAIL_NONE;
    return global_ris && !refused ? global_ris->array_config.drive_failure_reason[drive] : params.init_failure_reason;
}

handler_result bmic_identify_physical_drive(logical_request *lreq)
{
    const unsigned drive = extract_drive_from_block(lreq);
    if (drive >= MAX_DRIVES)
        return finish_command(lreq, STATUS_INVALID);

    const owned_buffer buffer = heap_buffer(sizeof(drive_reply));
    describe(buffer.as<drive_reply>(), drive);
    if (!drive_params[drive].drive_present)
        lreq->status = STATUS_RECOVERED;

    return finish_with_buffer(lreq, buffer, sizeof(drive_reply));
}

}  // namespace tarvo
