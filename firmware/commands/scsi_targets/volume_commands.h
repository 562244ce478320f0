// The target's answers that depend on the state of a volume.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/volume_codes.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// Fails a request for a volume that can't do I/O, with the sense data that tells a host why.
void build_volume_state_specific_sense_data(logical_request *lreq, volume_state_code volume_state);

enum class [[nodiscard]] attention_result{
    execute_command,
    answered,  // with sense data, in place of being executed
};

attention_result ProcessPendingUAcondition(logical_request *lreq);

// Rows of the command table.
handler_result scsi_TestUnitReady(logical_request *lreq);
handler_result scsi_StartUnit(logical_request *lreq);
handler_result scsi_SynchronizeCache(logical_request *lreq);
handler_result scsi_ReserveUnit(logical_request *lreq);
handler_result scsi_ReleaseUnit(logical_request *lreq);

// Parse task. Has the drives of the request's volume flush their own caches.
handler_result synchronize_members(logical_request *lreq);

}  // namespace tarvo
