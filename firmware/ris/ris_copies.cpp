// Reading the drives' copies of the configuration record, and choosing among them.
#include "firmware/ris/ris_copies.h"

#include <algorithm>
#include <cstring>

#include "firmware/core/request_status.h"
#include "firmware/drive/common/drive_parms.h"
#include "firmware/drive/device_info.h"
#include "firmware/nvram/local_nvram.h"
#include "firmware/pal/device_table.h"
#include "firmware/resource/buffers.h"
#include "firmware/resource/console_output.h"
#include "firmware/resource/logical_pool.h"
#include "firmware/ris/load_config.h"
#include "firmware/ris/membership.h"
#include "firmware/ris/metadata.h"
#include "firmware/ris/ris_format.h"
#include "firmware/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u32 OLD_RIS_BLOCKS = 84;
constexpr u32 ris_starting_sector[] = {METADATA_OLD_RIS, METADATA_RIS, METADATA_RIS_SECOND_COPY};

bool read_blocks(unsigned drive, u32 block, u32 count, void *buffer)
{
    return status_succeeded(
        metadata_read_wait(drive, block, count * BLOCK_BYTES, buffer, ris_request, get_thread_logical(), 0));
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

// ---- A save that was cut.

bool lists_serial_number(const ris *copy, unsigned index, unsigned drive)
{
    const ris_device &device = copy->disk.device[index];
    return (device.flags & RIS_DEVICE_DISK_PRESENT) &&
           memcmp(device.identity, drive_params[drive].serial_number, sizeof device.identity) == 0;
}

bool have_a_volume_in_common(const ris *a, const ris *b)
{
    for (unsigned unit : units_in_use(a)) {
        const logical_data &one = a->array_config.logical[unit].cfg;
        const logical_data &other = b->array_config.logical[unit].cfg;
        if (other.in_use() && memcmp(one.page_83_data, other.page_83_data, sizeof one.page_83_data) == 0)
            return true;
    }
    return false;
}

bool was_importing(const ris *newer, const ris *copy)
{
    for (unsigned unit : units_in_use(newer)) {
        const import_note &note = newer->array_config.logical[unit].imported;
        if (note.replaced_by_save == save_count_of(newer) && note.signature == signature_of(copy) &&
            note.save_count == save_count_of(copy))
            return true;
    }
    return false;
}

// The index under which the save of `newer` was meant to reach the drive next, or ANY_DRIVE when it wasn't. That save
// may have changed the signature, so it takes more than the count to tell the drive from another controller's.
unsigned index_in_next_save(const ris *newer, unsigned drive, const drive_ris_entry &entry)
{
    if (!entry.copy || entry.copy == newer)
        return ANY_DRIVE;

    const unsigned index = lists_serial_number(newer, drive, drive) ? drive : entry.drive_id;
    if (!(configured_drives(newer) & drive_bit(index)) ||
        newer->array_config.drive_status[index] == DRIVE_STATUS_MISSING)
        return ANY_DRIVE;

    const bool same_drive = lists_serial_number(newer, index, drive);
    const bool related =
        same_drive || signature_of(entry.copy) == signature_of(newer) || have_a_volume_in_common(entry.copy, newer);
    const bool one_behind = save_count_of(entry.copy) + 1 == save_count_of(newer);
    return (related && one_behind) || (same_drive && was_importing(newer, entry.copy)) ? index : ANY_DRIVE;
}

// Without the NVRAM's word the majority decides, unless the majority is what a cut save has yet to reach.
u32 drives_with_likeliest_signature(const drive_ris_entry *drives, u32 holders)
{
    const auto same_signature = [&](unsigned drive) {
        return drives_with_signature(drives, signature_of(drives[drive].copy));
    };
    const u32 majority = largest_group(holders, same_signature);

    for (unsigned other : bits_in(holders & ~majority))
        for (unsigned drive : bits_in(majority))
            if (index_in_next_save(drives[other].copy, drive, drives[drive]) != ANY_DRIVE)
                return same_signature(other);
    return majority;
}

// Wherever it sits now: a drive that stayed in place may be the one that missed the last writes.
u32 newest_of(const drive_ris_entry *drives, u32 candidates)
{
    u32 highest = 0;
    for (unsigned drive : bits_in(candidates))
        highest = std::max(highest, save_count_of(drives[drive].copy));
    return candidates & drives_where([&](unsigned drive) {
               return drives[drive].copy && save_count_of(drives[drive].copy) == highest;
           });
}

u32 selected_drive_ids(const drive_ris_entry *drives)
{
    u32 ids = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drives[drive].selected)
            ids |= drive_bit(drives[drive].drive_id);
    return ids;
}

}  // namespace

bool read_ris(unsigned drive, drive_ris_entry *entry, ris_copy_set *copies)
{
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
    bool written = false;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        drive_ris_entry &entry = drives[drive];

        // The next save begins by overwriting the only good copy, and one that is cut there needs the second.
        if (entry.selected && entry.lacks_second_copy)
            written |= repeat_save_for_drive(chosen, drive, entry.drive_id);

        const unsigned index = index_in_next_save(chosen, drive, entry);
        if (index != ANY_DRIVE && !(selected_drive_ids(drives) & drive_bit(index)) &&
            repeat_save_for_drive(chosen, drive, index)) {
            entry = {.selected = true, .one_behind = true, .drive_id = static_cast<u8>(index), .copy = chosen};
            written = true;
        }
    }
    return written;
}

bool consistent(const ris *a, const ris *b)
{
    constexpr size_t START = offsetof(ris, header.entry);
    return a == b || memcmp(&a->header.entry, &b->header.entry, sizeof(ris) - START) == 0;
}

}  // namespace tarvo
