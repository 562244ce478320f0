// Finds a phy's connector element in the pages of the enclosure processor that hangs on the same expander.
#include "firmware/drives/encl/connector_status.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/encl/ses.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u8 SES_PAGE_CONFIGURATION = 1;
constexpr u8 SES_PAGE_STATUS = 2;
constexpr u8 SES_ELEMENT_SAS_CONNECTOR = 0x19;
constexpr unsigned SES_ELEMENT_BYTES = 4;
constexpr unsigned SES_FIRST_ELEMENT = 12;  // in the status page, behind the first type's overall element
constexpr u8 SES_CONDITION_MASK = 0x4F;
constexpr u8 SES_DISABLED_AND_CRITICAL = 0x42;
constexpr unsigned NO_ELEMENT = ~0u;

struct ses_configuration_head {
    page_header header;
    u8 generation[4];
    u8 processes;
    u8 subenclosure;
    u8 type_count;
    u8 descriptor_length;
};

struct ses_type_header {
    u8 element_type;
    u8 element_count;
    u8 subenclosure;
    u8 text_length;
};

// Reads the page into the hot-plug buffer and returns its size, or 0.
u32 read_ses_page(u8 page, const char *name, u32 processor, u8 phy)
{
    u32 length;
    if (status_failed(ses_page_length(page, processor, &length)))
        return 0;

    const u32 bytes = length + sizeof(page_header);
    if (bytes >= HOT_PLUG_BUFFER_SECTORS * BLOCK_BYTES) {
        sob_alert("check_expander_phy_status: Invalid %s page length: %d, devIndex: %d, phy: %d\n", name, length,
                  processor, phy);
        return 0;
    }
    return status_failed(ses_received_diags_page(page, processor, hot_plug_buffer, bytes)) ? 0 : bytes;
}

// How many elements come before those of the connectors.
unsigned connector_element_offset(const u8 *page, u32 bytes)
{
    const auto &head = *reinterpret_cast<const ses_configuration_head *>(page);
    unsigned at = sizeof(head) + head.descriptor_length;
    unsigned elements = 0;

    for (unsigned i = 0; i < head.type_count && at + sizeof(ses_type_header) <= bytes; i++) {
        const auto &type = *reinterpret_cast<const ses_type_header *>(page + at);
        if (type.element_type == SES_ELEMENT_SAS_CONNECTOR)
            return elements;
        elements += type.element_count + 1;
        at += sizeof(type);
    }
    return NO_ELEMENT;
}

unsigned status_byte_of(unsigned element)
{
    return SES_FIRST_ELEMENT + SES_ELEMENT_BYTES * element;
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

    const u32 configuration_bytes = read_ses_page(SES_PAGE_CONFIGURATION, "config", processor, phy);
    const unsigned offset = connector_element_offset(hot_plug_buffer, configuration_bytes);
    if (offset != NO_ELEMENT && status_byte_of(offset + phy) < read_ses_page(SES_PAGE_STATUS, "status", processor, phy))
        ses_connector_status(expander, phy, hot_plug_buffer, offset);
}

void ses_connector_status(u32 expander, u8 phy, const u8 *status_page, unsigned element_offset)
{
    if ((status_page[status_byte_of(element_offset + phy)] & SES_CONDITION_MASK) != SES_DISABLED_AND_CRITICAL)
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
