// The PAL manager: gives each device that a port driver reports a stable index, and takes it away again.
#include "firmware/ports/pal/pal_manager.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/hooks.h"
#include "firmware/ports/pal/device_placement.h"
#include "firmware/ports/pal/io_freeze.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/ports/pal/links/link_rates.h"
#include "firmware/ports/pal/links/topology.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/waiting_arrivals.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

pal_mgr_parameters PALMGR_init;
u32 PALDevUpdateCntr;
u8 PALReservedIntBoxIndices;

namespace {

constexpr u16 PAL_SPEC_VERSION = 0x20;

// Copies a record whose shared fields are being read without the lock meanwhile.
template <typename Record>
void overwrite(Record &to, const Record &from)
{
    using word [[gnu::may_alias]] = u64;
    static_assert(alignof(Record) == alignof(u64));
    for (size_t i = 0; i < sizeof(Record) / sizeof(u64); i++)
        __atomic_store_n(reinterpret_cast<word *>(&to) + i,
                         __atomic_load_n(reinterpret_cast<const word *>(&from) + i, __ATOMIC_SEQ_CST),
                         __ATOMIC_SEQ_CST);
}

template <typename Record>
void exchange(Record &one, Record &other)
{
    Record first;
    overwrite(first, one);
    overwrite(one, other);
    overwrite(other, first);
}

void clear_entry(u32 index)
{
    overwrite(pal_device(index), PALDeviceInfo{});
}

bool allocate_records()
{
    constexpr u32 INDEXES_ABOVE_MGMT_DEVICES = 4;
    PALMGR.SpecVersion = PAL_SPEC_VERSION;
    PALMGR.NumExpStructs = static_cast<u16>(
        (MAX_DRIVES - PALMGR.MaxDirectAttachDevices) * PALMGR.MgmtDevRatioNum / PALMGR.MgmtDevRatioDen + 1);
    PALMGR.ExpInfoStartIndex = MAX_DRIVES - PALMGR.NumExpStructs;
    UART_Print(0, "NumMgmtDevices=%u MgmtDeviceStartIndex=%u\n\n", PALMGR.NumExpStructs - INDEXES_ABOVE_MGMT_DEVICES,
               PALMGR.ExpInfoStartIndex);

    auto *expanders = mem_alloc_zeroed<PALExpInfo>(MEM_LPRAM, MEM_NO_WAIT, PALMGR.NumExpStructs + 1);
    PALEvtBuff = mem_alloc_zeroed<pal_evt>(MEM_LPRAM, MEM_NO_WAIT, PAL_EVENT_RING_SLOTS);
    if (!expanders || !PALEvtBuff) {
        UART_Print(0, " PALEvtBuff == NULL\n");
        LOCKUP(LU_NULL_PAL_PTR, 0, nullptr);
        return false;
    }

    for (u32 index = 0; index < MAX_DRIVES; index++)
        PALMGR.ExpInfo[index] =
            &expanders[index < PALMGR.ExpInfoStartIndex ? PALMGR.NumExpStructs : index - PALMGR.ExpInfoStartIndex];
    return true;
}

void take_parameters(const pal_mgr_parameters &parameters)
{
    PALMGR.MgmtDevRatioNum = parameters.MgmtDevRatioNum;
    PALMGR.MgmtDevRatioDen = parameters.MgmtDevRatioDen;
    PALMGR.MaxDrivesOnCtlr = parameters.MaxDrivesOnCtlr;
    PALMGR.MaxDirectAttachDevices = parameters.MaxDirectAttachDevices;
    PALMGR.PALRootCount = parameters.PALRootCount;
}

// The shelves are remembered as if they had been unplugged: a member that came back from the next scan at another index
// would be failed.
void empty_table(u32 kept)
{
    PALMGR.DevCount = 0;
    PALMGR.POSTCompletedDevIndices = 0;
    PALMGR.Flags.clear();
    for (u32 index = 0; index < PAL_CONTROLLER_INDEX && PALMGR.data; index++) {
        if (kept >> index & 1) {
            PALMGR.DevCount += pal_device(index).DevPresStatus;
            continue;
        }
        if (pal_device(index).DevPresStatus && is_expander(pal_device(index)))
            PAL_API_SavePersistentExpInfo(index);
        clear_entry(index);
    }
    for (PALExpInfo *expander : PALMGR.ExpInfo)
        *expander = {};
    forget_waiting_devices();
}

// The drives on the onboard expander's internal connectors are numbered connector by connector.
void map_onboard_expander(u32 index)
{
    PALExpInfo &info = pal_expander(index);
    pal_device(index).Flags |= DEV_FLAG_ONBOARD_EXPANDER;
    PALMGR.OECfg = {.DevIndex = static_cast<u16>(index)};
    for (u32 connector = 0; connector < board_get_external_connector_count(); connector++)
        if (board_get_connector_onboard_expander(connector, true) != NO_ONBOARD_EXPANDER)
            PALMGR.OECfg.ExtPhyMap |= board_get_external_connector_logical_phy_map(connector);

    u16 drive = 0;
    for (u32 connector = 0; connector < board_get_internal_connector_count(); connector++) {
        const bool onboard = board_get_connector_onboard_expander(connector, false) != NO_ONBOARD_EXPANDER;
        if (onboard)
            PALMGR.OECfg.IntPhyMap |= board_get_internal_connector_logical_phy_map(connector);
        for (u32 phys = board_get_internal_connector_logical_phy_map(connector); phys; phys &= phys - 1, drive++) {
            const u32 phy = std::countr_zero(phys);
            if (onboard && phy < PALMGR.MaxDirectAttachDevices) {
                info.PhyToIndex[phy] = drive;
                info.MappedPhyCount++;
            }
        }
    }
}

void fill_expander(u32 index, const pal_dev_base_info &description)
{
    PALDeviceInfo &device = pal_device(index);
    PALExpInfo &info = pal_expander(index);
    info = {.BoxIndex = NO_BOX};
    for (u32 phy = 0; phy < PAL_MAX_EXPANDER_PHYS; phy++) {
        const u8 route = description.PhyRouteAttr[phy];
        const bool disabled =
            phy < device.NumPhys && route == ROUTE_DIRECT && description.NegLinkRate[phy] == LINK_RATE_DISABLED;
        info.PhyRouteAttr[phy] = disabled ? u8{ROUTE_DISABLED} : route;
        device.NegLinkRate[phy] = description.NegLinkRate[phy];
        info.PhyToIndex[phy] = device.PhytoIndex[phy] = PAL_ATTACHED_NOTHING;
    }
    if (PAL_API_CheckExpOnboard(description.ParentPhyMap.word, description.NumHops) == 0)
        map_onboard_expander(index);

    const bool plausible = description.BoxID >> 8 == load_be64(description.WWN) >> 8;
    info.BoxID = plausible ? description.BoxID : PAL_API_GenerateBoxID(description.WWN, device.NumPhys);
}

void remember_home(const placement &place)
{
    PALDeviceInfo &device = pal_device(place.index);
    device.PersistPosBusy = 1;
    device.PersistentIndex = static_cast<u16>(place.persistent_index);
    pal_device(place.persistent_index).Flags |= DEV_FLAG_NEWER_INSTANCE;
    pal_device(place.persistent_index).TempIndex = static_cast<u16>(place.index);
}

void fill_entry(const placement &place, const pal_dev_base_info &description)
{
    clear_entry(place.index);
    PALDeviceInfo &device = pal_device(place.index);
    device.Flags = place.flags | (description.Flags & (DEV_FLAG_SWITCH_EXPANDER | DEV_FLAG_UNSUPPORTED_UPSTREAM));
    device.External = PAL_API_IsDeviceExternal(&description);
    device.DeviceType = description.DeviceType;
    device.NumPhys = std::min<u16>(description.NumPhys, PAL_MAX_EXPANDER_PHYS);
    std::ranges::copy(description.SATA_Signature, device.SATA_Signature);
    device.ConnElemIndex = description.ConnElemIndex;
    device.Time = OS_time_get();
    device.UpdateCntr = ++PALDevUpdateCntr;
    device.DevPresStatus = 1;
    PALMGR.DevCount++;
    if (is_expander(device))
        fill_expander(place.index, description);

    if (place.persistent_index != PAL_NO_DEVICE)
        remember_home(place);
}

// A drive that has come through an expander for which the table had no room learns where it belongs from the next one.
void learn_home(const placement &place)
{
    const PALDeviceInfo &device = pal_device(place.index);
    if (place.persistent_index != PAL_NO_DEVICE && place.persistent_index != place.index &&
        PALMGR.Flags & PALMGR_SCAN_DONE && !device.PersistPosBusy && !(device.Flags & DEV_FLAG_AT_PERSISTENT_INDEX))
        remember_home(place);
}

void take_handle(pal_dev_path_info &path, const pal_dev_base_info &description)
{
    path.Handle = description.Handle;
    path.Bus = description.Bus;
    path.TargetID = description.TargetID;
}

// The entry takes its state along, so a freeze goes on at the new index and is not ended at the old one.
void move_entry(u32 from, u32 to)
{
    PALMGR.DevCount += !pal_device(to).DevPresStatus;
    overwrite(pal_device(to), pal_device(from));
    pal_device(from).DevState &= ~DEV_FROZEN;
    pal_device(to).Flags |= DEV_FLAG_AT_PERSISTENT_INDEX;
    PAL_MGR_RemoveDevice(from, PAL_ALL_PATHS, true);
    PAL_API_UpdateParentPhyToIndex(to, PAL_ALL_PATHS);
}

// An enclosure processor need not have a serial number, and an index that never held a drive has none either.
bool has_serial_number(const drive_parms &drive)
{
    return std::ranges::any_of(drive.serial_number, [](char character) { return character != 0 && character != ' '; });
}

bool remembers_drive(const drive_parms &remembered, const drive_parms &drive)
{
    if (drive.phys_bay_in_box != 0)
        return remembered.box_index == drive.box_index && remembered.phys_bay_in_box == drive.phys_bay_in_box;
    return has_serial_number(drive) &&
           memcmp(remembered.serial_number, drive.serial_number, sizeof(drive.serial_number)) == 0;
}

}  // namespace

void PAL_MGR_Init(const pal_mgr_parameters *parameters, u32 kept)
{
    // The parameters never change, and are read without the lock.
    if (PALMGR.InitCount == 0) {
        take_parameters(*parameters);
        if (!allocate_records())
            return;
    }

    interrupts_off lock;
    if (PALMGR.InitCount == 0) {
        PALMGR.NextBoxIndex = PALReservedIntBoxIndices = board_get_reserved_int_box_count();
        PALMGR.PersistentEntries = static_cast<u16>(PALMGR.MaxDirectAttachDevices);
    }
    PALMGR.MaxDriveIndex = std::max(PALMGR.MaxDirectAttachDevices, 1u) - 1;
    PALMGR.MgmtDevEndIndex = PAL_TOP_MGMT_INDEX;
    PALMGR.IoFreezeOutstanding = 0;
    if (PALMGR.InitCount != 0)
        empty_table(kept);
    if (PALMGR.InitCount != UINT16_MAX)
        PALMGR.InitCount++;
}

u32 PAL_MGR_AddDevice(pal_dev_base_info *description)
{
    interrupts_off lock;
    if (description->NumHops < 2)
        description->ParentDevIndex = PAL_ATTACHED_CONTROLLER;
    else
        description->ParentPath = PAL_API_ExpHandleToPath(description->ParentHandle, description->PALRootPtr->RootIndex,
                                                          &description->ParentDevIndex);
    if (description->DeviceType == PAL_DEV_EXP)
        PALMGR.AddnlFlags |= PALMGR_EXPANDER_SEEN;

    // What hangs on an expander that waits for room waits too, or it would get another index than it had.
    if (is_waiting_for_room(description->PALRootPtr->RootIndex, description->ParentHandle) &&
        keep_for_later(*description))
        return PAL_NO_DEVICE;

    const placement place = place_device(*description);
    switch (place.verdict) {
    case placement::NEW_ENTRY:
        fill_entry(place, *description);
        PAL_MGR_AddDevicePath(place.index, description);
        break;
    case placement::FURTHER_PATH:
        learn_home(place);
        PAL_MGR_AddDevicePath(place.index, description);
        break;
    case placement::NEW_HANDLE:
        take_handle(active_path(pal_device(place.index)), *description);
        break;
    case placement::TABLE_FULL:
        if (keep_for_later(*description))
            break;
        UART_Print(0, "Dev Tbl OverFlow: New Device(dev_type=0x%X) dropped!\n", description->DeviceType);
        PALMGR.NumDevDropped++;
        PALMGR.Flags |= PALMGR_DEVICE_DROPPED;
        break;
    case placement::IGNORED:
        break;
    }
    return place.index;
}

u8 PAL_MGR_AddDevicePath(u32 index, const pal_dev_base_info *description)
{
    interrupts_off lock;
    PALDeviceInfo &device = pal_device(index);
    const u8 number = static_cast<u8>(std::countr_one(device.PathPresentMap.get()));
    if (number >= PAL_MAX_PATHS) {
        PALMGR.Flags |= PALMGR_TOO_MANY_PATHS;
        return PAL_NO_PATH;
    }

    PAL_MGR_ImportDevPathInfo(index, description, number);
    device.PathPresentMap |= 1u << number;
    device.PathFailureMap &= ~(1u << number);
    device.PathsPresent++;
    PAL_API_UpdateEndDevLinkRate(index);
    PAL_API_UpdateParentPhyToIndex(index, number);
    if (!(device.Flags & DEV_FLAG_NEWER_INSTANCE))
        PAL_API_UpdateDevPhyToIndex(&device, number);

    pal_dev_path_info &path = device.Path[number];
    for (shared<u32> &time : path.LastErrorCheckTime)
        time = 0;
    u32 onboard_expander;
    PAL_API_GetParentOE(index, &onboard_expander, number);
    path.Flags = onboard_expander != PAL_NO_DEVICE ? PATH_VIA_ONBOARD_EXPANDER : path_flags{};
    path.connector_number = PAL_API_GetDeviceConnector(index, number);
    const bool on_board = device.Flags & DEV_FLAG_ONBOARD_EXPANDER || device.DeviceType == PAL_DEV_SGPIO;
    path.ConnID = static_cast<u8>(on_board ? int{NO_CONNECTOR_ID}
                                           : connector_number_to_id(path.connector_number, device.External));

    if (is_expander(device) && !(device.Flags & DEV_FLAG_ONBOARD_EXPANDER) && device.PathsPresent == 1)
        PAL_API_AssignPhyToIndex(index);
    PAL_API_SetDeviceActivePath(index);
    return number;
}

void PAL_MGR_ImportDevPathInfo(u32 index, const pal_dev_base_info *description, u8 number)
{
    interrupts_off lock;
    pal_dev_path_info &path = pal_device(index).Path[number];
    path.CtlrPhyMap = PAL_API_GetDevCtlrPhyMap(description);
    path.NumHops = description->NumHops;
    std::ranges::copy(description->WWN, path.WWN);
    path.DevPhyMap = description->DevPhyMap;
    path.ParentPhyMap = description->ParentPhyMap;
    path.ParentHandle = description->ParentHandle;
    path.ParentDevIndex = description->ParentDevIndex;
    path.ParentPath = description->ParentPath;
    path.ParentPhyRouteAttr = description->ParentPhyRouteAttr;
    path.PortIndex = description->PortIndex;
    path.RootIndex = description->PALRootPtr->RootIndex;
    take_handle(path, *description);

    // Requests go out as soon as there is a root, so it comes last.
    path.PALRootPtr = description->PALRootPtr;
}

void PAL_MGR_RemoveDevice(u32 index, u8 selector, bool forget)
{
    interrupts_off lock;
    PALDeviceInfo &device = pal_device(index);
    if (!device.DevPresStatus)
        return;

    for (u8 number = 0; number < PAL_MAX_PATHS; number++) {
        if ((selector < PAL_MAX_PATHS && number != selector) || !path_is_present(device, number))
            continue;
        device.PathPresentMap &= ~(1u << number);
        device.PathFailureMap |= 1u << number;
        device.PathsPresent--;
        if (device.Flags & DEV_FLAG_NEWER_INSTANCE)
            PAL_API_UpdateParentPhyToIndex(index, number);
    }
    if (device.PathsPresent)
        return PAL_API_SetDeviceActivePath(index);

    device.DevPresStatus = 0;
    PALMGR.DevCount--;
    if (device.DevState & DEV_FROZEN && PALMGR.IoFreezeOutstanding)
        PALMGR.IoFreezeOutstanding--;
    device.DevState &= ~DEV_FROZEN;

    // A device that has moved lives on under its handles, and nothing sent to the old index may reach it.
    for (pal_dev_path_info &path : device.Path) {
        path.Handle = PAL_NO_HANDLE;
        if (forget)
            std::ranges::fill(path.WWN, 0);
    }
    if (forget)
        device.DeviceType = PAL_DEV_FORGOTTEN;
}

void PAL_MGR_MoveDevice(u32 from, u32 to)
{
    interrupts_off lock;
    move_entry(from, to);

    // The record owns its further inquiry data, which now goes with the copy.
    u8 *superseded = drive_params[to].addnl_inq_data;
    overwrite(drive_params[to], drive_params[from]);
    drive_params[from].addnl_inq_data = superseded;
    exchange_media_errors(from, to);
    sanitize_drive_params_entry(from, true);
}

void PAL_MGR_ExchangeDrives(u32 one, u32 other)
{
    assert_interrupts_off();
    exchange(pal_device(one), pal_device(other));
    exchange(drive_params[one], drive_params[other]);
    exchange_media_errors(one, other);

    const auto follow = [=](u16 &index) {
        index = static_cast<u16>(index == one ? other : index == other ? one : index);
    };
    for (u32 expander = PALMGR.MgmtDevEndIndex; expander <= PAL_TOP_MGMT_INDEX; expander++) {
        std::ranges::for_each(pal_device(expander).PhytoIndex, follow);
        std::ranges::for_each(pal_expander(expander).PhyToIndex, follow);
    }
    for (const u32 index : {one, other})
        if (pal_device(index).DevPresStatus)
            PALMGR.MaxDriveIndex = std::max(index, PALMGR.MaxDriveIndex.get());
}

u32 PAL_MGR_MoveHotAddedDevToPersistentPos(u32 index)
{
    interrupts_off lock;
    if (pal_device(index).Flags & DEV_FLAG_AT_PERSISTENT_INDEX)
        return index;

    for (u32 target = 0; target <= PAL_TOP_MGMT_INDEX; target++) {
        if (target != index && !pal_device(target).DevPresStatus &&
            remembers_drive(drive_params[target], drive_params[index])) {
            PAL_MGR_MoveDevice(index, target);
            return target;
        }
    }
    if (PALMGR.Flags & PALMGR_ZONING && !board_is_merlo_mezz())
        PAL_API_UpdateParentPhyToIndex(index, PAL_ALL_PATHS);
    return index;
}

u32 PAL_MGR_MoveToPersistentIndex(u32 index, u8 path)
{
    interrupts_off lock;
    const u32 persistent = pal_device(index).PersistentIndex;

    // The device may have left again and a third instance taken the entry.
    if (!pal_device(index).PersistPosBusy || pal_device(persistent).DevPresStatus)
        return index;

    UART_Print(0, "Hot-added device moved from pos D%03u to persistent pos D%03u\n", index, persistent);
    pal_device(index).PersistPosBusy = 0;
    move_entry(index, persistent);
    if (is_expander(pal_device(persistent))) {
        pal_expander(persistent) = pal_expander(index);
        PAL_API_UpdateChildPhyToIndex(index, persistent, path);
    }
    return persistent;
}

}  // namespace tarvo
