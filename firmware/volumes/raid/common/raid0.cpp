// The operations of RAID 0. It has nothing to regenerate from, but a member that predicts its failure can still be
// copied onto a spare.
#include "firmware/volumes/raid/common/raid0.h"

#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/volumes/raid/common/copy_compare.h"
#include "firmware/volumes/raid/common/mapping.h"

namespace tarvo {

namespace {

preq_struct *finish_entry(preq_struct *preq, const mapped_drive &entry, striped_chunk &chunk)
{
    build_physical_sgl(preq, entry, chunk);
    return preq;
}

void multiblock_mapper_raid0(logical_request *lreq, logical_data *ld)
{
    map_striped_request(lreq, ld,
                        {.locks = background_lock_policy(lreq),
                         .chunk_blocks = striped_chunk_blocks(ld, lreq->block_count),
                         .copies = 1,
                         .finish_entry = finish_entry});
}

volume_state_code unit_state_raid0(logical_data *ld, bool *accepted)
{
    *accepted = false;
    for (u32 slot = 0; slot < ld->physical_drive_count; slot++)
        if (ld->drive_state[ld->drive_map[slot]] == MEMBER_FAILED && !member_available(ld, ld->drive_map[slot]))
            return VOL_FAILED;

    volume_state_code state = VOL_OK;
    for (u32 slot = 0; slot < ld->physical_drive_count; slot++) {
        const u8 member = ld->drive_map[slot];
        const u8 spare = ld->spare_map[member];
        const member_state_code member_state = ld->drive_state[member], spare_state = ld->drive_state[spare];
        if (spare != member && (member_state == MEMBER_REBUILD || spare_state == MEMBER_REBUILD)) {
            const bool has_source = member_state == MEMBER_OK || spare_state == MEMBER_OK;
            state = has_source && state != VOL_FAILED ? VOL_NEEDS_PS_REBUILD : VOL_FAILED;
        } else if (member_state == MEMBER_REBUILD) {
            ld->set_member_state(member, MEMBER_OK);
            ld->replaced_marked_ok_map.add(member);
            *accepted = true;
        }
    }
    return state;
}

void rebuild_init_raid0(logical_data *ld)
{
    for (u32 slot = 0; slot < ld->physical_drive_count; slot++) {
        const u8 member = ld->drive_map[slot];
        const u8 spare = ld->spare_map[member];
        rp.member_drive = member;
        rp.spare_entry = spare;
        if (spare == member)
            continue;

        if (rebuildable_replacement(member) && ld->drive_state[spare] == MEMBER_OK) {
            rp.drive_rebuilding = member;
            rp.source_drive = spare;
            rp.spare_copy = false;
            return;
        }
        if (rebuildable_replacement(spare) && ld->drive_state[member] == MEMBER_OK) {
            rp.drive_rebuilding = spare;
            rp.source_drive = member;
            rp.spare_copy = true;
            rp.replaced_drive = member;
            return;
        }
    }
    rp.drive_rebuilding = REBUILD_NO_DRIVE;
}

bool pba_to_lba_raid0(const logical_data *ld, u32 index, u64 drive_block, u64 *volume_block)
{
    *volume_block = striped_volume_block(ld, index, drive_block);
    return true;
}

constexpr raid_operations raid_0_api = {
    .no_req_mapper = no_req_multiblock_mapper,
    .mapper = multiblock_mapper_raid0,
    .unit_state = unit_state_raid0,
    .regenerate_request = [](preq_struct *failed, u8, logical_data *,
                             bool *) { failed->driver_status = STATUS_FAILED; },
    .regen_sector = [](u32, u64, u8, logical_data *, preq_struct *) { return STATUS_FAILED; },
    .rebuild_init = rebuild_init_raid0,
    .rebuild_iteration = rebuild_by_copy,
    .surface_iteration = [](u8, u64, u32, bool) { return SURFACE_ITERATION_FAILED; },
    .drive_redundancy = [](u32, const logical_data *) { return false; },
    .pba_to_lba = pba_to_lba_raid0,
    .ddr_transfers =
        [](const logical_data *) {
            return ddr_transfer_counts{{2, 0}, {2, 0}};
        },
    .drive_transfers =
        [](const logical_data *) {
            return drive_transfer_counts{1, 1};
        },
    .num_surface_operations = [](const logical_data *) { return 1u; },
    .supports_non_blocking_background = [] { return false; },
};

}  // namespace

void init_raid_0(raid_operations *operations)
{
    *operations = raid_0_api;
}

}  // namespace tarvo
