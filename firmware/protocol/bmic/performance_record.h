// The record of the performance statistics. `Word` is le32 in the reply to PMS_READ, and a counter in the firmware's
// own copy. Times are in ticks of the fine timer. What is named an average is a sum until PMS_READ divides it.
#pragma once
#include <span>

#include "firmware/base/limits.h"
#include "firmware/base/wire.h"

namespace tarvo {

constexpr unsigned PMS_SIZE_BUCKETS = 12;  // 1 block, 2, up to 4, up to 8, ..., more than 1,024
constexpr unsigned PMS_ZONES = 16;

constexpr u32 PMS_NOT_MEASURED = 0xFFFFFFFF;

// VOL_flags. Above this bit: the shift that turns a block into its zone.
constexpr u32 PMS_VOLUME_IN_USE = 0x01;

enum : u32 { PMS_DRIVE_CONFIGURED = 0x01, PMS_DRIVE_PRESENT = 0x02 };

template <typename Word>
struct pms_volume_layout {
    Word VOL_logical_writes;
    Word VOL_logical_reads;
    Word VOL_ave_queue_depth;
    Word VOL_cache_hits;
    Word VOL_cache_misses;
    Word VOL_read_ahead_sector_count;
    Word VOL_sectors_read;
    Word VOL_sectors_written;
    Word VOL_unaligned_reads;
    Word VOL_unaligned_writes;
    Word VOL_non_seq_reads;
    Word VOL_non_seq_writes;
    Word VOL_avg_read_latency;
    Word VOL_avg_write_latency;
    Word VOL_max_read_latency;
    Word VOL_max_write_latency;

    // From version 109 on.
    Word VOL_posted_writes;
    Word VOL_flush_requests;
    Word VOL_sectors_flushed;
    Word VOL_flags;
    Word VOL_flush_read_fills;
    Word VOL_coalesced_reqs;
    Word reserved_88[2];

    // From version 110 on.
    Word VOL_read_reqs_by_size[PMS_SIZE_BUCKETS];
    Word VOL_write_reqs_by_size[PMS_SIZE_BUCKETS];
    Word VOL_read_reqs_by_lba_zone[PMS_ZONES];
    Word VOL_write_reqs_by_lba_zone[PMS_ZONES];
};

template <typename Word>
struct pms_drive_layout {
    Word PHYS_read_requests;
    Word PHYS_write_requests;
    Word PHYS_max_queue_depth;
    Word PHYS_avg_request_latency;
    Word PHYS_max_request_latency;
    Word PHYS_max_wait_betw_cmpl;
    Word PHYS_flags;
    Word reserved_28[6];
};

template <typename Word>
struct pms_layout {
    Word sample_interval;  // since the statistics were cleared, in tenths of a second
    Word structure_version;
    Word volume_mask;
    Word percent_busy;
    Word command_count;
    Word command_latency;
    Word percent_active;  // the time with host commands outstanding; averaged, in tenths of a percent
    Word logical_request_count;
    Word max_outstanding_comm_lists;
    Word free_physical_reqs;
    Word free_logical_reqs;
    Word free_total_xbuf_sectors;
    Word free_largest_xbuf_sectors;
    Word free_total_heap_space;
    Word locked_stripes;
    Word locked_stripe_waiting;
    Word max_dma_xfer_queue_depth;
    Word percent_waiting_for_dma;
    Word total_structure_length;
    Word max_unit_counts;  // volumes in the low half, drives in the high one
    Word offset_to_volume_data;
    Word offset_to_physical_data;

    // From version 109 on.
    Word fixed_fields_length;
    Word free_write_cache_sectors;
    Word dirty_cache_lines;
    Word record_sizes;  // of a volume in the low half, of a drive in the high one

    // An older version has shorter records, which follow each other without a gap.
    pms_volume_layout<Word> VolumeData[MAX_UNITS];
    pms_drive_layout<Word> PhysicalDriveData[MAX_DRIVES];

    std::span<Word> words() { return {reinterpret_cast<Word *>(this), sizeof *this / sizeof(Word)}; }
};

using pms_volume_reply = pms_volume_layout<le32>;
using pms_drive_reply = pms_drive_layout<le32>;
using pms_reply = pms_layout<le32>;
static_assert(sizeof(pms_volume_reply) == 320 && offsetof(pms_volume_reply, VOL_flags) == 76);
static_assert(sizeof(pms_drive_reply) == 52);
static_assert(offsetof(pms_reply, VolumeData) == 104 && sizeof(pms_reply) == 22248);

// The parameter of PMS_READ. Without PMS_READ_LONGER the version is 105; PMS_READ_LONGEST counts only with it.
enum : u32 { PMS_READ_CLEAR = 0x100, PMS_READ_RAW = 0x200, PMS_READ_LONGER = 0x400, PMS_READ_LONGEST = 0x800 };

}  // namespace tarvo
