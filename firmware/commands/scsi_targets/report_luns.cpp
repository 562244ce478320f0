// The lists of volumes and of physical devices.
#include "firmware/commands/scsi_targets/report_luns.h"

#include "firmware/bkgnd/erase/erase.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/nvram/boot_volumes.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/scsi_targets/replies.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/protocol/lun_reports.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/host_transport.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstring>

namespace tarvo {

shared<u8> report_physical_luns_debug_output_verbosity;

namespace {

enum verbosity : u8 { QUIET, DEVICE_LINES, EVERYTHING };

constexpr u32 ON_CHIP_SEP_INDEX = 27;
constexpr u32 MAX_PHYSICAL_ENTRIES = 6546;
constexpr u32 PHYSICAL_REPORT_BYTES = sizeof(lun_list_header) + MAX_PHYSICAL_ENTRIES * sizeof(physical_lun_details);

// Bytes 6 to 9 of all three commands.
u32 allocation_length(const logical_request *lreq)
{
    return load_be32(lreq->cdb + 6);
}

// An entry in any of its forms. The short form is the address alone.
union lun_entry {
    physical_lun_details details;
    physical_lun_node_ids ids;
    extended_logical_lun volume;
    reported_lun address;
};

enum entry_format { ADDRESS_ONLY, NODE_IDS, DETAILS, UNIQUE_IDS };

// A reply in the making. Entries that don't fit are dropped.
struct lun_list {
    u8 *buffer;
    u32 size;
    entry_format format;
    u32 length = sizeof(lun_list_header);

    void append(const lun_entry &entry)
    {
        const u32 bytes = format == ADDRESS_ONLY ? sizeof(entry.address) : sizeof(entry);
        if (length + bytes > size)
            return;
        memcpy(buffer + length, &entry, bytes);
        length += bytes;
    }

    u32 finish(u8 flags)
    {
        const u32 list_length = static_cast<u32>(length - sizeof(lun_list_header));
        *reinterpret_cast<lun_list_header *>(buffer) = {.list_length = list_length, .flags = flags};
        return length;
    }
};

// ---- Volumes.

void add_volume(lun_list &list, u8 unit)
{
    lun_entry entry = {.volume = {.address = {.unit = unit, .mode = LUN_MODE_VOLUME << LUN_MODE_SHIFT}}};
    memcpy(entry.volume.unique_id, unit_cfg(unit)->page_83_data, sizeof(entry.volume.unique_id));
    list.append(entry);
}

// A host boots from the first volume it is told of.
void add_volumes(lun_list &list)
{
    u16 primary, secondary;
    find_internal_boot_vols(&primary, &secondary);
    if (primary != NO_BOOT_VOLUME)
        add_volume(list, static_cast<u8>(primary));
    if (secondary != NO_BOOT_VOLUME)
        add_volume(list, static_cast<u8>(secondary));

    for (u8 unit = 0; unit < MAX_UNITS; unit++)
        if (unit_in_use(unit) && !(unit_cfg(unit)->bios_disable & BIOS_HIDDEN_LUN) && unit != primary &&
            unit != secondary)
            add_volume(list, unit);
}

// ---- Which devices are listed. The global lock is held from here on, so that a hot plug can't come between.

bool is_drive(const PALDeviceInfo &device)
{
    return device.DeviceType == PAL_DEV_SATA || device.DeviceType == PAL_DEV_SAS;
}

u16 hops_to(u32 device)
{
    return pal_device(device).Path[PAL_API_GetDevicePath(device)].NumHops;
}

bool may_address_enclosure(u32 device)
{
    const u16 hops = hops_to(device);
    if (hops <= 1)
        return hops == 1 && unmask_on_chip_sep;
    const u8 box = drive_params[device].box_index;
    return (box < count_of(sas_enclosure) && sas_enclosure[box].sep_mode == SEP_MODE_HOST_VISIBLE) ||
           is_ssp_initiator_mode();
}

bool may_address(u32 device)
{
    const drive_parms &drive = drive_params[device];
    const u8 peripheral = drive.inquiry_data.peripheral;
    if (peripheral == SCSI_TYPE_DISK || (!drive.non_disk_device_present && is_ssp_initiator_mode()))
        return drive_is_exposed_to_host(device) && drive.offline != OFFLINE_FOR_ERASE;
    if (peripheral == SCSI_TYPE_TAPE || peripheral == SCSI_TYPE_OPTICAL)
        return true;
    return pal_device(device).DeviceType == PAL_DEV_SES && may_address_enclosure(device);
}

bool is_eligible(u32 device)
{
    const PALDeviceInfo &entry = pal_device(device);
    const bool reachable = entry.DevPresStatus == 1 && !(entry.DevState & DEV_REMOVED);
    const bool identified = (drive_params[device].inquiry_data.peripheral & SCSI_TYPE_MASK) != SCSI_TYPE_UNKNOWN;
    return (reachable || disable_hot_plug_events & HOT_PLUG_SUSPENDED) && (identified || is_ssp_initiator_mode());
}

bool is_listed_non_disk(u32 device)
{
    const u8 type = pal_device(device).DeviceType;
    if (!drive_params[device].non_disk_device_present || !is_eligible(device))
        return false;
    if (type == PAL_DEV_EXP || drive_params[device].inquiry_data.peripheral == SCSI_TYPE_RAID_CONTROLLER)
        return false;
    return type != PAL_DEV_SES || (device != ON_CHIP_SEP_INDEX && hops_to(device) != 1);
}

bool is_listed(u32 device)
{
    if (drive_params[device].non_disk_device_present)
        return is_listed_non_disk(device);
    return is_eligible(device) && (drive_params[device].drive_present || is_drive_sanitizing(device));
}

bool holds_non_disk(u32 device, u8 type)
{
    return drive_params[device].non_disk_device_present && pal_device(device).DeviceType == type;
}

// ---- Their entries.

lun_entry address_entry(u32 device, u8 lun = 0)
{
    lun_entry entry = {};
    entry.address.mode = get_device_addressing_mode(device) << LUN_MODE_SHIFT;
    entry.address.lun = lun;
    set_lun_address(&entry.address.target, device);
    return entry;
}

u8 device_flags(u32 device)
{
    const drive_parms &drive = drive_params[device];
    u8 flags = LUN_DEVICE_FLAGS_VALID;
    if (drive.non_disk_device_present)
        flags |= LUN_DEVICE_NON_DISK;
    if (!configured(device))
        flags |= LUN_DEVICE_UNCONFIGURED;
    if (drive.accel_io_path_enabled && !is_device_raid_mode(device) && may_address(device))
        flags |= LUN_DEVICE_ACCELERATED;
    return flags;
}

// Fills what follows the address.
void describe(lun_entry &entry, entry_format format, u32 device, u8 path)
{
    const PALDeviceInfo &info = pal_device(device);
    if (format == NODE_IDS) {
        memcpy(entry.ids.wwid, info.Path[path].WWN, sizeof(entry.ids.wwid));
    } else if (format == DETAILS) {
        memcpy(entry.details.wwid, info.Path[path].WWN, sizeof(entry.details.wwid));
        entry.details.device_type = info.DeviceType;
        entry.details.device_flags = device_flags(device);
        entry.details.lun_count = drive_params[device].lun_cnt;
        entry.details.path_map = info.PathPresentMap;
        entry.details.handle = static_cast<u32>(info.Path[path].Handle);
    }
}

// ---- The debug output.

void print_RPL_dev_header(u32 device, u8 path)
{
    const PALDeviceInfo &info = pal_device(device);
    const drive_parms &drive = drive_params[device];
    const char masked = may_address(device) ? 'U' : 'M';
    const char *product = drive.inquiry_data.product;
    const u32 handle = static_cast<u32>(info.Path[path].Handle);

    if (is_drive(info))
        UART_Print(0, "[%c]    bay %02u: D%03u %.16s (H=0x%08X)\n", masked, drive.phys_bay_in_box.get(), device,
                   product, handle);
    else if (info.DeviceType == PAL_DEV_SES)
        UART_Print(0, "[%c]  D%03u, SES: %.16s     (H=0x%08X)\n", masked, device, product, handle);
    else
        UART_Print(0, "[%c]  D%03u, %.16s (H=0x%08X)\n", masked, device, product, handle);
}

void print_address_levels(const reported_lun &address)
{
    const u32 target = address.unit | load_le16(address.reserved) << 8;
    UART_Print(0, "            L1: Bus/Target/Mode: %X/%X/%X\n", address.mode & CISS_LUN_ADDRESS_MASK, target,
               address.mode >> LUN_MODE_SHIFT);
    UART_Print(0, "            L2: Dev/Bus/Mode:    %X/%X/%X\n", address.lun, address.path & CISS_LUN_ADDRESS_MASK,
               address.path >> LUN_MODE_SHIFT);
    UART_Print(0, "            L3: Dev/Bus/Mode:    %X/%X/%X\n", address.target, address.bus & CISS_LUN_ADDRESS_MASK,
               address.bus >> LUN_MODE_SHIFT);
}

void print_RPL_extended_dev_info(const lun_entry &entry, entry_format format)
{
    if (format == NODE_IDS) {
        UART_Print(0, "            NodeID: %016lX\n", load_be64(entry.ids.node_id));
        UART_Print(0, "            WWID: %016lX\n", load_be64(entry.ids.wwid));
    } else if (format == DETAILS) {
        UART_Print(0, "            WWID: %016lX\n", load_be64(entry.details.wwid));
        UART_Print(0, "            DevType : 0x%X\n", entry.details.device_type);
        UART_Print(0, "            DevBits : 0x%X\n", entry.details.device_flags);
        UART_Print(0, "            MultiLUN: 0x%X\n", entry.details.lun_count);
        UART_Print(0, "            PathMap : 0x%X\n", entry.details.path_map);
        UART_Print(0, "            Handle  : 0x%X\n", entry.details.handle.get());
    }
}

void print_entry(const lun_entry &entry, entry_format format)
{
    if (report_physical_luns_debug_output_verbosity != EVERYTHING)
        return;
    print_address_levels(entry.address);
    print_RPL_extended_dev_info(entry, format);
}

void add_device_entry(lun_list &list, const lun_entry &entry, u32 device, u8 path)
{
    list.append(entry);
    if (report_physical_luns_debug_output_verbosity != QUIET)
        print_RPL_dev_header(device, path);
    print_entry(entry, list.format);
}

void add_extra_lun_entry(lun_list &list, const lun_entry &entry)
{
    list.append(entry);
    if (report_physical_luns_debug_output_verbosity == EVERYTHING)
        UART_Print(0, "          LUN %u\n", entry.address.lun);
    print_entry(entry, list.format);
}

// ---- The lists by device index.

void add_path(lun_list &list, u32 device, u8 path, bool name_path)
{
    lun_entry entry = address_entry(device);
    if (name_path)
        entry.address.path = LUN_NAMES_PATH | path;
    describe(entry, list.format, device, path);
    add_device_entry(list, entry, device, path);
}

// A host that runs a device itself is told every path to it. The extended forms put the current one first.
void add_paths(lun_list &list, u32 device)
{
    const PALDeviceInfo &info = pal_device(device);
    const u8 current = PAL_API_GetDevicePath(device);
    if (IoPathVars.all_connectors_raid || configured(device) || info.PathPresentMap == 0) {
        add_path(list, device, current, false);
        return;
    }

    const bool current_first = list.format != ADDRESS_ONLY;
    if (current_first)
        add_path(list, device, current, path_is_present(info, current));
    for (u8 path = 0; path < PAL_MAX_PATHS; path++)
        if (path_is_present(info, path) && !(current_first && path == current))
            add_path(list, device, path, true);
}

void add_listed_devices(lun_list &list, bool describe_extra_luns)
{
    for (u32 device = 0; device < MAX_DRIVES; device++) {
        if (!is_listed(device))
            continue;
        add_paths(list, device);
        for (u8 lun = 1; lun < drive_params[device].lun_cnt; lun++) {
            lun_entry entry = address_entry(device, lun);
            if (describe_extra_luns)
                describe(entry, list.format, device, PAL_API_GetDevicePath(device));
            add_extra_lun_entry(list, entry);
        }
    }
}

void add_management_devices(lun_list &list)
{
    for (u32 device = PALMGR.MgmtDevEndIndex; device <= PAL_SGPIO_INDEX; device++) {
        if (!holds_non_disk(device, PAL_DEV_SGPIO) && !holds_non_disk(device, PAL_DEV_EXP))
            continue;
        const u8 path = PAL_API_GetDevicePath(device);
        lun_entry entry = address_entry(device);
        describe(entry, list.format, device, path);
        if (list.format == DETAILS) {
            entry.details.device_flags = LUN_DEVICE_FLAGS_VALID | LUN_DEVICE_NON_DISK;
            entry.details.lun_count = entry.details.path_map = 0;
            entry.details.handle = 0;
        }
        add_device_entry(list, entry, device, path);
    }
}

// ---- The list by topology: each enclosure device, followed by what it holds.

struct topology_list {
    lun_list &entries;
    u8 group_size;  // of the last enclosure device: itself and its drives
};

bool is_present_drive(u32 device)
{
    return device < PALMGR.MaxDrivesOnCtlr && drive_params[device].drive_present;
}

unsigned phy_count(const PALDeviceInfo &expander)
{
    return std::min<unsigned>(expander.NumPhys, PAL_MAX_EXPANDER_PHYS);
}

u8 topology_lun_count(const topology_list &list, u32 device)
{
    const PALDeviceInfo &info = pal_device(device);
    u8 count = 1;
    if (device == ON_CHIP_SEP_INDEX) {
        for (u32 drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++)
            count += drive_params[drive].drive_present && drive_params[drive].i2c_device_id != NO_BACKPLANE_HANDLE;
        return count;
    }
    if (is_expander(info)) {
        for (unsigned phy = 0; phy < phy_count(info); phy++)
            count += is_present_drive(info.PhytoIndex[phy]);
        return count;
    }
    return drive_params[device].drive_present ? list.group_size : drive_params[device].lun_cnt.get();
}

// The short form has no other place to tell where a drive sits.
void add_device_to_RPL_list_normal(topology_list &list, u32 device, u8 path)
{
    u8 bay = 0;
    if (drive_params[device].drive_present)
        bay = device < PALMGR.MaxDirectAttachDevices ? static_cast<u8>(device)
                                                     : drive_params[device].phys_bay_in_box.get();
    add_device_entry(list.entries, address_entry(device, bay), device, path);
}

void add_device_to_RPL_list_extended(topology_list &list, u32 device, u8 path)
{
    const PALDeviceInfo &info = pal_device(device);
    lun_entry entry = address_entry(device);
    if (!is_drive(info))
        entry.address.path = LUN_NAMES_PATH | path;
    describe(entry, DETAILS, device, path);
    entry.details.lun_count = topology_lun_count(list, device);
    entry.details.path_map = 1 << path;
    if (is_management_device(info))
        list.group_size = entry.details.lun_count;
    add_device_entry(list.entries, entry, device, path);
}

void add_to_topology(topology_list &list, u32 device, u8 path)
{
    if (list.entries.format == DETAILS)
        add_device_to_RPL_list_extended(list, device, path);
    else
        add_device_to_RPL_list_normal(list, device, path);

    for (u8 lun = 1; lun < drive_params[device].lun_cnt; lun++) {
        lun_entry entry = address_entry(device, lun);
        entry.address.mode = LUN_MODE_PERIPHERAL;
        describe(entry, list.entries.format, device, path);
        add_extra_lun_entry(list.entries, entry);
    }
}

void add_to_topology(topology_list &list, u32 device)
{
    add_to_topology(list, device, pal_device(device).ActivePath);
}

void add_devices_behind(topology_list &list, u32 expander)
{
    const PALDeviceInfo &info = pal_device(expander);
    for (unsigned phy = 0; phy < phy_count(info); phy++) {
        const u32 drive = info.PhytoIndex[phy];
        for (u8 path = 0; path < PAL_MAX_PATHS && is_present_drive(drive); path++)
            if (path_is_present(pal_device(drive), path) && pal_device(drive).Path[path].ParentDevIndex == expander)
                add_to_topology(list, drive, path);
    }
    for (unsigned phy = 0; phy < phy_count(info); phy++)
        if (info.PhytoIndex[phy] < MAX_DRIVES && is_listed_non_disk(info.PhytoIndex[phy]))
            add_to_topology(list, info.PhytoIndex[phy]);
}

void add_topology(lun_list &entries)
{
    topology_list list = {entries};
    const u32 lowest_management_index = std::max<u32>(PALMGR.MgmtDevEndIndex, 1);

    add_to_topology(list, ON_CHIP_SEP_INDEX);
    for (u32 drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++)
        for (u8 path = 0; path < PAL_MAX_PATHS; path++)
            if (drive_params[drive].drive_present && path_is_present(pal_device(drive), path))
                add_to_topology(list, drive, path);

    for (u32 device = PAL_TOP_MGMT_INDEX; device >= lowest_management_index; device--) {
        if (!pal_device(device).DevPresStatus || !is_expander(pal_device(device)))
            continue;
        add_to_topology(list, device);
        if (!(pal_device(device).Flags & DEV_FLAG_SWITCH_EXPANDER))
            add_devices_behind(list, device);
    }

    for (u32 device = 0; device < PALMGR.MaxDirectAttachDevices; device++)
        if (is_listed_non_disk(device))
            add_to_topology(list, device);
    for (u32 device = PAL_TOP_MGMT_INDEX; device >= lowest_management_index; device--)
        if (holds_non_disk(device, PAL_DEV_SES))
            add_to_topology(list, device);
    for (u32 device = lowest_management_index; device <= PAL_SGPIO_INDEX && entries.format == DETAILS; device++)
        if (holds_non_disk(device, PAL_DEV_SGPIO))
            add_to_topology(list, device);
}

// The low bits choose the list. With other bits beside them its entries may have another form.
void add_physical_devices(lun_list &list, u8 ext_flags)
{
    interrupts_off lock;
    switch (ext_flags & REPORT_PHYSICAL_FORM_MASK) {
    case REPORT_PHYSICAL_PLAIN:
        add_listed_devices(list, false);
        break;
    case REPORT_PHYSICAL_TOPOLOGY:
        list.format = ext_flags == REPORT_PHYSICAL_TOPOLOGY ? DETAILS : ADDRESS_ONLY;
        add_topology(list);
        break;
    default:
        list.format = ext_flags == REPORT_PHYSICAL_NODE_IDS ? NODE_IDS : DETAILS;
        add_listed_devices(list, ext_flags <= REPORT_PHYSICAL_DETAILS);
        add_management_devices(list);
    }
}

bool names_a_form(u8 ext_flags)
{
    return (ext_flags & REPORT_PHYSICAL_FORM_MASK) <= REPORT_PHYSICAL_TOPOLOGY;
}

}  // namespace

handler_result scsi_ReportLuns(logical_request *lreq)
{
    u8 flags = lreq->cdb[1];
    if (flags & ~(REPORT_LOGICAL_EXTENDED | REPORT_LOGICAL_ECHOED))
        flags &= REPORT_LOGICAL_ECHOED;

    u8 reply[sizeof(lun_list_header) + MAX_UNITS * sizeof(lun_entry)];
    lun_list list = {reply, sizeof(reply), flags & REPORT_LOGICAL_EXTENDED ? UNIQUE_IDS : ADDRESS_ONLY};
    add_volumes(list);
    return scsi_return_data(lreq, reply, list.finish(flags), allocation_length(lreq));
}

u8 get_device_addressing_mode(u32 device)
{
    interrupts_off lock;
    return may_address(device) ? LUN_MODE_PERIPHERAL : LUN_MODE_MASKED;
}

u32 fillout_report_physical_luns(u8 *buffer, u32 size, u8 ext_flags)
{
    if (!names_a_form(ext_flags) || size < sizeof(lun_list_header))
        return 0;

    lun_list list = {buffer, size, ADDRESS_ONLY};
    add_physical_devices(list, ext_flags);
    const bool plain = (ext_flags & REPORT_PHYSICAL_FORM_MASK) == REPORT_PHYSICAL_PLAIN;
    const u32 length = list.finish(plain ? 0 : ext_flags);

    if (report_physical_luns_debug_output_verbosity == EVERYTHING) {
        UART_Print(0, "list_length=0x%X, buffer_length=0x%X\n", load_be32(buffer), length);
        dump_hex(buffer, length, DUMP_OFFSETS);
    } else if (report_physical_luns_debug_output_verbosity == DEVICE_LINES) {
        UART_Print(0, "\n");
    }
    return length;
}

handler_result ciss_report_physical_luns(logical_request *lreq)
{
    const u8 ext_flags = lreq->cdb[1];
    if (!names_a_form(ext_flags)) {
        host_set_cmd_status(&lreq->host, CMD_INVALID);
        u8 *sense = host_set_scsi_resp_data(&lreq->host, SCSI_STATUS_CHECK_CONDITION, sizeof(fixed_sense));
        build_internal_scsi_response_data(sense, SENSE_ILLEGAL_REQUEST, ASC_INVALID_FIELD_IN_CDB, ASCQ_NONE);
        return HANDLER_FINISHED;
    }

    if (report_physical_luns_debug_output_verbosity != QUIET)
        UART_Print(0, "CISS RPL DATA (ExtFlags=0x%X):\n", ext_flags);
    const owned_buffer reply = heap_buffer(PHYSICAL_REPORT_BYTES);
    const u32 length = fillout_report_physical_luns(reply, PHYSICAL_REPORT_BYTES, static_cast<u8>(ext_flags));
    return scsi_return_data(lreq, reply, length, allocation_length(lreq));
}

cli_result cli_show_report_physical_luns(int argc, char **argv)
{
    if (argc < 1)
        return cli_refuse("  Usage: binding run_report <ExtFlag>\n");
    const u32 ext_flags = static_cast<u32>(aton(argv[0]));
    if (ext_flags > REPORT_PHYSICAL_TOPOLOGY)
        return cli_refuse("  ExtFlag %u must be <= 3\n", ext_flags);

    const owned_buffer reply = heap_buffer(PHYSICAL_REPORT_BYTES, MEM_NO_WAIT);
    if (!reply)
        return cli_result::refused;
    report_physical_luns_debug_output_verbosity = EVERYTHING;
    const u32 length = fillout_report_physical_luns(reply, PHYSICAL_REPORT_BYTES, static_cast<u8>(ext_flags));
    report_physical_luns_debug_output_verbosity = QUIET;
    UART_Print(0, "buflen:%u\n", length);
    return cli_result::done;
}

}  // namespace tarvo
