// Whose data backed memory holds, and whether it may still be written to the drives that are here.
//
// Data of a volume whose drives are absent outlasts changes of the configuration, which those drives never hear of. So
// the memory identifies each volume by itself, and knows it again under any signature and any unit number.
//
// It also has for each drive the last save of the record that it got here. A drive that brings another one has been
// used elsewhere, and what the memory holds for its volumes is older than what they have; unless it brings the last
// save of the volume's other drives, from which it has been rebuilt. Each volume is judged by its own drives: a save
// that went only to others says nothing of its data. While a save is under way its drives may come back with the last
// one or with this one.
//
// A drive may also be older than the dirty lines: it had left the volume before they were posted. So the memory has for
// each volume the drives with which it last ran.
#include "firmware/cache/data_owners.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>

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

namespace tarvo {
namespace {

using area = cache_configuration_area;
using owners = cache_area_owners;

// Under the global lock. The first have been written by a host without the memory. The others have at least been
// somewhere else, where a rebuild may have brought them up to date.
u32 strayed_drives;
u32 travelled_drives;

u32 identity_of_drive(const void *serial_number)
{
    return crc32(serial_number, sizeof(ris_device::identity));
}

// ---- The part of the area that knows the drives. Data of others that the memory holds doesn't keep it from changing.

u32 proof_of(const owners &known)
{
    constexpr size_t FROM = offsetof(owners, drives_of_volume);
    return crc32(reinterpret_cast<const u8 *>(&known) + FROM, offsetof(owners, proof) - FROM);
}

// Earlier firmware had for each volume the count of the last save with which it ran.
bool understand_older_area(owners &known)
{
    struct last_run {
        le32 save_count;
        le32 proof;  // ~save_count, XORed with the volume's identity
    };
    const auto runs = std::bit_cast<std::array<last_run, MAX_UNITS>>(known.drives_of_volume);
    le32 identity[MAX_UNITS];
    if (!read_cache_area(offsetof(area, volume_identity), identity, MAX_UNITS))
        return false;

    owners older{};
    std::ranges::copy(known.drives, older.drives);
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        for (unsigned number = 0; number < CACHE_AREA_DRIVES; number++)
            if (runs[unit].proof == (~runs[unit].save_count ^ identity[unit]) &&
                known.drives[number].save_count >= runs[unit].save_count)
                older.drives_of_volume[unit] |= u64{1} << number;
    known = older;
    return true;
}

bool read_owners(owners &known)
{
    return local_cache_move(cache_meta_start, offsetof(area, owners), &known, sizeof known / sizeof(u32), true) &&
           (known.proof == proof_of(known) || understand_older_area(known));
}

bool write_owners(owners &known)
{
    known.proof = proof_of(known);
    return cache_memory_loan != MEMORY_LENT &&
           local_cache_move(cache_meta_start, offsetof(area, owners), &known, sizeof known / sizeof(u32), false);
}

constexpr unsigned UNKNOWN_DRIVE = CACHE_AREA_DRIVES;

unsigned find_drive(const owners &known, const void *serial_number)
{
    const u32 identity = identity_of_drive(serial_number);
    return static_cast<unsigned>(
        std::ranges::find_if(known.drives, [=](const auto &it) { return it.identity == identity; }) - known.drives);
}

void enter_save(owners &known, unsigned number, ris_save save)
{
    known.drives[number].save_count = save.save_count;
    known.config_signature[number] = save.config_signature;
}

// The power has cut the save before the one that comes now. Its drives that have been away since may have either
// record.
void allow_for_cut_save(owners &known)
{
    const save_in_cache_area cut = known.save_under_way;
    for (unsigned number : bits_in(known.drives_of_save)) {
        const bool same_record = known.config_signature[number] == cut.config_signature;
        enter_save(known, number,
                   {same_record ? cut.config_signature.get() : 0,
                    std::max(known.drives[number].save_count.get(), cut.save_count.get())});
    }
}

// A drive that the area doesn't know takes the place of the one that has been away for longest, with this save.
unsigned find_or_add_drive(owners &known, const void *serial_number, ris_save save)
{
    if (const unsigned found = find_drive(known, serial_number); found != UNKNOWN_DRIVE)
        return found;
    const auto place = std::ranges::min_element(known.drives, {}, [](const auto &it) { return it.save_count.get(); });
    const unsigned added = static_cast<unsigned>(place - known.drives);
    place->identity = identity_of_drive(serial_number);
    enter_save(known, added, save);
    known.drives_of_save &= ~(u64{1} << added);
    for (le64 &drives : known.drives_of_volume)
        drives &= ~(u64{1} << added);
    return added;
}

u64 numbers_of(owners &known, u32 drives, ris_save save)
{
    u64 numbers = 0;
    for (unsigned drive : bits_in(drives))
        numbers |= u64{1} << find_or_add_drive(known, drive_params[drive].serial_number, save);
    return numbers;
}

bool covers(u32 signature, u32 save_count, ris_save last)
{
    return last.save_count <= save_count && (signature == 0 || signature == last.config_signature);
}

bool was_saved_here(const owners &known, unsigned number, ris_save last)
{
    const bool takes_part = known.drives_of_save & u64{1} << number;
    return covers(known.config_signature[number], known.drives[number].save_count, last) ||
           (takes_part && covers(known.save_under_way.config_signature, known.save_under_way.save_count, last));
}

// None if the drive has been used elsewhere since. Its copy can be from a start that the power has cut, here or there.
std::optional<ris_save> last_save_here(const owners &known, unsigned number, const drive_saves &told)
{
    for (const ris_save &save : {told.latest, told.in_service})
        if (was_saved_here(known, number, save))
            return save;
    return std::nullopt;
}

// Elsewhere it has been rebuilt from drives that are still as they were here.
bool is_copy_of_drives(const owners &known, u64 numbers, ris_save last)
{
    for (unsigned number : bits_in(numbers))
        if (last.save_count < known.drives[number].save_count || !was_saved_here(known, number, last))
            return false;
    return numbers != 0;
}

bool has_joined_unchanged_volume(const owners &known, unsigned drive, ris_save last)
{
    for (unsigned unit : units_in_use())
        if (drive_in_unit(drive, unit) && cache_has_followed(unit) &&
            is_copy_of_drives(known, known.drives_of_volume[unit], last))
            return true;
    return false;
}

// By the record. A drive that has given them up may have gone its own way, and just have been saved as often.
bool unit_counts_on(const owners &known, u64 numbers, unsigned unit)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drive_in_layout(unit_cfg(unit), drive) && unit_cfg(unit)->drive_state[drive] == MEMBER_OK)
            if (const unsigned number = find_drive(known, global_ris->disk.device[drive].identity);
                number != UNKNOWN_DRIVE)
                numbers &= ~(u64{1} << number);
    return numbers == 0;
}

ris_save present_save()
{
    return {global_ris->array_config.config_signature, global_ris->array_config.save_count};
}

// ---- Drives and their volumes.

u32 drives_of(u64 units)
{
    return drives_where([=](unsigned drive) {
        for (unsigned unit : bits_in(units))
            if (drive_in_unit(drive, unit) || drive_in_old_unit(drive, unit) || spare_for_unit(drive, unit))
                return true;
        return false;
    });
}

// A volume that lacks drives has been written elsewhere if the others turn out to have strayed too. So until then the
// area must not take these for up to date.
u32 strays_that_wait_for_others()
{
    u64 waiting = 0;
    for (unsigned unit : bits_in(strayed_drives != 0 ? units_with_stored_lines() : 0))
        if (unit_in_use(unit) && unit_cfg(unit)->volume_state == VOL_FAILED)
            waiting |= unit_bit(unit);
    return strayed_drives & drives_of(waiting);
}

// Beside data of others the area follows only the drives whose volumes have got their own. To the rest it must look as
// if they were used without it, since it learns of no write to them.
u64 followed_units()
{
    return holds_data_of_others() ? units_with_own_lines() : ~u64{0};
}

u32 followed_drives(u32 drives, u64 units)
{
    return drives & ~strays_that_wait_for_others() & (units == ~u64{0} ? ~0u : drives_of(units));
}

// A volume that is down takes no writes, so it keeps the drives that it last ran with.
u64 running_among(u64 units)
{
    u64 running = 0;
    for (unsigned unit : units_in_use())
        if (unit_cfg(unit)->volume_state != VOL_FAILED)
            running |= unit_bit(unit);
    return units & running;
}

// Until the first write the drives go on telling, also on other servers, with which saves they came here. So the area
// goes by those as long as they do.
bool enter_finished_save(ris_save save, u32 drives)
{
    owners known;
    if (!read_owners(known))
        return false;
    const u64 units = followed_units();
    const u32 followed = followed_drives(drives, units);
    for (unsigned drive : bits_in(followed)) {
        const unsigned number = find_or_add_drive(known, drive_params[drive].serial_number, save);
        known.drives_of_save &= ~(u64{1} << number);
        enter_save(known, number, last_save_in_service(global_ris->array_config.reserved_2376, save, drive));
    }
    for (unsigned unit : bits_in(running_among(units)))
        known.drives_of_volume[unit] = numbers_of(known, followed & drives_of(unit_bit(unit)), save);
    strayed_drives &= ~followed;
    return write_owners(known);
}

// ---- Volumes.

// Those whose number belongs to the volume that the dirty lines are of. Under the same signature that is not in doubt,
// unless the volume came from other drives and these have never heard of it.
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

    // Older firmware recorded none and left the place as it was, so they count only if one of them is right.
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
    known.drives_of_volume[to] = known.drives_of_volume[from];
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

// A drive that is away has to be known when it comes back: its volumes may have got data without it.
bool enter_present_owners()
{
    interrupts_off lock;
    owners known{};
    for (unsigned drive : bits_in(configured_drives(global_ris)))
        if (!drive_params[drive].drive_present)
            find_or_add_drive(known, global_ris->disk.device[drive].identity, present_save());
    return write_config_signature() && write_owners(known) && enter_present_drives();
}

// The load has brought them all up to date, unless it wasn't allowed to.
bool enter_present_drives()
{
    interrupts_off lock;
    const u32 present = drives_where([](unsigned drive) { return drive_params[drive].drive_present; });
    return IoPathVars.abnormal_volume_state ||
           enter_finished_save(present_save(), configured_drives(global_ris) & present);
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
    return cache.wrong_configuration_signature ||
           (cache.valid_data_present && !cache.cache_restarted &&
            (cache.preserved_data_obsolete || cache.preserved_for_other_drives || !configuration_sig_match()));
}

// The drives get the record even if the memory does not take note of it.
void note_save_in_cache(ris_save save, u32 drives)
{
    interrupts_off lock;
    owners known;
    if (!read_owners(known))
        return;
    const u64 units = followed_units();
    const u32 followed = followed_drives(drives, units);
    allow_for_cut_save(known);
    known.save_under_way = {save.config_signature, save.save_count};
    known.drives_of_save = numbers_of(known, followed, save);

    // One that joins a volume may be needed for it from this save on.
    for (unsigned unit : bits_in(running_among(units)))
        known.drives_of_volume[unit] |= numbers_of(known, followed & drives_of(unit_bit(unit)), save);
    if (write_owners(known) && !holds_data_of_others())
        (void)(write_config_signature() && write_cache_word(offsetof(area, save_count), save.save_count));
}

void note_save_done_in_cache(ris_save save, u32 drives)
{
    interrupts_off lock;
    (void)enter_finished_save(save, drives);
}

void follow_unit_numbers()
{
    interrupts_off lock;
    numbered_volumes volumes;
    if (!global_ris || !cache.valid_data_present ||
        !read_cache_area(offsetof(area, volume_identity), volumes.identity, MAX_UNITS))
        return;

    if (volumes.outdated() == 0)
        return;

    // All that stand in the way go aside first, since volumes may have exchanged their numbers.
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
    return cache.valid_data_present && (units_with_own_lines() & unit_bit(unit)) && read_owners(known) &&
           known.drives_of_volume[unit] != 0;
}

bool drive_left_before_data(const void *serial_number, const drive_saves &told, unsigned unit)
{
    interrupts_off lock;
    owners known;
    if (!cache_has_followed(unit) || !read_owners(known))
        return false;
    const u64 numbers = known.drives_of_volume[unit];
    const unsigned number = find_drive(known, serial_number);
    if (number == UNKNOWN_DRIVE || (numbers & u64{1} << number))
        return false;
    return last_save_here(known, number, told) ||
           (is_copy_of_drives(known, numbers, told.in_service) && !unit_counts_on(known, numbers, unit));
}

u32 drives_older_than_data(unsigned unit)
{
    interrupts_off lock;
    owners known;
    if (!(units_with_own_lines() & unit_bit(unit)) || !read_owners(known) || known.drives_of_volume[unit] == 0)
        return 0;
    return drives_where([&](unsigned drive) {
        const unsigned number = find_drive(known, drive_params[drive].serial_number);
        return number != UNKNOWN_DRIVE && !(known.drives_of_volume[unit] & u64{1} << number) &&
               !(travelled_drives & drive_bit(drive));
    });
}

u32 note_drive(unsigned drive, const void *serial_number, const drive_saves &told)
{
    interrupts_off lock;
    strayed_drives &= ~drive_bit(drive);
    travelled_drives &= ~drive_bit(drive);
    owners known;
    if (!serial_number)
        return strayed_drives;
    if (!read_owners(known))
        return strayed_drives |= drive_bit(drive);

    // For a drive that the area doesn't know the live record's count decides.
    const unsigned number = find_drive(known, serial_number);
    const std::optional<ris_save> last = number != UNKNOWN_DRIVE ? last_save_here(known, number, told)
                                         : missed_a_save()       ? std::nullopt
                                                                 : std::optional(told.latest);
    if (number == UNKNOWN_DRIVE || last != told.latest)
        travelled_drives |= drive_bit(drive);
    if (!last)
        return strayed_drives |= has_joined_unchanged_volume(known, drive, told.in_service) ? 0 : drive_bit(drive);

    // That is what it goes on telling until a volume is written.
    enter_save(known, find_or_add_drive(known, serial_number, *last), told.in_service);
    (void)write_owners(known);  // an error in the memory is noted by the routine itself
    return strayed_drives;
}

bool was_last_used_here(const void *serial_number, const drive_saves &told)
{
    interrupts_off lock;
    owners known;
    if (!read_owners(known))
        return false;
    const unsigned number = find_drive(known, serial_number);
    return number != UNKNOWN_DRIVE && last_save_here(known, number, told);
}

u32 drives_used_without_cache()
{
    interrupts_off lock;
    return strayed_drives;
}

u32 note_absent_drive(unsigned drive, const void *serial_number)
{
    interrupts_off lock;
    owners known;
    const bool has_strayed =
        !read_owners(known) || (find_drive(known, serial_number) == UNKNOWN_DRIVE && missed_a_save());
    return strayed_drives = has_strayed ? strayed_drives | drive_bit(drive) : strayed_drives & ~drive_bit(drive);
}

void discard_outdated_lines(u64 units)
{
    interrupts_off lock;
    if (!cache.valid_data_present)
        return;
    const u64 outdated = units & units_with_own_lines();
    if (outdated != 0) {
        sob_alert("The write cache holds data for volumes that have been used without it: it is discarded\n");
        clear_status_of_units(outdated);
        cache.obsolete_data_discarded = true;
    }

    // What an expansion has left goes by the record's count.
    if (!status_area_names_dirty_lines() && !cache.preserved_for_other_drives)
        cache.preserved_data_obsolete =
            outdated != 0 || (cache.bkgnd_using_cache_ram && configuration_sig_match() && missed_a_save());
}

}  // namespace tarvo
