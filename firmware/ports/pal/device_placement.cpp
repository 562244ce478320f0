// The choice of the index at which a newly reported device is entered into the table.
#include "firmware/ports/pal/device_placement.h"

#include <algorithm>
#include <bit>

#include "firmware/base/wire.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/ports/pal/links/topology.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

bool is_free(u32 index)
{
    return !pal_device(index).DevPresStatus;
}

// ---- Expanders and enclosure processors, from the top down

placement highest_free_index(u32 persistent_index)
{
    for (u32 index = PAL_TOP_MGMT_INDEX; index > PALMGR.MaxDriveIndex; index--)
        if (is_free(index))
            return {placement::NEW_ENTRY, index, {}, persistent_index};
    return {placement::TABLE_FULL};
}

placement place_management_device(const pal_dev_base_info &description)
{
    u32 known = PAL_NO_DEVICE;
    const pal_match match = PAL_API_MatchDevice(&description, &known);
    if (match == MATCH_SAME_DEVICE)
        return {placement::FURTHER_PATH, known};
    if (match == MATCH_DEPARTING_ENTRY && disable_hot_plug_events)
        return {placement::NEW_HANDLE, known};

    placement place = match == MATCH_FREE_ENTRY ? placement{placement::NEW_ENTRY, known, DEV_FLAG_AT_PERSISTENT_INDEX}
                                                : highest_free_index(known);
    if (place.verdict != placement::NEW_ENTRY || place.index <= PALMGR.MaxDriveIndex ||
        place.index < PALMGR.ExpInfoStartIndex)
        return {placement::TABLE_FULL};

    PALMGR.MgmtDevEndIndex = std::min(place.index, PALMGR.MgmtDevEndIndex.get());
    place.flags |= description.DeviceType == PAL_DEV_EXP ? DEV_FLAG_EXPANDER : DEV_FLAG_TARGET;
    return place;
}

// ---- Drives, from the bottom up

// The more a free entry remembers of a drive that may return to it, the later it is given to another.
unsigned memories_at(u32 index)
{
    if (drive_params[index].phys_bay_in_box != 0)
        return 2;
    return std::ranges::all_of(pal_device(index).Path, [](const auto &path) { return load_be64(path.WWN) != 0; });
}

placement any_free_index(u32 persistent_index = PAL_NO_DEVICE)
{
    u32 best = PAL_NO_DEVICE;
    const u32 end = std::min(PALMGR.MaxDrivesOnCtlr, PALMGR.MgmtDevEndIndex.get());
    for (u32 index = PALMGR.PersistentEntries; index < end; index++)
        if (is_free(index) && (best == PAL_NO_DEVICE || memories_at(index) < memories_at(best)))
            best = index;
    return {best == PAL_NO_DEVICE ? placement::TABLE_FULL : placement::NEW_ENTRY, best, {}, persistent_index};
}

placement place_on_controller_phy(const pal_dev_base_info &description)
{
    u32 phys = PAL_API_GetDevCtlrPhyMap(&description);
    if (PAL_API_IsDeviceExternal(&description))
        phys &= ~PALMGR.OE_RsvdIntIndexMap;
    const u32 phy = std::countr_zero(phys);
    if (phy >= PALMGR.MaxDirectAttachDevices)
        return any_free_index();

    const u32 index = board_physical_to_logical_phy(phy);
    if (!is_free(index))
        return any_free_index(index);

    // On such a backplane the odd phy is the second port of the drive on the phy before it.
    if (description.DeviceType == PAL_DEV_SAS && drive_params[index].i2c_multipath_bp && index % 2)
        return {placement::IGNORED};
    return {placement::NEW_ENTRY, index, DEV_FLAG_AT_PERSISTENT_INDEX};
}

bool has_path_in_same_place(const PALDeviceInfo &device, const pal_dev_base_info &description)
{
    for (u8 number = 0; number < PAL_MAX_PATHS; number++) {
        const pal_dev_path_info &path = device.Path[number];
        if (!path_is_present(device, number) || path.CtlrPhyMap != PAL_API_GetDevCtlrPhyMap(&description))
            continue;
        u32 parent = path.ParentDevIndex;
        if (parent < PAL_MAX_DEVICES && pal_device(parent).Flags & DEV_FLAG_NEWER_INSTANCE)
            parent = pal_device(parent).TempIndex;
        if (parent == description.ParentDevIndex)
            return true;
    }
    return false;
}

u64 enclosure_of(u32 expander)
{
    return expander < PAL_MAX_DEVICES ? pal_expander(expander).BoxID : 0;
}

// The ports of a SAS drive have adjoining addresses. A SATA disk has only the one that the expander makes for its phy,
// so it is known by its bay.
bool leads_to_drive(const pal_dev_base_info &description, const PALDeviceInfo &device, const pal_dev_path_info &path)
{
    constexpr u64 PORT_BITS = 0x3;
    if (device.DeviceType != description.DeviceType)
        return false;
    if (description.DeviceType == PAL_DEV_SATA) {
        const u64 enclosure = enclosure_of(description.ParentDevIndex);
        return enclosure != 0 && enclosure == enclosure_of(path.ParentDevIndex) &&
               path.ParentPhyMap == description.ParentPhyMap;
    }
    return (load_be64(path.WWN) | PORT_BITS) == (load_be64(description.WWN) | PORT_BITS);
}

bool is_entry_of_drive(const pal_dev_base_info &description, u32 index)
{
    const PALDeviceInfo &device = pal_device(index);
    for (u8 number = 0; number < PAL_MAX_PATHS; number++)
        if (device.DevPresStatus && path_is_present(device, number) &&
            leads_to_drive(description, device, device.Path[number]))
            return true;
    return false;
}

// The entry to which the description adds a path. Never one whose drive has left, or has come back to the same place
// without its departure having been seen: what was known of it and sent to it belongs to its last visit.
u32 find_drive_on_another_path(const pal_dev_base_info &description)
{
    for (u32 index = 0; index < PALMGR.MgmtDevEndIndex; index++) {
        const PALDeviceInfo &device = pal_device(index);
        if (is_entry_of_drive(description, index) && !(device.DevState & DEV_REMOVED) &&
            !has_path_in_same_place(device, description))
            return index;
    }
    return PAL_NO_DEVICE;
}

placement place_known_drive(const pal_dev_base_info &description, u32 index, device_flags flags)
{
    if (const u32 known = find_drive_on_another_path(description); known != PAL_NO_DEVICE)
        return {placement::FURTHER_PATH, known, {}, index};
    if (is_free(index))
        return {placement::NEW_ENTRY, index, flags};

    // A drive that has left gets no I/O until the scan that ends the suspension has looked who is there now.
    const bool takes_over = pal_device(index).DevState & DEV_REMOVED || is_entry_of_drive(description, index);
    return disable_hot_plug_events && takes_over ? placement{placement::NEW_HANDLE, index} : any_free_index(index);
}

placement place_behind_expander(const pal_dev_base_info &description)
{
    const bool hot_plug = PALMGR.Flags.has(PALMGR_SCAN_DONE);
    u32 known;
    if ((!hot_plug || PALMGR.Flags & PALMGR_ZONING) && PAL_API_MatchDevice(&description, &known) == MATCH_SAME_DEVICE)
        return hot_plug ? place_known_drive(description, known, {}) : placement{placement::FURTHER_PATH, known};

    const u32 parent = description.ParentDevIndex;
    for (u32 phy = 0; phy < pal_device(parent).NumPhys; phy++) {
        // An expander that came later may have been given the index that this bay was promised.
        const u32 index = pal_expander(parent).PhyToIndex[phy];
        if (description.ParentPhyMap.has(phy) && index < PALMGR.MgmtDevEndIndex)
            return place_known_drive(description, index, DEV_FLAG_AT_PERSISTENT_INDEX);
    }
    return any_free_index();
}

placement place_end_device(const pal_dev_base_info &description)
{
    placement place;
    if (description.NumHops == 1) {
        place = place_on_controller_phy(description);
        place.flags |= DEV_FLAG_DIRECT_ATTACHED;
    } else if (description.ParentDevIndex <= PAL_TOP_MGMT_INDEX) {
        place = place_behind_expander(description);
        if (pal_device(description.ParentDevIndex).Flags & DEV_FLAG_ONBOARD_EXPANDER)
            place.flags |= DEV_FLAG_BEHIND_ONBOARD_EXPANDER;
    } else {
        // The table had no room for its expander.
        const u32 known = find_drive_on_another_path(description);
        place = known != PAL_NO_DEVICE ? placement{placement::FURTHER_PATH, known} : any_free_index();
    }
    place.flags |= DEV_FLAG_TARGET;

    if (place.verdict == placement::NEW_ENTRY) {
        if (place.index >= std::min(PALMGR.MgmtDevEndIndex.get(), PALMGR.MaxDrivesOnCtlr))
            return {placement::TABLE_FULL};
        PALMGR.MaxDriveIndex = std::max(place.index, PALMGR.MaxDriveIndex.get());
    }
    return place;
}

}  // namespace

placement place_device(const pal_dev_base_info &description)
{
    assert_interrupts_off();
    switch (description.DeviceType) {
    case PAL_DEV_THIS_CONTROLLER:
        return {placement::IGNORED};
    case PAL_DEV_SGPIO:
        return {placement::NEW_ENTRY, PAL_SGPIO_INDEX};
    case PAL_DEV_EXP:
    case PAL_DEV_SES:
        return place_management_device(description);
    default:
        return place_end_device(description);
    }
}

}  // namespace tarvo
