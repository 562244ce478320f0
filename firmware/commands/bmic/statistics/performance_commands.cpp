// PMS_START, PMS_READ and PMS_STOP.
#include "firmware/commands/bmic/statistics/performance_commands.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/health/performance_sampling.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/ldd.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"

namespace tarvo {
namespace {

constexpr u32 PER_MILLE = 1000;
constexpr u32 FINE_TICKS_PER_MILLE_OF_INTERVAL = 10;
constexpr unsigned RAW_LATENCY_SHIFT = 7;
constexpr unsigned UNITS_IN_MASK = 32;

struct reply_version {
    u32 number;
    u32 header_bytes;
    u32 volume_bytes;
};

reply_version version_asked_for(u64 parameter)
{
    if (!(parameter & PMS_READ_LONGER))
        return {105, offsetof(pms_reply, fixed_fields_length), offsetof(pms_volume_reply, VOL_posted_writes)};
    if (!(parameter & PMS_READ_LONGEST))
        return {109, offsetof(pms_reply, VolumeData), offsetof(pms_volume_reply, VOL_read_reqs_by_size)};
    return {110, offsetof(pms_reply, VolumeData), sizeof(pms_volume_reply)};
}

u32 average(u64 sum, u64 count)
{
    return count != 0 ? static_cast<u32>(sum / count) : 0;
}

// A raw sum loses its lowest bits to make room for the wraps.
void settle_latencies(pms_reply &reply, bool raw)
{
    const auto settle = [raw](le32 &sum, u32 wraps, u64 requests) {
        const u64 total = u64{wraps} << 32 | sum;
        sum = raw ? static_cast<u32>(total >> RAW_LATENCY_SHIFT) : average(total, requests);
    };

    settle(reply.command_latency, pms_latency_wraps, reply.command_count);
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        pms_volume_reply &volume = reply.VolumeData[unit];
        settle(volume.VOL_avg_read_latency, ldd[unit].read_latency_wraps, volume.VOL_logical_reads);
        settle(volume.VOL_avg_write_latency, ldd[unit].write_latency_wraps, volume.VOL_logical_writes);
    }
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        pms_drive_reply &data = reply.PhysicalDriveData[drive];
        settle(data.PHYS_avg_request_latency, pdd[drive].latency_wraps,
               u64{data.PHYS_read_requests} + data.PHYS_write_requests);
    }
}

void average_samples(pms_reply &reply, u32 samples)
{
    reply.percent_busy = pms_calculate_percent_busy();
    for (le32 *time : {&reply.percent_active, &reply.percent_waiting_for_dma})
        *time = std::min(average(*time, u64{reply.sample_interval} * FINE_TICKS_PER_MILLE_OF_INTERVAL), PER_MILLE);

    for (le32 *sum : {&reply.free_physical_reqs, &reply.free_logical_reqs, &reply.free_total_xbuf_sectors,
                      &reply.free_largest_xbuf_sectors, &reply.free_total_heap_space, &reply.locked_stripes,
                      &reply.locked_stripe_waiting, &reply.free_write_cache_sectors, &reply.dirty_cache_lines})
        *sum = average(*sum, samples);
    for (pms_volume_reply &volume : reply.VolumeData)
        volume.VOL_ave_queue_depth = average(volume.VOL_ave_queue_depth, samples);
}

// Where the host can reach the drives without the firmware, the counts would mislead: they read as all ones.
bool host_may_bypass(unsigned unit)
{
    return !IoPathVars.all_connectors_raid ||
           (unit_in_use(unit) && unit_cfg(unit)->more_unit_flags.has(UNIT_RAID_OFFLOAD));
}

void describe_volumes_and_drives(pms_reply &reply)
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (unit < UNITS_IN_MASK && unit_in_use(unit))
            reply.volume_mask |= 1u << unit;
        if (host_may_bypass(unit))
            memset(static_cast<void *>(&reply.VolumeData[unit]), 0xFF, sizeof(pms_volume_reply));
    }
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        reply.PhysicalDriveData[drive].PHYS_flags = bit_if<u32>(configured(drive), PMS_DRIVE_CONFIGURED) |
                                                    bit_if<u32>(drive_params[drive].drive_present, PMS_DRIVE_PRESENT);
}

// Moves the records together where the version has shorter ones. Returns the length of the reply.
u32 lay_out(pms_reply &reply, const reply_version &version)
{
    const u32 drives_at = version.header_bytes + MAX_UNITS * version.volume_bytes;
    const u32 length = drives_at + u32{sizeof(reply.PhysicalDriveData)};
    reply.structure_version = version.number;
    reply.total_structure_length = length;
    reply.max_unit_counts = MAX_DRIVES << 16 | MAX_UNITS;
    reply.offset_to_volume_data = version.header_bytes;
    reply.offset_to_physical_data = drives_at;
    reply.fixed_fields_length = version.header_bytes;
    reply.record_sizes = u32{sizeof(pms_drive_reply)} << 16 | version.volume_bytes;

    u8 *bytes = reinterpret_cast<u8 *>(&reply);
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        memmove(bytes + version.header_bytes + unit * version.volume_bytes, &reply.VolumeData[unit],
                version.volume_bytes);
    memmove(bytes + drives_at, reply.PhysicalDriveData, sizeof(reply.PhysicalDriveData));
    return length;
}

void take_figures(pms_reply &reply, u64 parameter)
{
    const bool raw = parameter & PMS_READ_RAW;
    interrupts_off lock;
    pms_update_vol_flags();
    const u32 samples = pms_snapshot(reply, !raw);
    settle_latencies(reply, raw);
    if (!raw)
        average_samples(reply, samples);
    describe_volumes_and_drives(reply);
    if (parameter & PMS_READ_CLEAR)
        pms_clear();
}

}  // namespace

handler_result bmic_pms_start(logical_request *lreq)
{
    if (!global_ris || IoPathVars.pms_running)
        return finish_command(lreq, STATUS_INVALID);
    pms_clear();
    IoPathVars.pms_running = 1;
    return HANDLER_FINISHED;
}

handler_result bmic_pms_read_record(logical_request *lreq)
{
    if (!IoPathVars.pms_running)
        return finish_command(lreq, STATUS_INVALID);
    const owned_buffer buffer = heap_buffer(sizeof(pms_reply));
    pms_reply &reply = buffer.as<pms_reply>();
    take_figures(reply, lreq->block);
    return finish_with_buffer(lreq, buffer, lay_out(reply, version_asked_for(lreq->block)));
}

handler_result bmic_pms_stop(logical_request *)
{
    IoPathVars.pms_running = 0;
    pms_clear();
    return HANDLER_FINISHED;
}

}  // namespace tarvo
