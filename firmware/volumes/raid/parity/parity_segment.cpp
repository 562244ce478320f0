// The pieces that parity reads and writes are made of.
#include "firmware/volumes/raid/parity/parity_segment.h"

#include "firmware/board/halapi/dma.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/volumes/raid/parity/parity_layout.h"

#include <algorithm>

namespace tarvo {

u32 parity_segment::blocks() const
{
    return std::min(remaining, ld->distribution_factor - strip_offset);
}

u8 parity_segment::parity_member() const
{
    return group_member(ld, group, parity_index);
}

u8 parity_segment::data_member(u32 data_position) const
{
    return group_member(ld, group, data_drive_index(ld, data_position, parity_index));
}

void locate_segment(parity_segment *segment)
{
    const logical_data *ld = segment->ld;
    const u64 row = segment->block / ld->blocks_per_row;
    const u32 groups = group_count(ld);

    segment->group = static_cast<u32>(row % groups);
    segment->group_row = row / groups;
    segment->parity_index = get_parity_drive_index(ld, segment->group_row);
    segment->row_offset = static_cast<u32>(segment->block % ld->blocks_per_row);
    segment->position = segment->row_offset >> strip_shift(ld);
    segment->strip_offset = segment->row_offset & (ld->distribution_factor - 1u);
}

void issue_chain(parity_segment *segment, const parity_chain &chain)
{
    count_piece(segment->lreq, chain.blocks, chain.requests);
    segment->remaining -= chain.blocks;
    if (segment->remaining != 0) {
        segment->block += chain.blocks;
        segment->host_offset += chain.blocks;
        locate_segment(segment);
    }
    schedule_chain(chain.first, chain.holders, chain.locks);
}

void aim_at_strip(preq_struct *preq, const parity_segment &segment, u8 command, u32 position, u32 strip_offset,
                  u32 blocks)
{
    const logical_data *ld = segment.ld;
    const bool parity = position == PARITY_POSITION;

    preq->parity_drive = segment.parity_member();
    preq->drive = parity ? preq->parity_drive : segment.data_member(position);
    preq->unrotated_drive_index = static_cast<u8>(parity ? segment.parity_index : position);
    preq->parity_group_number = static_cast<u8>(segment.group);
    preq->stripe = segment.row_start();
    preq->stripe_length = ld->blocks_per_row;
    preq->block = ld->offset_to_data + segment.group_row * ld->distribution_factor + strip_offset;
    preq->physical_transfer.buffer_size = blocks;
    preq->wcxc_transfer_status.sequence_num = dma_channel_of(&preq->wcxc_transfer_status);
    build_cdb(command, preq, preq->block, blocks, {});
}

preq_struct *new_xor_read(const parity_segment &segment, u32 position, u32 strip_offset, u32 blocks, u8 *target)
{
    preq_struct *read = new_drive_request(segment.lreq);
    aim_at_strip(read, segment, BMIC_READ, position, strip_offset, blocks);
    give_own_buffer(read, blocks);
    read->physical_transfer.flags = XFER_READ_TO_BUFFER;
    read->xor_read = 1;
    read->parity_buffer_address = address_of(target);
    return read;
}

void zero_xor_target(preq_struct *first, u8 *target, u32 blocks)
{
    ++first->wcxc_transfer_status.sequence_count;
    // A fill with zeros is never refused.
    (void)XOR_ZeroFill(address_of(target), blocks * BLOCK_BYTES, &first->wcxc_transfer_status);
}

parity_chain build_plain_transfer(preq_struct *preq, const parity_segment &segment)
{
    const u32 blocks = segment.blocks();
    aim_at_strip(preq, segment, segment.lreq->command, segment.position, segment.strip_offset, blocks);
    preq->stripe = segment.block;
    preq->stripe_length = blocks;
    set_stripe_hold(preq, segment.locks.take);
    describe_host_range(preq, segment.host_offset, blocks);
    return {.first = preq, .requests = 1, .holders = 1, .blocks = blocks, .locks = segment.locks};
}

bool maps_as_degraded(const logical_data *ld)
{
    return ld->volume_state != VOL_OK && !(IoPathVars.diags_options & DIAGS_ALL_MEMBERS_USABLE);
}

}  // namespace tarvo
