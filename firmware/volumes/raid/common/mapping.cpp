// The mapping of concatenated and striped volumes.
#include "firmware/volumes/raid/common/mapping.h"

#include "firmware/commands/hooks.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/drives/core/schedule_drive_request.h"
#include "firmware/drives/core/sg.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/volumes/raid/mirror/raid1.h"

#include <algorithm>

namespace tarvo {

namespace {

// For each data drive: the blocks of a chunk, and a remainder too small to be worth a chunk of its own.
constexpr u32 CHUNK_BLOCKS_PER_DRIVE = 1024;
constexpr u32 CHUNK_SLACK_BLOCKS = 16;

// What the port driver takes in one command.
constexpr u32 MAX_DRIVE_REQUEST_ELEMENTS = 33;

// `skip_bytes` of the host's data lie between the drive's strips; with 0 its data is contiguous.
void describe_host_data(preq_struct *preq, u32 host_offset, u32 blocks, u32 first_strip, u32 strip, u32 skip_bytes)
{
    const logical_request *lreq = preq->logical;
    transfer_description &transfer = preq->physical_transfer;
    transfer.bytes_to_transfer = blocks * BLOCK_BYTES;
    transfer.host_sg_flags = list_has_bus_addresses(lreq->request_type) ? ALL_HOST_ELEMENTS : 0;

    // Set even for a list of one piece, which doesn't need it: if the read fails, the regenerated data is copied to the
    // host at this offset.
    transfer.sg_offset = host_offset * BLOCK_BYTES;

    // A host list that is too short for the transfer takes no short cut, so that `build_sg` finds the fault.
    const bool one_piece = (skip_bytes == 0 || blocks <= first_strip) && lreq->sg_count == 1 &&
                           lreq->sg[0].address != BIT_BUCKET_ADDRESS &&
                           transfer.sg_offset + transfer.bytes_to_transfer <= lreq->sg[0].length;
    if (one_piece) {
        transfer.sg[0] = {lreq->sg[0].address + transfer.sg_offset, transfer.bytes_to_transfer, 0};
        transfer.sg_count = 1;
    } else {
        build_sg(preq, first_strip, strip, skip_bytes);
    }
}

bool fits_port_driver(const striped_chunk &chunk)
{
    const logical_data *ld = chunk.ld;
    for (u32 i = 0; i < chunk.map.drive_count; i++) {
        const mapped_drive &entry = chunk.map.drives[i];
        const u32 bytes = entry.block_count * BLOCK_BYTES;

        // A cheap upper bound, which mostly saves `count_sg`: the drive's list gets a new element at each strip, at
        // each element of the host's list, and after each BIT_BUCKET_BYTES that go to the bit bucket.
        const u32 at_most =
            (entry.block_count >> strip_shift(ld)) + 1 + chunk.lreq->sg_count + bytes / BIT_BUCKET_BYTES;
        if (at_most > MAX_DRIVE_REQUEST_ELEMENTS &&
            count_sg(chunk.lreq, entry.sg_offset * BLOCK_BYTES, bytes, entry.initial_strip_offset,
                     ld->distribution_factor, ld->bytes_per_group) > MAX_DRIVE_REQUEST_ELEMENTS)
            return false;
    }
    return true;
}

// For a drive that would get `count` blocks in one piece. The cache's lists can have an element for each line.
u32 blocks_that_fit_a_list(const logical_request *lreq, u32 offset, u32 count)
{
    while (count > 1 && count_sg(lreq, offset * BLOCK_BYTES, count * BLOCK_BYTES, 0, 0, 0) > MAX_DRIVE_REQUEST_ELEMENTS)
        count /= 2;
    return count;
}

// Maps as many of `count` blocks as leave every drive with a list that the port driver takes.
void map_chunk(striped_chunk *chunk, u32 count)
{
    // With several data drives, a drive's strips are not adjacent in the host's data, so each row adds an element to
    // its list.
    const u32 row = chunk->ld->blocks_per_row;
    if (chunk->ld->primary_drive_count > 1)
        count = std::min(count, MAX_DRIVE_REQUEST_ELEMENTS * row);

    for (;;) {
        chunk->count = count;
        map_logical_request(&chunk->map, chunk->block, count, chunk->host_offset, chunk->ld);
        if (count == 1 || fits_port_driver(*chunk))
            return;
        count = count > row ? count - row : count / 2;
    }
}

bool volume_is_expanding(const logical_request *lreq)
{
    return IoPathVars.expand_running && xp.unit == lreq->unit;
}

preq_struct *build_physical_request(const mapped_drive &entry, u64 block, const striped_chunk &chunk)
{
    preq_struct *preq = new_drive_request(chunk.lreq);
    preq->drive = chunk.ld->drive_map[entry.drive_index];
    preq->block = chunk.ld->offset_to_data + entry.block_address;
    preq->stripe = block;
    preq->stripe_length = entry.block_count;
    set_stripe_hold(preq, chunk.locks.take);
    build_cdb(chunk.lreq->command, preq, preq->block, entry.block_count, {});
    return preq;
}

void schedule_chunk(striped_chunk &chunk, const striped_plan &plan)
{
    const mapped_request &map = chunk.map;
    if (map.one_stripe) {
        u64 block = chunk.block;
        for (u32 i = 0; i < map.drive_count; i++) {
            preq_struct *preq = build_physical_request(map.drives[i], block, chunk);
            plan.finish_entry(preq, map.drives[i], chunk);
            schedule_chain(preq, plan.copies, chunk.locks);
            block += map.drives[i].block_count;
        }
        return;
    }

    // The chunk spans several rows, so one drive's blocks are not one range of the volume and can't have a lock of
    // their own. All drives' requests form one chain, under one lock on the whole chunk.
    preq_struct *first = nullptr;
    preq_struct **link = &first;
    for (u32 i = 0; i < map.drive_count; i++) {
        preq_struct *preq = build_physical_request(map.drives[i], chunk.block, chunk);
        preq->stripe_length = chunk.count;
        *link = preq;
        link = &plan.finish_entry(preq, map.drives[i], chunk)->next_request;
    }
    schedule_chain(first, map.drive_count * plan.copies, chunk.locks);
}

}  // namespace

lock_policy background_lock_policy(const logical_request *lreq)
{
    // On a volume with spares, a member may start being copied onto one at any moment. Writes then take locks as on a
    // redundant volume, or the copy could read a block just before a write changes it.
    const logical_data *ld = lreq->volume;
    if (ld->spare_status.get() || ld->volume_state != VOL_OK)
        return redundant_lock_policy(lreq);

    const bool check = IoPathVars.background_unit == lreq->unit && !(lreq->request_type & RT_NO_STRIPE_LOCK);
    return {check, check && volume_is_expanding(lreq)};
}

lock_policy redundant_lock_policy(const logical_request *lreq)
{
    const bool check = !(lreq->request_type & RT_NO_STRIPE_LOCK);
    return {check, check && (lreq->command != BMIC_READ || volume_is_expanding(lreq))};
}

void begin_mapping(logical_request *lreq)
{
    lreq->physical_count.reset(1);
    lreq->mapped_blocks = 0;
}

void count_piece(logical_request *lreq, u32 blocks, u32 physicals)
{
    lreq->mapped_blocks += blocks;
    if (const u32 more = physicals - (lreq->mapped_blocks == lreq->block_count))  // 0 for a request in one piece
        lreq->physical_count += more;
}

preq_struct *new_drive_request(logical_request *lreq)
{
    preq_struct *preq = alloc_or_get_physical_request(lreq);
    preq->logical = lreq;
    preq->originator_code = ORIG_HOST_IO;
    preq->operation_type = DISK_OPERATION;
    preq->driver_status = STATUS_GOOD;
    preq->iop_error = IOP_GOOD;
    preq->stripe_operation = 0;
    preq->sequence_count.reset();
    return preq;
}

void describe_host_range(preq_struct *preq, u32 host_offset, u32 blocks)
{
    describe_host_data(preq, host_offset, blocks, blocks, blocks, 0);
}

void describe_buffer(preq_struct *preq, const void *buffer, u32 blocks)
{
    transfer_description &transfer = preq->physical_transfer;
    transfer.buffer_size = blocks;
    transfer.bytes_to_transfer = blocks * BLOCK_BYTES;
    transfer.host_sg_flags = 0;
    transfer.sg[0] = {address_of(buffer), transfer.bytes_to_transfer, 0};
    transfer.sg_count = 1;
}

u8 *give_own_buffer(preq_struct *preq, u32 blocks)
{
    u8 *buffer = XRRAM_Alloc(blocks, &preq->physical_transfer.buffer_index);
    describe_buffer(preq, buffer, blocks);
    return buffer;
}

void schedule_chain(preq_struct *first, u32 holders, lock_policy locks)
{
    first->stripe_operation = locks.take;
    first->unlock_count = static_cast<u8>(holders);
    schedule_drive_request(first, locks.check);
}

void direct_mapper(logical_request *lreq, logical_data *ld)
{
    // Two writes to the same blocks must reach both copies in the same order.
    const bool mirrored_write = ld->fault_tolerance_mode == FT_RAID1 && lreq->command != BMIC_READ;
    const lock_policy locks = mirrored_write ? redundant_lock_policy(lreq) : background_lock_policy(lreq);
    const u32 copies = mirrored_write ? ld->physical_drive_count / ld->primary_drive_count : 1;
    const u32 count = lreq->block_count;

    for (u32 done = 0; done < count;) {
        const u32 position = static_cast<u32>((lreq->block + done) / ld->blocks_per_drive);
        const u64 block = (lreq->block + done) % ld->blocks_per_drive;
        const u32 on_drive = static_cast<u32>(std::min<u64>(count - done, ld->blocks_per_drive - block));
        const u32 blocks = blocks_that_fit_a_list(lreq, done, on_drive);
        preq_struct *preq = new_drive_request(lreq);
        preq->drive = ld->drive_map[position];
        preq->block = ld->offset_to_data + block;
        preq->stripe = block;
        preq->stripe_length = blocks;
        set_stripe_hold(preq, locks.take);
        build_cdb(lreq->command, preq, preq->block, blocks, {});
        describe_host_range(preq, done, blocks);
        if (mirrored_write)
            chain_mirrored_write(preq, locks.take, ld, position);

        done += blocks;
        count_piece(lreq, blocks, copies);
        schedule_chain(preq, copies, locks);
    }
}

u64 map_logical_request(mapped_request *map, u64 block, u32 count, u32 host_offset, const logical_data *ld)
{
    const u32 strip = ld->distribution_factor;
    const u32 data_drives = ld->primary_drive_count;
    const u32 in_row = static_cast<u32>(block % ld->blocks_per_row);
    const u32 in_strip = in_row & (strip - 1);
    u64 row_base = block / ld->blocks_per_row * strip;
    u32 position = in_row >> strip_shift(ld);

    u32 done = data_drives == 1 ? count : std::min(count, strip - in_strip);
    map->drives[0] = {position, row_base + in_strip, done, host_offset, done};
    map->drive_count = 1;
    map->one_stripe = data_drives == 1 || in_row + count <= ld->blocks_per_row;

    for (u32 entry = 1; done < count; entry = entry + 1 == data_drives ? 0 : entry + 1) {
        const u32 blocks = std::min(strip, count - done);
        if (map->drive_count == data_drives) {
            map->drives[entry].block_count += blocks;
        } else {
            if (++position == data_drives) {
                position = 0;
                row_base += strip;
            }
            map->drives[map->drive_count++] = {position, row_base, blocks, host_offset + done, strip};
        }
        done += blocks;
    }
    return row_base;
}

u32 striped_chunk_blocks(const logical_data *ld, u32 count)
{
    const u32 usual = ld->primary_drive_count * CHUNK_BLOCKS_PER_DRIVE;
    return count > usual + CHUNK_SLACK_BLOCKS ? usual : count;
}

void map_striped_request(logical_request *lreq, const logical_data *ld, const striped_plan &plan)
{
    striped_chunk chunk;
    chunk.lreq = lreq;
    chunk.ld = ld;
    chunk.locks = plan.locks;
    chunk.block = lreq->block + lreq->mapped_blocks;
    chunk.host_offset = lreq->mapped_blocks;

    const u32 longest_last_chunk = plan.chunk_blocks + ld->primary_drive_count * CHUNK_SLACK_BLOCKS;
    u32 left = lreq->block_count - lreq->mapped_blocks;
    do {
        map_chunk(&chunk, chunk.host_offset != 0 && left <= longest_last_chunk ? left : plan.chunk_blocks);
        count_piece(lreq, chunk.count, chunk.map.drive_count * plan.copies);
        schedule_chunk(chunk, plan);

        left -= chunk.count;
        chunk.block += chunk.count;
        chunk.host_offset += chunk.count;
    } while (left != 0 && !put_aside_for_memory(lreq));
}

void build_physical_sgl(preq_struct *preq, const mapped_drive &entry, const striped_chunk &chunk)
{
    describe_host_data(preq, entry.sg_offset, entry.block_count, entry.initial_strip_offset,
                       chunk.ld->distribution_factor, chunk.ld->bytes_per_group);
}

u64 striped_volume_block(const logical_data *ld, u32 position, u64 drive_block)
{
    const u32 strip = ld->distribution_factor;
    return map_physical_block_to_stripe_logical_block(drive_block, ld) + position * strip +
           ((drive_block - ld->offset_to_data) & (strip - 1));
}

drive_extent_map no_req_multiblock_mapper(const logical_data *ld, u64 block, u32 count)
{
    drive_extent_map extents{};
    mapped_request map;
    map_logical_request(&map, block, count, 0, ld);

    for (u32 i = 0; i < map.drive_count; i++) {
        const mapped_drive &entry = map.drives[i];
        u32 index = entry.drive_index;
        do {
            extents.start_block[ld->drive_map[index]] = ld->offset_to_data + entry.block_address;
            extents.block_count[ld->drive_map[index]] = entry.block_count;
        } while (raid1_next_drive_in_mirror(&index, ld));
    }
    return extents;
}

void print_mapped_request(const mapped_request *map)
{
    UART_Print(0, "Mapped Request (%p)\n", static_cast<const void *>(map));
    UART_Print(0, "  Drive count = %u\n", map->drive_count);
    UART_Print(0, "  One Stripe  = %u\n", map->one_stripe);
    for (u32 i = 0; i < std::min(map->drive_count, MAX_DRIVES); i++) {
        const mapped_drive &entry = map->drives[i];
        UART_Print(0, "  Drive Data %u\n", i);
        UART_Print(0, "    Drive                = D%03u\n", entry.drive_index);
        UART_Print(0, "    Block Address        = 0x%lx\n", entry.block_address);
        UART_Print(0, "    Block Count          = %u\n", entry.block_count);
        UART_Print(0, "    SG Offset            = %u\n", entry.sg_offset);
        UART_Print(0, "    Initial strip offset = %u\n", entry.initial_strip_offset);
    }
}

}  // namespace tarvo
