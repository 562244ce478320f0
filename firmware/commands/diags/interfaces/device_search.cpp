/*
 * Walks the device table by index and tests each entry against a filter word, whose low byte is a
 * device type and whose other bits narrow the choice.
 */
#include "firmware/commands/diags/interfaces/device_search.h"

#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

bool is_onboard(u32 index)
{
    // An expander is judged by its own flag, and another device by that of its first path's
    // parent. A parent index outside the table counts as not onboard.
    const u32 expander = is_expander(pal_device(index)) ? index : pal_device(index).Path[0].ParentDevIndex.get();
    return expander < MAX_DRIVES && pal_device(expander).Flags.has(DEV_FLAG_ONBOARD_EXPANDER);
}

bool passes(u32 index, u16 filter)
{
    if (filter & FILTER_SHELF) {
        const box_record *shelf = GetEnclosureData(index);
        return shelf && (!(filter & FILTER_PRESENT) || shelf->active_io_module < MAX_IO_MODULES);
    }

    const PALDeviceInfo &device = pal_device(index);
    const u8 type = static_cast<u8>(filter);
    // Either bit makes the type byte binding, and the present and disk bits go unread. With both
    // bits set, each device of the type passes.
    if (filter & (FILTER_ONBOARD | FILTER_NOT_ONBOARD))
        return device.DeviceType == type && filter & (is_onboard(index) ? FILTER_ONBOARD : FILTER_NOT_ONBOARD);

    return (type == FILTER_ANY_TYPE || device.DeviceType == type) &&
           (!(filter & FILTER_PRESENT) || device.DevPresStatus) &&
           (!(filter & FILTER_DISK) || drive_params[index].drive_present) &&
           (!(filter & FILTER_NON_DISK) || drive_params[index].non_disk_device_present);
}

}  // namespace

u16 FindNextDevice(u16 previous, u16 filter)
{
    // The lock covers one call, so the table may change between two steps of a search. The sum is
    // cut to 16 bits: 0xFFFF starts at index 0.
    interrupts_off lock;
    for (u16 index = static_cast<u16>(previous + 1); index < MAX_DRIVES; index++)
        if (passes(index, filter))
            return index;
    return DIAG_NO_DEVICE;
}

box_record *GetEnclosureData(u32 device)
{
    if (pal_device(device).DeviceType != PAL_DEV_SES)
        return nullptr;
    box_record *box = present_box(drive_params[device].box_index);
    return box && box->protocol == BOX_SES ? box : nullptr;
}

}  // namespace tarvo
