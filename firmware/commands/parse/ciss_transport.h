// The CISS transport: the queue that the host's commands wait in, their completion, and the configuration table.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/commands/hooks.h"
#include "firmware/protocol/ciss.h"
#include "firmware/records/requests/host_command.h"
#include "firmware/records/requests/host_transport.h"

namespace tarvo {

constexpr unsigned MAX_COMMAND_LISTS = 1025;

extern const pcie_transport_api_tbl ciss_transport_api;
extern ciss_cfg_tbl *HAL_cfg_table;

// What the configuration table asks for.
extern shared<u8> PerformantMode;
extern shared<u8> TimeoutScaleMode;
extern shared<u8> unmask_on_chip_sep;

extern shared<u8> verbose_VXEER_output;

// Makes a host_transport_type the active transport. Returns 0, or 1 after saying why not.
transport_status host_transport_initialize(host_transport_type type);

// Inbound lock held. Queues the record, and wakes whoever takes it.
void HAL_CO_CISS_NewCommand(listbuff *record);

// Task context, when the firmware can serve no further command. Those that wait for the Parse task, and all later ones,
// go back with CMD_CONNECTION_LOST, and a tool that waits for an event gets one.
void ciss_close_intake();

// Any context. Hands the command back as it is.
void HAL_CO_CISS_ReturnCompletion(CommandList_struct *command);

// Returns the staged error information, frees the record and calls the host's completion.
void HAL_API_CISS_ReturnCompletion(listbuff *record);

// Completes a command that the parser has refused or answered.
void handle_invalid_ciss_request(host_part *host);

// Turns the record's error-data flags into a command status, unless a handler has staged one.
void update_ciss_req_error_data(host_part *host);

// Stages which field of the command list is at fault, and prints an alert when there is a text.
void BuildInvalidCISSCmdInfo(const char *text, listbuff *record, u8 offset, u8 width, u32 value);

// Derives the switches above from the configuration table.
void HAL_CO_CISS_ConfigTableUpdate();

// These write into the table, under the inbound lock. A name that it has already stays.
void ciss_show_sampling(u32 state, u32 interval_code);
void ciss_show_server_name(const u8 (&name)[CISS_SERVER_NAME_BYTES]);

}  // namespace tarvo
