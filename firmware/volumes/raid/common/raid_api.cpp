// Fills the tables of the RAID levels.
#include "firmware/volumes/raid/common/raid_api.h"

#include "firmware/drives/core/complete_task.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/volumes/raid/common/raid0.h"
#include "firmware/volumes/raid/mirror/raid1.h"
#include "firmware/volumes/raid/parity/parity_generate.h"
#include "firmware/volumes/raid/parity/parity_mapper.h"
#include "firmware/volumes/raid/parity/parity_regen.h"
#include "firmware/volumes/raid/parity/parity_volume.h"

namespace tarvo {

raid_operations raid_api[RAID_API_LEVELS];

namespace {

constexpr u32 MAX_SAFE_PARITY_STRIPE_BLOCKS = 8192;

u32 max_safe_parity_stripe_blocks;

constexpr raid_operations raid_5_api = {
    .no_req_mapper = no_req_parity_mapper,
    .mapper = parity_mapper,
    .unit_state = unit_state_parity,
    .regenerate_request = regen_request_parity,
    .regen_sector = regen_sector_parity,
    .rebuild_init = rebuild_init_parity,
    .rebuild_iteration = rebuild_iteration_parity,
    .surface_iteration = surface_iteration_parity,
    .drive_redundancy = drive_redundancy_parity,
    .pba_to_lba = nullptr,
    .ddr_transfers =
        [](const logical_data *) {
            return ddr_transfer_counts{{11, 11}, {6, 6}};
        },
    .drive_transfers =
        [](const logical_data *) {
            return drive_transfer_counts{4, 2};
        },
    .num_surface_operations = [](const logical_data *ld) -> u32 { return ld->num_parity_groups; },
    .supports_non_blocking_background = [] { return true; },
};

void init_raid_5(raid_operations *operations)
{
    *operations = raid_5_api;
}

void refuse_request(logical_request *lreq, logical_data *)
{
    lreq->status = STATUS_INVALID;
    logical_request_complete(lreq);
}

// Drives from another controller can bring a volume of a level that this one lacks. It is left as it is, and its
// reads and writes are refused.
void init_unsupported_level(raid_operations *operations)
{
    init_raid_0(operations);
    operations->mapper = refuse_request;
    operations->unit_state = [](logical_data *ld, bool *) { return ld->volume_state.get(); };
    operations->rebuild_init = [](logical_data *) { rp.drive_rebuilding = REBUILD_NO_DRIVE; };
    operations->pba_to_lba = nullptr;
}

}  // namespace

void init_raid()
{
    set_max_safe_parity_stripe_blocks();
    for (raid_operations &level : raid_api)
        init_unsupported_level(&level);

    init_raid_0(&raid_api[FT_RAID0]);
    init_raid_1(&raid_api[FT_RAID1]);
    init_raid_1(&raid_api[FT_NWAY_MIRROR]);
    init_raid_5(&raid_api[FT_RAID5]);
}

u32 get_max_safe_parity_stripe_blocks()
{
    return max_safe_parity_stripe_blocks;
}

void set_max_safe_parity_stripe_blocks()
{
    max_safe_parity_stripe_blocks = MAX_SAFE_PARITY_STRIPE_BLOCKS;
}

}  // namespace tarvo
