// How long a volume's flushes are and how many it may have in flight, from its layout and its drives.
#include "firmware/cache/flush/flush_tuning.h"

#include <algorithm>
#include <bit>

#include "firmware/base/arithmetic.h"
#include "firmware/board/hw/board/pci_link.h"
#include "firmware/cache/lines/line_table.h"
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"

namespace tarvo {
namespace {

constexpr u32 FIRST_FLUSH_LATENCY = 3200;
constexpr u32 RESTING_TREND = 127;
constexpr u32 DPW_STEP_OF_ALL_DRIVES = 3000;

constexpr u32 FLUSHES_PER_DRIVE = 75;
constexpr u32 MOST_FLUSHES = 789;  // three quarters of the logical requests
constexpr u32 WIDE_ROW_DRIVES = 6;

constexpr u32 LINES_PER_DRIVE = 32;
constexpr u32 FAST_DRIVE_RPM = 14000;

// `pressure` runs from 0 with all lines free to `levels` with none.
flush_limit limit_of(const cache_volume_record &volume, u32 groups, u32 pressure, u32 levels)
{
    const u32 drives = volume.data_drives;
    const u32 squared = pressure * pressure;
    const auto at_most = [](u32 most, u32 alone, u32 beside_reads) {
        return flush_limit{static_cast<u16>(std::min({alone, most, MOST_FLUSHES})),
                           static_cast<u16>(std::min({beside_reads, most, MOST_FLUSHES}))};
    };

    if (!volume.parity_volume)
        return at_most(FLUSHES_PER_DRIVE * drives, 3 * drives * pressure, squared * drives / levels);

    // Each flush of a parity volume costs four drive requests.
    const u32 per_group = drives < WIDE_ROW_DRIVES ? 2 * squared + 1 : pressure * drives + 1;
    return at_most(FLUSHES_PER_DRIVE * drives * groups / 4, 2 * per_group * groups,
                   groups * (squared / 3 + pressure * drives / 5));
}

// Without parity: a row, or half a MiB for each drive, but not more strips than a drive request has elements.
u32 span_of(const cache_volume_record &volume, const logical_data *ld)
{
    if (volume.parity_volume)
        return least_common_multiple(ld->blocks_per_row, LINE_BLOCKS) / LINE_BLOCKS;

    const u32 drives = volume.data_drives;
    const u32 row_lines = ld->blocks_per_row / LINE_BLOCKS;
    const u32 lines = std::max(LINES_PER_DRIVE * drives, row_lines < MAX_FLUSH_LINES ? row_lines : 0);
    const u32 strip = ld->distribution_factor;
    if (drives > 1 && strip != 0 && lines * LINE_BLOCKS / drives / strip > HOST_SG_ELEMENTS)
        return drives * strip;
    return lines;
}

// How many such drives the buses can be trusted to keep busy.
u16 queue_boundary_of(unsigned drive)
{
    const u32 rpm = drive_params[drive].rpm;
    const auto type = pal_device(drive).DeviceType;
    const bool fast = (type == PAL_DEV_SAS && rpm >= FAST_DRIVE_RPM) ||
                      ((type == PAL_DEV_SAS || type == PAL_DEV_SATA) && rpm == RPM_SOLID_STATE);
    return fast ? 1 : 4;
}

// A write crosses the memory once more than it has copies. A bandwidth that isn't known is taken for a bottleneck.
bool memory_is_slower_than_links(const logical_data *ld)
{
    const u64 memory = get_memory_bandwidth_MBs(), links = std::min(pci_bandwidth_get_MBs(), phy_bandwidth_get_MBs());
    const u64 copies = std::max<u64>(ld->raid1, 1);
    return memory == 0 || links == 0 || copies * memory < (copies + 1) * links;
}

void UpdateMinDriveForQBoundary(cache_volume_record &volume, const logical_data *ld)
{
    volume.queue_boundary = queue_boundary_of(serving_drive(ld, ld->drive_map[0]));
    volume.bandwidth_bound =
        !volume.parity_volume && volume.queue_boundary < ld->primary_drive_count && memory_is_slower_than_links(ld);
}

}  // namespace

void tune_flushes(unsigned unit)
{
    cache_volume_record &volume = cache.cache_volume[unit];
    volume.last_write_line = cache.first_write_line;
    volume.acc_flush_lat = FIRST_FLUSH_LATENCY;
    volume.seq_w_trend = RESTING_TREND;
    volume.flush_span = 1;
    if (!global_ris || !unit_cfg(unit)->in_use())
        return;

    const logical_data *ld = unit_cfg(unit);
    const drive_type_rule drives = ld->drive_type_mix_allowance;
    volume.parity_volume = has_parity(ld);
    volume.ssd_volume = drives == DRIVE_RULE_SSD || drives == DRIVE_RULE_SAS_SSD || drives == DRIVE_RULE_SATA_SSD;
    volume.data_drives = ld->primary_drive_count;
    volume.dpw_step = volume.parity_volume && !volume.ssd_volume
                          ? DPW_STEP_OF_ALL_DRIVES / std::max<u32>(ld->physical_drive_count, 1)
                          : 0;
    volume.disable_DPW = volume.dpw_step / 2;
    if (!cache.write_cache_present || (ld->miscellaneous_unit_flags & UNIT_NOT_SUPPORTED))
        return;

    UpdateMinDriveForQBoundary(volume, ld);
    volume.flush_span = std::clamp(span_of(volume, ld), 1u, MAX_FLUSH_LINES);
    const u32 strip = ld->distribution_factor;
    volume.strip_mask = std::popcount(strip) <= 1 ? static_cast<u16>(strip / LINE_BLOCKS - 1) : 0;

    const u32 levels = cache.num_write_cache_lines >> cache.write_level_shift;
    for (u32 level = 0; level <= levels; level++)
        volume.flush_limits[level] = limit_of(volume, group_count(ld), levels - level, levels);
}

}  // namespace tarvo
