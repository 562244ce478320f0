// Walks a request on a parity volume strip by strip, and builds its reads. The writes are in parity_write.cpp.
#include "firmware/volumes/raid/parity/parity_mapper.h"

#include "firmware/commands/hooks.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ldd.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/volumes/raid/parity/parity_layout.h"
#include "firmware/volumes/raid/parity/parity_segment.h"
#include "firmware/volumes/raid/parity/parity_write.h"

#include <algorithm>

namespace tarvo {

shared<u32> parity_mapper_requests;
shared<u32> parity_degraded_read_optimization_hits;

namespace {

// A read of a whole strip that is XORed into `target`, and of which the host wants a part as it is.
preq_struct *new_staged_read(const parity_segment &segment, u32 position, u32 wanted_from, u32 wanted_to, u8 *target)
{
    const u32 strip = segment.ld->distribution_factor;
    preq_struct *read = new_drive_request(segment.lreq);
    transfer_description &transfer = read->physical_transfer;
    const u8 *staging = XRRAM_Alloc(strip, &transfer.datum_staging_buffer_index);

    aim_at_strip(read, segment, BMIC_READ, position, 0, strip);
    describe_buffer(read, staging, strip);
    transfer.flags = XFER_READ | XFER_STAGING_COPY;
    transfer.sg[1] = {address_of(target), strip * BLOCK_BYTES, 0};
    transfer.sg[2] = {address_of(staging + (wanted_from - position * strip) * BLOCK_BYTES),
                      (wanted_to - wanted_from) * BLOCK_BYTES, 0};
    transfer.sg_offset = (segment.host_offset + wanted_from - segment.row_offset) * BLOCK_BYTES;
    read->xor_multiply_count = 1;
    return read;
}

// Makes blocks of a missing strip from the same blocks of all other strips. With `whole_row` the host's share of
// those is delivered from the same reads, so that the chain carries the request to the end of the row.
parity_chain build_regenerating_read(const parity_segment &segment, u32 missing, bool whole_row)
{
    const logical_data *ld = segment.ld;
    const u32 strip = ld->distribution_factor;
    const u32 offset = whole_row ? 0 : segment.strip_offset;
    const u32 blocks = whole_row ? strip : segment.blocks();
    const u32 carried = whole_row ? std::min(segment.remaining, ld->blocks_per_row - segment.row_offset) : blocks;

    // No drive does this one: it copies the result to the host when all reads are in.
    preq_struct *delivery = new_drive_request(segment.lreq);
    aim_at_strip(delivery, segment, BMIC_READ, missing, offset, blocks);
    u8 *result = give_own_buffer(delivery, blocks);
    delivery->operation_type = HOST_BUFFER_OPERATION;
    delivery->physical_transfer.sg_offset =
        (segment.host_offset + missing * strip + offset - segment.row_offset) * BLOCK_BYTES;
    delivery->sequence_count = ld->primary_drive_count;
    set_stripe_hold(delivery, segment.locks.check);

    preq_struct *first = new_xor_read(segment, PARITY_POSITION, offset, blocks, result);
    preq_struct *last = first;
    first->sequence = delivery;
    for (u32 position = 0; position < ld->primary_drive_count; position++) {
        if (position == missing)
            continue;
        const u32 wanted_from = std::max(position * strip, segment.row_offset);
        const u32 wanted_to = std::min((position + 1) * strip, segment.row_offset + carried);
        last = last->next_request = wanted_from < wanted_to
                                        ? new_staged_read(segment, position, wanted_from, wanted_to, result)
                                        : new_xor_read(segment, position, offset, blocks, result);
        last->sequence = delivery;
    }

    zero_xor_target(first, result, blocks);
    segment.lreq->status |= STATUS_RECOVERED;

    // Unlike a plain read this takes the stripe lock. If a write had reached the data but not yet the parity, the XOR
    // would give wrong data.
    return {.first = first,
            .requests = ld->primary_drive_count + 1u,
            .holders = 1,
            .blocks = carried,
            .locks = {.check = segment.locks.check, .take = segment.locks.check}};
}

// The row's one missing data position if the request covers all of its strip and more, else NO_DRIVE_INDEX.
u32 covered_missing_position(const parity_segment &segment)
{
    const logical_data *ld = segment.ld;
    const u32 strip = ld->distribution_factor;
    if (segment.remaining <= strip || ld->parity_drive_count != 1 ||
        !(global_ris->ctlr.misc_cfg_flags & MISC_CFG_DEGRADED_ROW_READS))
        return NO_DRIVE_INDEX;

    const u32 index = one_unreadable_data_drive(ld, segment.group, segment.parity_index);
    if (index == NO_DRIVE_INDEX)
        return NO_DRIVE_INDEX;
    const u32 position = drive_index_to_data_position(ld, segment.parity_index, index);
    const bool covered =
        position * strip >= segment.row_offset && (position + 1) * strip - segment.row_offset <= segment.remaining;
    return covered ? position : NO_DRIVE_INDEX;
}

parity_chain build_parity_read(const parity_segment &segment)
{
    if (maps_as_degraded(segment.ld)) {
        if (const u32 missing = covered_missing_position(segment); missing != NO_DRIVE_INDEX) {
            ++parity_degraded_read_optimization_hits;
            return build_regenerating_read(segment, missing, true);
        }
        if (!member_available(segment.ld, segment.data_member(segment.position)))
            return build_regenerating_read(segment, segment.position, false);
    }
    return build_plain_transfer(new_drive_request(segment.lreq), segment);
}

}  // namespace

void parity_mapper(logical_request *lreq, logical_data *ld)
{
    parity_segment segment = {};
    segment.lreq = lreq;
    segment.ld = ld;
    segment.locks = redundant_lock_policy(lreq);
    segment.block = lreq->block + lreq->mapped_blocks;
    segment.remaining = lreq->block_count - lreq->mapped_blocks;
    segment.host_offset = lreq->mapped_blocks;
    locate_segment(&segment);

    const bool read = lreq->command == BMIC_READ;
    const write_policy policy = read ? write_policy{} : choose_write_policy(segment);

    parity_mapper_requests += lreq->mapped_blocks == 0;
    do {
        ldd[lreq->unit].last_parity_row = segment.group_row;
        if (read)
            issue_chain(&segment, build_parity_read(segment));
        else
            issue_parity_write(&segment, policy);
    } while (segment.remaining != 0 && !put_aside_for_memory(lreq));
}

drive_extent_map no_req_parity_mapper(const logical_data *ld, u64 block, u32 count)
{
    drive_extent_map extents{};
    parity_segment segment = {};
    segment.ld = ld;
    segment.block = block;
    segment.remaining = count;

    while (segment.remaining != 0) {
        locate_segment(&segment);
        const u32 blocks = segment.blocks();
        const u64 strip_start = ld->offset_to_data + segment.group_row * ld->distribution_factor;

        const u8 member = segment.data_member(segment.position);
        if (extents.block_count[member] == 0)
            extents.start_block[member] = strip_start + segment.strip_offset;
        extents.block_count[member] += blocks;

        for (u32 nth = 0; nth < ld->parity_drive_count; nth++) {
            const u8 parity = group_member(ld, segment.group, next_parity_drive_index(ld, segment.parity_index, nth));
            const bool untouched = extents.block_count[parity] == 0;
            extents.start_block[parity] = untouched ? strip_start + segment.strip_offset : strip_start;
            extents.block_count[parity] = untouched ? blocks : ld->distribution_factor;
        }

        segment.block += blocks;
        segment.remaining -= blocks;
    }
    return extents;
}

}  // namespace tarvo
