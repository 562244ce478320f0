// Enclosures that are managed through an enclosure processor. Task context.
#pragma once
#include "firmware/drives/hooks.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

struct sub_component_info_message;

// Both return the internal command's status: above 3 is a failure.
[[nodiscard]] request_status ses_page_length(u8 page, u32 device, u32 *length);
[[nodiscard]] request_status ses_received_diags_page(u8 page, u32 device, void *buffer, u32 length);

// `change` is an enclosure_change.
void ses_handle_sep_enclosure_hotplug(u32 device, u32 change);

// Learns the connector and the bay behind each phy of an expander.
void GetExpanderDiscoverParams(u32 expander);

// Adds the firmware versions of the enclosure's parts to a list of sub-component messages.
void ses_get_psoc_firmware_versions(u32 device, sub_component_info_message **list);

void ses_check_status_page();
void ses_send_drive_temp_data();

void Send_Timestamp_to_Enclosure(u32 box);
void Send_Timestamp_to_All_Enclosures();
void send_timestamp_to_all_enclosures_every_24hr(u32 now_ticks);

}  // namespace tarvo
