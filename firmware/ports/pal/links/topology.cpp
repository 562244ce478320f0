// How devices are cabled: which phys and connectors lead to them, and who hangs behind which phy of an expander.
#include "firmware/ports/pal/links/topology.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

// Works out from the device table and the board's tables how a device is cabled, and keeps the
// maps that say what hangs on each phy. The queries take either a reported description or an
// index, and climb from a path to its parent's path until they reach the controller or the onboard
// expander. The three update functions change the maps in device entries and expanders, with
// interrupts off, and rely on parent entries that are already filled in. A path number of
// PAL_MAX_PATHS or more means every path to the updates and the active path to the queries.
bool is_selected(u8 path, u8 selector)
{
    return selector >= PAL_MAX_PATHS || path == selector;
}

pal_dev_path_info &path_or_active(PALDeviceInfo &device, u8 path)
{
    return path < PAL_MAX_PATHS ? device.Path[path] : active_path(device);
}

// Both numbers index arrays, so both must be in range before the parent's entry is read.
bool has_known_parent(const pal_dev_base_info &description)
{
    return description.ParentDevIndex < PAL_MAX_DEVICES && description.ParentPath < PAL_MAX_PATHS;
}

// The controller phys that lead straight to an external connector.
u32 external_controller_phys()
{
    u32 phys = 0;
    for (u32 connector = 0; connector < board_get_external_connector_count(); connector++)
        if (board_get_connector_onboard_expander(connector, true) == NO_ONBOARD_EXPANDER)
            phys |= board_get_external_connector_physical_phy_map(connector);
    return phys;
}

// The first connector that shares at least one phy with the map wins. The phys must be the onboard
// expander's own when on_onboard_expander is set, and the controller's otherwise, because the two
// cases are compared with different board maps.
u8 find_connector(bool external, bool on_onboard_expander, u32 phys)
{
    const u8 count = external ? board_get_external_connector_count() : board_get_internal_connector_count();
    const auto phys_of = on_onboard_expander ? (external ? board_get_external_connector_logical_phy_map
                                                         : board_get_internal_connector_logical_phy_map)
                                             : (external ? board_get_external_connector_physical_phy_map
                                                         : board_get_internal_connector_physical_phy_map);
    for (u8 connector = 0; connector < count; connector++) {
        const bool onboard = board_get_connector_onboard_expander(connector, external) != NO_ONBOARD_EXPANDER;
        if (onboard == on_onboard_expander && phys_of(connector) & phys)
            return connector;
    }
    return board_get_internal_connector_count();
}

// Follows a path upwards to the step that hangs off the onboard expander. Null when it doesn't lead there.
const pal_dev_path_info *step_below_onboard_expander(const pal_dev_path_info *path)
{
    if (board_get_onboard_expander_count() == 0)
        return nullptr;

    // The limit on steps ends the climb even if the parent links form a ring. For a drive in a
    // shelf behind the onboard expander, the first round moves from the drive's path to the
    // shelf's, and the second returns the shelf's path, whose ParentPhyMap holds phys of the
    // onboard expander.
    for (u32 steps = 0; steps < PAL_MAX_DEVICES && has_parent_expander(*path); steps++) {
        const PALDeviceInfo &parent = pal_device(path->ParentDevIndex);
        if (parent.Flags & DEV_FLAG_ONBOARD_EXPANDER)
            return path;
        if (!path_is_present(parent, path->ParentPath) ||
            !(parent.Path[path->ParentPath].Flags & PATH_VIA_ONBOARD_EXPANDER))
            break;
        path = &parent.Path[path->ParentPath];
    }
    return nullptr;
}

u32 count_active_controller_phys()
{
    u32 active = 0;
    for (u32 phy = 0; phy < board_get_number_of_phys(); phy++)
        active += PALMGR.CtlrPhyActiveMap >> board_logical_to_physical_phy(phy) & 1;
    return active;
}

}  // namespace

u32 PAL_API_GetDevCtlrPhyMap(const pal_dev_base_info *description)
{
    // A directly attached device reports phys counted from its own root. The shift moves them to
    // that root's place in the controller-wide map: root 0 keeps its bits, root 1 moves up by
    // PAL_MAX_CTLR_PHYS.
    if (description->NumHops == 1)
        return description->ParentPhyMap[0] << PAL_MAX_CTLR_PHYS * description->PALRootPtr->RootIndex;
    if (!has_known_parent(*description))
        return 0;
    return pal_device(description->ParentDevIndex).Path[description->ParentPath].CtlrPhyMap;
}

bool PAL_API_IsDeviceExternal(const pal_dev_base_info *description)
{
    if (description->DeviceType == PAL_DEV_SGPIO)
        return false;

    const bool through_external_phys = PAL_API_GetDevCtlrPhyMap(description) & external_controller_phys();
    if (description->NumHops <= 1)
        return through_external_phys;
    // Behind an onboard expander the controller phys can't tell inside from outside, so the
    // expander's own phys decide. Deeper devices inherit the answer from their parent, and an
    // unknown parent counts as internal.
    if (description->NumHops == 2 && board_get_onboard_expander_count() && !through_external_phys)
        return description->ParentPhyMap[0] & PALMGR.OECfg.ExtPhyMap;
    return has_known_parent(*description) && pal_device(description->ParentDevIndex).External;
}

u8 PAL_API_GetDeviceConnector(u32 index, u8 path_number)
{
    PALDeviceInfo &device = pal_device(index);
    if (device.Flags & DEV_FLAG_ONBOARD_EXPANDER || device.DeviceType == PAL_DEV_SGPIO)
        return board_get_internal_connector_count();

    const pal_dev_path_info &path = path_or_active(device, path_number);
    // Below the onboard expander, CtlrPhyMap only describes the link to that expander. The
    // expander phys of the topmost step tell its connectors apart.
    if (const pal_dev_path_info *step = step_below_onboard_expander(&path))
        return find_connector(device.External, true, step->ParentPhyMap[0]);
    return find_connector(device.External, false, path.CtlrPhyMap);
}

u32 PAL_API_CheckExpOnboard(const u32 *parent_phy_map, u16 hops)
{
    for (u32 expander = 0; hops == 1 && expander < board_get_onboard_expander_count(); expander++) {
        const u32 active = count_active_controller_phys();
        // More than half of the controller's phys must be active. With 8 phys, 4 active ones are
        // refused, 5 to 7 are accepted with the warning below, and 8 are accepted silently.
        if (!(*parent_phy_map & board_get_onboard_expander_phy_map(expander)) ||
            active <= board_get_number_of_phys() / 2u)
            continue;

        if (active < board_get_number_of_phys()) {
            UART_Print(0, "\n*** CTRLR running with degraded onboard expander link ***\n");
            UART_Print(0, "Expected controller ActivePhyMap 0x%X. Actual controller ActivePhyMap 0x%X\n",
                       board_get_onboard_expander_phy_map(0), PALMGR.CtlrPhyActiveMap.get());
        }
        return expander;
    }
    return NOT_ONBOARD;
}

u32 PAL_API_GetParentOE(u32 index, u32 *onboard_index, u8 path)
{
    const pal_dev_path_info *step = step_below_onboard_expander(&path_or_active(pal_device(index), path));
    // An expander that merely carries the onboard flag isn't enough: it must be the one recorded
    // in OECfg. The test also guards the use of step below, which may be null.
    const bool found = step && step->ParentDevIndex == PALMGR.OECfg.DevIndex;
    *onboard_index = found ? PALMGR.OECfg.DevIndex : PAL_NO_DEVICE;
    return found ? step->ParentPhyMap[0] : 0;
}

void PAL_API_UpdateDevPhyToIndex(PALDeviceInfo *device, u8 selector)
{
    assert_interrupts_off();
    constexpr u32 SAS_DRIVE_PHYS = 2;
    const u32 phys = device->DeviceType == PAL_DEV_SAS ? SAS_DRIVE_PHYS : device->NumPhys.get();

    // Paths are applied in ascending order, so where two claim the same phy the later one stands.
    // A present path of several hops with an unknown parent leaves the entry as it was.
    for (u8 number = 0; number < PAL_MAX_PATHS; number++) {
        const pal_dev_path_info &path = device->Path[number];
        for (u32 phy = 0; phy < phys && is_selected(number, selector); phy++) {
            if (!path.DevPhyMap.has(phy))
                continue;
            if (!path_is_present(*device, number))
                device->PhytoIndex[phy] = PAL_ATTACHED_NOTHING;
            else if (path.NumHops == 1)
                device->PhytoIndex[phy] = PAL_ATTACHED_CONTROLLER;
            else if (path.ParentDevIndex < PAL_MAX_DEVICES)
                device->PhytoIndex[phy] = path.ParentDevIndex;
        }
    }
}

void PAL_API_UpdateParentPhyToIndex(u32 index, u8 selector)
{
    assert_interrupts_off();
    const PALDeviceInfo &device = pal_device(index);
    for (u8 number = 0; number < PAL_MAX_PATHS; number++) {
        const pal_dev_path_info &path = device.Path[number];
        if (!is_selected(number, selector) || !has_parent_expander(path))
            continue;

        PALDeviceInfo &parent = pal_device(path.ParentDevIndex);
        const bool attached = device.DevPresStatus && path_is_present(device, number);
        for (u32 phy = 0; phy < parent.NumPhys; phy++) {
            if (!path.ParentPhyMap.has(phy))
                continue;
            if (attached)
                parent.PhytoIndex[phy] = static_cast<u16>(index);
            else if (parent.PhytoIndex[phy] == index)
                parent.PhytoIndex[phy] = PAL_ATTACHED_NOTHING;

            // A bay keeps its own index while its drive has another one.
            u16 &own = pal_expander(path.ParentDevIndex).PhyToIndex[phy];
            // A departure never clears this index. If a bay owns 12 and its new drive sits at 40
            // without the persistent flag, PhytoIndex becomes 40 while this stays 12.
            if (attached && !device.PersistPosBusy &&
                (own == PAL_ATTACHED_NOTHING || is_management_device(device) ||
                 device.Flags & DEV_FLAG_AT_PERSISTENT_INDEX))
                own = static_cast<u16>(index);
        }
    }
}

// Needed after an expander has moved in the table: its entry must already be at the new index,
// while its children still name the old one.
void PAL_API_UpdateChildPhyToIndex(u32 old_index, u32 index, u8 own_path)
{
    assert_interrupts_off();
    const PALDeviceInfo &expander = pal_device(index);
    for (u32 phy = 0; is_expander(expander) && phy < expander.NumPhys; phy++) {
        if (expander.PhytoIndex[phy] >= PAL_MAX_DEVICES)
            continue;
        PALDeviceInfo &child = pal_device(expander.PhytoIndex[phy]);
        for (u8 number = 0; child.DevPresStatus && number < PAL_MAX_PATHS; number++) {
            pal_dev_path_info &path = child.Path[number];
            if (path_is_present(child, number) && path.ParentDevIndex == old_index &&
                path.NumHops > expander.Path[own_path].NumHops) {
                path.ParentDevIndex = static_cast<u16>(index);
                PAL_API_UpdateDevPhyToIndex(&child, number);
            }
        }
    }
}

}  // namespace tarvo
