// Chooses and builds the chain of a parity write: reads that are XORed into the parity buffer as they arrive, and
// behind them, waiting as their sequence, the data writes and the parity write.
#include "firmware/volumes/raid/parity/parity_write.h"

#include "firmware/base/list.h"
#include "firmware/board/halapi/dma.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/drives/core/sg.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ldd.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/common/nwy_zones.h"
#include "firmware/volumes/raid/parity/parity_layout.h"

#include <algorithm>

namespace tarvo {

namespace {

// New parity is made by backing out (read the old data and the old parity) or by reconstructing (read the data strips
// that are not written). With this many data strips, a write to one of them costs two reads either way. A second write
// into the same row then reconstructs, because the drives probably have those strips cached.
constexpr u32 BREAK_EVEN_DATA_STRIPS = 3;

// A write across two strips that is shorter than this share of one gets two small parity updates, not a whole strip.
constexpr u32 SHORT_WRITE_DIVISOR = 4;

// A shorter row is copied in less time than it takes to hand it to another task.
constexpr u32 SHORTEST_SHARED_ROW_BLOCKS = 128 * KiB / BLOCK_BYTES;

using request_list = list_queue<&preq_struct::next_request>;

// Offsets count from the start of a strip.
struct strip_range {
    u32 from;
    u32 to;

    u32 blocks() const { return to - from; }
};

struct row_update {
    const parity_segment &segment;
    strip_range range;  // of the parity strip
    u32 blocks;         // of the request
    u8 *parity;
    request_list reads;
    request_list writes;

    u8 *parity_at(u32 strip_offset) const { return parity + (strip_offset - range.from) * BLOCK_BYTES; }
};

// Where the request entered the segment's row.
u32 entry_offset(const parity_segment &segment, const write_policy &policy)
{
    return policy.first_block > segment.row_start() ? static_cast<u32>(policy.first_block - segment.row_start()) : 0;
}

bool data_available(const parity_segment &segment, u32 position)
{
    return member_available(segment.ld, segment.data_member(position));
}

bool parity_is_lost(const parity_segment &segment)
{
    const logical_data *ld = segment.ld;
    const u8 member = segment.parity_member();
    return ld->volume_state == VOL_DEGRADED && maps_as_degraded(ld) && ld->parity_drive_count == 1 &&
           ld->drive_state[member] != MEMBER_OK && ld->drive_state[ld->spare_map[member]] == MEMBER_FAILED;
}

// Whether one update of the whole parity strip serves all that the request has in this row.
bool updates_whole_strip(const parity_segment &segment, const write_policy &policy)
{
    const logical_data *ld = segment.ld;
    const u32 strip = ld->distribution_factor;
    const u32 reach = segment.strip_offset + segment.remaining;
    if (reach <= strip || segment.remaining < strip / SHORT_WRITE_DIVISOR ||
        segment.position + 1 == ld->primary_drive_count)
        return false;

    // In a degraded row, a write across two strips of which one is missing is done as two updates. One update of the
    // whole strip would need the missing member's old data, which costs a regeneration.
    const bool two_strips_of_row =
        reach <= 2 * strip && (entry_offset(segment, policy) != 0 || segment.remaining < ld->blocks_per_row);
    return !(policy.degraded && segment.locks.check && two_strips_of_row &&
             !(data_available(segment, segment.position) && data_available(segment, segment.position + 1)));
}

bool should_we_do_backed_out_writes(const parity_segment &segment, const write_policy &policy)
{
    const logical_data *ld = segment.ld;
    if (!policy.trusts_old_parity)
        return false;

    bool saves_reads = policy.backing_out_saves_reads;
    if (policy.degraded && !(IoPathVars.diags_options & DIAGS_ALL_MEMBERS_USABLE)) {
        if (!data_available(segment, segment.position) ||
            !are_all_parity_drives_ok(ld, segment.group, segment.parity_index))
            return false;
        // A reconstruction would first have to regenerate a strip that is missing.
        saves_reads |= one_unreadable_data_drive(ld, segment.group, segment.parity_index) != NO_DRIVE_INDEX;
    }
    if (!saves_reads)
        return false;
    return policy.back_out_limit >= std::min(segment.remaining, ld->blocks_per_row - entry_offset(segment, policy));
}

// What the update writes of a data strip; empty, at the start of the parity range, when nothing.
strip_range written_part(const row_update &update, u32 position)
{
    const u32 strip = update.segment.ld->distribution_factor;
    const u32 strip_start = position * strip;
    const u32 from = std::max(strip_start, update.segment.row_offset);
    const u32 to = std::min(strip_start + strip, update.segment.row_offset + update.blocks);
    if (from >= to)
        return {update.range.from, update.range.from};
    return {from - strip_start, to - strip_start};
}

void add_read(row_update &update, u32 position, strip_range part)
{
    if (part.blocks() == 0)
        return;
    preq_struct *read = new_xor_read(update.segment, position, part.from, part.blocks(), update.parity_at(part.from));
    read->physical_transfer.parity_buffer_offset = static_cast<u16>(part.from - update.range.from);
    update.reads.push_back(read);
}

void add_write(row_update &update, u32 position, strip_range part)
{
    const parity_segment &segment = update.segment;
    if (part.blocks() == 0)
        return;

    preq_struct *write = new_drive_request(segment.lreq);
    aim_at_strip(write, segment, BMIC_WRITE, position, part.from, part.blocks());
    const u32 row_offset = position * segment.ld->distribution_factor + part.from;
    write->physical_transfer.sg_offset = (segment.host_offset + row_offset - segment.row_offset) * BLOCK_BYTES;
    write->physical_transfer.parity_buffer_offset = static_cast<u16>(part.from - update.range.from);
    update.writes.push_back(write);
}

void add_data_requests(row_update &update, bool back_out)
{
    if (back_out)
        add_read(update, PARITY_POSITION, update.range);

    for (u32 position = 0; position < update.segment.ld->primary_drive_count; position++) {
        const strip_range written = written_part(update, position);
        add_write(update, position, written);
        if (back_out) {
            add_read(update, position, written);
        } else {
            add_read(update, position, {update.range.from, written.from});
            add_read(update, position, {written.to, update.range.to});
        }
    }
}

// Gives a write its data, and copies or XORs that into the parity buffer. The moves are counted in `record`.
void fetch_new_data(preq_struct *write, u8 *parity, bool by_xor, dma_status *record)
{
    logical_request *lreq = write->logical;
    const transfer_description &transfer = write->physical_transfer;
    const u32 blocks = transfer.buffer_size;
    const u32 bytes = blocks * BLOCK_BYTES;
    const u32 offset = transfer.sg_offset;
    const lreq_type type = lreq->request_type;
    const bool in_host_memory = type.has(RT_HOST_ADDRESSES);
    u8 *target = parity + transfer.parity_buffer_offset * BLOCK_BYTES;

    if (!in_host_memory && (type & RT_PARITY_FLUSH)) {
        MEM_SGHostCopy(lreq, target, bytes, offset, by_xor ? SGCOPY_ASYNC | SGCOPY_XOR : SGCOPY_ASYNC, record);
        describe_host_range(write, offset / BLOCK_BYTES, blocks);
        return;
    }

    // The host may change its pages while the write is under way. So they are copied once, and both the data write and
    // the parity are made from that copy.
    u8 *buffer = give_own_buffer(write, blocks);
    if (!in_host_memory && (type & RT_CACHE_ADDRESSES)) {
        MEM_SGHostMulticast(lreq, buffer, target, bytes, offset, by_xor, SGCOPY_ASYNC, record);
        return;
    }
    MEM_SGHostCopy(lreq, buffer, bytes, offset, SGCOPY_FROM_HOST | SGCOPY_ASYNC, record);
    ++record->sequence_count;
    DMA_SimpleMove(record->sequence_num | (by_xor ? DMA_XOR : 0), address_of(buffer), address_of(target), bytes,
                   record);
}

void fill_parity_buffer(const row_update &update, preq_struct *first)
{
    // A first write that covers the whole range saves clearing the buffer.
    bool by_xor = update.writes.front()->physical_transfer.buffer_size != update.range.blocks();
    if (by_xor)
        zero_xor_target(first, update.parity, update.range.blocks());

    for (preq_struct *write = update.writes.front(); write != update.writes.back(); write = write->next_request) {
        fetch_new_data(write, update.parity, by_xor, &first->wcxc_transfer_status);
        by_xor = true;
    }
}

// Fills the buffers of a chain of data writes, and that of the parity write at its end.
void copy_full_stripe(preq_struct *first)
{
    u8 *buffers[MAX_DRIVES];
    u32 count = 0;
    preq_struct *write = first;
    for (; write->next_request; write = write->next_request)
        buffers[count++] = bytes_at(write->physical_transfer.sg[0].address);

    const sg_element &parity = write->physical_transfer.sg[0];
    copy_host_strips(first->logical, first->physical_transfer.sg_offset, parity.length, {buffers, count},
                     bytes_at(parity.address));
    finish_dma_operation(&first->wcxc_transfer_status);
}

// One processor can't copy rows as fast as the drives take them, so while the Parse task has more to map, the
// Complete task shares the work.
bool worth_sharing(const row_update &update)
{
    return update.blocks >= SHORTEST_SHARED_ROW_BLOCKS && serves_host_requests() &&
           (update.segment.remaining > update.blocks || commands_are_waiting());
}

// The copy counts as a move: the chain may take its stripe lock meanwhile, but starts only when the copy has ended.
void fetch_full_stripe(const row_update &update)
{
    preq_struct *first = update.writes.front();
    for (preq_struct *write = first; write != update.writes.back(); write = write->next_request)
        give_own_buffer(write, update.range.blocks());

    ++first->wcxc_transfer_status.sequence_count;
    if (!worth_sharing(update) || !give_errand_to_complete_task(copy_full_stripe, first))
        copy_full_stripe(first);
}

// The writes start when every read has been XORed in, and each of them drops one hold of the lock.
void link_sequence(const row_update &update)
{
    update.writes.front()->sequence_count = update.reads.size();
    for (preq_struct *read : update.reads)
        read->sequence = update.writes.front();
    for (preq_struct *write : update.writes)
        set_stripe_hold(write, update.segment.locks.take);
}

parity_chain build_row_update(preq_struct *parity_write, const parity_segment &segment, const write_policy &policy)
{
    const logical_data *ld = segment.ld;
    const bool whole_strip = updates_whole_strip(segment, policy);
    const u32 blocks =
        whole_strip ? std::min(segment.remaining, ld->blocks_per_row - segment.row_offset) : segment.blocks();
    const strip_range range = whole_strip ? strip_range{0, ld->distribution_factor}
                                          : strip_range{segment.strip_offset, segment.strip_offset + blocks};

    aim_at_strip(parity_write, segment, BMIC_WRITE, PARITY_POSITION, range.from, range.blocks());
    row_update update = {segment, range, blocks, give_own_buffer(parity_write, range.blocks()), {}, {}};
    add_data_requests(update, should_we_do_backed_out_writes(segment, policy));

    preq_struct *first = update.reads.empty() ? update.writes.front() : update.reads.front();
    update.writes.push_back(parity_write);
    link_sequence(update);
    if (update.reads.empty() && (segment.lreq->request_type & RT_HOST_ADDRESSES))
        fetch_full_stripe(update);
    else
        fill_parity_buffer(update, first);

    return {.first = first,
            .requests = update.reads.size() + update.writes.size(),
            .holders = update.writes.size(),
            .blocks = blocks,
            .locks = segment.locks};
}

}  // namespace

write_policy choose_write_policy(const parity_segment &first_segment)
{
    const logical_data *ld = first_segment.ld;
    const logical_request *lreq = first_segment.lreq;
    const u32 data_strips = ld->primary_drive_count;

    // Backing out carries any error of the old parity into the new. So it is not done before the parity has been
    // initialised, in a zone that the running rebuild has skipped, or when this write may repeat one that was cut off
    // halfway.
    const bool zones_skipped =
        ld->volume_state == VOL_REBUILDING &&
        (zones_skipped_by_rebuild & map_lba_range_to_nwy_zones(ld, lreq->block, lreq->block_count));
    const bool trusts_old_parity = (ld->surface.flags & SURFACE_INIT_COMPLETE) && !zones_skipped &&
                                   !cache.power_up_flush && !distrusts_old_parity(lreq->request_type);
    const bool saves_reads =
        ld->drives_per_parity_group >= 2 * ld->parity_drive_count + 2 &&
        !(data_strips == BREAK_EVEN_DATA_STRIPS && ldd[lreq->unit].last_parity_row == first_segment.group_row);
    const u32 limit_strips = ld->backed_out_write_drives != 0 ? ld->backed_out_write_drives : data_strips / 2;

    return {.trusts_old_parity = trusts_old_parity,
            .backing_out_saves_reads = saves_reads,
            .degraded = ld->volume_state != VOL_OK,
            .back_out_limit = limit_strips * ld->distribution_factor,
            .first_block = lreq->block};
}

void issue_parity_write(parity_segment *segment, const write_policy &policy)
{
    preq_struct *preq = new_drive_request(segment->lreq);
    if (parity_is_lost(*segment)) {
        // With the parity member lost, only the data is written. Look again under the global lock, and keep that until
        // the chain has asked for its stripe lock: a rebuild that began in between could make this row's parity from
        // the old data, and this write would never correct it.
        interrupts_off lock;
        if (parity_is_lost(*segment)) {
            segment->lreq->status |= STATUS_RECOVERED;
            issue_chain(segment, build_plain_transfer(preq, *segment));
            return;
        }
    }
    issue_chain(segment, build_row_update(preq, *segment, policy));
}

}  // namespace tarvo
