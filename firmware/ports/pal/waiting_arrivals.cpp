/*
 * Keeps descriptions of arrived devices in a fixed array, in order of arrival, and posts them
 * again as arrival events once no present device is marked as removed. keep_for_later adds an
 * entry; the forget functions take out one or all. A device whose parent expander waits has to
 * wait too, which keeps parents ahead of their children. The array and its count are shared, so
 * callers must have interrupts off.
 */
#include "firmware/ports/pal/waiting_arrivals.h"

#include <algorithm>

#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

// As many as the table holds, each with two paths.
pal_dev_base_info waiting[2 * MAX_DRIVES];
unsigned waiting_count;

pal_dev_base_info *find_waiting(u8 root_index, pal_handle handle)
{
    assert_interrupts_off();
    pal_dev_base_info *end = waiting + waiting_count;
    pal_dev_base_info *found = std::find_if(waiting, end, [&](const pal_dev_base_info &each) {
        return each.Handle == handle && each.PALRootPtr->RootIndex == root_index;
    });
    return found == end ? nullptr : found;
}

void take_out(pal_dev_base_info *gone)
{
    // Closes the gap by moving the later entries down one place, which keeps their order. Pointers
    // from find_waiting are stale afterwards.
    std::copy(gone + 1, waiting + waiting_count, gone);
    waiting_count--;
}

bool something_is_leaving()
{
    return std::any_of(PALMGR.data, PALMGR.data + PAL_MAX_DEVICES, [](const PALDeviceInfo &device) {
        return device.DevPresStatus && device.DevState & DEV_REMOVED;
    });
}

}  // namespace

bool keep_for_later(const pal_dev_base_info &description)
{
    assert_interrupts_off();
    const bool parent_waits = find_waiting(description.PALRootPtr->RootIndex, description.ParentHandle);
    if (waiting_count == count_of(waiting) || !(parent_waits || something_is_leaving()))
        return false;
    waiting[waiting_count++] = description;
    return true;
}

bool is_waiting_for_room(u8 root_index, pal_handle handle)
{
    return find_waiting(root_index, handle) != nullptr;
}

void forget_waiting_device(u8 root_index, pal_handle handle)
{
    if (pal_dev_base_info *gone = find_waiting(root_index, handle))
        take_out(gone);
}

void forget_waiting_devices()
{
    assert_interrupts_off();
    waiting_count = 0;
}

void update_waiting_expander(u8 root_index, pal_handle handle, const pal_phy_status &status)
{
    pal_dev_base_info *expander = find_waiting(root_index, handle);
    // A phy number beyond the arrays or a failed query changes nothing.
    if (!expander || status.phy >= PAL_MAX_EXPANDER_PHYS || status.function_result != PHY_RESULT_ACCEPTED)
        return;
    expander->NegLinkRate[status.phy] = status.link_rate;
    expander->PhyRouteAttr[status.phy] = status.route_attribute;
}

void post_waiting_arrivals()
{
    if (something_is_leaving())
        return;
    // The number of rounds is fixed at the start, so a device that is put back while this runs
    // isn't posted again and again. The second test ends the loop if the list is emptied
    // meanwhile.
    for (unsigned left = waiting_count; left != 0 && waiting_count != 0; left--) {
        pal_dev_base_info description = waiting[0];
        take_out(waiting);
        pal_evt event = {};
        event.Type = PAL_EVT_ARRIVAL;
        event.RootIndex = description.PALRootPtr->RootIndex;
        event.Handle = description.Handle;
        event.DevBaseInfo = &description;
        PAL_MGR_SetEvent(&event);
    }
}

}  // namespace tarvo
