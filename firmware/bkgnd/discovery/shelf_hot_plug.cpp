// The arrival and removal of what a shelf is made of: expanders, and enclosure processors.
//
// An I/O module is there once all of its expanders have come. Its box is then BOX_IO_MODULE_CHANGE_PENDING, and neither
// the module nor the shelf's disks are announced before its processor has come too (ses_hot_plug.cpp). A module that
// has lost an expander is in `io_module_failed_map` until it is announced again.
//
// Tests: tests/inside/sas/sas_topology_test.cpp and tests/inside/enclosures/shelf_test.cpp.
#include "firmware/bkgnd/discovery/shelf_hot_plug.h"

#include <algorithm>

#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/expander.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/identify/identify.h"
#include "firmware/drives/drive/link_errors.h"
#include "firmware/drives/encl/ses/ses_hot_plug.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

bool hangs_on_vacant_phy(const pal_dev_path_info &path)
{
    interrupts_off lock;
    const unsigned parent = path.ParentDevIndex;
    if (parent > PAL_TOP_MGMT_INDEX || !is_expander(pal_device(parent)))
        return false;

    for (unsigned phy = 0; phy < pal_device(parent).NumPhys; phy++)
        if (path.ParentPhyMap.has(phy) && pal_expander(parent).PhyRouteAttr[phy] == ROUTE_VACANT)
            return true;
    return false;
}

void enter_expander_into_box(unsigned index, box_record &box)
{
    // An I/O module has changed once all of its expanders have come.
    const u8 per_module = pal_expander(index).EnclosureKind;
    box.num_expanders++;
    if (per_module < 2 || box.num_expanders % per_module == 0)
        box.flags |= BOX_IO_MODULE_CHANGE_PENDING;

    u16 *slot = std::find(std::begin(box.exp_dev_index), std::end(box.exp_dev_index), 0);
    if (slot != std::end(box.exp_dev_index))
        *slot = static_cast<u16>(index);
}

}  // namespace

// An expander that has not been brought up yet doesn't know its box, but the one on another path may.
void take_box_of_expander(unsigned device)
{
    interrupts_off lock;
    PALDeviceInfo &entry = pal_device(device);
    if (!is_behind_expander(active_path(entry)))
        return;

    unsigned parent = active_path(entry).ParentDevIndex;
    for (unsigned path = 0; path < PAL_MAX_PATHS && !drive_params[parent].non_disk_device_present; path++) {
        const pal_dev_path_info &other = entry.Path[path];
        if (path_is_present(entry, path) && is_behind_expander(other) &&
            drive_params[other.ParentDevIndex].non_disk_device_present)
            parent = other.ParentDevIndex;
    }
    drive_params[device].box_index = pal_expander(parent).BoxIndex;
}

void handle_expander_hot_plug(unsigned index)
{
    PALDeviceInfo &device = pal_device(index);
    drive_parms &params = drive_params[index];

    sanitize_drive_params_entry(index, false);
    PAL_CO_GetExpanderParams(index);
    const bool is_switch = device.Flags.has(DEV_FLAG_SWITCH_EXPANDER);
    if (is_switch) {
        interrupts_off lock;
        PAL_API_ReleasePhyToIndex(index);
    }
    if (PALMGR.Flags.has(PALMGR_ZONING) && hangs_on_vacant_phy(active_path(device)))
        GetExpanderDiscoverParams(active_path(device).ParentDevIndex);
    last_phy_error_check_time = OS_time_get();

    interrupts_off lock;
    if (!device.DevPresStatus)
        return;
    params.non_disk_device_present = 1;
    PAL_API_AssignBoxIndex(index, true);

    if (is_switch) {
        params.box_index = pal_expander(index).BoxIndex = NO_BOX;
        params.phys_bay_in_box = 0;
        if (is_ssp_initiator_mode())
            _log_event(EVENT_DEVICE_INSERTED, index);
        return;
    }
    params.box_index = pal_expander(index).BoxIndex;
    if (params.box_index < MAX_BOXES)
        enter_expander_into_box(index, sas_enclosure[params.box_index]);
}

void handle_sep_hot_plug(unsigned arrived_at)
{
    drive_params[arrived_at].box_index = NO_BOX;
    drive_params[arrived_at].phys_bay_in_box = 0;
    take_box_of_expander(arrived_at);
    get_drive_params_pre_spinup(arrived_at, hot_logical, hot_plug_buffer);

    const unsigned device = PAL_MGR_MoveHotAddedDevToPersistentPos(arrived_at);
    if (device != arrived_at) {
        sanitize_drive_params_entry(arrived_at, false);
        drive_params[arrived_at].drive_installed = 0;
    }

    ses_handle_sep_enclosure_hotplug(device, ENCLOSURE_DEVICE_ADDED);
    Send_Timestamp_to_Enclosure(drive_params[device].box_index);
    device_info_get_sub_component_info_message(device);
}

void take_expander_out_of_box(unsigned index, unsigned path, unsigned box_index)
{
    interrupts_off lock;
    box_record &box = sas_enclosure[box_index];
    box.num_expanders--;
    u16 *slot = std::find(std::begin(box.exp_dev_index), std::end(box.exp_dev_index), index);
    if (slot != std::end(box.exp_dev_index))
        *slot = 0;

    for (unsigned module = 0; module < MAX_IO_MODULES; module++) {
        if (box.io_module[module].module_exp_dev_index[0] != index || (box.io_module_failed_map >> module & 1))
            continue;
        box.io_module_failed_map |= 1 << module;

        // The module's processor may have been seen to go before its expander, or after it.
        const bool only_module = next_io_module(box_index, module) == NO_IO_MODULE;
        const bool logged = box.flags.has(BOX_IO_MODULE_LOSS_LOGGED);
        if (only_module)
            box.flags |= BOX_IO_MODULE_LOSS_LOGGED;
        if (!logged)
            _log_event(only_module ? EVENT_ENCLOSURE_REMOVED : EVENT_IO_MODULE_REMOVED, index, slot - box.exp_dev_index,
                       module, path);
    }
    ses_forget_expander(box_index, index);
}

}  // namespace tarvo
