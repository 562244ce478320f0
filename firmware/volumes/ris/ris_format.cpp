// The stored form of the configuration record.
#include "firmware/volumes/ris/ris_format.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/crc32.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Converts the configuration record between the stored bytes on a drive and the form the firmware
// works with, and judges copies that are read back. For a save, the counts, version and length are
// set on the image first, then the tables are rearranged, the numbers reversed and the checksum
// taken last. Reading tests signature, version and checksum on the raw bytes, converts the image,
// checks its units, and then brings older contents up to date. These steps change one image in
// place, so each helper relies on the form that the image is in when it is called.
constexpr unsigned UNITS_OF_OLD_VERSIONS = 32;
constexpr u16 LARGEST_OLD_PARITY_STRIP = 512;
constexpr u8 LARGEST_BLOCK_SIZE_SHIFT = 3;
constexpr u8 LARGEST_PARITY_SHIFT = 64;

// A copy may stop after the last unit that it needs, so its length is everything ahead of the unit
// table plus that many entries. With 0 units this is the shortest length that is_whole accepts.
constexpr u32 length_with_units(unsigned units)
{
    return u32{offsetof(ris, array_config.logical)} + units * u32{sizeof(logical)};
}

// ---- Byte order. Only the fields listed here are stored big-endian; those added later stay as they are in memory.

template <typename T>
void reverse_field(T &field)
{
    // In little-endian memory a u32 of 0x11223344 lies as 44 33 22 11, and becomes 11 22 33 44.
    // The field can't be used as a number until it is reversed back.
    u8 *bytes = reinterpret_cast<u8 *>(&field);
    std::reverse(bytes, bytes + sizeof field);
}

template <typename T, size_t Count>
void reverse_field(T (&elements)[Count])
{
    // Each element is reversed by itself, so the elements keep their order. Reversing the array as
    // one field would also exchange the first element with the last.
    for (T &element : elements)
        reverse_field(element);
}

template <typename... Fields>
void reverse(Fields &...fields)
{
    (reverse_field(fields), ...);
}

void shuffle(ris_entry_header &header)
{
    // The signature isn't in this list, being compared as plain bytes. That is why has_signature
    // gives the same answer before and after conversion.
    reverse(header.crc, header.version, header.size_in_blks, header.update_counter, header.valid_length);
}

void shuffle(ris_controller &ctlr)
{
    shuffle(ctlr.header);
    reverse(ctlr.max_drive_queue_depth, ctlr.elevator_trend_count, ctlr.reserved_120, ctlr.mp_delay);
    reverse(ctlr.surface_delay, ctlr.parameter_word, ctlr.pci_subsystem_id, ctlr.fw_version, ctlr.fw_build);
    reverse(ctlr.cache_total_MiB, ctlr.cache_read_only_MiB, ctlr.cache_write_MiB, ctlr.cache_read_MiB);
    reverse(ctlr.cache_read_ecc_errors, ctlr.cache_write_ecc_errors, ctlr.cache_ecc_log);
    reverse(ctlr.uncached_volume_map.word, ctlr.lost_cache_volume_map.word);
}

void shuffle(ris_event_log &log)
{
    shuffle(log.header);
    reverse(log.count, log.next);
    // The loop covers the whole table and not `count` entries: on the way to a drive, `count` has
    // just been reversed and is no number to loop by.
    for (ris_event_log_entry &event : log.entry) {
        reverse(event.event_class, event.subclass, event.detail, event.parameter);
        reverse(event.rtc_ymd, event.rtc_hms, event.time_s, event.sequence);
    }
}

void shuffle(ris_disk &disk)
{
    shuffle(disk.header);
    reverse(disk.erase);
    for (ris_box &box : disk.box)
        reverse(box.connector_name);
}

void shuffle(rebuild_progress_record &progress)
{
    reverse(progress.hot_plugs, progress.iteration_block_count, progress.current_block,
            progress.blocks_left_to_rebuild);
    reverse(progress.compare_mode, progress.copy_iterations, progress.consistent_iterations);
    reverse(progress.large_current_block, progress.big_blocks_left_to_rebuild);
}

void shuffle(logical_data &layout)
{
    reverse(layout.spare_assignment_map.word, layout.replaced_marked_ok_map.word, layout.catching_up_map.word,
            layout.old_image_map.word);
    reverse(layout.operating_system, layout.reserved_466, layout.distribution_factor, layout.alignment_adjust);
    reverse(layout.no_access_yet_zones, layout.no_write_yet_zones, layout.blocks_on_volume, layout.blocks_per_row);
    reverse(layout.offset_to_data, layout.blocks_per_drive, layout.bytes_per_group);
    reverse(layout.configuration_signature, layout.roc_flag, layout.split_config_sig, layout.writing);

    surface_state &surface = layout.surface;
    reverse(surface.position, surface.last_pass_duration_s, surface.pass_count, surface.starts_this_pass);
    reverse(surface.reassigned_blocks);
}

void shuffle(logical &unit)
{
    reverse(unit.volume_identifier, unit.expand.value);
    shuffle(unit.cfg);
    shuffle(unit.old_cfg);

    // The parameter table is byte-swapped in `old_cfg` but not in `cfg`. That is an accident of history, which stored
    // records depend on.
    parameter_table &table = unit.old_cfg.drive_parameter_table;
    reverse(table.cylinders_shuffled, table.write_precomp_shuffled, table.physical_cylinders_shuffled);
    reverse(table.landing_zone_shuffled);
}

void shuffle(ris_array &array)
{
    shuffle(array.header);
    reverse(array.save_with_histories, array.config_signature, array.save_count, array.last_cfg_chg_time);
    reverse(array.expand_stuff.failed_expand_volume_map.word);

    ris_remap &remap = array.remap_data;
    reverse(remap.remapped_blocks, remap.listed_block, remap.saved_block, remap.saved_count);

    for (rebuild_progress_record &progress : array.rebuild_progress)
        shuffle(progress);
    // Units that aren't in use are reversed too, so that the conversion doesn't depend on fields
    // that are themselves being converted.
    for (logical &unit : array.logical)
        shuffle(unit);
}

// Reverses the bytes of every number, so a second call undoes the first.
void ris_shuffle_big(ris *image)
{
    shuffle(image->header.entry);
    shuffle(image->ctlr);
    shuffle(image->event_log);
    shuffle(image->disk);
    shuffle(image->array_config);
}

// Controllers with tables for 128 drives kept the spare map right behind the drive states. On disk it stays there,
// and the upper half of the states lies in its place. Its own inverse.
void rearrange_sas_2_ris(ris *image)
{
    if (image == global_ris)
        sob_error("Unexpected ris received in rearrange_sas_2_ris!\n");

    // Swaps byte i of the spare map with byte HALF + i of the drive states. The units to visit are
    // found from the image itself, so this has to run while its numbers are in memory order:
    // before the reversal in ris_to_stored_form, after it in to_memory_form.
    constexpr unsigned HALF = RIS_DRIVES / 2;
    for (unsigned unit : units_in_use(image))
        for_each_layout(image, unit, [](logical_data &layout) {
            u8 *spare_map = reinterpret_cast<u8 *>(layout.spare_map);
            std::swap_ranges(spare_map, spare_map + HALF, reinterpret_cast<u8 *>(layout.drive_state + HALF));
        });
}

u16 get_ris_version(const ris *stored)
{
    // Reads big-endian bytes, so the answer is right for a stored copy alone. Once to_memory_form
    // has run, the field must be read as an ordinary number.
    return load_be16(&stored->header.entry.version);
}

bool has_signature(const ris *stored)
{
    return memcmp(stored->header.entry.signature, ris_signature, sizeof(ris_entry_header::signature)) == 0;
}

bool has_fixed_length(const ris *stored)
{
    return get_ris_version(stored) <= RIS_VERSION_LAST_FIXED_LENGTH;
}

u32 length_of(const ris *stored)
{
    // Old versions are taken to hold 32 units, whatever `valid_length` says.
    const u32 length = has_fixed_length(stored) ? length_with_units(UNITS_OF_OLD_VERSIONS)
                                                : load_be32(&stored->header.entry.valid_length);
    // A length of 0 stands for the full table of units. A longer one is cut to that size, so that
    // a damaged length can't lead the checksum beyond the table.
    return length == 0 ? length_with_units(MAX_UNITS) : std::min(length, length_with_units(MAX_UNITS));
}

u32 checksum(const ris *stored, u32 length)
{
    // The sum begins at the signature, which keeps the stored checksum out of its own calculation.
    // `length` must not be less than START, or the unsigned subtraction wraps; is_whole tests the
    // length before it calls this.
    constexpr u32 START = offsetof(ris, header.entry.signature);
    return crc32(reinterpret_cast<const u8 *>(stored) + START, length - START);
}

// Picks the version that one layout calls for, first match first. A RAID 5 layout with a
// distribution factor of 1024 gets RIS_VERSION_LARGE_STRIP, while one with 512 goes on to the last
// line, where 2^32 blocks or more give RIS_VERSION_LARGE_VOLUME.
u16 version_for(const logical_data &layout)
{
    const bool parity = layout.fault_tolerance_mode == FT_RAID4 || layout.fault_tolerance_mode == FT_RAID5;
    if (layout.fault_tolerance_mode == FT_NWAY_MIRROR)
        return RIS_VERSION_NWAY_MIRROR;
    if (layout.data_distribution_mode == DISTRIBUTION_PARITY_GROUPS)
        return RIS_VERSION_PARITY_GROUPS;
    if (parity && layout.distribution_factor > LARGEST_OLD_PARITY_STRIP)
        return RIS_VERSION_LARGE_STRIP;
    return layout.blocks_on_volume > UINT32_MAX ? RIS_VERSION_LARGE_VOLUME : RIS_VERSION_BASE;
}

// ---- Checking a copy. A good checksum says that it was written whole, not who wrote it.

bool drive_counts_fit_level(const logical_data &layout)
{
    const unsigned drives = layout.physical_drive_count;
    const unsigned data_drives = layout.primary_drive_count;
    // The rules per level below can't stand alone: a RAID 0 layout with 0 drives and 0 data drives
    // would satisfy `drives == data_drives`.
    if (drives > MAX_DRIVES || data_drives == 0 || data_drives > drives)
        return false;

    switch (layout.fault_tolerance_mode) {
    case FT_RAID0:
        return drives == data_drives;
    case FT_RAID1:
        return drives == 2 * data_drives;
    case FT_RAID5:
        return drives == data_drives + 1 && layout.parity_shift_factor <= LARGEST_PARITY_SHIFT;
    case FT_NWAY_MIRROR:
        // `raid1` is the number of copies here: 3 copies of 2 data drives need 6 drives.
        return layout.raid1 >= 2 && drives == layout.raid1 * data_drives;
    default:
        // The remaining levels have no rule for their counts, but the code must be a known one,
        // since the mode serves as an index into tables such as `raid_api`.
        return layout.fault_tolerance_mode < FAULT_TOLERANCE_CODES;
    }
}

bool geometry_is_sound(const logical_data &layout)
{
    // This bound keeps the product of drives and blocks below from overflowing: even 255 drives of
    // 2^56 blocks stay under 2^64. The drive count has to be checked before that product means
    // anything.
    constexpr u64 LARGEST_EXTENT = u64{1} << 56;
    if (!drive_counts_fit_level(layout) || layout.blk_size_shift_factor > LARGEST_BLOCK_SIZE_SHIFT)
        return false;
    if (layout.offset_to_data > LARGEST_EXTENT || layout.blocks_per_drive > LARGEST_EXTENT)
        return false;
    if (layout.blocks_on_volume == 0 || layout.blocks_on_volume > layout.primary_drive_count * layout.blocks_per_drive)
        return false;

    // A direct layout has one data drive and no rows, so the row and group sizes aren't compared
    // for it.
    if (layout.data_distribution_mode == DISTRIBUTION_DIRECT)
        return layout.primary_drive_count == 1 && layout.fault_tolerance_mode != FT_RAID5;
    // The derived sizes must agree with the fields that they come from. With 3 data drives and a
    // distribution factor of 128, a row has 384 blocks and `bytes_per_group` is (384 - 128) *
    // BLOCK_BYTES.
    return layout.data_distribution_mode == DISTRIBUTION_STRIPED &&
           layout.blocks_per_row == u32{layout.primary_drive_count} * layout.distribution_factor &&
           layout.bytes_per_group == (layout.blocks_per_row - layout.distribution_factor) * BLOCK_BYTES;
}

bool states_are_sound(const logical_data &layout)
{
    // The occupant's range is tested before the state is looked up. The state of the volume must
    // likewise have an entry in `vol_state_ascii`.
    for (unsigned slot = 0; slot < layout.physical_drive_count; slot++)
        if (layout.occupant(slot) >= MAX_DRIVES || layout.drive_state[layout.drive_map[slot]] > MEMBER_WRONG)
            return false;
    return code_of(layout.volume_state.get()) < count_of(vol_state_ascii);
}

bool layout_is_supported(const logical_data &layout, unsigned drive)
{
    if (layout.fault_tolerance_mode == FT_RAID6 || layout.data_distribution_mode == DISTRIBUTION_PARITY_GROUPS ||
        !valid_distribution_factor(layout.distribution_factor, layout.fault_tolerance_mode)) {
        // The reasons for a refusal are added as bits, so those found on one drive don't wipe out
        // those of another.
        swapped_cables |= IMPORT_UNSUPPORTED_RECORD;
        return false;
    }
    if (!valid_drive_index_for_configured_drives(&layout)) {
        UART_Print(0, "Unsupported RIS on Drive %d\n", drive);
        swapped_cables |= IMPORT_BAD_DRIVE_INDEX | IMPORT_CONFIG_REJECTED;
        return false;
    }
    // A failure in these two checks refuses the copy without setting an import bit.
    return geometry_is_sound(layout) && states_are_sound(layout);
}

bool expansion_queue_is_sound(const ris_array &array)
{
    const ris_expand_queue &expansions = array.expand_stuff;
    // `count` is checked before it bounds the loop, and each queued number before it is used as an
    // index. A queued unit must also be in use.
    if (expansions.count > MAX_UNITS)
        return false;
    for (unsigned place = 0; place < expansions.count; place++)
        if (expansions.queue[place] >= MAX_UNITS || !array.logical[expansions.queue[place]].cfg.in_use())
            return false;
    return true;
}

ris_verdict check_units(const ris *image, unsigned drive)
{
    const ris_array &array = image->array_config;
    if (array.unit_count > MAX_CONFIGURED_UNITS) {
        yet_more_swapped_cables |= IMPORT_RECORD_HAS_TOO_MANY_UNITS;
        return RIS_DAMAGED;
    }
    if (array.configured_drive_count > MAX_DRIVES) {
        yet_more_swapped_cables |= IMPORT_RECORD_HAS_TOO_MANY_DRIVES;
        return RIS_DAMAGED;
    }
    if (array.last_unit_in_use >= MAX_UNITS || !expansion_queue_is_sound(array))
        return RIS_UNSUPPORTED;

    unsigned counted = 0;
    bool supported = true;
    for (unsigned unit : units_in_use(image)) {
        // After the first unsupported layout, `&&` skips the check for the rest, so the import
        // bits and the console line tell of that one.
        for_each_layout(image, unit, [&](const logical_data &layout) {
            supported = supported && layout_is_supported(layout, drive);
        });
        // `unit_count` doesn't include units from MAX_CONFIGURED_UNITS up. Their layouts are
        // checked all the same.
        counted += unit < MAX_CONFIGURED_UNITS;
    }
    // An unsupported layout outweighs a wrong count. If the layouts pass but the count differs,
    // the copy is damaged in spite of its good checksum.
    if (!supported)
        return RIS_UNSUPPORTED;
    return counted == array.unit_count ? RIS_VALID : RIS_DAMAGED;
}

// Rebuild progress, the remap journal and the event log's counters are no reason to refuse a copy. Values that are out
// of range are reset, and that work starts over.
void drop_unsound_progress(ris *image)
{
    ris_array &array = image->array_config;
    const auto exists = [&](unsigned unit) { return unit < MAX_UNITS && array.logical[unit].cfg.in_use(); };

    for (rebuild_progress_record &progress : array.rebuild_progress) {
        // An idle entry may name a unit that no longer exists, as long as the number is within the
        // table. One with blocks left must name a unit in use and a possible drive.
        const bool running = progress.blocks_left_to_rebuild != 0 || progress.big_blocks_left_to_rebuild != 0;
        if (progress.unit >= MAX_UNITS ||
            (running && (!exists(progress.unit) || progress.drive_rebuilding >= MAX_DRIVES)))
            progress = {};
    }

    ris_remap &remap = array.remap_data;
    // The unit is checked first, because the later test of the expansion queue uses it. Clearing
    // `in_progress` is enough to drop the journal; its other fields stay.
    if (!exists(remap.unit) || remap.drive >= MAX_DRIVES || remap.saved_count > REMAP_SLOTS ||
        (remap.uses_old_cfg && !queued_for_expansion(image, remap.unit)))
        remap.in_progress = 0;

    ris_event_log &log = image->event_log;
    if (log.count > RIS_EVENTS || log.next >= RIS_EVENTS)
        log.count = log.next = 0;
}

u32 save_with_histories(const ris_array &array)
{
    constexpr u32 HISTORIES_KEPT = 0xA6E50F02;
    // Ties the mark to one particular save. With a `save_count` of 5 it is 0xA6E50F07; if the
    // count goes to 6 and the mark isn't renewed, 0xA6E50F04 is expected and the mismatch shows.
    return array.save_count ^ HISTORIES_KEPT;
}

// Earlier versions told in `replaced_marked_ok_map` alone what a drive has that isn't good, and its volume's state told
// which of the three it is.
void sort_out_replaced_drives(logical_data &layout)
{
    layout.catching_up_map.clear();
    layout.old_image_map.clear();
    for (unsigned drive : bits_in(layout.replaced_marked_ok_map.mask())) {
        // These drives stay in `replaced_marked_ok_map`, which leaves that map with the one
        // meaning it still has.
        if (layout.drive_state[drive] != MEMBER_REBUILD || layout.volume_state == VOL_FAILED)
            continue;
        // If the volume is whole without the drive's rebuild, the drive holds an old image; in the
        // other states it is still catching up. A drive goes into one of the two maps and leaves
        // the first.
        const bool is_whole = layout.volume_state == VOL_OK || layout.volume_state == VOL_DEGRADED;
        (is_whole ? layout.old_image_map : layout.catching_up_map).add(drive);
        layout.replaced_marked_ok_map.remove(drive);
    }
}

// Other firmware saves the record without renewing what the volumes tell of their past, so that counts for nothing
// then. Earlier versions of this one kept the ages alone, with a mark where `writing` is now.
void understand_other_firmware(ris_array &array)
{
    constexpr u32 AGES_ALONE = 0x010FE5A6;
    if (array.save_with_histories == save_with_histories(array))
        return;
    for (logical &unit : array.logical) {
        for (logical_data *layout : {&unit.cfg, &unit.old_cfg}) {
            // The exchange clears `writing` in any case, and its old value decides whether the
            // ages may be kept. Reading it after the clearing would lose the mark.
            if (layout->writing.exchange(0) != AGES_ALONE)
                std::ranges::fill(layout->age, 0);
            sort_out_replaced_drives(*layout);
        }
    }
    // With the mark renewed, a second pass over the same image returns early and doesn't sort the
    // drives again.
    array.save_with_histories = save_with_histories(array);
}

// Older records have nothing in the upper halves of the tables.
void complete_drive_tables(logical_data &layout)
{
    // An entry that names its own drive is the neutral value in the spare map. If the last entry
    // isn't neutral, the upper halves were never filled in.
    const bool half_tables = layout.spare_map[RIS_DRIVES - 1] != RIS_DRIVES - 1;
    for (unsigned drive = RIS_DRIVES / 2; half_tables && drive < RIS_DRIVES; drive++) {
        layout.spare_map[drive] = static_cast<u8>(drive);
        layout.set_member_state(drive, MEMBER_FAILED);
    }
    // Runs for full tables as well, so that an entry taken from the map can index a table of
    // MAX_DRIVES.
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (layout.spare_map[drive] >= MAX_DRIVES)
            layout.spare_map[drive] = static_cast<u8>(drive);
}

void to_memory_form(ris *image, u32 length, bool old_version)
{
    ris_shuffle_big(image);
    // Bytes beyond `length` weren't covered by the checksum, so whatever the drive held there is
    // wiped.
    memset(reinterpret_cast<u8 *>(image) + length, 0, sizeof *image - length);

    // Units past the end of the copy are marked unused explicitly, before the rearranging below
    // looks for units in use. If `last_unit_in_use` is 4, marking starts at unit 5; for old
    // versions it starts at 32.
    const unsigned units = old_version ? UNITS_OF_OLD_VERSIONS : image->array_config.last_unit_in_use + 1;
    for (unsigned unit = units; unit < MAX_UNITS; unit++)
        image->array_config.logical[unit].cfg.set_volume_state(VOL_UNUSED);

    rearrange_sas_2_ris(image);
}

}  // namespace

void set_ris_version_and_length(ris *image, u16 at_least)
{
    // A drive may fail, and the record be saved, in the middle of a command that has yet to update these.
    recount_units(image);
    const unsigned last_unit = image->array_config.last_unit_in_use;
    // A unit number of 32 or more already rules out the base version. The layouts can then raise
    // the version further but not lower it.
    u16 version =
        std::max<u16>(at_least, last_unit < UNITS_OF_OLD_VERSIONS ? RIS_VERSION_BASE : RIS_VERSION_LARGE_STRIP);
    for (unsigned unit : units_in_use(image))
        for_each_layout(image, unit,
                        [&](const logical_data &layout) { version = std::max(version, version_for(layout)); });

    image->header.entry.version = version;
    // The last unit's number decides the length, not how many are in use: units 0 and 9 alone
    // still need 10 entries.
    image->header.entry.valid_length = length_with_units(last_unit + 1);
    image->array_config.save_with_histories = save_with_histories(image->array_config);
}

void ris_to_stored_form(ris *image)
{
    // The length is taken while it is still a number in memory order, and must have been set by
    // set_ris_version_and_length. The checksum comes last because it covers the rearranged and
    // reversed bytes.
    const u32 length = image->header.entry.valid_length;
    rearrange_sas_2_ris(image);
    ris_shuffle_big(image);
    store_be32(&image->header.entry.crc, checksum(image, length));
}

bool is_whole(const ris *stored)
{
    const u32 length = length_of(stored);
    // The tests stand in this order so that a length too short for the checksum's subtraction is
    // refused before the sum is taken.
    return has_signature(stored) && length >= length_with_units(0) &&
           checksum(stored, length) == load_be32(&stored->header.entry.crc);
}

ris_verdict ris_valid(ris *image, unsigned drive)
{
    if (!has_signature(image))
        return RIS_DAMAGED;

    const u16 version = get_ris_version(image);
    // A version above the newest known one is reported as an unsupported import; one that is too
    // old is refused without that bit.
    if (version > RIS_VERSION_NWAY_MIRROR)
        swapped_cables |= IMPORT_UNSUPPORTED_RECORD;
    if (version < RIS_VERSION_OLDEST || version > RIS_VERSION_NWAY_MIRROR)
        return RIS_UNSUPPORTED;

    // The checksum comes before any judgement of the contents: a half-written copy must send the reader on to the next.
    if (!is_whole(image))
        return RIS_DAMAGED;

    // Both the length and the test for an old version read big-endian bytes, so they must be
    // evaluated before the image is converted.
    const u32 length = length_of(image);
    to_memory_form(image, length, has_fixed_length(image));
    // Keeps the length that was really used, which differs from the stored one if that was 0, too
    // large or from an old version.
    image->header.entry.valid_length = length;
    if (const ris_verdict verdict = check_units(image, drive); verdict != RIS_VALID)
        return verdict;

    // The repairs wait until check_units has passed, because they index by values which that check
    // has bounded.
    for (unsigned unit : units_in_use(image))
        for_each_layout(image, unit, complete_drive_tables);
    drop_unsound_progress(image);
    understand_other_firmware(image->array_config);

    // The flags ask for a new scan of RAID 6 volumes, and a copy that has any was refused above.
    image->ctlr.import_flags &= ~IMPORT_FLAGS_RAID6_RESCAN;
    return RIS_VALID;
}

}  // namespace tarvo
