// The I/O path's way to the host, whatever the interface between them.
#include "firmware/records/requests/host_transport.h"

#include "firmware/commands/hooks.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/hooks.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/requests/host_command.h"
#include "firmware/records/sampling_state.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

shared<u32> logical_io_start_time;
bool host_requests_come_later;
shared<u32> later_io_count;

transport_status host_transport_shutdown()
{
    if (IoPathVars.transport.type == HOST_TRANSPORT_NONE)
        return TRANSPORT_OK;
    if (IoPathVars.cmds != 0 || logical_io_count() != 0) {
        sob_error("cannot shutdown host transport %u while there is outstanding host I/O\n", IoPathVars.transport.type);
        return TRANSPORT_REFUSED;
    }

    const transport_status result = IoPathVars.transport.shutdown();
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

void build_internal_scsi_response_data(void *sense, u8 key, u8 asc, u8 ascq)
{
    if (!sense)
        return;
    *static_cast<fixed_sense *>(sense) = {.response_code = SENSE_FIXED_CURRENT,
                                          .key = key,
                                          .additional_length = FIXED_SENSE_ADDITIONAL_LENGTH,
                                          .asc = asc,
                                          .ascq = ascq};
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
    if (host->came_later)
        later_io_count--;
    if (!host->no_count)
        IoPathVars.logical_io_completed++;

    if (host->parent == ps.obel_cmd_parent)
        period_sampling_command_complete(host->parent);
    else
        notify_completion(host);

    // Once the count has fallen, the next command may set another start.
    const u32 start_time = logical_io_start_time;
    if (--IoPathVars.cmds == 0 && IoPathVars.pms_running)
        pms_record.percent_active += OS_LP_Timer() - start_time;
}

u32 logical_io_count()
{
    // In this order a command that comes and goes meanwhile makes the answer too high, and never too low.
    const u32 completed = IoPathVars.logical_io_completed;
    return IoPathVars.logical_io_submitted - completed;
}

u32 earlier_io_count()
{
    // In this order, too, one that ends meanwhile makes the answer too high.
    const u32 all = logical_io_count();
    return all - later_io_count;
}

void enter_logical_io_count(host_part *host)
{
    host->came_later = host_requests_come_later;
    if (host->came_later)
        later_io_count++;
    IoPathVars.logical_io_submitted++;
}

void leave_logical_io_count(host_part *host)
{
    if (host->transport == HOST_TRANSPORT_NONE || host->no_count)
        return;
    if (std::exchange(host->came_later, false))
        later_io_count--;
    host->no_count = true;
    IoPathVars.logical_io_submitted--;
}

void host_transport_heartbeat()
{
    if (IoPathVars.transport.heartbeat)
        IoPathVars.transport.heartbeat();
}

}  // namespace tarvo
