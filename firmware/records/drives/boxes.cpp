// Where a box and its devices stand in the cabling.
#include "firmware/records/drives/boxes.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/checksum.h"
#include "firmware/board/hooks.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

box_record sas_enclosure[MAX_BOXES + 1];

namespace {

// A walk toward the controller that is longer than this goes in a circle.
constexpr unsigned MAX_HOPS = 20;

bool is_switch(u32 device)
{
    return pal_device(device).Flags.has(DEV_FLAG_SWITCH_EXPANDER);
}

bool is_shelf_expander(u32 device)
{
    return device < PAL_MAX_DEVICES && is_expander(pal_device(device)) &&
           !(pal_device(device).Flags & DEV_FLAG_ONBOARD_EXPANDER);
}

// A path that has failed still tells where the device was.
const pal_dev_path_info *path_on_connector(const PALDeviceInfo &device, u8 connector)
{
    for (unsigned path = 0; path < PAL_MAX_PATHS; path++)
        if ((device.PathPresentMap | device.PathFailureMap) >> path & 1 &&
            device.Path[path].connector_number == connector)
            return &device.Path[path];
    return nullptr;
}

// Counts the boxes from the expander up to the controller or a switch. The expanders of one box count once.
u8 count_boxes_upstream(u32 device, u32 path, u32 expander)
{
    assert_interrupts_off();
    const u8 connector = pal_device(device).Path[path].connector_number;
    const bool by_switch_group = board_reports_switch_group_instead_of_box_on_port() && is_switch_exp_upstream(device);

    u8 boxes = 0;
    u8 previous = MAX_BOXES;
    for (unsigned hops = 0; is_shelf_expander(expander); hops++) {
        const PALExpInfo &info = pal_expander(expander);
        if (is_switch(expander))
            return by_switch_group ? info.ConnFormat : boxes;
        if (!by_switch_group && info.BoxIndex == NO_BOX)
            return 0;
        if (!by_switch_group && std::exchange(previous, info.BoxIndex) != info.BoxIndex)
            boxes++;

        const pal_dev_path_info *up = path_on_connector(pal_device(expander), connector);
        if (!up || up->ParentDevIndex == expander || hops > MAX_HOPS) {
            sob_alert("%s: unable to get box for D%03u p%u (iter=%u, parent=D%03u)\n", "get_box_number_for_device",
                      device, path, hops, expander);
            return 0;
        }
        expander = up->ParentDevIndex;
    }
    return boxes;
}

void count_box(const box_record &box, box_summary &summary)
{
    box_counts &counts = box.external ? summary.external : summary.internal;
    if (box.num_io_module == 0) {
        counts.no_module++;
    } else if (box.num_io_module == 1) {
        (box.flags & BOX_HAS_REDUNDANT_MODULES ? counts.one_of_two_modules : counts.one_module)++;
    } else {
        counts.two_modules++;
        std::ranges::copy(box.connector_name,
                          box.external ? summary.external_dual_connector : summary.internal_dual_connector);
    }
}

// What the switch above the device calls the connector that leads to it, or null.
const char *name_on_switch(u32 device)
{
    for (unsigned hops = 0; hops <= MAX_HOPS; hops++) {
        const pal_dev_path_info &path = active_path(pal_device(device));
        const u32 parent = path.ParentDevIndex;
        if (parent > PAL_TOP_MGMT_INDEX)
            break;
        if (is_switch(parent)) {
            const u8 phy = lowest_parent_phy(path);
            if (phy >= pal_device(parent).NumPhys)
                break;
            const auto &name = pal_expander(parent).PhyConnName[phy];
            return is_buffer_zero(name, sizeof name) ? nullptr : name;
        }
        device = parent;
    }
    return nullptr;
}

}  // namespace

box_record *present_box(u32 box)
{
    return box < MAX_BOXES && sas_enclosure[box].present ? &sas_enclosure[box] : nullptr;
}

box_record *backplane_of_drive(u32 drive)
{
    box_record *box = drive < PALMGR.MaxDirectAttachDevices ? present_box(drive / BAYS_PER_GROUP) : nullptr;
    return box && box->is_backplane() && drive % BAYS_PER_GROUP < box->bay_count ? box : nullptr;
}

u8 get_box_number_for_device(u32 device, u32 path)
{
    if (device >= PAL_MAX_DEVICES)
        return 0;

    interrupts_off lock;
    const PALDeviceInfo &entry = pal_device(device);
    if (!entry.External) {
        const u8 box = drive_params[device].box_index;
        if (box >= MAX_BOXES)
            return 0;
        if (sas_enclosure[box].num_expanders == 0)
            return sas_enclosure[box].box_on_port;
    }

    if (path >= PAL_MAX_PATHS)
        path = entry.ActivePath;
    if (path >= PAL_MAX_PATHS)
        return 0;
    const u32 start = is_expander(entry) ? device : entry.Path[path].ParentDevIndex.get();
    const bool cut_off = start < PAL_MAX_DEVICES && (entry.PathFailureMap >> path & 1) && start != device &&
                         !pal_device(start).DevPresStatus;
    return cut_off ? 0 : count_boxes_upstream(device, path, start);
}

u32 get_io_module_index(u32 box, u32 sep)
{
    for (u32 module = 0; box < MAX_BOXES && module < MAX_IO_MODULES; module++)
        if (sas_enclosure[box].has_io_module(module) && sas_enclosure[box].io_module[module].sep_index == sep)
            return module;
    return NO_IO_MODULE;
}

u32 get_io_module_index_of_exp(u32 box, u32 expander)
{
    interrupts_off lock;
    for (u32 module = 0; box < MAX_BOXES && module < MAX_IO_MODULES; module++)
        if (std::ranges::count(sas_enclosure[box].io_module[module].module_exp_dev_index, expander))
            return module;
    return NO_IO_MODULE;
}

u32 next_io_module(u32 box, u32 module)
{
    for (u32 other = 0; box < MAX_BOXES && other < MAX_IO_MODULES; other++)
        if (other != module && sas_enclosure[box].has_io_module(other))
            return other;
    return NO_IO_MODULE;
}

u32 total_number_of_enclosures(box_summary *summary)
{
    box_summary found = {};
    u32 total = 0;

    interrupts_off lock;
    for (u32 index = 0; index < MAX_BOXES; index++) {
        if (const box_record *box = present_box(index)) {
            count_box(*box, found);
            total++;
        }
    }
    if (summary)
        *summary = found;
    return total;
}

bool is_switch_exp_upstream(u32 device)
{
    if (device >= PAL_MAX_DEVICES || !pal_device(device).DevPresStatus) {
        UART_Print(0, device >= PAL_MAX_DEVICES ? "%s: D%03u is invalid\n" : "%s: D%03u is not present\n", __func__,
                   device);
        return false;
    }

    for (unsigned hops = 0; !is_switch(device); hops++) {
        const u32 parent = active_path(pal_device(device)).ParentDevIndex;
        if (parent > PAL_TOP_MGMT_INDEX)
            return false;
        if (parent < PALMGR.MgmtDevEndIndex || hops > MAX_HOPS) {
            UART_Print(0, "%s: D%03u has invalid parent D%03u\n", __func__, device, parent);
            return false;
        }
        if (!pal_device(parent).DevPresStatus) {
            UART_Print(0, "%s: D%03u parent D%03u is not present\n", __func__, device, parent);
            return false;
        }
        device = parent;
    }
    return true;
}

const char *get_switch_connector_name(u32 device, u32 connector)
{
    interrupts_off lock;
    const char *name = is_switch_exp_upstream(device) ? name_on_switch(device) : nullptr;
    if (name || device >= PAL_MAX_DEVICES)
        return name;
    return board_get_connector_name(connector, pal_device(device).External);
}

}  // namespace tarvo
