// Gathers the three parts of a tray record: the controller's, the enclosure's and the disk's.
#include "firmware/drives/encl/carrier/tray_contents.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/bit_set.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/boot_volumes.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/version.h"

namespace tarvo {
namespace {

constexpr unsigned RATE_BITS = 4;

// As much of the text as the field holds.
template <size_t Bytes>
void fill(char (&field)[Bytes], const void *text)
{
    memcpy(field, text, Bytes);
}

// ---- Links.

u8 rates_of_both_ports(u32 drive)
{
    const PALDeviceInfo &device = pal_device(drive);
    return static_cast<u8>(device.NegLinkRate[1] << RATE_BITS | (device.NegLinkRate[0] & 0xF));
}

u8 rates_at_controller(u32 drive)
{
    const PALDeviceInfo &device = pal_device(drive);
    unsigned rates = 0;
    for (const unsigned path : bits_in(u32{device.PathPresentMap})) {
        for (u32 logical = 0; logical < board_get_number_of_phys(); logical++) {
            if (const u32 phy = board_logical_to_physical_phy(logical); device.Path[path].CtlrPhyMap >> phy & 1) {
                rates = rates << RATE_BITS | PALMGR.PhyNegLinkRate[phy];
                break;
            }
        }
    }
    return static_cast<u8>(rates);
}

bool phy_is_in_use(u32 expander, unsigned phy)
{
    const PALDeviceInfo &device = pal_device(expander);
    const u32 attached = device.PhytoIndex[phy];
    return device.NegLinkRate[phy] != LINK_RATE_DISABLED && pal_expander(expander).PhyRouteAttr[phy] != ROUTE_VACANT &&
           !(attached <= I2C_BOX_SEP_INDEX && pal_device(attached).DevState.has(DEV_RESETTING));
}

// A disk without a link may well hang on a phy that is out of use, so then every phy counts.
bool link_event_is_pending(bool on_any_phy)
{
    if (PALRoot[0].ErrorEventGeneratedMap != 0)
        return true;
    for (u32 index = PALMGR.MgmtDevEndIndex; index <= PAL_TOP_MGMT_INDEX; index++) {
        PALDeviceInfo &device = pal_device(index);
        if (!device.DevPresStatus || !is_expander(device) ||
            !(active_path(device).CtlrPhyMap & PALMGR.CtlrPhyActiveMap))
            continue;
        for (unsigned phy = 0; phy < device.NumPhys; phy++)
            if (pal_expander(index).ErrorEventPhyMap.has(phy) && (on_any_phy || phy_is_in_use(index, phy)))
                return true;
    }
    return false;
}

// ---- Volumes.

const char *level_characters(const logical_data &volume)
{
    static constexpr struct {
        distribution_code distribution;
        fault_tolerance_code level;
        const char *characters;
    } levels[] = {
        {DISTRIBUTION_STRIPED, FT_RAID0, "00"},       {DISTRIBUTION_STRIPED, FT_RAID4, "04"},
        {DISTRIBUTION_STRIPED, FT_RAID1, "01"},       {DISTRIBUTION_STRIPED, FT_RAID5, "05"},
        {DISTRIBUTION_STRIPED, FT_RAID51, "51"},      {DISTRIBUTION_STRIPED, FT_RAID6, "06"},
        {DISTRIBUTION_PARITY_GROUPS, FT_RAID4, "40"}, {DISTRIBUTION_PARITY_GROUPS, FT_RAID5, "50"},
        {DISTRIBUTION_PARITY_GROUPS, FT_RAID6, "60"}, {DISTRIBUTION_DIRECT, FT_RAID0, "0D"},
        {DISTRIBUTION_DIRECT, FT_RAID1, "1D"},
    };
    for (const auto &entry : levels)
        if (entry.distribution == volume.data_distribution_mode && entry.level == volume.fault_tolerance_mode)
            return entry.characters;
    return "??";
}

// A server that has been told of no boot volume starts from the first.
bool serves_boot_volume(u32 drive)
{
    u16 primary, secondary;
    find_internal_boot_vols(&primary, &secondary);
    if (!valid_primary_boot_vol() && !valid_secondary_boot_vol())
        for (primary = 0; primary < MAX_UNITS && !unit_in_use(primary);)
            primary++;
    return (primary < MAX_UNITS && drive_in_unit(drive, primary)) ||
           (secondary < MAX_UNITS && drive_in_unit(drive, secondary));
}

void describe_volumes(tray_controller_info &part, u32 drive)
{
    const logical_data *largest = nullptr;
    for (u16 unit = 0; unit < MAX_UNITS; unit++) {
        if (!drive_in_unit(drive, unit))
            continue;
        part.logical_drive_counter++;
        if (!largest || unit_cfg(unit)->blocks_on_volume > largest->blocks_on_volume) {
            largest = unit_cfg(unit);
            part.unit_number_of_largest_ld = unit;
        }
    }
    if (!largest)
        return;

    part.physical_drives_in_array = largest->physical_drive_count;
    fill(part.fault_tolerance, level_characters(*largest));
    part.strip_size_of_largest_ld = largest->distribution_factor * BLOCK_BYTES;
    if (serves_boot_volume(drive))
        part.ctrl_bit_field |= TRAY_BOOT_VOLUME;
}

void copy_counters(tray_controller_info &part, u32 drive)
{
    const auto copy = [drive](auto &field, mp_field counter) {
        field = static_cast<decltype(field.get())>(mp_get(drive, counter, false));
    };
    mp_collect_sectors(drive);
    copy(part.hot_plug_count, MP_HOT_PLUGS);
    copy(part.mp_reference_time, MP_SERVICE_MINUTES);
    copy(part.mp_sectors_read, MP_SECTORS_READ);
    copy(part.mp_recovered_read_errors, MP_READ_ERRORS_RETRIED);
    copy(part.mp_recovered_read_errors_with_ecc, MP_READ_ERRORS_CORRECTED);
    copy(part.mp_hard_read_errors, MP_READ_ERRORS_HARD);
    copy(part.mp_number_of_writes, MP_SECTORS_WRITTEN);
    copy(part.mp_number_recoverd_writes, MP_WRITE_ERRORS_RECOVERED);
    copy(part.mp_number_write_hard_errors, MP_WRITE_ERRORS_HARD);
    copy(part.mp_timeouts, MP_TIMEOUTS);
    copy(part.mp_recovers_failed_reads, MP_REBUILD_READ_ERRORS);
    copy(part.mp_recovers_failed_writes, MP_REBUILD_WRITE_ERRORS);
    copy(part.mp_not_ready_failures, MP_NOT_READY_FAILURES);
    copy(part.mp_hardware_errors, MP_HARDWARE_ERRORS);
    copy(part.mp_aborted_command_failures, MP_ABORT_FAILURES);
}

// ---- The controller's part.

tray_controller_info controller_data(failure_reason reason, tray_save_reason why)
{
    tray_controller_info part = {TRAY_CONTROLLER_INVENTORY, why, GetPCISubsystemID()};
    fill(part.ctrl_firmware_version, fw_rev_string);
    fill(part.server_serial_number, local_nvram_contents.host_serial_number);
    if (why == TRAY_SAVE_INSTALLED)
        return part;

    part.info_type = TRAY_CONTROLLER_RAID;
    part.drive_failure_reason_code = reason;
    part.link_event_bit_field = link_event_is_pending(reason == FAIL_NO_LINK);
    for (u32 index = 0; index < MAX_DRIVES; index++) {
        part.total_drives_present += drive_params[index].drive_present != 0;
        if (pal_device(index).DevPresStatus && is_expander(pal_device(index)))
            part.num_expanders++;
    }
    return part;
}

void describe_service(tray_controller_info &part, u32 drive)
{
    if (IoPathVars.all_connectors_hba) {
        part.info_type = TRAY_CONTROLLER_HBA;
    } else {
        describe_volumes(part, drive);
        copy_counters(part, drive);
    }
    part.connection_rate =
        drive < PALMGR.MaxDirectAttachDevices ? rates_of_both_ports(drive) : rates_at_controller(drive);
    part.ctrl_bit_field |= TRAY_FULL_RECORD;
}

// ---- The disk's part.

const box_record &box_or_unknown(u32 index)
{
    return sas_enclosure[std::min(index, MAX_BOXES)];
}

tray_target_info place_and_time(tray_target_type type, u32 box, u8 bay)
{
    constexpr unsigned FIRST_YEAR = 2000;
    return {.info_type = type,
            .box_number = box_or_unknown(box).box_on_port,
            .bay_number = bay,
            .time_of_failure = {static_cast<u8>(rtc_year() - FIRST_YEAR), rtc_month(), rtc_day(), rtc_hour(),
                                rtc_minute()}};
}

// Of the oldest prediction that the drive's log still holds.
u8 smart_trip_ascq(const drive_error_log &log)
{
    constexpr u8 FAILURE_PREDICTED = 0x5D;
    const u32 logged = log.errors_logged;
    for (u32 number = logged - std::min(logged, DRIVE_ERROR_LOG_ENTRIES); number != logged; number++)
        if (const drive_error_entry &entry = log.log[number % DRIVE_ERROR_LOG_ENTRIES];
            entry.sense_code == FAILURE_PREDICTED)
            return entry.qualifier;
    return 0;
}

void target_data_std(tray_target_info &part, u32 drive)
{
    constexpr u32 MINUTES_PER_HOUR = 60;
    const drive_parms &params = drive_params[drive];
    fill(part.drive_model_number, params.inquiry_data.product);
    fill(part.firmware_version, params.inquiry_data.revision);
    fill(part.serial_number, params.serial_number);
    board_connector_name_to_qv_format(part.controller_port_number, box_or_unknown(params.box_index).connector_name);
    part.num_hops_to_target = static_cast<u8>(active_path(pal_device(drive)).NumHops - 1);
    part.target_bit_field = params.write_cache_is_enabled != 0;
    part.power_on_minutes = params.power_on_hours * MINUTES_PER_HOUR;
    part.last_temperature_read = params.current_temp;
    part.phy_link_rate = rates_of_both_ports(drive);
}

// ---- The enclosure's part.

tray_enclosure_info jbod_info_type_v1(u32 index)
{
    interrupts_off lock;
    const box_record &box = sas_enclosure[index];
    tray_enclosure_info part = {TRAY_SHELF};
    for (u32 module = 0; module < MAX_IO_MODULES; module++) {
        const u32 sep = box.io_module[module].sep_index;
        if (!box.has_io_module(module) || sep >= NO_SEP_INDEX)
            continue;
        fill(part.shelf.sep_fw[module], drive_params[sep].inquiry_data.revision);
        if (module == box.active_io_module)
            fill(part.shelf.pid, drive_params[sep].inquiry_data.product);
    }
    return part;
}

}  // namespace

VC_TRAY_DATA draft_tray_record(u32 drive, failure_reason reason, tray_save_reason why)
{
    interrupts_off lock;
    const drive_parms &params = drive_params[drive];
    if (reason == FAIL_NO_LINK && why == TRAY_SAVE_FAILURE)
        return draft_tray_record_of_bay(params.box_index, params.phys_bay_in_box);

    VC_TRAY_DATA record = {.record_version = TRAY_RECORD_VERSION, .ctrl_info = controller_data(reason, why)};
    if (why == TRAY_SAVE_INSTALLED)
        return record;

    describe_service(record.ctrl_info, drive);
    record.target_info = place_and_time(TRAY_TARGET_STANDARD, params.box_index, params.phys_bay_in_box);
    target_data_std(record.target_info, drive);
    if (why == TRAY_SAVE_PREDICTED_FAILURE)
        record.target_info.smart_trip_ascq = smart_trip_ascq(params.error_log);
    return record;
}

VC_TRAY_DATA draft_tray_record_of_bay(u32 box, u8 bay)
{
    interrupts_off lock;
    return {.record_version = TRAY_RECORD_VERSION,
            .ctrl_info = controller_data(FAIL_NO_LINK, TRAY_SAVE_FAILURE),
            .target_info = place_and_time(TRAY_TARGET_NOT_FOUND, box, bay)};
}

tray_enclosure_info enclosure_data(u32 box, carrier_route carrier)
{
    tray_enclosure_info part = {TRAY_BACKPLANE};
    if (carrier.kind == carrier_route::BY_I2C) {
        part.backplane_id = get_i2c_backplane_id(box);
        return part;
    }
    if (box >= MAX_BOXES || !get_logging_data_exp(carrier, &part))
        return {TRAY_NO_ENCLOSURE};
    return part.info_type >= TRAY_SHELF_LOG ? part : jbod_info_type_v1(box);
}

}  // namespace tarvo
