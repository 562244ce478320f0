// Stand-in: no fault is ever injected, and the commands that ask for one are refused as unknown.
#include "firmware/volumes/raid/recovery/fault_injection.h"

#include "firmware/commands/bmic/maintenance/fault_commands.h"
#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

inject_faults_buffer fault_injection_buffer;
shared<u8> fault_injection_enabled;
shared<u8> call_inject_fault_task;
shared<u16> fault_injection_drives[2];

void fault_injection_tick() {}
void inject_fault_from_bkgnd_task() {}

handler_result bmic_inject_faults(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_mark_bad_sector(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
