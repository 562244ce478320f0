// Reading the drives' copies of the configuration record, and choosing among them.
#include "firmware/bkgnd/discovery/ris_copies.h"

#include <algorithm>
#include <cstring>

#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/ris/ris_format.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u32 OLD_RIS_BLOCKS = 84;
constexpr u32 ris_starting_sector[] = {METADATA_OLD_RIS, METADATA_RIS, METADATA_RIS_SECOND_COPY};

bool read_blocks(unsigned drive, u32 block, u32 count, void *buffer)
{
    return status_succeeded(
        metadata_read_wait(drive, block, count * BLOCK_BYTES, buffer, ris_request, get_thread_logical()));
}

// Leaves the stored form in the buffer.
ris_verdict read_copy(unsigned drive, u32 block, const sector_buffer &buffer, ris *copy)
{
    const u32 count = block == METADATA_OLD_RIS ? OLD_RIS_BLOCKS : RIS_BLOCKS;
    if (!read_blocks(drive, block, count, buffer))
        return RIS_DAMAGED;

    const u32 bytes = count * BLOCK_BYTES;
    memcpy(static_cast<void *>(copy), buffer, bytes);
    memset(reinterpret_cast<u8 *>(copy) + bytes, 0, sizeof *copy - bytes);

    // The checksum doesn't cover the drive id.
    const ris_verdict verdict = ris_valid(copy, drive);
    return verdict == RIS_VALID && copy->header.drive_id >= MAX_DRIVES ? RIS_DAMAGED : verdict;
}

bool second_copy_equals(unsigned drive, const sector_buffer &first, u32 bytes)
{
    const u32 count = div_round_up(bytes, BLOCK_BYTES);
    const sector_buffer second = XRRAM_buffer(count);
    return read_blocks(drive, METADATA_RIS_SECOND_COPY, count, second) && memcmp(first, second, bytes) == 0;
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
        return true;
    }
    return false;
}

// Takes over the copy, and returns the one in the set.
const ris *add_to_set(ris_copy_set *copies, ris *copy)
{
    for (unsigned i = 0; i < copies->count; i++) {
        if (consistent(copies->copy[i], copy)) {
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

// The members and spares that the copy knows by the drive's serial number.
u32 indexes_with_serial_number(const ris *copy, unsigned drive)
{
    return configured_drives(copy) & drives_where([&](unsigned index) {
               const ris_device &device = copy->disk.device[index];
               return memcmp(device.identity, drive_params[drive].serial_number, sizeof device.identity) == 0;
           });
}

// The indexes that the copy's save was to go to.
u32 indexes_in_service(const ris *copy)
{
    return configured_drives(copy) &
           drives_where([&](unsigned index) { return copy->array_config.drive_status[index] != DRIVE_STATUS_MISSING; });
}

// Where the copy has this very drive in service, or ANY_DRIVE.
unsigned index_by_serial_number(const ris *copy, unsigned drive, const drive_ris_entry &entry)
{
    const u32 indexes = indexes_with_serial_number(copy, drive) & indexes_in_service(copy);

    // Serial numbers can be blank, and then they are all alike.
    for (unsigned likely : {drive, unsigned{entry.drive_id}})
        if (indexes & drive_bit(likely))
            return likely;
    return indexes != 0 ? *bits_in(indexes) : ANY_DRIVE;
}

// Either `configuration_signature` or `page_83_data` may match: changing a volume's parameters gives it a new
// signature, and importing it may give it a new identifier.
bool have_a_volume_in_common(const ris *a, const ris *b)
{
    for (unsigned unit_of_a : units_in_use(a)) {
        for (unsigned unit_of_b : units_in_use(b)) {
            const logical_data &one = a->array_config.logical[unit_of_a].cfg;
            const logical_data &other = b->array_config.logical[unit_of_b].cfg;
            if (one.configuration_signature == other.configuration_signature ||
                memcmp(one.page_83_data, other.page_83_data, sizeof one.page_83_data) == 0)
                return true;
        }
    }
    return false;
}

bool is_one_save_older(const ris *copy, const ris *newer)
{
    return copy && save_count_of(copy) + 1 == save_count_of(newer);
}

// The index under which the save of `newer` was meant to reach the drive next, or ANY_DRIVE when it wasn't. That save
// may have changed the signature, so it takes more than the count to tell the drive from another controller's.
unsigned index_in_next_save(const ris *newer, unsigned drive, const drive_ris_entry &entry)
{
    if (!is_one_save_older(entry.copy, newer))
        return ANY_DRIVE;
    if (const unsigned index = index_by_serial_number(newer, drive, entry); index != ANY_DRIVE)
        return index;

    const bool related = signature_of(entry.copy) == signature_of(newer) || have_a_volume_in_common(entry.copy, newer);
    return related && (indexes_in_service(newer) & drive_bit(entry.drive_id)) ? entry.drive_id : ANY_DRIVE;
}

// The copy that the save of `newer` was replacing when it was cut, or null when it wasn't: some drive has yet to get
// the record, or to lose its copy because it has left.
const ris *copy_left_by_cut(const ris *newer, const drive_ris_entry *drives)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const drive_ris_entry &entry = drives[drive];
        const bool leaving = is_one_save_older(entry.copy, newer) && signature_of(entry.copy) == signature_of(newer) &&
                             !(configured_drives(newer) & drive_bit(entry.drive_id));
        if (leaving || index_in_next_save(newer, drive, entry) != ANY_DRIVE)
            return entry.copy;
    }
    return nullptr;
}

// The index of a drive that was joining when the save from `older` to `newer` was cut, or ANY_DRIVE. It came with an
// imported volume or is there for a new one, so a count that it may have means nothing here.
unsigned index_of_newcomer(const ris *older, const ris *newer, unsigned drive, const drive_ris_entry &entry)
{
    if (!drive_params[drive].drive_present || !is_device_raid_mode(drive) || entry.selected ||
        is_one_save_older(entry.copy, newer))
        return ANY_DRIVE;

    const bool imported = entry.copy && have_a_volume_in_common(entry.copy, newer);
    const bool for_new_volume =
        signature_of(older) != signature_of(newer) && indexes_with_serial_number(older, drive) == 0;
    return imported || for_new_volume ? index_by_serial_number(newer, drive, entry) : ANY_DRIVE;
}

// The drive belongs to the configuration of `newer` and has missed its last save, or many since it failed.
bool has_fallen_behind(const ris *newer, unsigned drive, const drive_ris_entry &entry)
{
    return index_in_next_save(newer, drive, entry) != ANY_DRIVE ||
           (save_count_of(entry.copy) < save_count_of(newer) && indexes_with_serial_number(newer, drive) != 0 &&
            have_a_volume_in_common(entry.copy, newer));
}

// For when the NVRAM's signature doesn't decide. The signature that most drives carry wins, unless another drive's copy
// shows that those drives have missed its saves.
u32 drives_with_likeliest_signature(const drive_ris_entry *drives, u32 holders)
{
    const auto same_signature = [&](unsigned drive) {
        return drives_with_signature(drives, signature_of(drives[drive].copy));
    };
    const u32 majority = largest_group(holders, same_signature);

    for (unsigned other : bits_in(holders & ~majority))
        for (unsigned drive : bits_in(newest_of(drives, majority)))
            if (has_fallen_behind(drives[other].copy, drive, drives[drive]))
                return same_signature(other);
    return majority;
}

u32 selected_drive_ids(const drive_ris_entry *drives)
{
    u32 ids = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drives[drive].selected)
            ids |= drive_bit(drives[drive].drive_id);
    return ids;
}

bool catch_up(const ris *chosen, drive_ris_entry *drives, unsigned drive, unsigned index)
{
    if (index == ANY_DRIVE || (selected_drive_ids(drives) & drive_bit(index)) ||
        !repeat_save_for_drive(chosen, drive, index))
        return false;

    drives[drive] = {.selected = true, .drive_id = static_cast<u8>(index), .copy = chosen};
    drive_was_configured.add(drive);
    drive_params[drive].disk_has_RIS_present = true;
    return true;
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

const ris *choose_configuration(drive_ris_entry *drives)
{
    const u32 holders = drives_where([&](unsigned drive) { return drives[drive].copy; });
    if (holders == 0)
        return nullptr;

    const u32 remembered = local_nvram_contents.global_config_sig;
    u32 chosen = drives_with_signature(drives, remembered);
    if (chosen == 0) {
        UART_Print(0, "load_config() cfg sig in NVRAM (0x%X) does not match any drives\n", remembered);
        chosen = drives_with_likeliest_signature(drives, holders);
    }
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

bool catch_up_drives(const ris *chosen, drive_ris_entry *drives)
{
    assert_may_wait_for_drives();
    // Joining drives first and then the others, as save_ris() does: the power may fail during these writes too, and the
    // next load must be able to tell.
    bool written = false;
    if (const ris *older = copy_left_by_cut(chosen, drives))
        for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
            written |= catch_up(chosen, drives, drive, index_of_newcomer(older, chosen, drive, drives[drive]));

    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        // A save overwrites the first copy first. If the second were left invalid, a loss of power at that moment would
        // leave this drive with none.
        if (drives[drive].selected && drives[drive].lacks_second_copy)
            written |= repeat_save_for_drive(chosen, drive, drives[drive].drive_id);
        written |= catch_up(chosen, drives, drive, index_in_next_save(chosen, drive, drives[drive]));
    }
    return written;
}

bool consistent(const ris *a, const ris *b)
{
    constexpr size_t START = offsetof(ris, header.entry);
    return a == b || memcmp(&a->header.entry, &b->header.entry, sizeof(ris) - START) == 0;
}

}  // namespace tarvo
