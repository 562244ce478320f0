// The state and the surface scan of parity volumes.
#include "firmware/volumes/raid/parity/parity_volume.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/requests/request_type.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/records/volumes/surface_progress.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/parity/parity_generate.h"
#include "firmware/volumes/raid/parity/parity_layout.h"

#include <algorithm>

namespace tarvo {

namespace {

// The member slots of a group that are not simply good.
struct group_health {
    int failed;
    int rebuilding;          // the member or its spare; the next three are among these
    int spare_for_failed;    // a spare is being rebuilt for a failed member
    int copying_back;        // a member is being rebuilt from its complete spare
    int predictive_copying;  // a working member is being copied onto a spare

    int troubled() const { return failed + rebuilding; }

    // The slots whose data is on no drive at present.
    int lost() const { return troubled() - predictive_copying - copying_back; }

    // Too many new drives to rebuild any of them, and nothing else amiss.
    bool only_new_drives() const { return lost() >= 2 && failed == 0 && copying_back == 0 && spare_for_failed == 0; }
};

group_health health_of(const logical_data *ld, u32 group)
{
    return {static_cast<int>(count_drives_in_group_in_state(ld, group, MEMBER_FAILED)),
            static_cast<int>(count_drives_in_group_in_state(ld, group, MEMBER_REBUILD)),
            static_cast<int>(count_spare_replacement_drives_in_group(ld, group)),
            static_cast<int>(count_spare_ok_drives_in_group(ld, group)),
            static_cast<int>(count_predictive_spare_replacement_drives_in_group(ld, group))};
}

volume_state_code state_of(const group_health &health)
{
    if (health.lost() >= 2)
        return VOL_FAILED;
    if (health.rebuilding > health.predictive_copying)
        return VOL_NEEDS_REBUILD;
    if (health.predictive_copying > 0)
        return VOL_NEEDS_PS_REBUILD;
    return health.failed > 0 ? VOL_DEGRADED : VOL_OK;
}

// The volume takes the most urgent state of its groups.
volume_state_code more_urgent(volume_state_code a, volume_state_code b)
{
    for (const volume_state_code state : {VOL_FAILED, VOL_NEEDS_REBUILD, VOL_NEEDS_PS_REBUILD, VOL_DEGRADED})
        if (a == state || b == state)
            return state;
    return VOL_OK;
}

// Takes the new drives as they are. The parity is built anew once the host writes again.
void accept_new_drives(logical_data *ld, u32 group)
{
    for (u32 index = 0; index < ld->drives_per_parity_group; index++) {
        const u8 drive = ld->spare_map[group_member(ld, group, index)];
        if (ld->drive_state[drive] == MEMBER_REBUILD) {
            ld->set_member_state(drive, MEMBER_OK);
            ld->replaced_marked_ok_map.add(drive);
        }
    }
    ld->surface.flags.clear();
    ld->surface.wait_for_first_write = true;
    ld->surface.position = ld->offset_to_data;
}

bool parity_initialised(const logical_data *ld)
{
    return ld->surface.flags.has(SURFACE_INIT_COMPLETE);
}

void log_parity_event(event_id event, const member_range &range, u64 lba)
{
    if (!(global_ris->ctlr.misc_cfg_flags & MISC_CFG_QUIET_PARITY_INCONSISTENCY))
        log_block_event(event, range.unit, lba, range.ld->blocks_per_row, NO_DRIVE);
}

void report_inconsistency(const member_range &range, u64 lba)
{
    scan_entry &scan = sa.unit[range.unit];
    scan.inconsistency_seen = true;
    scan.good_operations = 0;
    range.ld->surface.flags |= SURFACE_INCONSISTENT;
    if (scan.reported_inconsistencies >= MAX_REPORTED_INCONSISTENCIES)
        return;

    log_parity_event(EVENT_SURFACE_INCONSISTENT, range, lba);
    sob_alert("Inconsistent parity, U%02u LBA=0x%lX count=0x%X\n", range.unit, lba, range.ld->blocks_per_row);
    ++scan.reported_inconsistencies;
}

// Before the parity is initialised, wrong parity is what the scan expects, and is mended silently.
background_result handle_inconsistency(const member_range &range, u64 lba)
{
    logical_data *ld = range.ld;
    const bool initialised = parity_initialised(ld);
    sa.unit[range.unit].inconsistent_block = range.block;
    if (initialised)
        report_inconsistency(range, lba);

    const surface_control_bits control = ld->surface.control;
    if ((control & SURFACE_CHECK_ONLY) || (initialised && (control & SURFACE_NO_REPAIR_ONCE_INITIALISED)))
        return BKGND_IO_OK;

    const background_result result = generate_or_check_parity(range, BKGND_MODE_GENERATE, RT_SURFACE_ANALYSIS);
    if (result == BKGND_IO_OK && initialised) {
        log_parity_event(EVENT_SURFACE_PARITY_FIXED, range, lba);
        UART_Print(0, "Parity inconsistency repaired, U%02u LBA=0x%lX count=0x%X\n", range.unit, lba,
                   ld->blocks_per_row);
        ++ld->surface.repaired_count;
    }
    return result;
}

u32 scan_mode(const member_range &range)
{
    if (parity_initialised(range.ld))
        return BKGND_MODE_FIND_MISMATCH;
    return sa.unit[range.unit].good_operations < SCAN_TRUSTED_OPERATIONS ? BKGND_MODE_GENERATE : BKGND_MODE_CHECK;
}

background_result scan_blocking(const member_range &range, u64 lba)
{
    const u32 mode = scan_mode(range);
    const background_result result = generate_or_check_parity(range, mode, RT_SURFACE_ANALYSIS);
    if (result == BKGND_IO_INCONSISTENT)
        return handle_inconsistency(range, lba);
    if (mode != BKGND_MODE_GENERATE)
        ++sa.unit[range.unit].good_operations;
    return result;
}

// A non-blocking operation reports its own end to the scan. `*reported` counts those that were started, so that the
// caller can report the rest.
surface_iteration_result scan_groups(member_range range, bool blocking, u32 *reported)
{
    const logical_data *ld = range.ld;
    const u32 parity_index = get_parity_drive_index(ld, (range.block - ld->offset_to_data) >> strip_shift(ld));
    const u64 stripe_lba = map_physical_block_to_stripe_logical_block(range.block, ld);

    for (u32 group = 0; group < ld->num_parity_groups; group++) {
        const u64 lba = stripe_lba + u64{group} * ld->blocks_per_row;
        range.target = ld->spare_map[group_member(ld, group, parity_index)];
        if (parity_initialised(ld)) {
            if (lba >= ld->blocks_on_volume)
                break;
            range.count = static_cast<u32>(std::min<u64>(range.count, ld->blocks_on_volume - lba));
        }

        *reported += !blocking;
        const background_result result =
            blocking ? scan_blocking(range, lba) : generate_or_check_parity_non_blocking(range, scan_mode(range));
        if (result != BKGND_IO_OK) {
            if (tells_of_lost_block(result, range.count))
                surface_note_unreadable(range.unit, stripe_lba, group_count(ld) * ld->blocks_per_row);
            return SURFACE_ITERATION_FAILED;
        }
    }
    return SURFACE_ITERATION_OK;
}

}  // namespace

volume_state_code unit_state_parity(logical_data *ld, bool *accepted)
{
    *accepted = false;
    volume_state_code state = VOL_OK;
    for (u32 group = 0; group < ld->num_parity_groups; group++) {
        const group_health health = health_of(ld, group);

        // Once a member is lost, its data is whatever the parity yields, whether or not that was ever initialised, so
        // the parity counts as initialised from now on. A member that is being copied back from its spare is not lost,
        // and the scan must still initialise the parity afterwards.
        if (ld->num_parity_groups == 1 && health.lost() > 0) {
            ld->surface.flags |= SURFACE_INIT_COMPLETE;
            ld->surface.wait_for_first_write = false;
        }

        if (health.only_new_drives()) {
            accept_new_drives(ld, group);
            *accepted = true;
        } else {
            state = more_urgent(state, state_of(health));
        }
    }
    return state;
}

bool drive_redundancy_parity(u32 drive, const logical_data *ld)
{
    const u32 group = map_drive_to_parity_group(drive, ld).group;
    if (group == NO_PARITY_GROUP || drive_from_physical_drive(drive, ld) < 0)
        return true;

    u32 unavailable = 0;
    for (u32 index = 0; index < ld->drives_per_parity_group; index++)
        unavailable += !member_available(ld, group_member(ld, group, index));
    return unavailable < ld->parity_drive_count;
}

surface_iteration_result surface_iteration_parity(u8 unit, u64 block, u32 count, bool blocking)
{
    logical_data *ld = unit_cfg(unit);
    const u32 expected = blocking ? 0 : raid_api[ld->fault_tolerance_mode].num_surface_operations(ld);
    u32 reported = 0;

    const surface_iteration_result result = scan_groups({unit, ld, 0, false, block, count}, blocking, &reported);
    for (; reported < expected; reported++)
        handle_completing_non_blocking_surface_io(unit);
    return result;
}

}  // namespace tarvo
