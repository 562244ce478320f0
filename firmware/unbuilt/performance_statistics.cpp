// The statistics can't be started yet, so nothing is counted.
#include "firmware/records/performance_statistics.h"

#include "firmware/bkgnd/health/performance_sampling.h"
#include "firmware/commands/bmic/maintenance/statistics_commands.h"
#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

pms_counters pms_record;
shared<u32> pms_latency_wraps;

void pms_count_logicals(const logical_request *) {}
void pms_calculate_cmdlist_latency(const host_part *) {}
void pms_calculate_logical_latency(const logical_request *) {}
void pms_calculate_physical_latency(const preq_struct *) {}
void pms_timer_tick() {}
void pms_update_vol_flags() {}

handler_result bmic_pms_start(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_pms_read_record(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_pms_stop(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
