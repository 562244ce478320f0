// What an expander reports about itself: links that change, and the mode in which it reconfigures itself (RF mode).
#include "firmware/ports/pal/links/expander_events.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/ports/pal/io_freeze.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/ports/pal/waiting_arrivals.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// The phy number indexes the tables unchecked. PAL_API_UpdateExpanderPhyStatus() has compared it
// with NumPhys before this is reached.
void record_connector(u32 expander, const pal_phy_status &status)
{
    constexpr u8 NO_PHYSICAL_LINK = 0xFF;
    PALExpInfo &info = pal_expander(expander);
    pal_connector_info &connector = info.PhyConnInfo[status.phy];
    connector.type = status.connector_type;
    connector.element_index = status.connector_element_index;

    // A switch expander's connector gets a name as well, and its physical link is taken as
    // reported, NO_PHYSICAL_LINK included.
    if (pal_device(expander).Flags & DEV_FLAG_SWITCH_EXPANDER) {
        board_convert_qv_connector_format(info.PhyConnName[status.phy], status.connector_name);
        connector.physical_link = status.connector_physical_link;
    } else if (!is_SES_end_device_connector(status.connector_type)) {
        // Only connectors of end devices keep a physical link number. For those, a report of
        // NO_PHYSICAL_LINK leaves the earlier number standing.
        connector.physical_link = 0;
    } else if (status.connector_physical_link != NO_PHYSICAL_LINK) {
        connector.physical_link = status.connector_physical_link;
    }
}

// A child may be linked over several phys, so the loss of one needn't cut it off. The new rate
// must already be stored, or the phy that has just dropped would still count.
bool still_linked(const PALDeviceInfo &expander, u32 child)
{
    for (u32 phy = 0; phy < expander.NumPhys; phy++)
        if (expander.PhytoIndex[phy] == child && link_is_up(expander.NegLinkRate[phy]))
            return true;
    return false;
}

// A drive whose link has dropped may be back in a moment, so its I/O waits rather than fails.
void follow_child_link(const PALDeviceInfo &expander, u8 phy, bool up)
{
    // A phy that leads to no known device holds an index outside the table.
    const u32 index = expander.PhytoIndex[phy];
    if (index >= PAL_MAX_DEVICES)
        return;

    PALDeviceInfo &child = pal_device(index);
    const pal_dev_path_info &path = active_path(child);
    if (up) {
        // Withdraws this one reason only. PAL_API_DeviceForceIoUnfreeze() would also clear freezes
        // that have nothing to do with the link.
        child.ExtdDevState &= ~FREEZE_LINK_DOWN;
        PAL_API_CompleteDeviceTaskMgmt(path.RootIndex, path.Handle, TM_UNFREEZE);
    } else if (!is_management_device(child) && !still_linked(expander, index)) {
        // Expanders and enclosure processors aren't held back, nor is a drive that still has
        // another live phy on this expander.
        PAL_API_DeviceForceIoFreeze(path.RootIndex, path.Handle, FREEZE_LINK_DOWN);
    }
}

void update_phy(u32 index, const pal_phy_status &status)
{
    PALDeviceInfo &expander = pal_device(index);
    const u8 phy = status.phy;
    // Stored ahead of the early return below, as the routing and the connector can change while
    // the link stays as it was.
    pal_expander(index).PhyRouteAttr[phy] = status.route_attribute;
    record_connector(index, status);

    // Swaps in the new rate first, because still_linked() reads it from the table further down.
    const u8 old_rate = expander.NegLinkRate[phy].exchange(status.link_rate);
    const bool up = link_is_up(status.link_rate);
    const bool leads_to_expander = status.route_attribute & (ROUTE_SUBTRACTIVE | ROUTE_TABLE);
    // Compares up with down, not the rates themselves. A shift from 12G to 6G is no link event: it
    // is stored, and logged only where the phy leads to another expander.
    if (up == link_is_up(old_rate)) {
        if (up && leads_to_expander && old_rate != status.link_rate)
            sob_alert("D%03u phy %02u speed shift. prev=0x%X, new=0x%X\n", index, phy, old_rate, status.link_rate);
        return;
    }

    // Collects phys that have come up. One that goes down leaves the map as it is.
    if (up)
        pal_expander(index).ChangedPhyMap.set(phy);
    follow_child_link(expander, phy, up);
    // Changes on phys to end devices are handled above and raise no event. Those between expanders
    // go on to the event queue.
    if (leads_to_expander)
        PAL_API_ForwardPhyEvent(index, phy, up ? PHY_EVENT_LINK_UP : PHY_EVENT_LINK_DOWN);
}

// The old route is read before it is overwritten. An event goes out only if the link was up and
// the phy wasn't vacant already, so repeated reports of a vacant phy stay silent.
void vacate_phy(u32 index, u8 phy)
{
    u8 &route = pal_expander(index).PhyRouteAttr[phy];
    const bool was_vacant = route == ROUTE_VACANT;
    route = ROUTE_VACANT;
    if (link_is_up(pal_device(index).NegLinkRate[phy].exchange(LINK_RATE_UNKNOWN)) && !was_vacant)
        PAL_API_ForwardPhyEvent(index, phy, PHY_EVENT_LINK_DOWN);
}

}  // namespace

// A mode without the entering bit is taken as the end of RF mode. The devices are found by the
// event's root and handle; `expander` serves only the messages.
void PAL_API_BroadcastExpander(const pal_evt *event, u32 expander)
{
    interrupts_off lock;
    if (event->EventSpecific.broadcast.mode & BROADCAST_ENTERS_RF_MODE) {
        UART_Print(0, "D%03u entering RF mode - halting IO\n", expander);
        PAL_API_ExpanderForceIoFreeze(event->RootIndex, event->Handle, FREEZE_RF_MODE);
    } else {
        UART_Print(0, "D%03u exiting RF mode - resuming IO\n", expander);
        PAL_API_ExpanderForceIoUnFreeze(event->RootIndex, event->Handle);
    }
}

void PAL_API_UpdateExpanderPhyStatus(u8 root_index, pal_handle handle, const pal_phy_status *status)
{
    interrupts_off lock;
    // Comes before the lookup, so that the report gets there even when the handle has no entry in
    // the table and the rest is skipped.
    update_waiting_expander(root_index, handle, *status);
    const u32 index = PAL_API_DevHandleToIndex(handle, root_index);
    // Guards every table access below: the index must lie within the table and name an expander,
    // and the phy must be one it has.
    if (index > PAL_TOP_MGMT_INDEX || !is_expander(pal_device(index)) || status->phy >= pal_device(index).NumPhys)
        return;

    // A report with any other result changes nothing in the expander's entry.
    if (status->function_result == PHY_RESULT_ACCEPTED)
        update_phy(index, *status);
    else if (status->function_result == PHY_RESULT_VACANT)
        vacate_phy(index, status->phy);
}

// Only queues the event. The callers hold the global lock, so the work that follows from a link
// change is left to whoever takes the event up.
void PAL_API_ForwardPhyEvent(u32 index, u8 phy, u16 code)
{
    pal_evt event = pal_event_for_device(PAL_EVT_PHY, index);
    event.EventSpecific.phy = {phy, code};
    PAL_MGR_SetEvent(&event);
}

}  // namespace tarvo
