// Switching the controller's phys, and the bandwidth that their rates add up to.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

struct pal_phy_setting;

extern shared<u8> phy_changes_allowed;

constexpr pal_status PHY_REQUEST_PENDING = PAL_BUSY;

// All the board's phys, by their physical numbers.
u32 board_phy_map();

// Task context. 0 when the port driver has been asked; it answers for each phy with PAL_API_SetAdapterPhyState.
pal_status PAL_API_SetAdapterPhy(u8 root_index, const pal_phy_setting *setting);
void PAL_API_SetAdapterPhyState(u8 root_index, u8 phy, u8 state);  // nothing calls it

// Task context. PAL_FAILURE when root 0 has not answered within ten seconds.
pal_status PAL_API_WaitForPhyChangesToComplete();

pal_status PAL_API_DisableCtrlPhys(u8 root_index);  // nothing calls it

// Task context. Turns a physical phy on and waits for it; 0 when done.
pal_status enable_sas_phy(unsigned phy);

// Of a link-rate code.
u32 calc_sas_phy_speed_mbps(u8 rate);
const char *phy_rate_ascii(u8 rate);

// In MB/s over all phys: at the board's best rate, at the negotiated rates, and what is left of that for data.
u32 phy_bandwidth_upperbound_mbps();  // nothing calls it
u32 phy_bandwidth_get_max_MBs();
u32 phy_bandwidth_get_MBs();
void phy_bandwidth_show();

// The rate of an expander's link to its parent; 0, after a message, when there is none.
u8 phy_rate_get_max_upstream_for_expander(u16 expander);

// The board's best until another has been set.
u8 phy_max_allowed_rate(u32 phy);

bool phy_rates_are_under_limit(u8 rate);  // nothing that runs calls it
bool phy_rates_are_not_max();             // nothing calls it
bool phy_rates_throttled();
bool phy_rates_throttled_possible();  // nothing calls it

// Returns the board's number of phys.
unsigned set_SAS_max_allowed_link_rate(u32 phy_map, u8 rate);  // nothing calls it

void set_phy_change_status(u8 allowed);

// The chipset's ports can be neither switched nor slowed, so these have nothing to do.
inline int disable_all_SAS_phys()
{
    return 0;
}
inline int set_SAS_phy_rates(u8 /*rate*/, bool /*external*/, bool /*internal*/)
{
    return 0;
}
inline int set_SAS_phy_rates_min()
{
    return 0;
}
inline int set_SAS_phy_rates_max()
{
    return 0;
}
inline void disable_unused_internal_SAS_phys() {}
inline void phy_map_save(u32 /*turn_on*/, u32 /*turn_off*/) {}
inline void phy_map_restore() {}

}  // namespace tarvo
