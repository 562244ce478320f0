// Reading the drives' copies of the configuration record, and choosing among them.
//
// Tests: tests/outside/configuration/configuration_power_cuts_test.cpp and cut_starts_test.cpp.
#include "firmware/bkgnd/discovery/ris_copies.h"

#include <algorithm>
#include <cstring>

#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/protocol/bmic/erase_buffer.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/ris/deleted_volumes.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/ris_format.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u32 OLD_RIS_BLOCKS = 84;
constexpr u32 ris_starting_sector[] = {METADATA_OLD_RIS, METADATA_RIS, METADATA_RIS_SECOND_COPY};

bool read_blocks(unsigned drive, u32 block, u32 count, void *buffer)
{
    const pooled_logical lreq;
    return status_succeeded(
        metadata_read_wait(drive, block, count * BLOCK_BYTES, buffer, get_physical_from_logical(lreq), lreq));
}

// A volume that needs more room than the disk has would be written over the metadata area. A disk that was too small to
// replace a member may have the record all the same, but isn't good in it.
bool good_members_fit(const ris *copy, unsigned drive)
{
    const unsigned index = copy->header.drive_id;
    bool fit = true;
    for (unsigned unit : units_in_use(copy))
        for_each_layout(copy, unit, [&](const logical_data &layout) {
            fit &= !drive_in_layout(&layout, index) || layout.drive_state[index] != MEMBER_OK ||
                   layout.drive_blocks_needed() <= drive_params[drive].blocks;
        });
    return fit;
}

// Leaves the stored form in the buffer.
ris_verdict read_copy(unsigned drive, u32 block, const sector_buffer &buffer, ris *copy)
{
    const u32 bytes = block == METADATA_OLD_RIS ? OLD_RIS_BLOCKS * BLOCK_BYTES : RIS_STORED_BYTES;
    if (!read_blocks(drive, block, bytes / BLOCK_BYTES, buffer))
        return RIS_DAMAGED;

    memcpy(static_cast<void *>(copy), buffer, bytes);
    memset(reinterpret_cast<u8 *>(copy) + bytes, 0, sizeof *copy - bytes);

    // The checksum doesn't cover the drive id.
    if (const ris_verdict verdict = ris_valid(copy, drive); verdict != RIS_VALID)
        return verdict;
    if (copy->header.drive_id >= MAX_DRIVES)
        return RIS_DAMAGED;
    return good_members_fit(copy, drive) ? RIS_VALID : RIS_UNSUPPORTED;
}

// A copy that can't be read to its end is of no use to the next load, even if all that it says lies before the bad
// sector.
bool second_copy_equals(unsigned drive, const sector_buffer &first, u32 bytes)
{
    constexpr u32 COUNT = RIS_STORED_BYTES / BLOCK_BYTES;
    const sector_buffer second = XRRAM_buffer(COUNT);
    return read_blocks(drive, METADATA_RIS_SECOND_COPY, COUNT, second) && memcmp(first, second, bytes) == 0;
}

// A sector of the second copy can go bad too. A drive that doesn't take the first is left with that one, and can be
// read.
void restore_first_copy(unsigned drive, const sector_buffer &second)
{
    const pooled_logical lreq;
    (void)metadata_write(drive, METADATA_RIS, RIS_STORED_BYTES, second, get_physical_from_logical(lreq), lreq, 1);
}

bool read_first_valid_copy(unsigned drive, drive_ris_entry *entry, ris *copy)
{
    const sector_buffer buffer = XRRAM_buffer(RIS_BLOCKS);
    for (u32 block : ris_starting_sector) {
        if (block == METADATA_OLD_RIS && pal_device(drive).DeviceType == PAL_DEV_SAS)
            continue;

        const ris_verdict verdict = read_copy(drive, block, buffer, copy);
        if (verdict == RIS_DAMAGED)
            continue;
        if (verdict == RIS_UNSUPPORTED)
            return false;

        entry->drive_id = copy->header.drive_id;
        entry->lacks_second_copy =
            block == METADATA_RIS && !second_copy_equals(drive, buffer, copy->header.entry.valid_length);
        drives_with_old_copy.set(drive, block == METADATA_OLD_RIS);
        drives_with_one_copy.set(drive, entry->lacks_second_copy);
        if (block == METADATA_RIS_SECOND_COPY && !global_ris)  // later a save may be writing them
            restore_first_copy(drive, buffer);
        return true;
    }
    return false;
}

// save_erase_words doesn't reach a drive that is away, so an erase that was stopped may still be under way in its copy.
void heed_stopped_erases(ris_disk &into, const ris_disk &other)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (const erase_word word = {other.erase[drive]}; !word.is_under_way() && word.state() != erase_state::complete)
            into.erase[drive] = word.bits;
}

// Takes over the copy, and returns the one in the set.
const ris *add_to_set(ris_copy_set *copies, ris *copy)
{
    for (unsigned i = 0; i < copies->count; i++) {
        if (consistent(copies->copy[i], copy)) {
            heed_stopped_erases(copies->copy[i]->disk, copy->disk);
            __mem_free(MEM_LPRAM, copy);
            return copies->copy[i];
        }
    }
    return copies->copy[copies->count++] = copy;
}

u32 signature_of(const ris *copy)
{
    return copy->array_config.config_signature;
}

u32 save_count_of(const ris *copy)
{
    return copy->array_config.save_count;
}

u32 drives_with_signature(const drive_ris_entry *drives, u32 signature)
{
    return drives_where(
        [&](unsigned drive) { return drives[drive].copy && signature_of(drives[drive].copy) == signature; });
}

// The largest of the groups that the candidates fall into; of equal ones, that with the lowest drive.
template <typename GroupOf>
u32 largest_group(u32 candidates, GroupOf group_of)
{
    u32 largest = 0;
    for (unsigned drive : bits_in(candidates))
        if (const u32 group = candidates & group_of(drive); count_bits(group) > count_bits(largest))
            largest = group;
    return largest;
}

// The candidates with the highest `save_count`. Whether a drive is still in its old bay plays no part: one that stayed
// may be the one that missed the last writes.
u32 newest_of(const drive_ris_entry *drives, u32 candidates)
{
    u32 highest = 0;
    for (unsigned drive : bits_in(candidates))
        highest = std::max(highest, save_count_of(drives[drive].copy));
    return candidates & drives_where([&](unsigned drive) {
               return drives[drive].copy && save_count_of(drives[drive].copy) == highest;
           });
}

// ---- A save that was cut.

// The members and spares that the copy knows to be this very disk.
u32 indexes_with_serial_number(const ris *copy, unsigned drive)
{
    return configured_drives(copy) & drives_where([&](unsigned index) { return is_same_disk(copy, index, drive); });
}

// Where the copy has this very drive in service, or NO_DRIVE.
unsigned index_by_serial_number(const ris *copy, unsigned drive, const drive_ris_entry &entry)
{
    const u32 indexes = indexes_with_serial_number(copy, drive) & indexes_in_service(copy);

    // Serial numbers can be blank, and then they are all alike.
    for (unsigned likely : {drive, unsigned{entry.drive_id}})
        if (indexes & drive_bit(likely))
            return likely;
    return indexes != 0 ? *bits_in(indexes) : NO_DRIVE;
}

bool have_a_volume_in_common(const ris *a, const ris *b)
{
    for (unsigned unit : units_in_use(a))
        if (find_volume(b, a->array_config.logical[unit].cfg))
            return true;
    return false;
}

// The index under which the save of `newer` was meant to reach the drive next, or NO_DRIVE when it wasn't. That save
// may have changed the signature and the indexes, so only the serial number tells.
unsigned index_in_next_save(const ris *newer, unsigned drive, const drive_ris_entry &entry)
{
    return is_one_save_older(entry.copy, newer) ? index_by_serial_number(newer, drive, entry) : NO_DRIVE;
}

// The copy that the save of `newer` was replacing when it was cut, or null when it wasn't: some drive has yet to get
// the record, or to lose its copy because it has left.
const ris *copy_left_by_cut(const ris *newer, const drive_ris_entry *drives)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const drive_ris_entry &entry = drives[drive];
        if (was_leaving(newer, entry) || index_in_next_save(newer, drive, entry) != NO_DRIVE)
            return entry.copy;
    }
    return nullptr;
}

// The index of a drive that was joining when the save from `older` to `newer` was cut, or NO_DRIVE. It came with an
// imported volume or is there for a new one, so a count that it may have means nothing here.
unsigned index_of_newcomer(const ris *older, const ris *newer, unsigned drive, const drive_ris_entry &entry)
{
    if (!drive_params[drive].drive_present || !is_device_raid_mode(drive) || entry.selected ||
        is_one_save_older(entry.copy, newer) || indexes_with_serial_number(older, drive) != 0)
        return NO_DRIVE;

    const bool imported = entry.copy && have_a_volume_in_common(entry.copy, newer);
    const bool for_new_volume = signature_of(older) != signature_of(newer);
    return imported || for_new_volume ? index_by_serial_number(newer, drive, entry) : NO_DRIVE;
}

// Part of a volume that `newer` knows to be deleted. One that is whole may have been used since all the same.
bool holds_remains_of_deleted_volume(const ris *newer, const ris *copy, const drive_ris_entry *drives)
{
    u32 here = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drives[drive].copy == copy)
            here |= drive_bit(drives[drive].drive_id);
    for (unsigned unit : units_in_use(copy))
        if (lists_as_deleted(newer, copy->array_config.logical[unit].cfg) && (good_indexes({copy, unit}) & ~here))
            return true;
    return false;
}

// The drives with this signature belong to the configuration of `newer`, and have missed its last save, or many.
bool has_fallen_behind(const ris *newer, u32 group, const drive_ris_entry *drives)
{
    for (unsigned drive : bits_in(newest_of(drives, group))) {
        const ris *copy = drives[drive].copy;
        if (save_count_of(copy) >= save_count_of(newer))
            return false;
        if (index_in_next_save(newer, drive, drives[drive]) != NO_DRIVE ||
            holds_remains_of_deleted_volume(newer, copy, drives))
            return true;
        for (unsigned unit : units_in_use(copy))
            if (const volume_account other = find_volume(newer, copy->array_config.logical[unit].cfg))
                if (is_later(other, {copy, unit}, drives))
                    return true;
    }

    // An array that is being imported brings a count of its own, and knows nothing of the drives that were here.
    return group == (group & drives_where([&](unsigned drive) {
                         return drives[drive].copy && indexes_with_serial_number(newer, drive) != 0 &&
                                have_a_volume_in_common(drives[drive].copy, newer);
                     }));
}

// Neither the NVRAM nor a majority counts against a copy that shows them to be out of date.
u32 follow_later_signatures(u32 group, u32 holders, const drive_ris_entry *drives)
{
    for (u32 candidates = holders & ~group; candidates != 0;) {
        const u32 other = drives_with_signature(drives, signature_of(drives[*bits_in(candidates)].copy));
        candidates &= ~other;
        if (has_fallen_behind(drives[*bits_in(newest_of(drives, other))].copy, group, drives)) {
            group = other;
            candidates = holders & ~group;
        }
    }
    return group;
}

u32 selected_drive_ids(const drive_ris_entry *drives)
{
    u32 ids = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drives[drive].selected)
            ids |= drive_bit(drives[drive].drive_id);
    return ids;
}

// Somebody may have copied a drive's whole image onto another disk. That gives way to the real drive, which the record
// knows by its serial number, and counts as blank: the blocks may be older than the record.
void disregard_copied_images(drive_ris_entry *drives)
{
    const auto is_the_real_one = [=](unsigned drive) {
        return (indexes_with_serial_number(drives[drive].copy, drive) & drive_bit(drives[drive].drive_id)) != 0;
    };
    const u32 holders = drives_where([&](unsigned drive) { return drives[drive].copy; });
    const u32 real = drives_where([&](unsigned drive) { return drives[drive].copy && is_the_real_one(drive); });
    for (unsigned original : bits_in(real))
        for (unsigned drive : bits_in(holders & ~real))
            if (drives[drive].copy == drives[original].copy && drives[drive].drive_id == drives[original].drive_id)
                drives[drive] = {};
}

// Returns the drive as a set, which is empty when it has no index or that is taken.
u32 select(const ris *chosen, drive_ris_entry *drives, unsigned drive, unsigned index)
{
    if (index == NO_DRIVE || (selected_drive_ids(drives) & drive_bit(index)))
        return 0;
    drives[drive] = {
        .selected = true, .drive_id = static_cast<u8>(index), .copy = chosen, .older_copy = drives[drive].copy};
    return drive_bit(drive);
}

// By its count the drive has only missed the last save. But a volume has gone on there without the others, or on the
// others without it.
bool has_gone_its_own_way(const ris *chosen, unsigned drive, const drive_ris_entry *drives)
{
    const ris *own = drives[drive].copy;
    for (unsigned unit : units_in_use(own)) {
        const logical_data &volume = own->array_config.logical[unit].cfg;
        if (const volume_account ours = find_volume(chosen, volume);
            ours && (has_gone_on(volume, ours.layout()) || has_wrong_image(ours, drive, drives)))
            return true;
    }
    return false;
}

}  // namespace

bool read_ris(unsigned drive, drive_ris_entry *entry, ris_copy_set *copies)
{
    assert_may_wait_for_drives();
    *entry = {};
    if (!is_device_raid_mode(drive))
        return true;

    ris *copy = get_ris_memory();
    if (!copy)
        return false;

    if (read_first_valid_copy(drive, entry, copy))
        entry->copy = add_to_set(copies, copy);
    else
        __mem_free(MEM_LPRAM, copy);
    return true;
}

void free_all_valid_ris_structures(ris_copy_set *copies)
{
    while (copies->count > 0)
        __mem_free(MEM_LPRAM, copies->copy[--copies->count]);
}

bool was_leaving(const ris *newer, const drive_ris_entry &entry)
{
    return is_one_save_older(entry.copy, newer) && signature_of(entry.copy) == signature_of(newer) &&
           !(configured_drives(newer) & drive_bit(entry.drive_id));
}

const ris *choose_configuration(drive_ris_entry *drives)
{
    disregard_copied_images(drives);
    const u32 holders = drives_where([&](unsigned drive) { return drives[drive].copy; });
    if (holders == 0)
        return nullptr;

    const u32 remembered = local_nvram_contents.global_config_sig;
    u32 chosen = drives_with_signature(drives, remembered);
    if (chosen == 0) {
        UART_Print(0, "load_config() cfg sig in NVRAM (0x%X) does not match any drives\n", remembered);
        chosen = largest_group(
            holders, [&](unsigned drive) { return drives_with_signature(drives, signature_of(drives[drive].copy)); });
    }
    chosen = follow_later_signatures(chosen, holders, drives);
    swapped_cables &= ~IMPORT_UNSUPPORTED_RECORD;

    chosen = largest_group(newest_of(drives, chosen), [&](unsigned drive) {
        return drives_where([&](unsigned other) { return drives[other].copy == drives[drive].copy; });
    });
    for (unsigned drive : bits_in(chosen))
        drives[drive].selected = true;

    // Of two drives that claim one place, nobody can tell which has the data.
    const bool unique_drive_ids = count_bits(selected_drive_ids(drives)) == count_bits(chosen);
    return unique_drive_ids ? drives[*bits_in(chosen)].copy : nullptr;
}

drives_behind select_drives_behind(const ris *chosen, drive_ris_entry *drives)
{
    drives_behind behind{};
    if (const ris *older = copy_left_by_cut(chosen, drives))
        for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
            if (!has_gone_its_own_way(chosen, drive, drives))
                behind.joining |= select(chosen, drives, drive, index_of_newcomer(older, chosen, drive, drives[drive]));

    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        // A save overwrites the first copy first. If the second were left invalid, a loss of power at that moment would
        // leave this drive with none.
        if (drives[drive].selected && drives[drive].lacks_second_copy)
            behind.others |= drive_bit(drive);
        else if (!has_gone_its_own_way(chosen, drive, drives))
            behind.others |= select(chosen, drives, drive, index_in_next_save(chosen, drive, drives[drive]));
    }
    return behind;
}

void catch_up_drives(const ris *chosen, drives_behind behind, const drive_ris_entry *drives)
{
    assert_may_wait_for_drives();
    // Joining drives first and then the others, as save_ris() does: the power may fail during these writes too, and the
    // next load must be able to tell.
    for (u32 group : {behind.joining, behind.others})
        for (unsigned drive : bits_in(group))
            if (drive_params[drive].drive_present)
                repeat_save_for_drive(chosen, drive, drives[drive].drive_id);
}

bool consistent(const ris *a, const ris *b)
{
    constexpr size_t START = offsetof(ris, header.entry.signature), ERASE_WORDS = offsetof(ris, disk.erase),
                     BEHIND_THEM = ERASE_WORDS + sizeof(ris_disk::erase);
    const auto same = [=](size_t from, size_t to) {
        return memcmp(reinterpret_cast<const u8 *>(a) + from, reinterpret_cast<const u8 *>(b) + from, to - from) == 0;
    };
    return a == b || (same(START, ERASE_WORDS) && same(BEHIND_THEM, sizeof(ris)));
}

}  // namespace tarvo
