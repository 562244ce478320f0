// From handles to device indexes and back.
#include "firmware/records/drives/device_lookup.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/wire.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

pal_mgr PALMGR;

namespace {

u8 path_with_handle(const PALDeviceInfo &device, pal_handle handle, u8 root_index)
{
    if (handle != PAL_NO_HANDLE)
        for (u8 path = 0; path < PAL_MAX_PATHS; path++)
            if (path_is_present(device, path) && device.Path[path].Handle == handle &&
                device.Path[path].RootIndex == root_index)
                return path;
    return PAL_NO_PATH;
}

pal_handle nothing_known_at(u8 link_rate)
{
    return link_is_up(link_rate) ? PAL_UNKNOWN_DEVICE_HANDLE : PAL_NO_HANDLE;
}

pal_handle attached_to_controller(u32 phy)
{
    constexpr u32 CONTROLLER_PHY_MAP_BITS = 32;
    if (phy >= CONTROLLER_PHY_MAP_BITS)
        return PAL_NO_HANDLE;

    for (u32 index = 0; index <= PAL_TOP_MGMT_INDEX; index++) {
        const pal_dev_path_info &path = active_path(pal_device(index));
        if (path.ParentDevIndex == PAL_ATTACHED_CONTROLLER && path.NumHops <= 1 && path.ParentPhyMap.has(phy))
            return path.Handle;
    }
    return nothing_known_at(pal_device(PAL_CONTROLLER_INDEX).NegLinkRate[phy]);
}

pal_handle attached_to_expander(const PALDeviceInfo &expander, u32 phy)
{
    const u16 index = expander.PhytoIndex[phy];
    if (index == PAL_ATTACHED_CONTROLLER)
        return PAL_CONTROLLER_HANDLE;
    if (index > PAL_TOP_MGMT_INDEX)
        return nothing_known_at(expander.NegLinkRate[phy]);

    const PALDeviceInfo &attached = pal_device(index);
    if (is_expander(attached))
        return attached.Path[0].Handle;
    for (const pal_dev_path_info &path : attached.Path)
        if (path.ParentHandle == expander.Path[0].Handle)
            return path.Handle;
    return PAL_NO_HANDLE;
}

bool same_wwn(const u8 *a, const u8 *b)
{
    return memcmp(a, b, PAL_WWN_BYTES) == 0;
}

pal_match match_management_device(const pal_dev_base_info &description, u32 *index)
{
    for (u32 i = PAL_TOP_MGMT_INDEX; i >= PALMGR.MgmtDevEndIndex; i--) {
        const PALDeviceInfo &device = pal_device(i);
        if (!same_wwn(device.Path[0].WWN, description.WWN))
            continue;

        *index = i;
        if (!device.DevPresStatus)
            return MATCH_FREE_ENTRY;
        if (!(device.DevState & DEV_REMOVED))
            return MATCH_SAME_DEVICE;
        if (!(device.Flags & DEV_FLAG_NEWER_INSTANCE))
            return MATCH_DEPARTING_ENTRY;

        // By now that index may be another device's, or be about to lose this one again.
        const PALDeviceInfo &newer = pal_device(device.TempIndex);
        if (newer.DevPresStatus && !(newer.DevState & DEV_REMOVED) && same_wwn(newer.Path[0].WWN, description.WWN)) {
            *index = device.TempIndex;
            return MATCH_SAME_DEVICE;
        }
        UART_Print(0, "SES/SAS expander device D%03u temp index D%03u not present\n", i, device.TempIndex);
        return MATCH_DEPARTING_ENTRY;
    }
    return MATCH_NONE;
}

// The same phys of the same expander, or the other port of a dual-ported drive through the redundant expander.
bool leads_to_same_device(const pal_dev_path_info &path, const pal_dev_base_info &description)
{
    constexpr u64 PORT_BITS = 0x3;  // the addresses of one drive differ only here
    constexpr u32 BOTH_PHYS = 0x3;
    if (path.NumHops <= 1 || path.Handle == description.Handle || path.ParentPhyMap != description.ParentPhyMap)
        return false;

    if (path.ParentDevIndex < PAL_MAX_DEVICES &&
        same_wwn(pal_device(path.ParentDevIndex).Path[0].WWN, pal_device(description.ParentDevIndex).Path[0].WWN))
        return true;
    return (load_be64(path.WWN) | PORT_BITS) == (load_be64(description.WWN) | PORT_BITS) &&
           (path.DevPhyMap[0] ^ description.DevPhyMap[0]) == BOTH_PHYS;
}

pal_match match_end_device(const pal_dev_base_info &description, u32 *index)
{
    for (u32 i = 0; i < PAL_MAX_DEVICES; i++) {
        const PALDeviceInfo &device = pal_device(i);
        for (u8 path = 0; path < PAL_MAX_PATHS && device.DevPresStatus; path++) {
            if (path_is_present(device, path) && leads_to_same_device(device.Path[path], description)) {
                *index = i;
                return MATCH_SAME_DEVICE;
            }
        }
    }
    return MATCH_NONE;
}

}  // namespace

u8 PAL_API_GetDevicePath(u32 index)
{
    return pal_device(index).ActivePath;
}

pal_status PAL_API_GetDeviceHandle(u32 index, pal_handle *handle)
{
    PALDeviceInfo &device = pal_device(index);
    const bool present = device.DevPresStatus;
    *handle = present ? active_path(device).Handle.get() : PAL_NO_HANDLE;
    return present ? PAL_SUCCESS : PAL_NO_SUCH_DEVICE;
}

u32 PAL_API_DevHandleToIndex(pal_handle handle, u8 root_index)
{
    u32 index;
    PAL_API_DevHandleToPath(handle, root_index, &index);
    return index;
}

u8 PAL_API_DevHandleToPath(pal_handle handle, u8 root_index, u32 *index)
{
    for (*index = 0; *index < PAL_MAX_DEVICES; ++*index) {
        const PALDeviceInfo &device = pal_device(*index);
        if (const u8 path = path_with_handle(device, handle, root_index); path != PAL_NO_PATH && device.DevPresStatus)
            return path;
    }
    *index = PAL_NO_DEVICE;
    return PAL_NO_PATH;
}

u8 PAL_API_ExpHandleToPath(pal_handle handle, u8 root_index, u16 *index)
{
    for (*index = static_cast<u16>(PALMGR.MgmtDevEndIndex); *index <= PAL_TOP_MGMT_INDEX; ++*index) {
        const PALDeviceInfo &device = pal_device(*index);
        if (const u8 path = path_with_handle(device, handle, root_index); path != PAL_NO_PATH && is_expander(device))
            return path;
    }
    *index = PAL_NO_DEVICE;
    return PAL_NO_PATH;
}

pal_handle PAL_API_GetAttachedDevHandle(u32 index, u32 phy, u32 path)
{
    if (index == PAL_ATTACHED_CONTROLLER)
        return attached_to_controller(phy);
    if (index > PAL_TOP_MGMT_INDEX || phy >= pal_device(index).NumPhys)
        return PAL_NO_HANDLE;

    const PALDeviceInfo &device = pal_device(index);
    if (is_expander(device))
        return attached_to_expander(device, phy);
    if (path >= PAL_MAX_PATHS)
        return PAL_NO_HANDLE;

    const u16 parent = device.Path[path].ParentDevIndex;
    if (parent == PAL_ATTACHED_CONTROLLER)
        return PAL_CONTROLLER_HANDLE;
    return parent <= PAL_TOP_MGMT_INDEX ? device.Path[path].ParentHandle : PAL_NO_HANDLE;
}

pal_match PAL_API_MatchDevice(const pal_dev_base_info *description, u32 *index)
{
    const bool behind_expander = description->NumHops > 1 && description->ParentDevIndex < PAL_MAX_DEVICES;
    if (description->DeviceType == PAL_DEV_EXP || (description->DeviceType == PAL_DEV_SES && behind_expander))
        return match_management_device(*description, index);
    return behind_expander ? match_end_device(*description, index) : MATCH_NONE;
}

u8 lowest_parent_phy(const pal_dev_path_info &path)
{
    assert_interrupts_off();
    const unsigned phys = std::min<unsigned>(pal_device(path.ParentDevIndex).NumPhys, PAL_MAX_EXPANDER_PHYS);
    u8 phy = 0;
    while (phy < phys && !path.ParentPhyMap.has(phy))
        phy++;
    return phy;
}

bool is_SES_end_device_connector(u8 connector_type)
{
    constexpr u8 FIRST_END_DEVICE_CONNECTOR = 0x20;
    constexpr u8 LAST_END_DEVICE_CONNECTOR = 0x2E;
    return connector_type == 0 ||
           (connector_type >= FIRST_END_DEVICE_CONNECTOR && connector_type <= LAST_END_DEVICE_CONNECTOR);
}

}  // namespace tarvo
