// The counting of the performance statistics. It runs on the road of every command, and takes no lock.
#include "firmware/records/performance_statistics.h"

#include <algorithm>
#include <bit>

#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/request_log.h"
#include "firmware/records/volumes/ldd.h"
#include "firmware/records/volumes/membership.h"

namespace tarvo {

pms_counters pms_record;
shared<u32> pms_latency_wraps;
shared<u32> pms_timer_interrupts;
shared<u32> pms_last_tick_time;

namespace {

constexpr unsigned ZONE_BITS = std::countr_zero(PMS_ZONES);

// A volume's counters for its reads, or for its writes.
struct direction {
    shared<u32> &requests;
    shared<u32> &sectors;
    shared<u32> &unaligned;
    shared<u32> &non_sequential;
    shared<u32> &latency;
    shared<u32> &latency_wraps;
    shared<u32> &max_latency;
    shared<u32> *by_size;
    shared<u32> *by_zone;
    shared<u64> &next_block;
};

direction direction_of(const logical_request *lreq)
{
    pms_volume_data &data = pms_record.VolumeData[lreq->unit];
    logical_drive_data &state = ldd[lreq->unit];
    if (lreq->command == BMIC_READ)
        return {data.VOL_logical_reads,    data.VOL_sectors_read,      data.VOL_unaligned_reads,
                data.VOL_non_seq_reads,    data.VOL_avg_read_latency,  state.read_latency_wraps,
                data.VOL_max_read_latency, data.VOL_read_reqs_by_size, data.VOL_read_reqs_by_lba_zone,
                state.next_read_block};
    return {data.VOL_logical_writes,    data.VOL_sectors_written,    data.VOL_unaligned_writes,
            data.VOL_non_seq_writes,    data.VOL_avg_write_latency,  state.write_latency_wraps,
            data.VOL_max_write_latency, data.VOL_write_reqs_by_size, data.VOL_write_reqs_by_lba_zone,
            state.next_write_block};
}

bool moves_volume_blocks(const logical_request *lreq)
{
    return lreq->unit < MAX_UNITS &&
           (lreq->command == BMIC_READ || lreq->command == BMIC_WRITE || lreq->command == BMIC_WRITE_TO_MEDIA);
}

void add_latency(shared<u32> &sum, shared<u32> &wraps, u32 latency)
{
    if ((sum += latency) < latency)
        ++wraps;
}

void raise_to(shared<u32> &most, u32 value)
{
    for (u32 old = most; value > old && !most.replace(old, value);)
        old = most;
}

// Whether the request would fit into one strip, but lies in two.
bool is_unaligned(const logical_request *lreq)
{
    const u32 strip = unit_cfg(lreq->unit)->distribution_factor;
    const u32 count = lreq->block_count;
    return count >= 2 && count <= strip && strip - (lreq->block & (strip - 1)) < count;
}

}  // namespace

void pms_count_logicals(const logical_request *lreq)
{
    const direction counters = direction_of(lreq);
    ++counters.requests;
    counters.sectors += lreq->block_count;
    if (is_unaligned(lreq))
        ++counters.unaligned;
    if (counters.next_block.exchange(lreq->block + lreq->block_count) != lreq->block)
        ++counters.non_sequential;
}

void pms_calculate_cmdlist_latency(const host_part *host)
{
    add_latency(pms_record.command_latency, pms_latency_wraps, OS_LP_Timer() - host->arrival_time);
    ++pms_record.command_count;
}

void pms_calculate_logical_latency(const logical_request *lreq)
{
    ++pms_record.logical_request_count;
    if (!moves_volume_blocks(lreq))
        return;

    pms_volume_data &data = pms_record.VolumeData[lreq->unit];
    const direction counters = direction_of(lreq);
    const u32 latency = OS_LP_Timer() - lreq->host.arrival_time;
    add_latency(counters.latency, counters.latency_wraps, latency);
    raise_to(counters.max_latency, latency);

    ++counters.by_size[std::min<u32>(std::bit_width(std::max(lreq->block_count, 1u) - 1), PMS_SIZE_BUCKETS - 1)];
    ++counters.by_zone[std::min<u64>(lreq->block >> (data.VOL_flags >> 1), PMS_ZONES - 1)];
    if (lreq->request_type.has(RT_COALESCED))
        ++data.VOL_coalesced_reqs;
}

void pms_calculate_physical_latency(const preq_struct *preq)
{
    pms_drive_data &data = pms_record.PhysicalDriveData[preq->actual_drive];
    physical_drive_data &state = pdd[preq->actual_drive];
    const u32 now = OS_LP_Timer();
    add_latency(data.PHYS_avg_request_latency, state.latency_wraps, now - preq->start_time);
    raise_to(data.PHYS_max_request_latency, now - preq->start_time);

    // A pause between two completions counts only when the drive had work all the while.
    if (const u32 last = state.last_completion_time.exchange(state.pdd_outstanding != 0 ? now : 0))
        raise_to(data.PHYS_max_wait_betw_cmpl, static_cast<u32>(std::max(static_cast<s32>(now - last), 0)));

    if (IoPathVars.request_logging)
        log_preq(preq, now);
}

void pms_count(unsigned unit, shared<u32> pms_volume_data::*counter, u32 amount)
{
    if (IoPathVars.pms_running)
        pms_record.VolumeData[unit].*counter += amount;
}

void pms_clear()
{
    interrupts_off lock;
    for (shared<u32> &word : pms_record.words())
        word.reset();
    for (physical_drive_data &drive : pdd)
        drive.latency_wraps = drive.last_completion_time = 0;
    for (logical_drive_data &volume : ldd) {
        volume.read_latency_wraps = volume.write_latency_wraps = 0;
        volume.next_read_block = volume.next_write_block = 0;
    }
    pms_timer_interrupts = pms_latency_wraps = 0;
    logical_io_start_time = pms_last_tick_time = OS_LP_Timer();
    pms_update_vol_flags();
}

void pms_update_vol_flags()
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        const u32 bits = unit_in_use(unit) ? static_cast<u32>(std::bit_width(ris_blocks_on_volume(unit))) : 0;
        const u32 zone_shift = std::max(bits, ZONE_BITS) - ZONE_BITS;
        pms_record.VolumeData[unit].VOL_flags = unit_in_use(unit) ? zone_shift << 1 | PMS_VOLUME_IN_USE : 0;
    }
}

}  // namespace tarvo
