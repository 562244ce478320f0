// The I/O path's way to the host, whatever the interface between them.
#include "firmware/records/requests/host_transport.h"

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/parse_task.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

int host_transport_initialize(u32 type)
{
    if (IoPathVars.transport.type != HOST_TRANSPORT_NONE) {
        sob_error("Cannot initialize new transport %u because current transport %u is still active\n", type,
                  IoPathVars.transport.type);
        return 1;
    }
    if (type != HOST_TRANSPORT_CISS) {
        sob_error("Specified transport %u not implemented in this FW version\n", type);
        return 1;
    }

    IoPathVars.transport = ciss_transport_api;
    return IoPathVars.transport.init();
}

int host_transport_shutdown()
{
    if (IoPathVars.transport.type == HOST_TRANSPORT_NONE)
        return 0;
    if (IoPathVars.cmds != 0 || logical_io_count() != 0) {
        sob_error("cannot shutdown host transport %u while there is outstanding host I/O\n", IoPathVars.transport.type);
        return 1;
    }

    const int result = IoPathVars.transport.shutdown();
    interrupts_off lock;  // the heartbeat calls through the table under it
    IoPathVars.transport = {};
    return result;
}

void host_set_cmd_status(host_part *host, u16 status, u32 residual)
{
    if (IoPathVars.transport.set_cmd_status)
        IoPathVars.transport.set_cmd_status(host, status, residual);
}

u8 *host_set_scsi_resp_data(host_part *host, u8 scsi_status, u8 sense_length)
{
    const auto operation = IoPathVars.transport.set_scsi_resp_data;
    return operation ? operation(host, scsi_status, sense_length) : nullptr;
}

void host_set_check_condition(host_part *host, u8 sense_key, u8 asc, u8 ascq)
{
    host_set_cmd_status(host, CMD_TARGET_STATUS);
    u8 *sense = host_set_scsi_resp_data(host, SCSI_STATUS_CHECK_CONDITION, sizeof(fixed_sense));
    build_internal_scsi_response_data(sense, sense_key, asc, ascq);
}

void host_transport_notify_completion(host_part *host)
{
    // Once the counts have fallen, a controller reset may take the transport away.
    const auto notify_completion = IoPathVars.transport.notify_completion;

    if (host->latency_sample && IoPathVars.pms_running)
        pms_calculate_cmdlist_latency(host);
    if (!host->no_count)
        IoPathVars.logical_io_completed++;

    if (host->parent == ps.obel_cmd_parent)
        period_sampling_command_complete(host->parent);
    else
        notify_completion(host);

    if (--IoPathVars.cmds == 0 && IoPathVars.pms_running)
        pms_record.percent_active += HAL_API_Timer_ReadLPTimer() - logical_io_start_time;
}

u32 logical_io_count()
{
    // In this order a command that comes and goes meanwhile makes the answer too high, and never too low.
    const u32 completed = IoPathVars.logical_io_completed;
    return IoPathVars.logical_io_submitted - completed;
}

}  // namespace tarvo
