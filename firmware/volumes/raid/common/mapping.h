// From a range of a volume to drive requests: concatenated volumes, and the pieces that the striped levels share.
#pragma once
#include "firmware/volumes/raid/common/raid_api.h"

namespace tarvo {

struct xrram_desc;

// The mapper of volumes whose drives follow one another. Same contract as `raid_operations::mapper`.
void direct_mapper(logical_request *lreq, logical_data *ld);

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

void print_mapped_request(const mapped_request *map);  // nothing calls it

drive_extent_map no_req_multiblock_mapper(const logical_data *ld, u64 block, u32 count);

// How a request's chains meet the stripe locks.
struct lock_policy {
    bool check;  // wait for overlapping locks
    bool take;   // and hold one until done
};

// For volumes without redundancy: requests respect the locks of background work on their volume, and take locks only
// while it is being expanded or has a spare.
lock_policy background_lock_policy(const logical_request *lreq);

// For volumes with redundancy: every request respects locks, and writes take them. So do reads during an expansion.
lock_policy redundant_lock_policy(const logical_request *lreq);

// A mapper schedules piece by piece, and early completions must not finish the request. So the first of these comes
// before its first piece, and the second before each is scheduled. After the last the request may be gone.
void begin_mapping(logical_request *lreq);
void count_piece(logical_request *lreq, u32 blocks, u32 physicals);

// A large request is mapped and scheduled a chunk at a time.
struct striped_chunk {
    logical_request *lreq;
    const logical_data *ld;
    lock_policy locks;
    u64 block;
    u32 count;
    u32 host_offset;  // in blocks
    mapped_request map;

    // A copy of the chunk's data, for a level that makes one.
    u8 *buffer;
    xrram_desc *buffer_index;
};

// The usual chunk for a request of this many blocks.
u32 striped_chunk_blocks(const logical_data *ld, u32 count);

// How a level carries out a request on a striped volume.
struct striped_plan {
    lock_policy locks;
    u32 chunk_blocks;
    u32 copies;  // drive requests for each entry

    // Gets the drive request for copy 0 of an entry, with its CDB. Gives it its data, links further copies behind it,
    // and returns the last.
    preq_struct *(*finish_entry)(preq_struct *preq, const mapped_drive &entry, striped_chunk &chunk);
};

void map_striped_request(logical_request *lreq, const logical_data *ld, const striped_plan &plan);

// A disk operation of the request that stands alone, holds no lock and has no data yet. Task context.
preq_struct *new_drive_request(logical_request *lreq);

// Points a drive request at the entry's strips in the host's data.
void build_physical_sgl(preq_struct *preq, const mapped_drive &entry, const striped_chunk &chunk);

// Points a drive request at one contiguous piece of the host's data.
void describe_host_range(preq_struct *preq, u32 host_offset, u32 blocks);

// Points a drive request at a buffer of the controller.
void describe_buffer(preq_struct *preq, const void *buffer, u32 blocks);

// Points a drive request at a new buffer, which is freed when the request completes. Task context: waits for memory.
u8 *give_own_buffer(preq_struct *preq, u32 blocks);

// Schedules a chain in which `holders` requests have themselves as `sequence` if the policy takes a lock.
void schedule_chain(preq_struct *first, u32 holders, lock_policy locks);

// The volume block at a drive block of a data position, for the levels without parity.
u64 striped_volume_block(const logical_data *ld, u32 position, u64 drive_block);

}  // namespace tarvo
