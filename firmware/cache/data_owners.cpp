// Whose data backed memory holds, and whether it may still be written to the drives that are here.
//
// Data of a volume whose drives are absent outlasts changes of the configuration, which those drives never hear of. So
// the memory identifies each volume by itself, and knows it again under any signature and any unit number.
//
// It also has what the record said of the volume's past. A drive whose own record has the same `writing` is as it was
// here. One with another has been written without the memory, whose data is older then. And if a drive doesn't know the
// volume's latest age, the data waits for those that do.
//
// Tests: tests/outside/cache/restore_test.cpp.
#include "firmware/cache/data_owners.h"

#include <algorithm>

#include "firmware/base/crc32.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/cache/status/memory_loan.h"
#include "firmware/protocol/bmic/config_buffer.h"
#include "firmware/protocol/cache_areas.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/lineage.h"

namespace tarvo {
namespace {

using area = cache_configuration_area;
using owners = cache_area_owners;

// How the data of each drive fitted that in the memory when the drive came: by unit and drive, until the volume runs.
// Under the global lock.
data_fit found_fit[MAX_UNITS][MAX_DRIVES];

// ---- The part of the area that knows the volumes' past. Data of others that the memory holds doesn't keep it from
// changing.

u32 proof_of(const owners &known)
{
    return crc32(known.volume, sizeof known.volume);
}

// Of volumes that older firmware has left data for, only the last save is known.
bool read_owners(owners &known)
{
    le32 save_count;
    if (!local_cache_move(cache_meta_start, offsetof(area, owners), &known, sizeof known / sizeof(u32), true) ||
        !read_cache_area(offsetof(area, save_count), &save_count, 1))
        return false;
    if (known.proof != proof_of(known))
        std::ranges::fill(known.volume, volume_in_cache_area{.age = {}, .writing = {}, .save_count = save_count});
    return true;
}

bool write_owners(owners &known)
{
    known.proof = known.proof_of_latest = proof_of(known);
    return cache_memory_loan != MEMORY_LENT &&
           local_cache_move(cache_meta_start, offsetof(area, owners), &known, sizeof known / sizeof(u32), false);
}

// While the memory holds data of others, the area follows only the volumes that have data of their own there.
u64 followed_units()
{
    return holds_data_of_others() ? units_with_own_lines() : ~u64{0};
}

// A volume that is down takes no writes, so it keeps the drives that it last ran with. One that waits for its move runs
// in its old layout, also when the new one has lost its drives.
u64 running_among(u64 units)
{
    u64 running = 0;
    for (unsigned unit : units_in_use())
        if (get_logical_data(unit)->volume_state != VOL_FAILED)
            running |= unit_bit(unit);
    return units & running;
}

// The drives may have yet to get what the record says, unless `all_drives_know`.
bool enter_volumes(bool all_drives_know)
{
    owners known;
    if (!read_owners(known))
        return false;
    for (unsigned unit : bits_in(running_among(followed_units()))) {
        std::ranges::fill(found_fit[unit], data_fit::fits);
        const logical_data &live = *unit_cfg(unit);
        volume_in_cache_area &volume = known.volume[unit];
        volume.age[1] = live.age[0];
        volume.writing[1] = live.writing.get();
        volume.save_count = global_ris->array_config.save_count.get();
        if (all_drives_know) {
            volume.age[0] = volume.age[1];
            volume.writing[0] = volume.writing[1];
        }
    }
    return write_owners(known);
}

// ---- Volumes.

// The units whose number still belongs to the volume that the dirty lines are of. Under the same signature all do,
// except when the volume came with other drives and the present ones have never heard of it.
u64 own_among(u64 units, bool same_signature)
{
    le32 identity[MAX_UNITS];
    if (units == 0 || !read_cache_area(offsetof(area, volume_identity), identity, MAX_UNITS))
        return 0;

    u64 recorded = 0;
    u64 known = 0;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (identity[unit] != 0)
            recorded |= unit_bit(unit);
        if (unit_in_use(unit) && identity[unit] == identity_of_volume(unit))
            known |= unit_bit(unit);
    }

    // Older firmware recorded no identities and left their place as it was, so they count only if one of them is right.
    const u64 absent = known != 0 ? recorded & ~known : 0;
    return units & (same_signature ? ~absent : known);
}

bool has_present_signature()
{
    le32 signature;
    return read_cache_area(offsetof(area, config_signature), &signature, 1) &&
           signature == global_ris->array_config.config_signature;
}

bool has_readable_layout()
{
    le32 version;
    return read_cache_area(offsetof(area, layout_version), &version, 1) && version >= CACHE_LAYOUT_VERSION &&
           version <= CACHE_LAST_READABLE_LAYOUT;
}

// The drives have had a save that the memory hasn't seen.
bool missed_a_save()
{
    le32 seen;
    return !read_cache_area(offsetof(area, save_count), &seen, 1) || seen < global_ris->array_config.save_count;
}

// The volume that is being moved has waited for the memory, whatever else was saved or written. It may have another
// number by now.
bool moved_volume_is_unwritten()
{
    owners known;
    if (!expand_progress_fits_record() || !read_owners(known))
        return false;
    const u32 writing = unit_cfg(global_ris->array_config.expand_stuff.queue[0])->writing;
    return writing != 0 && std::ranges::any_of(known.volume, [writing](const volume_in_cache_area &volume) {
               return volume.writing[0] == writing || volume.writing[1] == writing;
           });
}

// ---- Lines under other unit numbers than their volumes have now.

struct numbered_volumes {
    le32 identity[MAX_UNITS];
    u64 with_lines = units_with_stored_lines();

    unsigned present_number(unsigned number) const
    {
        for (unsigned unit : units_in_use())
            if (identity[number] != 0 && identity[number] == identity_of_volume(unit))
                return unit;
        return ANY_UNIT;
    }

    // The numbers that stand for volumes which have another now.
    u64 outdated() const
    {
        u64 numbers = 0;
        for (unsigned number : bits_in(with_lines))
            if (const unsigned now = present_number(number); now != ANY_UNIT && now != number)
                numbers |= unit_bit(number);
        return numbers;
    }

    // No volume ever gets a number from MAX_CONFIGURED_UNITS on, and a move that the power cut goes on where it was.
    unsigned number_aside(unsigned number) const
    {
        for (unsigned aside = MAX_CONFIGURED_UNITS; aside < MAX_UNITS; aside++)
            if (!(with_lines & unit_bit(aside)) || identity[aside] == identity[number])
                return aside;
        return ANY_UNIT;
    }
};

// The power may go at any moment, so for a while both numbers stand for the volume.
void renumber_lines(numbered_volumes &volumes, unsigned from, unsigned to)
{
    owners known;
    const bool is_taken = (volumes.with_lines & unit_bit(to)) && volumes.identity[to] != volumes.identity[from];
    if (is_taken || !read_owners(known))
        return;
    known.volume[to] = known.volume[from];
    volumes.identity[to] = volumes.identity[from];
    if (!write_owners(known) || !write_cache_area(offsetof(area, volume_identity), volumes.identity, MAX_UNITS))
        return;
    renumber_status_of_unit(from, to);
    volumes.with_lines = units_with_stored_lines();
}

}  // namespace

u32 identity_of_volume(unsigned unit)
{
    return crc32(unit_cfg(unit)->page_83_data, sizeof(logical_data::page_83_data));
}

bool enter_present_owners()
{
    interrupts_off lock;
    owners known{};
    return write_config_signature() && write_owners(known) && enter_volumes(true);
}

bool write_config_signature()
{
    interrupts_off lock;
    le32 identity[MAX_UNITS]{};
    for (unsigned unit : units_in_use())
        identity[unit] = identity_of_volume(unit);
    return write_cache_area(offsetof(area, volume_identity), identity, MAX_UNITS) &&
           write_cache_word(offsetof(area, config_signature), global_ris->array_config.config_signature.get());
}

bool configuration_sig_match()
{
    if (!global_ris)
        return true;
    if (!has_readable_layout())
        return false;

    const u64 units = units_with_stored_lines();
    const bool same_signature = has_present_signature();
    return (own_among(units, same_signature) == units && (same_signature || units != 0)) ||
           expand_progress_fits_record();
}

bool take_over_empty_memory()
{
    interrupts_off lock;
    return has_readable_layout() && !status_area_names_dirty_lines() && !cache.bkgnd_using_cache_ram &&
           enter_present_owners() &&
           write_cache_word(offsetof(area, save_count), global_ris->array_config.save_count.get());
}

u64 units_with_own_lines()
{
    return cache.preserved_for_other_drives || !global_ris
               ? 0
               : own_among(units_with_stored_lines(), has_present_signature());
}

bool holds_data_of_others()
{
    return cache.preserved == preserved_data::kept || cache.preserved == preserved_data::outdated ||
           (cache.preserved == preserved_data::found &&
            (cache.preserved_for_other_drives || !configuration_sig_match()));
}

// The drives get the record even if the memory does not take note of it.
void note_save_in_cache()
{
    assert_interrupts_off();
    if (enter_volumes(false) && !holds_data_of_others())
        (void)(write_config_signature() &&
               write_cache_word(offsetof(area, save_count), global_ris->array_config.save_count.get()));
}

void note_save_done_in_cache()
{
    interrupts_off lock;
    owners known;
    if (!read_owners(known))
        return;
    for (unsigned unit : bits_in(running_among(followed_units()))) {
        known.volume[unit].age[0] = known.volume[unit].age[1];
        known.volume[unit].writing[0] = known.volume[unit].writing[1];
    }
    (void)write_owners(known);
}

void follow_unit_numbers()
{
    interrupts_off lock;
    numbered_volumes volumes;
    if (!global_ris || cache.preserved != preserved_data::found ||
        !read_cache_area(offsetof(area, volume_identity), volumes.identity, MAX_UNITS))
        return;

    if (volumes.outdated() == 0)
        return;

    // Lines whose volume doesn't have that number now go aside first, since volumes may have exchanged their numbers.
    for (unsigned number : bits_in(volumes.with_lines))
        if (number < MAX_CONFIGURED_UNITS && volumes.identity[number] != 0 && volumes.present_number(number) != number)
            if (const unsigned aside = volumes.number_aside(number); aside != ANY_UNIT)
                renumber_lines(volumes, number, aside);
    for (unsigned number : bits_in(volumes.outdated()))
        renumber_lines(volumes, number, volumes.present_number(number));
}

bool cache_has_followed(unsigned unit)
{
    interrupts_off lock;
    owners known;
    return cache.preserved == preserved_data::found && (units_with_own_lines() & unit_bit(unit)) &&
           read_owners(known) && known.volume[unit].age[1] != 0;
}

data_fit fit_with_cache(unsigned unit, const logical_data &own, u32 save_count)
{
    interrupts_off lock;
    owners known;
    if (!(units_with_own_lines() & unit_bit(unit)) || !read_owners(known))
        return data_fit::fits;

    const volume_in_cache_area &volume = known.volume[unit];
    const bool was_here = knows_age(own, volume.age[0]) || knows_age(own, volume.age[1]);
    const bool same = own.writing == volume.writing[0] || own.writing == volume.writing[1];

    // Older firmware has saved the drive's record or the memory's, and has left only the count of saves to go by.
    if (volume.age[1] == 0 || own.age[0] == 0 || (was_here && own.writing == 0))
        return save_count > volume.save_count ? data_fit::written_elsewhere : data_fit::fits;
    if (was_here)
        return same ? data_fit::fits : data_fit::written_elsewhere;
    return data_fit::left_before;
}

void note_fit(unsigned unit, unsigned drive, data_fit fit)
{
    interrupts_off lock;
    found_fit[unit][drive] = fit;
}

u32 drives_with_fit(unsigned unit, data_fit fit)
{
    interrupts_off lock;
    return drives_where([=](unsigned drive) { return found_fit[unit][drive] == fit; });
}

void discard_outdated_lines(u64 units)
{
    interrupts_off lock;
    if (cache.preserved != preserved_data::found)
        return;
    const u64 outdated = units & units_with_own_lines();
    if (outdated != 0) {
        sob_alert("The write cache holds data for volumes that have been used without it: it is discarded\n");
        clear_status_of_units(outdated);
        cache.obsolete_data_discarded = true;
    }

    // The data that an expansion has left is outdated once the drives have gone on without the memory.
    const bool move_is_outdated =
        cache.bkgnd_using_cache_ram && configuration_sig_match() && missed_a_save() && !moved_volume_is_unwritten();
    if (!status_area_names_dirty_lines() && !cache.preserved_for_other_drives && (outdated != 0 || move_is_outdated))
        cache.preserved = preserved_data::outdated;
    (void)enter_volumes(false);
}

}  // namespace tarvo
