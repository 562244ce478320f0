// Finds a phy's connector element in the pages of the enclosure processor that hangs on the same expander.
#include "firmware/drives/encl/ses/connector_status.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/encl/ses/ses_pages.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u8 SES_CONDITION_MASK = 0x4F;
constexpr u8 SES_DISABLED_AND_CRITICAL = 0x42;

constexpr u32 LONGEST_PAGE_BYTES = 4095;

fetched_page read_ses_page(u8 page, const char *name, u32 processor, u8 phy)
{
    u32 length;
    if (status_failed(ses_page_length(page, processor, &length)))
        return {};
    if (length + sizeof(page_header) > LONGEST_PAGE_BYTES) {
        sob_alert("check_expander_phy_status: Invalid %s page length: %d, devIndex: %d, phy: %d\n", name, length,
                  processor, phy);
        return {};
    }
    return ses_received_diags_page(page, processor, length + u32{sizeof(page_header)});
}

// PAL_NO_DEVICE also when the phy is vacant.
u32 processor_to_ask(u32 expander, u8 phy)
{
    interrupts_off lock;
    const PALDeviceInfo &device = pal_device(expander);
    if (phy >= PAL_MAX_EXPANDER_PHYS || pal_expander(expander).PhyRouteAttr[phy] == ROUTE_VACANT)
        return PAL_NO_DEVICE;

    for (unsigned each = 0; each < device.NumPhys; each++)
        if (const u16 attached = device.PhytoIndex[each];
            attached < PAL_MAX_DEVICES && pal_device(attached).DeviceType == PAL_DEV_SES)
            return attached;
    return PAL_NO_DEVICE;
}

}  // namespace

void check_expander_phy_status(u32 expander, u8 phy)
{
    const u32 processor = processor_to_ask(expander, phy);
    if (processor > PAL_TOP_MGMT_INDEX)
        return;

    const fetched_page configuration = read_ses_page(SES_PAGE_CONFIGURATION, "config", processor, phy);
    const ses_types types(configuration.page());
    const std::optional<ses_type> connectors = types.find(SES_SAS_CONNECTOR);
    if (!connectors || phy >= connectors->count)
        return;

    const fetched_page status = read_ses_page(SES_PAGE_STATUS, "status", processor, phy);
    if (status.size >= types.page_bytes())
        ses_connector_status(expander, phy, elements_of(status.page(), *connectors)[1u + phy]);
}

void ses_connector_status(u32 expander, u8 phy, ses_element element)
{
    if ((element.byte[0] & SES_CONDITION_MASK) != SES_DISABLED_AND_CRITICAL)
        return;

    PALDeviceInfo &device = pal_device(expander);
    const u8 connector = active_path(device).connector_number;
    be16 port;
    board_connector_name_to_qv_format(&port, device.Flags & DEV_FLAG_SWITCH_EXPANDER
                                                 ? board_get_connector_name(connector, device.External)
                                                 : get_switch_connector_name(expander, connector));
    _log_event(EVENT_EXPANDER_PHY_DISABLED, drive_params[expander].box_index, expander, phy,
               get_box_number_for_device(expander, PAL_ACTIVE_PATH), port);
}

}  // namespace tarvo
