// All that the floors below may tell the board, or ask of it.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct event_notify_record;

// ---- A lock-up tells the board, which remembers it for the next start.

// Logs the code in the NVRAMs and shows it on the LEDs.
void board_record_lockup(u32 code);

// ---- The console asks the serial port for keys. These boards have none, so no key is ever hit.

int HAL_API_UART_KBHit();
int HAL_API_UART_GetChar();

// ---- The event log asks which events the host wants, and how to name the connector or cable of an event.

// The SSP-initiator flag is set, and every connector is in HBA mode now.
bool is_ssp_initiator_mode();

u8 board_get_external_connector_count();
u32 board_get_external_connector_logical_phy_map(u32 connector);
const char *board_get_connector_name(u32 connector, bool external);

// The host knows connector "P1I" as the two characters "1I", and no connector (null) as "??".
void board_connector_name_to_qv_format(void *two_characters, const char *name);

bool board_reports_switch_connector_instead_of_board_connector();
bool board_reports_switch_group_instead_of_box_on_port();

// Writes the details and the text of a cable event.
void mancab_fill_async_event_info(event_notify_record *event, u32 detail, u32 connector);

}  // namespace tarvo
