// SPLIT_RESYNC: taking one copy out of a mirror as a volume of its own, and joining two volumes into one mirror.
#include <cstring>

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/cache/drain.h"
#include "firmware/commands/bmic/configuration/config_validation.h"
#include "firmware/commands/bmic/configuration/set_config.h"
#include "firmware/commands/bmic/configuration/unit_numbers.h"
#include "firmware/commands/bmic/configuration/volume_commands.h"
#include "firmware/commands/bmic/configuration/volume_identity.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// The buffer and its geometry describe what `unit` is to become.
struct mirror_change {
    unsigned unit;
    unsigned other;
    config_buffer buffer;
    volume_geometry geometry;

    fault_tolerance_code level() const { return buffer.level(); }
    bool keeps(unsigned drive) const { return geometry.drive_map & drive_bit(drive); }
};

// RAID 0 counts as a mirror of one copy, and a parity volume as none.
unsigned copies_of(const logical_data *layout)
{
    return keeps_copies(layout) ? layout->physical_drive_count / layout->primary_drive_count : 0;
}

// No block of the volume may move: only the number of its copies changes.
bool keeps_geometry(const mirror_change &change)
{
    const logical_data *layout = unit_cfg(change.unit);
    return copies_of(layout) != 0 && change.level() != FT_RAID5 &&
           change.geometry.drive_offset == layout->offset_to_data &&
           change.geometry.blocks_on_volume == layout->blocks_on_volume &&
           change.geometry.primary_drive_count == layout->primary_drive_count &&
           (layout->data_distribution_mode != DISTRIBUTION_DIRECT || change.level() != FT_NWAY_MIRROR);
}

// Exactly one drive of each data position must leave.
bool may_split(const mirror_change &change)
{
    const logical_data *layout = unit_cfg(change.unit);
    const unsigned positions = layout->primary_drive_count;
    if (change.other >= MAX_CONFIGURED_UNITS || unit_in_use(change.other) ||
        (change.geometry.drive_map & ~member_mask(layout)) ||
        change.geometry.physical_drive_count + positions != layout->physical_drive_count)
        return false;

    u32 positions_that_leave = 0;
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++)
        if (!change.keeps(layout->drive_map[slot]))
            positions_that_leave |= drive_bit(slot % positions);
    return count_bits(positions_that_leave) == positions;
}

bool may_join(const mirror_change &change)
{
    if (!unit_in_use(change.other) || expand_pending(change.other))
        return false;
    if ((change.buffer.split_up_flags & JOIN_TAKES_NUMBER) && change.other >= MAX_CONFIGURED_UNITS)
        return false;

    const logical_data &a = *unit_cfg(change.unit);
    const logical_data &b = *unit_cfg(change.other);
    return copies_of(&b) != 0 && a.offset_to_data == b.offset_to_data && a.blocks_on_volume == b.blocks_on_volume &&
           a.primary_drive_count == b.primary_drive_count && a.blocks_per_row == b.blocks_per_row &&
           a.blk_size_shift_factor == b.blk_size_shift_factor && a.blocks_per_drive == b.blocks_per_drive &&
           a.drive_type_mix_allowance == b.drive_type_mix_allowance &&
           change.geometry.drive_map == (member_mask(&a) | member_mask(&b));
}

// A spare that is left out must not have the only copy of some data. And of two halves one has to be whole.
bool keeps_data(const mirror_change &change)
{
    const logical_data &volume = *unit_cfg(change.unit);
    const u32 drives = member_mask(&volume) | change.geometry.spare_map;
    u32 kept = 0;
    for (unsigned member : bits_in(change.geometry.drive_map))
        kept |= drive_bit(member) | drive_bit(volume.spare_map[member]);
    if (have_all_data(drives & kept, volume) || have_all_data(drives & ~kept, volume))
        return true;
    UART_Print(0, "U%02u can't be split or joined: no volume would have all of its data\n", change.unit);
    return false;
}

// No drive may end up as the spare of one volume and a member of another.
bool spares_are_free(const mirror_change &change)
{
    for (unsigned spare : bits_in(change.geometry.spare_map))
        if (data_drive_in_any_unit(spare))
            return false;
    return true;
}

bool is_valid(mirror_change &change)
{
    if (change.other == change.unit || change.other >= MAX_UNITS ||
        change.buffer.logical_unit_physical_drive_count == 0 ||
        !configuration_buffer_valid(&change.buffer, &change.geometry) || !keeps_geometry(change) ||
        !spares_are_free(change))
        return false;

    const split_up_bits operation = change.buffer.split_up_flags & (SPLIT_MIRROR | JOIN_MIRROR);
    return (operation == SPLIT_MIRROR && may_split(change)) || (operation == JOIN_MIRROR && may_join(change));
}

void reshape(const mirror_change &change)
{
    logical_data *layout = unit_cfg(change.unit);
    global_ris->array_config.config_signature = change.buffer.configuration_signature.get();
    layout->configuration_signature = change.buffer.configuration_signature;
    layout->split_config_sig = change.buffer.split_config_sig;
    memcpy(layout->scratch_pad, change.buffer.scratch_pad, sizeof layout->scratch_pad);
    layout->replaced_marked_ok_map.clear();
    set_level_and_drive_counts(layout, change.level(), change.geometry.physical_drive_count,
                               change.geometry.primary_drive_count);
}

// Both layouts start as the whole mirror. A spare that stands in goes with its member.
void deal_out_drives(const mirror_change &change, unsigned copies, logical_data *kept, logical_data *parted)
{
    const unsigned positions = kept->primary_drive_count;
    for (unsigned position = 0; position < positions; position++) {
        unsigned next_slot = position;
        for (unsigned copy = 0; copy < copies; copy++) {
            const unsigned drive = kept->drive_map[position + copy * positions];
            logical_data *loser = change.keeps(drive) ? parted : kept;
            if (const unsigned spare = loser->spare_map[drive].exchange(static_cast<u8>(drive)); spare != drive)
                loser->set_member_state(spare, MEMBER_REBUILD);
            loser->set_member_state(drive, MEMBER_FAILED);

            if (change.keeps(drive)) {
                kept->drive_map[next_slot] = static_cast<u8>(drive);
                next_slot += positions;
            } else {
                parted->drive_map[position] = static_cast<u8>(drive);
            }
        }
    }
}

void split(const mirror_change &change)
{
    logical_data *kept = unit_cfg(change.unit);
    const unsigned copies = copies_of(kept);
    reshape(change);
    kept->unit_flags.clear();

    logical_data parted;
    copy_shared(&parted, kept);
    deal_out_drives(change, copies, kept, &parted);
    assign_spares(kept, change.geometry.spare_map);
    assign_spares(&parted, change.geometry.spare_map);

    set_level_and_drive_counts(&parted, FT_RAID0, kept->primary_drive_count, kept->primary_drive_count);
    parted.configuration_signature = kept->split_config_sig;
    parted.split_config_sig = kept->configuration_signature;
    parted.surface.control = change.buffer.surface_analysis_control;
    parted.bios_disable = change.buffer.bios_disable;
    parted.set_volume_state(VOL_UNUSED);
    copy_shared(unit_cfg(change.other), &parted);
    set_erase_word_of_unit(change.other, {});

    unit_bitmap &uncached = global_ris->ctlr.uncached_volume_map;
    uncached.set(change.other, uncached.has(change.unit));
    unit_entry(change.other)->volume_identifier = NO_VOLUME_IDENTIFIER;
    give_new_identity(change.other);

    change_volume_state(change.other, kept->volume_state);
    update_logical_unit_state(change.unit);
    update_logical_unit_state(change.other);
}

void take_identity(logical *to, logical *from)
{
    memcpy(to->cfg.page_83_data, from->cfg.page_83_data, sizeof to->cfg.page_83_data);
    memcpy(to->volume_label, from->volume_label, sizeof to->volume_label);
    to->volume_identifier = from->volume_identifier;
    begin_new_past(&to->cfg);

    // Deleting the other unit must not make the NVRAM forget this identity.
    memset(from->cfg.page_83_data, 0, sizeof from->cfg.page_83_data);
}

// The other unit's drives become further copies, and are rebuilt from this one's.
void join(const mirror_change &change)
{
    logical_data *joined = unit_cfg(change.unit);
    const logical_data *other = unit_cfg(change.other);
    for (unsigned slot = 0; slot < other->physical_drive_count; slot++) {
        const unsigned drive = other->drive_map[slot];
        joined->drive_map[joined->physical_drive_count + slot] = static_cast<u8>(drive);
        joined->spare_map[drive] = static_cast<u8>(drive);
        joined->set_member_state(drive, drive_params[drive].drive_present ? MEMBER_REBUILD : MEMBER_FAILED);

        // A drive that was split off in the middle of its rebuild has to start that anew.
        rebuild_forget_progress(drive, joined);
    }
    reshape(change);
    assign_spares(joined, change.geometry.spare_map);
    joined->bios_disable = change.buffer.bios_disable;

    // The copies may differ wherever the other volume was written, so a rebuild must not skip that.
    joined->no_access_yet_zones &= other->no_access_yet_zones;
    joined->no_write_yet_zones &= other->no_write_yet_zones;

    if (change.buffer.split_up_flags & JOIN_TAKES_IDENTITY)
        take_identity(unit_entry(change.unit), unit_entry(change.other));
    delete_unit(change.other);

    unsigned survivor = change.unit;
    if (change.buffer.split_up_flags & JOIN_TAKES_NUMBER) {
        invalidate_cache_for_volume(static_cast<u8>(change.unit));
        swap_units(change.unit, change.other);
        survivor = change.other;
    }
    update_logical_unit_state(survivor);
    rebuild_needed = true;
}

}  // namespace

handler_result bmic_split_or_resync_mirrored_volumes(logical_request *lreq)
{
    if (!unit_in_use(lreq->unit) || expand_pending(lreq->unit) || volume_is_disputed)
        return finish_command(lreq, STATUS_INVALID);

    // What keeps a volume FAILED belongs to its number, so a half that left would be served as good.
    if (unit_cfg(lreq->unit)->volume_state == VOL_FAILED)
        return finish_command(lreq, STATUS_INVALID);

    IoPathVars.host_io_seen = true;
    mirror_change change{.unit = lreq->unit, .buffer = fetch_command_data<config_buffer>(lreq)};
    change.other = change.buffer.split_volume_number;
    if (!is_valid(change))
        return finish_command(lreq, STATUS_INVALID);

    // Stuck lines of these two volumes would be missing from a copy, or be dropped. Those of others don't matter.
    standstill quiet(lreq);
    if (!quiet.cache_is_drained() && (volume_has_stuck_lines(change.unit) || volume_has_stuck_lines(change.other)))
        return finish_command(lreq, STATUS_INVALID);

    // The requests that this has waited for may have cost the volume its drives.
    if (unit_cfg(change.unit)->volume_state == VOL_FAILED || !keeps_data(change))
        return finish_command(lreq, STATUS_INVALID);
    {
        interrupts_off lock;
        clear_import_errors();
        end_refusal_to_serve();
        if (change.buffer.split_up_flags & SPLIT_MIRROR)
            split(change);
        else
            join(change);

        rebuild_cache_tables();
        ris_track_configuration_change(0);
        finish_configuration_change();
    }
    surface_restart();
    quiet.let_go_on_but(unit_bit(change.unit) | unit_bit(change.other));
    save_ris_and_wait();
    update_drive_leds(ALL_DRIVE_LEDS);
    return HANDLER_FINISHED;
}

}  // namespace tarvo
