// From a range of a volume to drive requests: concatenated volumes, and the pieces that the striped levels share.
#pragma once
#include "firmware/raid/common/raid_api.h"

namespace tarvo {

// The mapper of volumes whose drives follow one another. Same contract as `raid_operations::mapper`.
void direct_mapper(logical_request *request, logical_data *ld);

// One drive's share of a striped range. Its strips lie back to back on the drive and a row apart in the host's data.
struct mapped_drive {
    u32 drive_index;    // in the drive map
    u64 block_address;  // without `offset_to_data`
    u32 block_count;
    u32 sg_offset;             // blocks from the start of the host's data to its first strip
    u32 initial_strip_offset;  // blocks in its first strip
};

struct mapped_request {
    u32 drive_count;
    bool one_stripe;  // the range stays inside one row
    mapped_drive drives[MAX_DRIVES];
};

// `host_offset` is where the range starts in the host's data, in blocks. Returns the drive block, without
// `offset_to_data`, of the last row in which a drive's share starts.
u64 map_logical_request(mapped_request *map, u64 block, u32 count, u32 host_offset, const logical_data *ld);

void print_mapped_request(const mapped_request *map);

drive_extent_map *no_req_multiblock_mapper(const logical_data *ld, u64 block, u32 count);

// How a request's chains meet the stripe locks.
struct lock_policy {
    bool check;  // wait for overlapping locks
    bool take;   // and hold one until done
};

// For requests that need no lock of their own accord: they respect the locks of background work on their volume, and
// take locks while it is being expanded.
lock_policy background_lock_policy(const logical_request *request);

// Whether the request's volume is the one being expanded.
bool volume_is_expanding(const logical_request *request);

// A drive request for one entry, with `block` as the start of its lock range. It has neither CDB nor data yet.
preq_struct *build_physical_request(const mapped_drive *entry, u64 block, const logical_data *ld,
                                    logical_request *request, bool holds_lock);

// Points a drive request at the entry's strips in the host's data.
void build_physical_sgl(preq_struct *preq, const mapped_drive *entry, const logical_data *ld,
                        const logical_request *request, bool one_stripe);

// Points a drive request at one contiguous piece of its logical request's data.
void describe_host_range(preq_struct *preq, u32 byte_offset, u32 blocks);

// Points a drive request at a buffer of the controller.
void describe_buffer(preq_struct *preq, void *buffer, u32 blocks);

}  // namespace tarvo
