// Reads, writes and regeneration on mirrors. Their state, rebuild and scan are in mirror_background.cpp.
#include "firmware/volumes/raid/mirror/raid1.h"

#include "firmware/drives/core/sg.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/volumes/raid/common/mapping.h"
#include "firmware/volumes/raid/mirror/mirror_background.h"
#include "firmware/volumes/raid/mirror/read_balance.h"
#include "firmware/volumes/raid/recovery/error_task.h"
#include "firmware/volumes/raid/recovery/regen_reads.h"
#include "firmware/volumes/raid/recovery/regenerate.h"
#include "firmware/volumes/raid/state/spares.h"

#include <algorithm>

namespace tarvo {

namespace {

preq_struct *finish_read(preq_struct *preq, const mapped_drive &entry, striped_chunk &chunk)
{
    const logical_data *ld = chunk.ld;
    const bool solid_state =
        ld->drive_type_mix_allowance == DRIVE_RULE_SAS_SSD || ld->drive_type_mix_allowance == DRIVE_RULE_SATA_SSD;
    const u32 index = solid_state ? rr_load_balance(entry.drive_index, ld)
                                  : hdd_load_balance(entry.drive_index, entry.block_address, entry.block_count, ld);

    preq->drive = ld->drive_map[index];
    build_physical_sgl(preq, entry, chunk);
    return preq;
}

preq_struct *finish_write(preq_struct *preq, const mapped_drive &entry, striped_chunk &chunk)
{
    build_physical_sgl(preq, entry, chunk);
    return chain_mirrored_write(preq, chunk.locks.take, chunk.ld, entry.drive_index);
}

// The entry's strips lie a row apart in the chunk's buffer, as they do in the host's data.
void describe_buffered_strips(preq_struct *preq, const mapped_drive &entry, const striped_chunk &chunk)
{
    const logical_data *ld = chunk.ld;
    const u8 *data = chunk.buffer + (entry.sg_offset - chunk.host_offset) * BLOCK_BYTES;
    transfer_description &transfer = preq->physical_transfer;

    describe_buffer(preq, data, entry.block_count);
    transfer.buffer_index = chunk.buffer_index;
    transfer.sg_count = 0;
    for (u32 left = entry.block_count, strip = entry.initial_strip_offset; left != 0; strip = ld->distribution_factor) {
        const u32 blocks = std::min(left, strip);
        transfer.sg[transfer.sg_count++] = {address_of(data), blocks * BLOCK_BYTES, 0};
        data += blocks * BLOCK_BYTES + ld->bytes_per_group;
        left -= blocks;
    }
}

// The host may change its pages while a write is under way, and two drives that fetched them at different moments would
// differ. So the data is copied once, and all mirrors are written from that buffer.
preq_struct *finish_buffered_write(preq_struct *preq, const mapped_drive &entry, striped_chunk &chunk)
{
    if (&entry == chunk.map.drives) {
        chunk.buffer = XRRAM_Alloc(chunk.count, &chunk.buffer_index, chunk.map.drive_count * chunk.ld->raid1);
        MEM_SGHostCopy(chunk.lreq, chunk.buffer, chunk.count * BLOCK_BYTES, chunk.host_offset * BLOCK_BYTES,
                       SGCOPY_FROM_HOST);
    }
    describe_buffered_strips(preq, entry, chunk);
    return chain_mirrored_write(preq, chunk.locks.take, chunk.ld, entry.drive_index);
}

void multiblock_mapper_raid1(logical_request *lreq, logical_data *ld)
{
    const u32 count = lreq->block_count;
    striped_plan plan = {.locks = redundant_lock_policy(lreq),
                         .chunk_blocks = striped_chunk_blocks(ld, count),
                         .copies = ld->raid1,
                         .finish_entry = finish_write};

    if (lreq->command == BMIC_READ) {
        plan.copies = 1;
        plan.finish_entry = finish_read;

        // A long read is split so that all copies can work on it.
        if (count > ld->blocks_per_row)
            plan.chunk_blocks = striped_chunk_blocks(ld, std::max(count / ld->raid1, 1u));
    } else if (is_double_buffered(lreq)) {
        plan.finish_entry = finish_buffered_write;
        plan.chunk_blocks = std::min(plan.chunk_blocks, get_max_safe_parity_stripe_blocks());
    }
    map_striped_request(lreq, ld, plan);
}

// Calls `read` with the drive of each copy of these blocks after the one on `drive`, until it reports success.
template <typename Read>
bool read_other_copy(const logical_data *ld, u32 drive, u64 block, u32 count, Read read)
{
    const int own_index = drive_from_physical_drive(drive, ld);
    if (own_index < 0)
        return false;

    for (u32 copy = 1; copy < ld->raid1; copy++) {
        const u32 index = (static_cast<u32>(own_index) + copy * ld->primary_drive_count) % ld->physical_drive_count;
        const u8 source = source_of_blocks(ld, ld->drive_map[index], block, count);
        if (source != NO_READABLE_DRIVE && read(source))
            return true;
    }
    return false;
}

void regen_request_raid1(preq_struct *failed, u8 unit, logical_data *ld, bool *done_if_drive_fails)
{
    if (!is_read_command(failed)) {
        settle_failed_write(failed, ld, done_if_drive_fails);
        return;
    }

    u64 block;
    u32 count;
    scsi_cdb_to_lba(failed->cdb, &block, &count);

    const auto read_once = [=](u8 source) {
        prepare_regen_read(regen_request[0], failed, source);
        run_regen_reads(regen_request[0], 1, failed, unit, ld);
        return status_succeeded(regen_request[0]->driver_status);
    };
    const bool delivered = read_other_copy(ld, failed->drive, block, count, [=](u8 source) {
        return read_once(source) || (ld->drive_state[source] == MEMBER_OK && read_once(source));
    });
    failed->driver_status = delivered ? STATUS_RECOVERED : STATUS_FAILED;
}

[[nodiscard]] request_status regen_sector_raid1(u32 drive, u64 block, u8, logical_data *ld, preq_struct *)
{
    if (!in_data_area(ld, block))
        return STATUS_FAILED;

    request_status status;
    const auto read_sector = [&](u8 source) {
        status = regen_read_sector(source, block, 0, 0);
        return !status_failed(status);
    };

    // A spare that is still being filled has its member beside it.
    const u32 member = spare_to_replaced_drive(ld, drive);
    if (member != NO_DRIVE) {
        const u8 source = readable_drive(ld, member);
        if (source != NO_READABLE_DRIVE && source != drive && read_sector(source))
            return status;
    }
    return read_other_copy(ld, drive, block, 1, read_sector) ? status : STATUS_FAILED;
}

bool raid1_pba_to_lba(const logical_data *ld, u32 index, u64 drive_block, u64 *volume_block)
{
    *volume_block = striped_volume_block(ld, raid1_primary_drive(index, ld), drive_block);
    return true;
}

constexpr raid_operations raid_1_api = {
    .no_req_mapper = no_req_multiblock_mapper,
    .mapper = multiblock_mapper_raid1,
    .unit_state = unit_state_raid1,
    .regenerate_request = regen_request_raid1,
    .regen_sector = regen_sector_raid1,
    .rebuild_init = rebuild_init_raid1,
    .rebuild_iteration = rebuild_iteration_raid1,
    .surface_iteration = surface_iteration_raid1,
    .drive_redundancy = raid1_drive_redundancy,
    .pba_to_lba = raid1_pba_to_lba,
    .ddr_transfers =
        [](const logical_data *ld) {
            return ddr_transfer_counts{{ld->raid1 + 1u, 0}, {ld->raid1 + 1u, 0}};
        },
    .drive_transfers =
        [](const logical_data *ld) {
            return drive_transfer_counts{ld->raid1, ld->raid1};
        },
    .num_surface_operations = [](const logical_data *ld) { return (ld->raid1 - 1u) * ld->primary_drive_count; },
    .supports_non_blocking_background = [] { return true; },
};

}  // namespace

void init_raid_1(raid_operations *operations)
{
    *operations = raid_1_api;
}

bool is_double_buffered(const logical_request *lreq)
{
    return lreq->command != BMIC_READ && lreq->request_type.has(RT_HOST_ADDRESSES) &&
           (global_ris->ctlr.misc_cfg_flags & MISC_CFG_DOUBLE_BUFFER_MIRRORS) && is_redundant(lreq->volume);
}

preq_struct *chain_mirrored_write(preq_struct *write, bool holds_lock, const logical_data *ld, u32 position)
{
    preq_struct *last = write;
    for (u32 index = position; raid1_next_drive_in_mirror(&index, ld);) {
        preq_struct *copy = alloc_physical_request();
        copy_physical_request(copy, write);
        share_physical_sg(copy);
        copy->drive = ld->drive_map[index];
        set_stripe_hold(copy, holds_lock);
        copy->next_request = write->next_request;
        write->next_request = copy;
        if (last == write)
            last = copy;
    }
    return last;
}

bool raid1_next_drive_in_mirror(u32 *index, const logical_data *ld)
{
    *index += ld->primary_drive_count;
    return *index < ld->physical_drive_count;
}

u32 raid1_primary_drive(u32 index, const logical_data *ld)
{
    return index % ld->primary_drive_count;
}

u8 primary_drive_idx_to_nth_mirror_without_spare(u32 position, u32 copy, const logical_data *ld)
{
    return ld->drive_map[position + copy * ld->primary_drive_count];
}

}  // namespace tarvo
