// Which enclosure an expander belongs to, and which device indexes belong to its phys.
#include "firmware/ports/pal/links/expander_identity.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

#include "firmware/base/wire.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

pal_persistent_expander PAL_FEI[PAL_FEI_RECORDS];
u32 PAL_FEI_UpdateCntr;

namespace {

bool is_present_expander(u32 index)
{
    return pal_device(index).DevPresStatus && is_expander(pal_device(index));
}

// ---- Redundant enclosures

bool mirrors(u32 candidate, u32 expander)
{
    const PALExpInfo &theirs = pal_expander(candidate);
    const PALExpInfo &ours = pal_expander(expander);
    const u32 phys = pal_device(expander).NumPhys;
    if (candidate == expander || !is_present_expander(candidate) || theirs.MappedPhyCount == 0 ||
        pal_device(candidate).NumPhys != phys || theirs.BoxID != ours.BoxID)
        return false;

    // Zoning shows each domain a different set of phys.
    return PALMGR.Flags & PALMGR_ZONING ||
           std::equal(theirs.PhyRouteAttr, theirs.PhyRouteAttr + phys, ours.PhyRouteAttr,
                      [](u8 their, u8 our) { return their == ROUTE_VACANT || their == our; });
}

bool belongs_to_a_box(u32 expander)
{
    for (u32 number = 0; number < MAX_BOXES; number++) {
        const box_record &box = sas_enclosure[number];
        for (u32 module = 0; module < std::min<u32>(box.num_io_module, MAX_IO_MODULES); module++) {
            const u16 *first = box.io_module[module].module_exp_dev_index;
            if (std::count(first, first + std::min<u32>(box.num_expanders / box.num_io_module, MAX_MODULE_EXPANDERS),
                           expander))
                return true;
        }
    }
    return false;
}

bool has_bays(u32 expander)
{
    const PALExpInfo &info = pal_expander(expander);
    for (u32 phy = 0; phy < pal_device(expander).NumPhys; phy++)
        if (info.PhyConnInfo[phy].physical_link && info.PhyRouteAttr[phy] != ROUTE_VACANT)
            return true;
    return false;
}

// ---- Device indexes

bool index_is_in_use(u16 index)
{
    return index < PALMGR.MgmtDevEndIndex && pal_device(index).DevPresStatus &&
           !is_management_device(pal_device(index)) && !(pal_device(index).DevState & (DEV_REMOVED | DEV_FAILED));
}

// The record of the expander itself or, failing that, of another expander of its enclosure.
pal_persistent_expander *find_persistent_record(u32 expander, bool has_mirror)
{
    const PALDeviceInfo &device = pal_device(expander);
    const u64 box_id = pal_expander(expander).BoxID;
    pal_persistent_expander *same_box = nullptr;

    for (pal_persistent_expander &record : PAL_FEI) {
        if (!(record.Flags & FEI_VALID))
            continue;
        if (memcmp(record.WWN, device.Path[0].WWN, PAL_WWN_BYTES) == 0)
            return &record;
        const u64 recorded_id = record.Flags & FEI_WWN_IS_BOX_ID ? load_be64(record.WWN)
                                                                 : PAL_API_GenerateBoxID(record.WWN, device.NumPhys);
        if (!same_box && !has_mirror && box_id != 0 && recorded_id == box_id)
            same_box = &record;
    }
    return same_box;
}

// A record serves once, and not at all when one of its indexes has been given to another drive.
const pal_persistent_expander *take_persistent_record(u32 expander, bool has_mirror)
{
    pal_persistent_expander *record = find_persistent_record(expander, has_mirror);
    if (!record)
        return nullptr;
    record->Flags &= ~FEI_VALID;
    return std::ranges::any_of(record->PhyToIndex, index_is_in_use) ? nullptr : record;
}

bool leads_to_a_bay(const PALExpInfo &info, u32 phy)
{
    return info.PhyRouteAttr[phy] == ROUTE_DIRECT ||
           (board_is_merlo_mezz() && is_SES_end_device_connector(info.PhyConnInfo[phy].type));
}

// Drives that found no index through their phy have been put above the counter.
void skip_indexes_in_use()
{
    for (u32 index = PALMGR.PersistentEntries; index < PALMGR.MgmtDevEndIndex; index++)
        if (pal_device(index).DevPresStatus)
            PALMGR.PersistentEntries = static_cast<u16>(index + 1);
}

u16 next_new_index()
{
    if (PALMGR.PersistentEntries < PALMGR.MgmtDevEndIndex)
        return PALMGR.PersistentEntries++;
    sob_alert("Drive Indices overflow!!\n");
    return PAL_ATTACHED_NOTHING;
}

// Whether another expander's bay has the index, or one of a shelf that is expected back.
bool is_promised_elsewhere(u16 index, u32 expander)
{
    const auto has_index = [=](const auto &map) { return std::ranges::count(map, index) != 0; };
    for (u32 other = PALMGR.MgmtDevEndIndex; other <= PAL_TOP_MGMT_INDEX; other++)
        if (other != expander && is_present_expander(other) && has_index(pal_expander(other).PhyToIndex))
            return true;
    return std::ranges::any_of(PAL_FEI, [=](const pal_persistent_expander &record) {
        return (record.Flags & FEI_VALID) && has_index(record.PhyToIndex);
    });
}

// ---- Box indexes

constexpr u32 NO_CONNECTOR = ~0u;

// An expander's own address comes after those of its phys, and the expanders of one box use adjoining ranges.
bool addresses_adjoin(PALDeviceInfo &first, PALDeviceInfo &second)
{
    constexpr u64 LOW_BITS = 0xF;
    const u64 start_of_second = (load_le64(active_path(second).WWN) - second.NumPhys) & ~LOW_BITS;
    return load_le64(active_path(first).WWN) + 1 == start_of_second;
}

bool shares_box(u32 other, u32 expander)
{
    PALDeviceInfo &theirs = pal_device(other);
    PALDeviceInfo &ours = pal_device(expander);
    if (other == expander || !is_present_expander(other) || pal_expander(other).BoxIndex == NO_BOX)
        return false;
    if (pal_expander(other).BoxID != 0 && pal_expander(other).BoxID == pal_expander(expander).BoxID)
        return true;

    const u32 further_hops = active_path(ours).NumHops - active_path(theirs).NumHops;
    return theirs.External == ours.External && further_hops <= 1 && addresses_adjoin(theirs, ours);
}

u32 box_on_controller_connector(const pal_dev_path_info &path)
{
    constexpr u32 PHYS_PER_WIDE_CONNECTOR = 8;
    constexpr u32 FIRST_GROUP_PHYS = 0xF;
    for (u32 connector = 0; connector < board_get_internal_connector_count(); connector++) {
        if (board_get_connector_onboard_expander(connector, false) != NO_ONBOARD_EXPANDER ||
            !(board_get_internal_connector_physical_phy_map(connector) & path.CtlrPhyMap))
            continue;
        if (board_get_internal_signal_group_count() <= board_get_internal_connector_count())
            return connector;

        // A wide connector serves two boxes.
        const bool in_first_group = u64{path.CtlrPhyMap} >> PHYS_PER_WIDE_CONNECTOR * connector & FIRST_GROUP_PHYS;
        return 2 * connector + !in_first_group;
    }
    return NO_CONNECTOR;
}

u32 box_on_onboard_connector(const pal_dev_path_info &path)
{
    for (u32 connector = 0; connector < board_get_internal_connector_count(); connector++) {
        const u32 onboard = board_get_connector_onboard_expander(connector, false);
        if (onboard != NO_ONBOARD_EXPANDER &&
            board_get_internal_connector_physical_phy_map(connector) & path.ParentPhyMap[0] &&
            (board_get_onboard_expander_config(onboard) & ONBOARD_EXPANDER_REPORTS_BAYS_BY_SES ||
             path.ParentDevIndex == PALMGR.OECfg.DevIndex))
            return connector;
    }
    return NO_CONNECTOR;
}

// By a backplane, or by a shelf that is there.
bool box_is_occupied(u32 box, u32 expander)
{
    for (u32 other = PALMGR.MgmtDevEndIndex; other <= PAL_TOP_MGMT_INDEX; other++)
        if (other != expander && is_present_expander(other) && pal_expander(other).BoxIndex == box)
            return true;
    return present_box(box);
}

// A box also belongs to an expander that has left and is expected back.
bool box_is_taken(u32 box, u32 expander)
{
    return box_is_occupied(box, expander) || std::ranges::any_of(PAL_FEI, [=](const pal_persistent_expander &record) {
               return (record.Flags & FEI_VALID) && record.BoxIndex == box;
           });
}

u8 next_new_box_index(u32 expander)
{
    while (PALMGR.NextBoxIndex < MAX_BOXES && box_is_taken(PALMGR.NextBoxIndex, expander))
        PALMGR.NextBoxIndex++;
    if (PALMGR.NextBoxIndex == MAX_BOXES)
        sob_error("Exceeded number of supported enclosures!!\n");
    if (pal_device(expander).Flags & DEV_FLAG_UNSUPPORTED_UPSTREAM)
        sob_alert("Unsupported upstream connection on Expander D%03u\n", expander);

    // All further boxes share the record that stands for an unknown one.
    return PALMGR.NextBoxIndex < MAX_BOXES ? PALMGR.NextBoxIndex++ : MAX_BOXES;
}

}  // namespace

u64 PAL_API_GenerateBoxID(const u8 *wwn, u16 phy_count)
{
    if (phy_count >= PAL_MAX_EXPANDER_PHYS)
        return 0;

    // From 16 phys on, an enclosure takes twice the addresses that one of its expanders needs.
    constexpr u16 LARGE_EXPANDER_PHYS = 16;
    const unsigned bits = std::bit_width(std::max<u32>(phy_count, 1)) + (phy_count >= LARGE_EXPANDER_PHYS);
    return load_be64(wwn) >> bits << bits;
}

u32 PAL_API_GetMirrorExpIndex(u32 expander)
{
    for (u32 index = PALMGR.MgmtDevEndIndex; index <= PAL_TOP_MGMT_INDEX; index++)
        if (mirrors(index, expander))
            return index;
    return PAL_NO_DEVICE;
}

bool PAL_API_IsDualDomain()
{
    for (u32 index = PALMGR.MgmtDevEndIndex; index <= PAL_TOP_MGMT_INDEX; index++) {
        if (!is_present_expander(index))
            continue;
        if (pal_device(index).PathsPresent > 1)
            return true;
        if (PAL_API_GetMirrorExpIndex(index) != PAL_NO_DEVICE &&
            !(pal_device(index).Flags & DEV_FLAG_SWITCH_EXPANDER) && belongs_to_a_box(index) && has_bays(index))
            return true;
    }
    return false;
}

void PAL_API_AssignPhyToIndex(u32 expander)
{
    assert_interrupts_off();
    PALExpInfo &info = pal_expander(expander);

    // An expander may be back before its removal has been handled, and the indexes with it been stored.
    const PALDeviceInfo &device = pal_device(expander);
    if (device.PersistPosBusy)
        info.BoxIndex = pal_expander(device.PersistentIndex).BoxIndex;
    const u32 mirror = device.PersistPosBusy ? device.PersistentIndex : PAL_API_GetMirrorExpIndex(expander);
    const bool has_mirror = mirror != PAL_NO_DEVICE;
    const pal_persistent_expander *record = take_persistent_record(expander, has_mirror);
    if (record && !has_mirror)
        info.BoxIndex = record->BoxIndex;
    if (!record && !has_mirror)
        skip_indexes_in_use();

    u32 bays = 0;
    for (u32 phy = 0; phy < pal_device(expander).NumPhys; phy++) {
        if (!leads_to_a_bay(info, phy))
            continue;
        if (has_mirror)
            info.PhyToIndex[phy] = pal_expander(mirror).PhyToIndex[phy];
        else if (record)
            info.PhyToIndex[phy] = record->PhyToIndex[record->Flags & FEI_DIRECT_PHYS_ONLY ? bays : phy];
        else
            info.PhyToIndex[phy] = next_new_index();
        bays++;
        if (info.PhyToIndex[phy] != PAL_ATTACHED_NOTHING)
            info.MappedPhyCount++;
    }
}

void PAL_API_ReleasePhyToIndex(u32 expander)
{
    assert_interrupts_off();
    auto &map = pal_expander(expander).PhyToIndex;

    // Only the highest can be handed out again: a shelf that came after this expander has those above its own.
    const auto is_last_and_unused = [&](u16 index) {
        return std::ranges::count(map, index) != 0 && !pal_device(index).DevPresStatus &&
               !is_promised_elsewhere(index, expander);
    };
    while (PALMGR.PersistentEntries > PALMGR.MaxDirectAttachDevices && is_last_and_unused(PALMGR.PersistentEntries - 1))
        PALMGR.PersistentEntries--;

    std::ranges::fill(map, PAL_ATTACHED_NOTHING);
    pal_expander(expander).MappedPhyCount = 0;
}

void PAL_API_AssignBoxIndex(u32 expander, bool search_all)
{
    PALDeviceInfo &device = pal_device(expander);
    const bool onboard_box = board_get_onboard_expander_config(0) & ONBOARD_EXPANDER_REPORTS_BAYS_BY_SES;
    if (device.Flags & DEV_FLAG_SWITCH_EXPANDER || (device.Flags & DEV_FLAG_ONBOARD_EXPANDER && !onboard_box))
        return;

    u8 &box_index = pal_expander(expander).BoxIndex;
    const u32 lowest = search_all ? PALMGR.MgmtDevEndIndex.get() : expander;
    for (u32 other = PAL_TOP_MGMT_INDEX + 1; other-- > lowest;) {
        if (shares_box(other, expander)) {
            box_index = pal_expander(other).BoxIndex;
            return;
        }
    }

    // A shelf that has been here before keeps its index, as its drives keep theirs.
    if (box_index < MAX_BOXES && !box_is_occupied(box_index, expander))
        return;

    const pal_dev_path_info &path = active_path(device);
    u32 box = NO_CONNECTOR;
    if (!device.External)
        box = !onboard_box && path.NumHops <= 1 ? box_on_controller_connector(path) : box_on_onboard_connector(path);
    box_index =
        box != NO_CONNECTOR && !box_is_taken(box, expander) ? static_cast<u8>(box) : next_new_box_index(expander);
}

pal_persistent_expander &PAL_API_NewPersistentExpInfo()
{
    assert_interrupts_off();
    pal_persistent_expander *record =
        std::ranges::find_if(PAL_FEI, [](const auto &candidate) { return !(candidate.Flags & FEI_VALID); });
    if (record == std::end(PAL_FEI))
        record = std::ranges::min_element(PAL_FEI, {}, &pal_persistent_expander::UpdateCntr);
    *record = {.UpdateCntr = PAL_FEI_UpdateCntr++, .Flags = FEI_VALID};
    return *record;
}

void PAL_API_SavePersistentExpInfo(u32 expander)
{
    interrupts_off lock;
    const u8 *wwn = pal_device(expander).Path[0].WWN;

    // An expander that was back before its removal had been handled has left its record unused.
    for (pal_persistent_expander &old : PAL_FEI)
        if (memcmp(old.WWN, wwn, PAL_WWN_BYTES) == 0)
            old.Flags &= ~FEI_VALID;

    pal_persistent_expander &record = PAL_API_NewPersistentExpInfo();
    const PALExpInfo &info = pal_expander(expander);
    std::copy_n(wwn, PAL_WWN_BYTES, record.WWN);
    std::ranges::copy(info.PhyToIndex, record.PhyToIndex);
    record.BoxIndex = info.BoxIndex;
}

}  // namespace tarvo
