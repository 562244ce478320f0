// Stand-in: there are no diagnostics, and their command is refused as unknown.
#include "firmware/commands/diags/diagnostics.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

handler_result diag_main(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

void process_diag_tests() {}

bool diag_data_retention_testing()
{
    return false;
}

void check_for_data_retention_testing() {}

bool diag_data_retention_discarded()
{
    return false;
}

bool diag_cache_memory_testing()
{
    return false;
}

}  // namespace tarvo
