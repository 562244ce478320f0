// The memory that the cache lives in, and the configuration area that ties preserved data to its volumes.
//
// The area has the signature of the configuration that the data belongs to, and the count of the last save of the
// record that this memory has seen. Data that belongs elsewhere must not be given the present signature or count: the
// next start would take it for its own, and write it into these volumes.
//
// Data of a volume whose drives are absent outlasts changes of the configuration, which those drives never hear of. So
// the area also identifies each volume, and has for each drive the last save that it got here. By the first it knows a
// volume again under any signature, and by the second it sees that the drives have been written elsewhere.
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

u32 identity_of_volume(unsigned unit)
{
    return crc32(unit_cfg(unit)->page_83_data, sizeof(logical_data::page_83_data));
}

u32 identity_of_drive(unsigned drive)
{
    return crc32(drive_params[drive].serial_number, sizeof(ris_device::identity));
}

drive_in_cache_area *find_drive(std::span<drive_in_cache_area> known, unsigned drive)
{
    const auto found = std::ranges::find_if(
        known, [identity = identity_of_drive(drive)](const auto &it) { return it.identity == identity; });
    return found != known.end() ? &*found : nullptr;
}

// A drive that the area doesn't know takes the place of the one that has been away for longest.
bool write_drives(u32 drives, u32 save_count)
{
    drive_in_cache_area known[CACHE_AREA_DRIVES];
    if (!read_area(offsetof(area, drives), known, KNOWN_DRIVES_WORDS))
        return false;
    for (unsigned drive : bits_in(drives)) {
        drive_in_cache_area *entry = find_drive(known, drive);
        if (!entry)
            entry = &*std::ranges::min_element(known, {}, [](const auto &it) { return it.save_count.get(); });
        *entry = {identity_of_drive(drive), save_count};
    }
    return write_area(offsetof(area, drives), known, KNOWN_DRIVES_WORDS);
}

bool write_present_drives()
{
    drive_in_cache_area none[CACHE_AREA_DRIVES]{};
    const u32 present = drives_where([](unsigned drive) { return drive_params[drive].drive_present; });
    return write_area(offsetof(area, drives), none, KNOWN_DRIVES_WORDS) &&
           write_drives(configured_drives(global_ris) & present, global_ris->array_config.save_count);
}

// False when there is no dirty line.
bool knows_all_dirty_volumes()
{
    le32 identity[MAX_UNITS];
    const u64 units = units_with_stored_lines();
    if (units == 0 || !read_area(offsetof(area, volume_identity), identity, MAX_UNITS))
        return false;
    for (unsigned unit : bits_in(units))
        if (!unit_in_use(unit) || identity[unit] != identity_of_volume(unit))
            return false;
    return true;
}

// Until the restart has decided, preserved data counts as another's unless the area is up to date.
bool holds_data_of_others(u32 save_count_before)
{
    return cache.valid_data_present && !cache.cache_restarted &&
           (cache.preserved_for_other_drives || !configuration_sig_match() || cache_missed_a_save(save_count_before));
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
           (!global_ris || (write_config_signature() && write_present_drives())) &&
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
    le32 signature;
    le32 version;
    if (!global_ris)
        return true;
    if (!read_area(offsetof(area, config_signature), &signature, 1) ||
        !read_area(offsetof(area, layout_version), &version, 1))
        return false;

    return (signature == global_ris->array_config.config_signature || knows_all_dirty_volumes() ||
            expand_progress_fits_record()) &&
           version >= CACHE_LAYOUT_VERSION && version <= CACHE_LAST_READABLE_LAYOUT;
}

bool cache_missed_a_save(u32 save_count)
{
    le32 seen;
    return !read_area(offsetof(area, save_count), &seen, 1) || seen < save_count;
}

void note_save_in_cache(u32 save_count, u32 drives)
{
    // The drives get the record even if the memory does not take its count.
    interrupts_off lock;
    if (!holds_data_of_others(save_count - 1))
        (void)(write_drives(drives, save_count) && write_config_signature() &&
               write_word(offsetof(area, save_count), save_count));
}

bool drive_was_saved_elsewhere(unsigned drive, u32 save_count)
{
    drive_in_cache_area known[CACHE_AREA_DRIVES];
    if (!read_area(offsetof(area, drives), known, KNOWN_DRIVES_WORDS))
        return false;
    const drive_in_cache_area *entry = find_drive(known, drive);
    return entry && entry->save_count < save_count;
}

void discard_outdated_lines(u64 units)
{
    if (!cache.valid_data_present || cache.preserved_for_other_drives || !configuration_sig_match() ||
        !(units_with_stored_lines() & units))
        return;
    sob_alert("The write cache holds data for volumes that have been used without it: it is discarded\n");
    clear_status_of_units(units);
    cache.obsolete_data_discarded = true;
}

}  // namespace tarvo
