// Vendor commands to an enclosure processor, which passes most of them on to a microcontroller in its shelf.
#pragma once
#include "firmware/base/wire.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

struct sep_relay_cdb {
    u8 opcode;  // SCSI_BMIC_DATA_IN, or SCSI_BMIC_DATA_OUT also for a command without data
    u8 reserved_1;
    u8 target;  // a bay, or the number of a microcontroller
    u8 offset;
    u8 value;
    u8 reserved_5;
    u8 command;
    be16 length;
    u8 control;
};
static_assert(sizeof(sep_relay_cdb) == 10);

// The arguments make no command.
constexpr request_status STATUS_NOT_A_COMMAND{0xFF};

// For a task that may wait for drives; gives up the global lock meanwhile. The CDB goes out as it is, but for the bytes
// beyond the 16th. The buffer may lie anywhere.
[[nodiscard]] request_status send_command_to_expander(u32 device, const void *cdb, u32 cdb_length, void *buffer,
                                                      u32 length);

[[nodiscard]] inline bool relay_succeeds(u32 sep, const sep_relay_cdb &cdb, void *buffer = nullptr, u32 length = 0)
{
    return status_succeeded(send_command_to_expander(sep, &cdb, sizeof cdb, buffer, length));
}

// Whether the box is a shelf whose active enclosure processor offers the SEP_FEATURE_.
bool shelf_offers(u32 box, u8 feature);

}  // namespace tarvo
