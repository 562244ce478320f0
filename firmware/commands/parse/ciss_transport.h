// The CISS transport: the queue that the host's commands wait in, their completion, and the configuration table.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/protocol/ciss.h"
#include "firmware/records/requests/host_transport.h"

namespace tarvo {

constexpr unsigned MAX_COMMAND_LISTS = 1025;

// The status bits of the finished logical request, and one for a command that never became a request.
enum ciss_error_data_bits : u8 {
    ERROR_DATA_PARSE_REFUSED = 0x01,
    ERROR_DATA_REMARK = 0x02,
    ERROR_DATA_MEDIUM_ERROR = 0x04,
    ERROR_DATA_BAD_REQUEST = 0x10,
    ERROR_DATA_INVALID_REQUEST = 0x20,
};

// The firmware's record of one host command.
struct alignas(32) listbuff {
    CommandList_struct *command;
    ErrorInfo error_info;  // staged here, and copied to the host at completion
    u64 host_address;      // of the command list
    u8 error_data_flags;
    bool answered_by_parser;  // it made no request, yet did not refuse the command
    listbuff *next;           // in the inbound list
};

extern const pcie_transport_api_tbl ciss_transport_api;
extern ciss_cfg_tbl *HAL_cfg_table;
extern u32 listbuff_pool_index;  // free records; under the inbound lock

// What the configuration table asks for.
extern shared<u8> PerformantMode;
extern shared<u8> TimeoutScaleMode;
extern shared<u8> VXEER_enabled;
extern shared<u8> unmask_on_chip_sep;

extern shared<u8> verbose_VXEER_output;

// The host's entry. Any context; never sleeps.
void CISS_NewCommand(CommandList_struct *command);

// Inbound lock held. Queues the record for the Parse task.
void HAL_CO_CISS_NewCommand(listbuff *record);

// Task context, when the firmware can serve no further command. Those that wait for the Parse task, and all later ones,
// go back with CMD_CONNECTION_LOST.
void ciss_close_intake();

// Any context. Hands the command back as it is.
void HAL_CO_CISS_ReturnCompletion(CommandList_struct *command);

// Returns the staged error information, frees the record and calls the host's completion.
void HAL_API_CISS_ReturnCompletion(listbuff *record);

// Parse task. Completes a command that the parser has refused or answered.
void handle_invalid_ciss_request(host_part *host);

// Turns the record's error-data flags into a command status, unless a handler has staged one.
void update_ciss_req_error_data(host_part *host);

// Stages which field of the command list is at fault, and prints an alert when there is a text.
void BuildInvalidCISSCmdInfo(const char *text, listbuff *record, u8 offset, u8 width, u32 value);

// Stages the detail of a failed drive request for the host command behind the logical request.
void Update_VXEER_ErrorInfo(const preq_struct *preq, logical_request *lreq);

// Derives the switches above from the configuration table.
void HAL_CO_CISS_ConfigTableUpdate();

// Copies at most `length` bytes of the table.
void get_ciss_config_table(void *destination, size_t length);

}  // namespace tarvo
