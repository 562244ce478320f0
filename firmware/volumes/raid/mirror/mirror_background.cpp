// The background side of mirrored volumes: their state, their rebuild and their surface scan.
#include "firmware/volumes/raid/mirror/mirror_background.h"

#include <algorithm>
#include <bit>

#include "firmware/bkgnd/hooks.h"
#include "firmware/cache/hooks.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/requests/request_type.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/records/volumes/surface_progress.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/common/copy_compare.h"
#include "firmware/volumes/raid/mirror/raid1.h"

namespace tarvo {
namespace {

// The copies of one data position.
struct mirror_set {
    logical_data *volume;
    unsigned position;

    unsigned copies() const { return volume->raid1; }
    u8 member(unsigned copy) const { return primary_drive_idx_to_nth_mirror_without_spare(position, copy, volume); }
    u8 spare(unsigned copy) const { return volume->spare_map[member(copy)]; }
    u8 serving(unsigned copy) const { return serving_drive(volume, member(copy)); }
};

// ---- State.

struct copy_counts {
    unsigned unreadable;      // neither the member nor a spare has the data
    bool to_be_rebuilt;       // a drive waits for its copy
    bool to_be_copied_ahead;  // a spare waits for the copy of a member that is about to fail
};

copy_counts count_mirror_states(const mirror_set &set)
{
    copy_counts counts = {};
    for (unsigned copy = 0; copy < set.copies(); copy++) {
        const u8 member = set.member(copy);
        const member_state_code member_state = set.volume->drive_state[member];
        const bool spare_waits = set.volume->drive_state[set.spare(copy)] == MEMBER_REBUILD;

        counts.unreadable += !member_available(set.volume, member);
        counts.to_be_rebuilt |= member_state == MEMBER_REBUILD || (member_state == MEMBER_FAILED && spare_waits);
        counts.to_be_copied_ahead |=
            member_state == MEMBER_OK && spare_waits && drive_params[member].predictive_failure_logged;
    }
    return counts;
}

// From the worst state down.
volume_state_code state_of_all_positions(logical_data *volume)
{
    copy_counts all = {};
    for (unsigned position = 0; position < volume->primary_drive_count; position++) {
        const copy_counts counts = count_mirror_states({volume, position});
        if (counts.unreadable == volume->raid1)
            return VOL_FAILED;
        all.unreadable += counts.unreadable;
        all.to_be_rebuilt |= counts.to_be_rebuilt;
        all.to_be_copied_ahead |= counts.to_be_copied_ahead;
    }
    if (all.to_be_rebuilt)
        return VOL_NEEDS_REBUILD;
    if (all.to_be_copied_ahead)
        return VOL_NEEDS_PS_REBUILD;
    return all.unreadable != 0 ? VOL_DEGRADED : VOL_OK;
}

bool accept_members_as_they_are(logical_data *volume)
{
    bool any = false;
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        const unsigned member = volume->drive_map[slot];
        if (volume->drive_state[member] == MEMBER_REBUILD) {
            volume->set_member_state(member, MEMBER_OK);
            volume->replaced_marked_ok_map.add(member);
            any = true;
        }
    }
    return any;
}

// ---- Rebuild.

bool choose_spare_as_target(const mirror_set &set, bool only_for_failed_member)
{
    for (unsigned copy = 0; copy < set.copies(); copy++) {
        if (rebuildable_replacement(set.spare(copy)) &&
            (!only_for_failed_member || set.volume->drive_state[set.member(copy)] == MEMBER_FAILED)) {
            rp.drive_rebuilding = set.spare(copy);
            rp.spare_copy = 1;
            rp.replaced_drive = set.member(copy);
            return true;
        }
    }
    return false;
}

bool choose_missing_copy_as_target(const mirror_set &set)
{
    for (unsigned copy = 0; copy < set.copies(); copy++) {
        if (rebuildable_replacement(set.member(copy))) {
            rp.drive_rebuilding = set.member(copy);
            return true;
        }
    }
    return choose_spare_as_target(set, true);
}

// Offers the readable drives of the set to `take`, members before spares, until it has taken one.
template <typename Take>
bool offer_sources(const mirror_set &set, Take take)
{
    const auto readable = [&](u8 drive) { return set.volume->drive_state[drive] == MEMBER_OK; };
    for (unsigned copy = 0; copy < set.copies(); copy++)
        if (readable(set.member(copy)) && take(set.member(copy)))
            return true;
    for (unsigned copy = 0; copy < set.copies(); copy++)
        if (set.spare(copy) != set.member(copy) && readable(set.spare(copy)) && take(set.spare(copy)))
            return true;
    return false;
}

bool choose_source(const mirror_set &set)
{
    for (const bool healthy_only : {true, false}) {
        const auto take = [=](u8 drive) {
            rp.source_drive = drive;
            return !healthy_only || !drive_params[drive].predictive_failure_logged;
        };
        if (offer_sources(set, take))
            return true;
    }
    return false;
}

// ---- Surface scan.

struct mirror_scan {
    u8 unit;
    mirror_set set;
    u64 block;
    u32 count;
    bool blocking;

    scan_entry &entry() const { return sa.unit[unit]; }

    background_result run(unsigned target_copy, unsigned source_copy, u32 mode) const
    {
        const member_range range = {.unit = unit,
                                    .ld = set.volume,
                                    .target = set.serving(target_copy),
                                    .block = block,
                                    .count = count,
                                    .source = set.serving(source_copy)};
        return blocking ? copy_or_compare_drives(range, mode, RT_SURFACE_ANALYSIS)
                        : copy_or_compare_non_blocking(range, mode);
    }
};

// Every copy outside `keep` (a bit each) gets the source's data. Returns the last failure.
background_result overwrite_copies(const mirror_scan &scan, unsigned source, u32 keep)
{
    background_result result = BKGND_IO_OK;
    for (unsigned copy = 0; copy < scan.set.copies(); copy++)
        if (!(keep >> copy & 1))
            if (const background_result outcome = scan.run(copy, source, BKGND_MODE_GENERATE))
                result = outcome;
    return result;
}

background_result spread_first_copy(const mirror_scan &scan)
{
    return overwrite_copies(scan, 0, 1);
}

// The copies that agree, a bit each, if they are more than half; else 0.
u32 find_majority(const mirror_scan &scan)
{
    const unsigned copies = scan.set.copies();
    for (unsigned candidate = 0; candidate < (copies + 1) / 2; candidate++) {
        u32 agreeing = 1u << candidate;
        for (unsigned other = candidate + 1; other < copies; other++)
            if (scan.run(other, candidate, BKGND_MODE_CHECK) == BKGND_IO_OK)
                agreeing |= 1u << other;
        if (static_cast<unsigned>(std::popcount(agreeing)) > copies / 2)
            return agreeing;
    }
    return 0;
}

bool repairs_are_forbidden(const surface_state &surface)
{
    return (surface.control & SURFACE_CHECK_ONLY) ||
           ((surface.control & SURFACE_NO_REPAIR_ONCE_INITIALISED) && (surface.flags & SURFACE_INIT_COMPLETE));
}

// Compares the copies with the first. With three or more, and blocking, the majority mends the rest.
background_result scan_and_fix_way(const mirror_scan &scan, u32 mode)
{
    // A blocking scan stops at the first failure. One that doesn't block has counted one operation for each copy in
    // advance, and waits until all have reported, so all are started.
    background_result result = BKGND_IO_OK;
    for (unsigned copy = 1; copy < scan.set.copies() && !(scan.blocking && result); copy++)
        result |= scan.run(copy, 0, mode);
    if (!scan.blocking)
        return result;
    if (result == BKGND_IO_OK) {
        ++scan.entry().good_operations;
        return result;
    }

    scan.entry().good_operations = 0;
    if (scan.set.copies() <= 2 || repairs_are_forbidden(scan.set.volume->surface))
        return result;
    const u32 majority = find_majority(scan);
    return majority ? overwrite_copies(scan, std::countr_zero(majority & ~1u), majority) : result;
}

void report_inconsistency(const mirror_scan &scan, u64 lba)
{
    scan_entry &entry = scan.entry();
    entry.inconsistency_seen = 1;
    scan.set.volume->surface.flags |= SURFACE_INCONSISTENT;
    if (entry.reported_inconsistencies >= MAX_REPORTED_INCONSISTENCIES)
        return;

    if (global_ris->ctlr.misc_cfg_flags & MISC_CFG_REPORT_MIRROR_INCONSISTENCY) {
        log_block_event(EVENT_SURFACE_INCONSISTENT, scan.unit, lba, scan.count, scan.set.serving(0));
        sob_alert("Inconsistent mirrored drives, U%02u LBA=0x%lX count=0x%X\n", scan.unit, lba, scan.count);
        if (entry.reported_inconsistencies == 0)
            UART_Print(0, "Inconsistent mirrors may be normal due to OS page files, delayed writes, etc\n");
    }
    ++entry.reported_inconsistencies;
}

// Two copies that should be equal and aren't: nobody can tell which is right, so both are left as they are.
background_result verify_position(mirror_scan &scan)
{
    const logical_data *volume = scan.set.volume;
    scan_entry &entry = scan.entry();
    entry.new_dirt = 0;

    const u64 lba = entry.window_start + u64{scan.set.position} * volume->distribution_factor;
    scan.count = lba < volume->blocks_on_volume
                     ? static_cast<u32>(std::min<u64>(scan.count, volume->blocks_on_volume - lba))
                     : 0;
    if (scan.count == 0) {
        for (unsigned copy = 1; !scan.blocking && copy < scan.set.copies(); copy++)
            handle_completing_non_blocking_surface_io(scan.unit);
        return BKGND_IO_OK;
    }

    const background_result result = scan_and_fix_way(scan, BKGND_MODE_FIND_MISMATCH);
    if (!scan.blocking || result != BKGND_IO_INCONSISTENT || entry.new_dirt ||
        check_inconsistency_expected_due_to_new_dirt(scan.unit, entry.window_start, entry.window_blocks))
        return result;
    report_inconsistency(scan, lba);
    return BKGND_IO_OK;
}

// Makes the copies equal for the first time, by overwriting them with the first. Once SCAN_TRUSTED_OPERATIONS have been
// good they are compared first, and overwritten only where they differ. Three copies always are, as two that agree on a
// whole range outvote the third.
background_result initialise_position(const mirror_scan &scan)
{
    const bool check_only = scan.set.volume->surface.control.has(SURFACE_CHECK_ONLY);
    if (!check_only && scan.entry().good_operations < SCAN_TRUSTED_OPERATIONS && scan.set.copies() < 3)
        return spread_first_copy(scan);

    const background_result result = scan_and_fix_way(scan, BKGND_MODE_CHECK);
    if (!scan.blocking || result == BKGND_IO_OK)
        return result;
    scan.entry().inconsistent_block = scan.block;
    return check_only ? result : spread_first_copy(scan);
}

}  // namespace

volume_state_code unit_state_raid1(logical_data *volume, bool *accepted)
{
    const bool was_failed = volume->volume_state == VOL_FAILED;
    *accepted = was_failed;
    if (was_failed)
        accept_members_as_they_are(volume);
    if (count_drives_in_state(volume, MEMBER_FAILED) == 0 && count_drives_in_state(volume, MEMBER_REBUILD) == 0)
        return VOL_OK;

    if (state_of_all_positions(volume) == VOL_FAILED)
        *accepted |= accept_members_as_they_are(volume);
    if (*accepted)
        volume->surface.wait_for_first_write = 1;
    return state_of_all_positions(volume);
}

bool raid1_drive_redundancy(unsigned drive, const logical_data *volume)
{
    const int index = drive_from_physical_drive(drive, volume);
    if (index < 0)
        return true;
    const unsigned positions = volume->primary_drive_count;
    for (unsigned slot = index % positions; slot < volume->physical_drive_count; slot += positions)
        if (slot != static_cast<unsigned>(index) && member_available(volume, volume->drive_map[slot]))
            return true;
    return false;
}

void rebuild_init_raid1(logical_data *volume)
{
    // Lost copies come before those of members that still work.
    for (const bool lost_copies : {true, false}) {
        for (unsigned position = 0; position < volume->primary_drive_count; position++) {
            const mirror_set set = {volume, position};
            rp.member_drive = set.member(0);
            rp.spare_entry = set.spare(0);
            rp.spare_copy = 0;
            const bool has_target =
                lost_copies ? choose_missing_copy_as_target(set) : choose_spare_as_target(set, false);
            if (has_target && choose_source(set))
                return;
        }
    }
    rp.drive_rebuilding = REBUILD_NO_DRIVE;
}

background_result rebuild_iteration_raid1(const member_range &range, u32 mode)
{
    background_result result = rebuild_by_copy(range, mode);
    const int index = drive_from_physical_drive(range.source, range.ld);
    if (result != BKGND_IO_SOURCE_READ_ERROR || index < 0)
        return result;

    member_range from_other = range;
    offer_sources({range.ld, raid1_primary_drive(index, range.ld)}, [&](u8 drive) {
        from_other.source = drive;
        if (drive != range.source)
            result = rebuild_by_copy(from_other, mode);
        return result != BKGND_IO_SOURCE_READ_ERROR;
    });
    return result;
}

surface_iteration_result surface_iteration_raid1(u8 unit, u64 block, u32 count, bool blocking)
{
    logical_data *volume = unit_cfg(unit);
    const u64 row_start = map_physical_block_to_stripe_logical_block(block, volume);
    sa.unit[unit].window_start = row_start;
    sa.unit[unit].window_blocks = std::max(volume->blocks_per_row, count);

    surface_iteration_result outcome = SURFACE_ITERATION_OK;
    mirror_scan scan = {unit, {volume, 0}, block, count, blocking};
    for (const unsigned positions = volume->primary_drive_count; scan.set.position < positions; scan.set.position++) {
        const bool initialised = volume->surface.flags.has(SURFACE_INIT_COMPLETE);
        const background_result result = initialised ? verify_position(scan) : initialise_position(scan);
        if (result != BKGND_IO_OK)
            outcome = SURFACE_ITERATION_FAILED;

        if (blocking && tells_of_lost_block(result, count))
            surface_note_unreadable(unit, row_start, volume->blocks_per_row);
    }
    return outcome;
}

}  // namespace tarvo
