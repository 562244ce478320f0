// A device's connector and the mode that follows from it, and the firmware versions of an enclosure's components.
#include "firmware/drives/drive/identify/device_info.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/expander.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/encl/ses/ses_inventory.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>

namespace tarvo {

sub_component_info_message *sub_component_info_message_list[MAX_DRIVES];

namespace {

constexpr unsigned SHORT_REVISION = 4;
constexpr unsigned LONG_REVISION = 8;

// The mode that every connector is in, or CTRLR_MODE_NONE when each has a mode of its own.
u8 common_mode()
{
    if (IoPathVars.all_connectors_hba)
        return CTRLR_MODE_HBA;
    return IoPathVars.all_connectors_raid ? CTRLR_MODE_RAID : CTRLR_MODE_NONE;
}

u8 mode_of_active_connector(unsigned device)
{
    const u32 id =
        device < MAX_DRIVES ? device_to_connector_num(device, pal_device(device).ActivePath) : NO_CONNECTOR_NUM;
    return static_cast<u8>(get_connector_mode(id == NO_CONNECTOR_NUM ? NO_CONNECTOR_ID : id));
}

// MAX_DRIVES when the box has none.
unsigned first_device_of(const box_record &box)
{
    if (box.drive < MAX_DRIVES)
        return box.drive;
    for (const enclosure_io_module &module : box.io_module)
        if (module.module_exp_dev_index[0] < MAX_DRIVES)
            return module.module_exp_dev_index[0];
    return MAX_DRIVES;
}

// The name under which a switch knows the connector that the path leads through, else the board's.
const char *name_behind_switch(const pal_dev_path_info &path)
{
    unsigned entering = path.ParentDevIndex;
    for (unsigned hops = 0; hops < PAL_MAX_DEVICES; hops++) {
        const pal_dev_path_info &upward = active_path(pal_device(entering));
        const unsigned above = upward.ParentDevIndex;
        if (above > PAL_TOP_MGMT_INDEX || above == entering)
            return nullptr;
        if (!(pal_device(above).Flags & DEV_FLAG_SWITCH_EXPANDER)) {
            entering = above;
            continue;
        }

        const u8 phy = lowest_parent_phy(upward);
        if (phy >= pal_device(above).NumPhys)
            return nullptr;
        const char *name = pal_expander(above).PhyConnName[phy];
        return name[0] ? name : board_get_connector_name(path.connector_number, pal_device(entering).External);
    }
    return nullptr;
}

bool is_blank(const char *text, size_t length)
{
    return std::all_of(text, text + length, [](char c) { return c == ' '; }) ||
           std::all_of(text, text + length, [](char c) { return c == 0; });
}

bool counts_as_drive(unsigned drive)
{
    return is_sas_or_sata(pal_device(drive)) && (drive_params[drive].drive_present || is_drive_sanitizing(drive));
}

// ---- Component versions

constexpr u8 READ_BUFFER_VENDOR_MODE = 1;
constexpr u32 VERSIONS_BUFFER = 0xD0u << 24;  // the buffer's id, above an offset of 0
constexpr u8 VERSION_DESCRIPTOR = 0x10;
constexpr u8 VERSION_NOT_CURRENT = 0x01;
constexpr u8 VERSION_UNREADABLE = 0x02;

struct version_descriptor {
    u8 type;
    u8 length;  // one less than its size
    u8 component;
    u8 flags;
    char version[4];
};

void add_version(unsigned device, const version_descriptor &descriptor, sub_component_info_message **list)
{
    static constexpr const char *names[] = {"", "BPM", "FCM", "HMM", "7SEG", "ISMIC", "PWR", "PSM", "IOM", "FAN"};
    const char *v = descriptor.version;

    char message[sizeof(sub_component_info_message::message)];
    if (descriptor.flags & VERSION_UNREADABLE)
        snprintf(message, sizeof(message), " FW ver could not be read!");
    else if (descriptor.flags & VERSION_NOT_CURRENT)
        snprintf(message, sizeof(message), "%c%c%c%c,FW not current ", v[0], v[1], v[2], v[3]);
    else
        snprintf(message, sizeof(message), "%c%c%c%c", v[0], v[1], v[2], v[3]);

    const char *name = descriptor.component < count_of(names) ? names[descriptor.component] : "Unkn";
    device_info_add_sub_comp_message_to_list(device, name, message, list);
}

void get_versions_from_ses_page(unsigned device, sub_component_info_message **list)
{
    ses_get_psoc_firmware_versions(device, list);
}

constexpr struct {
    const char *products[6];
    void (*read)(unsigned device, sub_component_info_message **list);
} get_dev_info_methods[] = {
    {{"ENQAA", "ENQAB", "ENQBAA", "ENQCE", "ENQCC", "ENQCD"}, get_psoc_firmware_versions},
    {{"QCB VX", "QCA VX", "ENQCB VX", "ENQCA VX"}, get_versions_from_ses_page},
};

}  // namespace

unsigned device_path_count(unsigned device)
{
    return std::popcount(pal_device(device).PathPresentMap.get());
}

u32 device_to_connector_num(unsigned device, unsigned path)
{
    if (device >= MAX_DRIVES || !pal_device(device).DevPresStatus)
        return NO_CONNECTOR_NUM;
    if (path >= PAL_MAX_PATHS) {
        sob_error("Path %u for D%03u is out of bounds\n", path, device);
        return NO_CONNECTOR_NUM;
    }
    return path_is_present(pal_device(device), path) ? pal_device(device).Path[path].ConnID : NO_CONNECTOR_NUM;
}

u8 get_connector_mode_for_device(unsigned device)
{
    const u8 mode = common_mode();
    return mode != CTRLR_MODE_NONE ? mode : mode_of_active_connector(device);
}

bool is_device_raid_mode(unsigned device)
{
    const u8 mode = get_connector_mode_for_device(device);
    if (mode == CTRLR_MODE_MIXED && device < PALMGR.MaxDrivesOnCtlr)
        return drive_params[device].disk_has_RIS_present;
    return mode != CTRLR_MODE_HBA;
}

bool drive_is_exposed_to_host(unsigned drive)
{
    return drive < PALMGR.MaxDrivesOnCtlr && !is_device_raid_mode(drive) &&
           (is_certification_mode() || !drive_params[drive].disk_has_RIS_present);
}

void set_device_connector_info(unsigned device, u8 out[DEVICE_CONNECTOR_INFO_BYTES])
{
    const bool present = device < MAX_DRIVES && pal_device(device).DevPresStatus;
    out[0] = present ? get_connector_mode_for_device(device) : u8{CTRLR_MODE_NONE};
    for (unsigned path = 0; path < PAL_MAX_PATHS; path++)
        out[1 + path] = static_cast<u8>(device_to_connector_num(device, path));
}

bool is_enclosure_behind_hba_connector(unsigned box_index)
{
    if (const u8 mode = common_mode(); mode != CTRLR_MODE_NONE)
        return mode == CTRLR_MODE_HBA;
    if (box_index > MAX_BOXES || !sas_enclosure[box_index].present)
        return false;

    const unsigned device = first_device_of(sas_enclosure[box_index]);
    if (device == MAX_DRIVES)
        sob_error("box_device_index not found\n");
    return mode_of_active_connector(device) == CTRLR_MODE_HBA;
}

const char *get_connector_name_for_device(unsigned device, unsigned path_number)
{
    if (device >= MAX_DRIVES)
        return nullptr;

    // A backplane that takes several of the board's connectors goes by the name of the first.
    interrupts_off lock;
    if (const box_record *box = backplane_of_drive(device); box && drive_params[device].box_index != NO_BOX)
        return box->connector_name;

    PALDeviceInfo &entry = pal_device(device);
    const pal_dev_path_info &path = path_number < PAL_MAX_PATHS ? entry.Path[path_number] : active_path(entry);
    if (path.ParentDevIndex >= PAL_MAX_DEVICES || !board_reports_switch_connector_instead_of_board_connector())
        return board_get_connector_name(path.connector_number, entry.External);
    if (!is_switch_exp_upstream(path.ParentDevIndex))
        return board_get_connector_name(path.connector_number, pal_device(path.ParentDevIndex).External);
    return name_behind_switch(path);
}

void get_device_revision(unsigned device, char *buffer, unsigned size)
{
    if (device >= MAX_DRIVES || !buffer)
        return;
    if (size == 0) {
        sob_alert("%s: provided buffer size is 0\n", __func__);
        return;
    }

    const drive_parms &params = drive_params[device];
    const unsigned width = size >= LONG_REVISION ? LONG_REVISION : std::min(size, SHORT_REVISION);
    memset(buffer, 0, std::min(size, LONG_REVISION + 1));

    interrupts_off lock;
    if (pal_device(device).DeviceType != PAL_DEV_SATA) {
        memset(buffer, ' ', width);
        memcpy(buffer, params.inquiry_data.revision, std::min(width, SHORT_REVISION));
        return;
    }

    // The last four characters are the ones that change from one release to the next.
    const char *second_half = params.firmware_version + SHORT_REVISION;
    const bool from_start = width == LONG_REVISION || is_blank(second_half, SHORT_REVISION);
    memcpy(buffer, from_start ? params.firmware_version : second_half, width);
}

bool check_expander_present()
{
    for (unsigned index = PALMGR.MgmtDevEndIndex; index <= PAL_TOP_MGMT_INDEX; index++)
        if (pal_device(index).DevPresStatus && is_expander(pal_device(index)))
            return true;
    return false;
}

unsigned check_total_drives_present()
{
    unsigned count = 0;
    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++)
        count += counts_as_drive(drive);
    return count;
}

bool check_ssd_drive_present()
{
    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++)
        if (counts_as_drive(drive) && drive_params[drive].rpm == RPM_SOLID_STATE)
            return true;
    return false;
}

void device_info_add_sub_comp_message_to_list(unsigned device, const char *component, const char *message,
                                              sub_component_info_message **list)
{
    if (component[0] == 0)
        return;

    auto *node = mem_alloc_zeroed<sub_component_info_message>(MEM_LPRAM, MEM_NO_WAIT);
    if (!node) {
        sob_error("Insufficient memory to allocate for sub_component_info_message for device:%u\n", device);
        return;
    }
    snprintf(node->component, sizeof(node->component), "%s", component);
    snprintf(node->message, sizeof(node->message), "%s", message);

    interrupts_off lock;
    while (*list)
        list = &(*list)->next;
    *list = node;
}

void device_info_remove_sub_component_info_message(unsigned device)
{
    interrupts_off lock;
    while (sub_component_info_message *node = sub_component_info_message_list[device]) {
        sub_component_info_message_list[device] = node->next;
        __mem_free(MEM_LPRAM, node);
    }
}

void device_info_get_sub_component_info_message(unsigned device)
{
    const PALDeviceInfo &entry = pal_device(device);
    if (!drive_params[device].non_disk_device_present || entry.DeviceType != PAL_DEV_SES ||
        (entry.DevState & DEV_FROZEN) || !OS_interrupt_status_get())
        return;

    for (const auto &method : get_dev_info_methods)
        for (const char *product : method.products)
            if (product && memcmp(drive_params[device].inquiry_data.product, product, strlen(product)) == 0)
                return method.read(device, &sub_component_info_message_list[device]);
}

void get_psoc_firmware_versions(unsigned device, sub_component_info_message **list)
{
    assert_task_context();
    const pooled_logical logical;
    // From SHRAM, because host writes that wait for a hot plug may hold all of XRRAM.
    const owned_buffer buffer = SHRAM_buffer(BLOCK_BYTES);
    const drive_commands commands(device, logical, buffer);

    internal_cmd read = commands.describe(op::read_buffer(READ_BUFFER_VENDOR_MODE), BLOCK_BYTES);
    read.block = VERSIONS_BUFFER;
    if (status_failed(commands.fetch(read, retry::never)))
        return;

    // Unlike other pages, this one counts its header in its length.
    const unsigned end = std::min<unsigned>(commands.as<page_header>().length, BLOCK_BYTES);
    for (unsigned at = sizeof(page_header); at < end && at + sizeof(version_descriptor) <= BLOCK_BYTES;) {
        const auto &descriptor = *reinterpret_cast<const version_descriptor *>(buffer + at);
        if (descriptor.type == VERSION_DESCRIPTOR)
            add_version(device, descriptor, list);
        at += descriptor.length + 1;
    }
}

}  // namespace tarvo
