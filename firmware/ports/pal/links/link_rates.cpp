// Copies the rate of a phy into the records of the controller and of the device at its other end.
#include "firmware/ports/pal/links/link_rates.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/pal_root.h"

namespace tarvo {

namespace {

void update_rate_from_path(PALDeviceInfo &device, const pal_dev_path_info &path)
{
    if (!path.DevPhyMap.has(0) && !path.DevPhyMap.has(1))
        return;
    shared<u8> &rate = device.NegLinkRate[path.DevPhyMap.has(0) ? 0 : 1];

    if (is_behind_expander(path)) {
        const PALDeviceInfo &parent = pal_device(path.ParentDevIndex);
        if (const u8 phy = lowest_parent_phy(path); phy < parent.NumPhys)
            rate = parent.NegLinkRate[phy].get();
        return;
    }
    for (unsigned number = 0; number < board_get_number_of_phys(); number++) {
        const u32 phy = board_logical_to_physical_phy(number);
        if (phy < PAL_MAX_CTLR_PHYS && (path.CtlrPhyMap >> phy & 1)) {
            rate = PALMGR.PhyNegLinkRate[phy].get();
            return;
        }
    }
}

}  // namespace

void PAL_API_UpdateAdapterPhyStatus(u8 root_index, const pal_phy_status *status)
{
    const unsigned phy = PAL_MAX_CTLR_PHYS * root_index + status->phy;
    if (root_index >= PALMGR.PALRootCount || phy >= count_of(PALMGR.PhyNegLinkRate))
        return;

    PALMGR.PhyNegLinkRate[phy] = status->link_rate;
    if (link_is_up(status->link_rate)) {
        PALMGR.CtlrPhyActiveMap |= 1u << phy;
        PALRoot[root_index].PhyStsChgdMap |= 1u << phy;
    } else {
        PALMGR.CtlrPhyActiveMap &= ~(1u << phy);
    }
    PAL_API_UpdateEndDevLinkRate(phy);
}

void PAL_API_UpdateEndDevLinkRate(u32 index)
{
    PALDeviceInfo &device = pal_device(index);
    if (!is_sas_or_sata(device) && device.DeviceType != PAL_DEV_SES)
        return;

    for (unsigned path = 0; path < PAL_MAX_PATHS; path++)
        if (path_is_present(device, path))
            update_rate_from_path(device, device.Path[path]);
}

}  // namespace tarvo
