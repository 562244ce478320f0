// The memory that the cache lives in, and the configuration area that ties preserved data to its volumes.
//
// The area has the signature of the configuration that the data belongs to, and the count of the last save of the
// record that this memory has seen. Data that belongs elsewhere must not be given the present signature or count: the
// next start would take it for its own, and write it into these volumes.
//
// Data of a volume whose drives are absent outlasts changes of the configuration, which those drives never hear of. So
// the area also identifies each volume, and has for each drive the last save that it got here. By the first it knows a
// volume again under any signature, and by the second it sees that the drives have been written elsewhere. Each volume
// is judged by its own drives: a save that went only to others says nothing of its data.
//
// A drive may also be older than the dirty lines: it had left the volume before they were written. So the area has the
// last save with which each volume ran, which such a drive didn't get.
#include "firmware/cache/cache_memory.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/crc32.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/board/halapi/ecc.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/line_table.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/cache/memory_manager.h"
#include "firmware/cache/status/memory_loan.h"
#include "firmware/protocol/cache_areas.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

u32 cache_size_MiB;
u32 non_backed_cache_size;
u64 config_area_address;
u32 cache_offset_to_data;
u32 cache_data_only_size;
shared<bool> cache_ram_allocated_for_expand;

namespace {

using area = cache_configuration_area;

constexpr u32 DATA_ONLY_BYTES = 128 * MiB;
constexpr u32 IDENTITY_WORDS = sizeof(area::identity_text) / sizeof(u32);

bool read_area(size_t offset, void *buffer, u32 words)
{
    return local_cache_move(cache_meta_start, static_cast<u32>(offset), buffer, words, true);
}

bool write_area(size_t offset, void *buffer, u32 words)
{
    return !cache.wrong_configuration_signature && cache_memory_loan != MEMORY_LENT &&
           local_cache_move(cache_meta_start, static_cast<u32>(offset), buffer, words, false);
}

bool write_word(size_t offset, le32 value)
{
    return write_area(offset, &value, 1);
}

void print_identity(const char *heading, const char *text)
{
    UART_Print(0, "%s", heading);
    for (size_t i = 0; i < sizeof(area::identity_text); i++)
        UART_Print(0, "%c", text[i]);
    UART_Print(0, "\n");
}

// ---- The volumes and drives that the area knows.

constexpr u32 KNOWN_DRIVES_WORDS = sizeof(area::drives) / (sizeof(u32));

// These have been used without the memory. Under the global lock.
u32 strayed_drives;

u32 identity_of_volume(unsigned unit)
{
    return crc32(unit_cfg(unit)->page_83_data, sizeof(logical_data::page_83_data));
}

u32 identity_of_drive(const void *serial_number)
{
    return crc32(serial_number, sizeof(ris_device::identity));
}

drive_in_cache_area *find_drive(std::span<drive_in_cache_area> known, u32 identity)
{
    const auto found = std::ranges::find_if(known, [=](const auto &it) { return it.identity == identity; });
    return found != known.end() ? &*found : nullptr;
}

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

// A drive that the area doesn't know takes the place of the one that has been away for longest.
bool write_drives(u32 drives, u32 save_count)
{
    drive_in_cache_area known[CACHE_AREA_DRIVES];
    if (!read_area(offsetof(area, drives), known, KNOWN_DRIVES_WORDS))
        return false;
    for (unsigned drive : bits_in(drives & ~strays_that_wait_for_others())) {
        const u32 identity = identity_of_drive(drive_params[drive].serial_number);
        drive_in_cache_area *entry = find_drive(known, identity);
        if (!entry)
            entry = &*std::ranges::min_element(known, {}, [](const auto &it) { return it.save_count.get(); });
        *entry = {identity, save_count};
        strayed_drives &= ~drive_bit(drive);
    }
    return cache_memory_loan != MEMORY_LENT &&
           local_cache_move(cache_meta_start, offsetof(area, drives), known, KNOWN_DRIVES_WORDS, false);
}

bool forget_drives()
{
    drive_in_cache_area none[CACHE_AREA_DRIVES]{};
    return write_area(offsetof(area, drives), none, KNOWN_DRIVES_WORDS);
}

// Those whose number belongs to the volume that the dirty lines are of. Under the same signature that is not in doubt,
// unless the volume came from other drives and these have never heard of it.
u64 own_among(u64 units, bool same_signature)
{
    le32 identity[MAX_UNITS];
    if (units == 0 || !read_area(offsetof(area, volume_identity), identity, MAX_UNITS))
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
    return read_area(offsetof(area, config_signature), &signature, 1) &&
           signature == global_ris->array_config.config_signature;
}

u32 last_save_in(const volume_in_cache_area &entry, unsigned unit)
{
    const u32 save_count = entry.save_count;
    return entry.proof == (~save_count ^ identity_of_volume(unit)) ? save_count : 0;
}

// The drives have had a save that the memory hasn't seen.
bool missed_a_save()
{
    le32 seen;
    return !read_area(offsetof(area, save_count), &seen, 1) || seen < global_ris->array_config.save_count;
}

// Before the drives get a save the count may only fall, as it does when they are taken into another record: if the
// power goes, they may have either.
void follow_running_volumes(u32 save_count, bool saved)
{
    volume_in_cache_area entries[MAX_UNITS];
    constexpr u32 WORDS = sizeof entries / (sizeof(u32));
    if (!read_area(offsetof(area, volumes), entries, WORDS))
        return;
    const u64 followed = holds_data_of_others() ? units_with_own_lines() : ~u64{0};
    for (unsigned unit : units_in_use())
        if ((followed & unit_bit(unit)) && unit_cfg(unit)->volume_state != VOL_FAILED &&
            (saved || last_save_in(entries[unit], unit) > save_count))
            entries[unit] = {save_count, ~save_count ^ identity_of_volume(unit)};

    // An error in the memory is noted by the routine itself, and turns the cache off.
    if (cache_memory_loan != MEMORY_LENT)
        (void)local_cache_move(cache_meta_start, offsetof(area, volumes), entries, WORDS, false);
}

}  // namespace

void lay_out_cache_memory()
{
    non_backed_cache_size = rc_ram_size;
    cache_size_MiB = static_cast<u32>(wcxc_ram_size / MiB + rc_ram_size / MiB);
    config_area_address = cache_meta_start;

    const size_t area_bytes = sizeof(area) + wcxc_ram_size / LINE_BYTES * sizeof(status_entry);
    cache.num_real_cache_lines = cache_size_MiB * LINES_PER_MiB;
    cache.reserved_line_count = static_cast<u32>(div_round_up(area_bytes, LINE_BYTES));
    cache.reserved_first_line = 0;
    cache.reserved_last_line = cache.reserved_line_count - 1;

    const bool has_room = wcxc_ram_size >= DATA_ONLY_BYTES + cache.reserved_line_count * LINE_BYTES;
    cache_data_only_size = has_room ? DATA_ONLY_BYTES : 0;
    cache_offset_to_data = wcxc_ram_size - cache_data_only_size;
}

bool local_cache_move(u64 start, u32 byte_offset, void *buffer, u32 word_count, bool to_buffer)
{
    interrupts_off lock;
    if (!cache_board_present() || cache_memory_failed())
        return false;

    const u32 bytes = word_count * sizeof(u32);
    if (to_buffer) {
        HAL_API_RAM_CheckRead(start + byte_offset, bytes);
        memcpy(buffer, bytes_at(start + byte_offset), bytes);
    } else {
        memcpy(bytes_at(start + byte_offset), buffer, bytes);
    }

    if (wcxc_cache_error_status.exchange(0) == 0)
        return true;
    (to_buffer ? cache.ram_read_error : cache.ram_write_error) = true;
    return false;
}

bool check_cache_id()
{
    char found[sizeof(area::identity_text)];
    mem_ecc_test_status = 0;
    if (!read_area(offsetof(area, identity_text), found, IDENTITY_WORDS) || mem_ecc_test_status != 0)
        return false;
    if (memcmp(found, cache_name, sizeof found) == 0)
        return true;

    sob_alert("Cache signature does not match expected value!\n");
    print_identity("       Expected cache signature:  ", cache_name);
    print_identity("       Actual cache signature:    ", found);
    UART_Print(0, "\n");
    return false;
}

bool area_was_armed()
{
    le32 status_was_unreadable;
    char found[sizeof(area::identity_text)];
    return read_area(offsetof(area, battery_status_word), &status_was_unreadable, 1) &&
           (status_was_unreadable == 0 || (read_area(offsetof(area, identity_text), found, IDENTITY_WORDS) &&
                                           memcmp(found, cache_name, sizeof found) == 0));
}

bool initialize_cache_signatures()
{
    interrupts_off lock;
    const bool stays_armed = cache.bkgnd_using_cache_ram || batteries_enabled || cmm_config_preserved_needed();
    return write_area(offsetof(area, identity_text), cache_name, IDENTITY_WORDS) &&
           (stays_armed || destroy_cache_signature()) &&
           (!global_ris || (write_config_signature() && forget_drives() && write_present_drives())) &&
           write_word(offsetof(area, layout_version), CACHE_LAYOUT_VERSION) &&
           write_word(offsetof(area, battery_status_word), batt_status_broke) &&
           (!global_ris || write_word(offsetof(area, save_count), global_ris->array_config.save_count.get()));
}

bool arm_cache_signature()
{
    return write_area(offsetof(area, identity_text), cache_name, 1);
}

bool destroy_cache_signature()
{
    return write_word(offsetof(area, identity_text), CACHE_IDENTITY_DISARMED);
}

bool write_config_signature()
{
    interrupts_off lock;
    le32 identity[MAX_UNITS]{};
    for (unsigned unit : units_in_use())
        identity[unit] = identity_of_volume(unit);
    return write_area(offsetof(area, volume_identity), identity, MAX_UNITS) &&
           write_word(offsetof(area, config_signature), global_ris->array_config.config_signature.get());
}

bool configuration_sig_match()
{
    le32 version;
    if (!global_ris)
        return true;
    if (!read_area(offsetof(area, layout_version), &version, 1))
        return false;

    const u64 units = units_with_stored_lines();
    const bool same_signature = has_present_signature();
    return ((own_among(units, same_signature) == units && (same_signature || units != 0)) ||
            expand_progress_fits_record()) &&
           version >= CACHE_LAYOUT_VERSION && version <= CACHE_LAST_READABLE_LAYOUT;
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

// The drives get the record even if the memory does not take its count. Beside data of others it takes only the counts
// of drives whose volumes have got their own: to the rest it must look as if they were used without it, since it
// learns of no write to them.
void note_save_in_cache(u32 save_count, u32 drives)
{
    interrupts_off lock;
    follow_running_volumes(save_count, false);
    if (holds_data_of_others())
        (void)write_drives(drives & drives_of(units_with_own_lines()), save_count);
    else
        (void)(write_drives(drives, save_count) && write_config_signature() &&
               write_word(offsetof(area, save_count), save_count));
}

void note_save_done_in_cache(u32 save_count)
{
    interrupts_off lock;
    follow_running_volumes(save_count, true);
}

u32 last_save_of_dirty_volume(unsigned unit)
{
    volume_in_cache_area entry;
    const bool dirty = cache.valid_data_present && (units_with_own_lines() & unit_bit(unit));
    return dirty && read_area(offsetof(area, volumes) + unit * sizeof entry, &entry, sizeof entry / sizeof(u32))
               ? last_save_in(entry, unit)
               : 0;
}

bool drive_was_saved_elsewhere(const void *serial_number, u32 save_count)
{
    drive_in_cache_area known[CACHE_AREA_DRIVES];
    if (!read_area(offsetof(area, drives), known, KNOWN_DRIVES_WORDS))
        return true;
    const drive_in_cache_area *entry = find_drive(known, identity_of_drive(serial_number));
    return entry ? entry->save_count < save_count : missed_a_save();
}

bool write_present_drives()
{
    interrupts_off lock;

    // The load has brought them all up to date, unless it wasn't allowed to.
    follow_running_volumes(global_ris->array_config.save_count, !IoPathVars.abnormal_volume_state);
    const u32 present = drives_where([](unsigned drive) { return drive_params[drive].drive_present; });
    return write_drives(configured_drives(global_ris) & present, global_ris->array_config.save_count);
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

    // Without dirty lines it is an expansion that has left data, and that goes by the record's count.
    if (!status_area_names_dirty_lines() && !cache.preserved_for_other_drives)
        cache.preserved_data_obsolete = outdated != 0 || (configuration_sig_match() && missed_a_save());
}

u32 note_stray(unsigned drive, bool has_strayed)
{
    interrupts_off lock;
    strayed_drives = has_strayed ? strayed_drives | drive_bit(drive) : strayed_drives & ~drive_bit(drive);
    return strayed_drives;
}

}  // namespace tarvo
