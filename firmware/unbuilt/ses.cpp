// Stand-in: enclosure processors. Their pages can be read, but none is managed.
#include "firmware/drives/encl/ses.h"

#include "firmware/drives/drive/drive_commands.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/runtime/resource/buffers.h"

namespace tarvo {

request_status ses_page_length(u8 page, u32 device, u32 *length)
{
    const owned_buffer header = SHRAM_buffer(sizeof(page_header));
    const request_status status = ses_received_diags_page(page, device, header, sizeof(page_header));
    *length = header.as<page_header>().length;
    return status;
}

request_status ses_received_diags_page(u8 page, u32 device, void *buffer, u32 length)
{
    return drive_commands(device, get_thread_logical(), buffer).fetch(op::diagnostic_page(page), length);
}

void ses_handle_sep_enclosure_hotplug(u32 device, u32 change) {}

void ses_update_enclosure_drive_presentmap(u32 drive, u32 change) {}

void GetExpanderDiscoverParams(u32 expander) {}

void ses_get_psoc_firmware_versions(u32 device, sub_component_info_message **list) {}

void ses_check_status_page() {}

void ses_send_drive_temp_data() {}

void Send_Timestamp_to_Enclosure(u32 box) {}

void Send_Timestamp_to_All_Enclosures() {}

void send_timestamp_to_all_enclosures_every_24hr(u32 now_ticks) {}

}  // namespace tarvo
