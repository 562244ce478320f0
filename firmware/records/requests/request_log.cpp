// The console's logs of completed requests.
#include "firmware/records/requests/request_log.h"

#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "platform/memory.h"

namespace tarvo {

constinit log_ring<lreq_log_entry> lrequest_log(IoPathVars.logical_logging);
constinit log_ring<preq_log_entry> prequest_log(IoPathVars.request_logging);
latency_limit lrequest_log_max_latency;
latency_limit prequest_log_max_latency;
shared<u64> lrequest_log_global_ptr;

namespace {

template <typename Entry>
void append(log_ring<Entry> &log, const Entry &entry, const latency_limit *limit, const char *kind)
{
    const u32 most = limit ? limit->ticks.get() : 0;
    const bool late = most != 0 && entry.completion_time - entry.submit_time > most;
    if (!log.append(entry, late) || !late)
        return;

    lrequest_log.stop();
    prequest_log.stop();
    UART_Print(0, "Logging stopped (max %s latency exceeded)\n", kind);
    if (limit->locks_up)
        LOCKUP(LU_CLI_FORCED_LOCKUP, 0, nullptr);
}

// The address was typed, and what it names may be gone by now.
u32 sampled_word()
{
    const u64 address = lrequest_log_global_ptr;
    u32 word;
    return address != 0 && probe_kernel_read(&word, address, sizeof(word)) ? word : 0;
}

}  // namespace

u32 start_time_of(const logical_request *lreq, u32 now)
{
    if (lreq->host.transport != HOST_TRANSPORT_NONE)
        return lreq->host.arrival_time;
    return lreq->lreq_log_enabled ? lreq->start_time : now;
}

void log_lreq(const logical_request *lreq)
{
    const lreq_type type = lreq->request_type;
    const bool named_by_opcode = is_scsi_command(type) && lreq->command == BMIC_SCSI_OP;
    const bool widened = type.has(RT_READ_FILL) && !lreq->linked_request;
    const u32 now = OS_LP_Timer();
    const lreq_log_entry entry = {.unit = lreq->unit,
                                  .command = named_by_opcode ? lreq->cdb[0] : lreq->command,
                                  .status = lreq->status,
                                  .cache_waits = lreq->cache.cache_waits,
                                  .queue_depth = static_cast<u16>(logical_io_count()),
                                  .submit_time = start_time_of(lreq, now),
                                  .completion_time = now,
                                  .count = lreq->block_count,
                                  .host_count = widened ? lreq->cache.saved.block_count : lreq->block_count,
                                  .type = type,
                                  .sampled_word = sampled_word(),
                                  .block = lreq->block};

    // A request for events is meant to take long.
    const bool timed = type.has(RT_HOST) && !lreq->host.no_count;
    append(lrequest_log, entry, timed ? &lrequest_log_max_latency : nullptr, "lreq");
}

void log_preq(const preq_struct *preq, u32 completion_time)
{
    const physical_drive_data &drive = pdd[preq->actual_drive];
    preq_log_entry entry = {.drive = preq->actual_drive,
                            .opcode = preq->cdb[0],
                            .status = preq->driver_status,
                            .outstanding = drive.pdd_outstanding,
                            .waiting = drive.pdd_queued,
                            .submit_time = preq->start_time,
                            .completion_time = completion_time,
                            .type = logical_type_of(preq)};
    scsi_cdb_to_lba(preq->cdb, &entry.block, &entry.count);
    append(prequest_log, entry, &prequest_log_max_latency, "preq");
}

}  // namespace tarvo
