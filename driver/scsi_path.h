// The road of the mid-layer's commands: each becomes a CISS command list, and its answer a SCSI result.
#pragma once
#include "driver/host_command.h"

namespace tarvo {

int tarvo_scsi_queue_command(scsi_cmnd *cmd, scsi_done_routine done);

// Any context. The firmware has returned a command of the pool.
void finish_scsi_command(host_command *command);

// The firmware has stopped: ends the slot's command, if it has one, with an error.
void fail_scsi_command(host_command *command, bool keep_record);

// The firmware still holds the command.
bool tarvo_cmd_waiting(ctlr_info *h, const scsi_cmnd *cmd);

// Parts the command from its slot, which stays taken until the firmware returns it. False when it has no slot.
bool tarvo_abandon_command(scsi_cmnd *cmd);

}  // namespace tarvo
