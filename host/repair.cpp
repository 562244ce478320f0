#include "host/repair.h"

#include <cstring>
#include <span>

#include "firmware/base/bit_set.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/record_signature.h"
#include "host/drive_firmware.h"
#include "host/transport.h"

namespace tarvo::host {
namespace {

void expect(const outcome &result, const std::string &what)
{
    if (!result)
        throw management_error(what + ": " + result.error);
}

bool has_record_signature(const bytes &record)
{
    return record.size() >= BLOCK_BYTES &&
           memcmp(&record[RIS_SIGNATURE_OFFSET], ris_signature, strlen(ris_signature)) == 0;
}

// Its first blocks, of a drive in service. Empty if there is none.
bytes read_record(unsigned drive, u32 blocks)
{
    command read{bytes(SCSI_MAX_CDB_BYTES), blocks * BLOCK_BYTES};
    read.cdb[0] = SCSI_READ_16;
    store_be64(&read.cdb[2], sense_drive(drive).record_block);
    store_be32(&read.cdb[10], blocks);
    const bytes record = ciss(drive_lun(drive), read).data;
    return has_record_signature(record) ? record : bytes();
}

// Null if the record doesn't have the volume.
const ris_volume *find_in(const bytes &record, const volume_info &volume)
{
    if (record.size() < RIS_VOLUMES_OFFSET + MAX_UNITS * sizeof(ris_volume))
        return nullptr;
    const auto &identifier = identify_unit(volume.unit).inquiry_vpd_page_83_id;
    const std::span volumes(reinterpret_cast<const ris_volume *>(&record[RIS_VOLUMES_OFFSET]), MAX_UNITS);
    const auto found = std::ranges::find_if(
        volumes, [&](const ris_volume &it) { return std::ranges::equal(it.identifier, identifier); });
    return found != volumes.end() ? &*found : nullptr;
}

bool is_in(const be16 (&map)[2], unsigned drive)
{
    return map[drive / 16] >> drive % 16 & 1;
}

// A rebuild may have ended right after the record was written. But as long as its volume is FAILED, a drive with older
// data isn't rebuilt.
bool has_or_gets_data(const ris_volume &volume, unsigned drive)
{
    return drive < MAX_DRIVES && (volume.drive_state[drive] == MEMBER_OK ||
                                  (volume.drive_state[drive] == MEMBER_REBUILD &&
                                   (!is_in(volume.old_image_map, drive) || is_in(volume.catching_up_map, drive))));
}

std::string serial_number_in(const bytes &record, unsigned drive)
{
    const auto *devices = reinterpret_cast<const ris_stored_device *>(&record[RIS_DEVICES_OFFSET]);
    return trimmed(devices[drive].serial_number);
}

}  // namespace

identify_physical_drive_reply sense_drive(unsigned index)
{
    const reply answer =
        bmic_read(BMIC_ID_PHYS_DRIVE, sizeof(identify_physical_drive_reply), {.drive = static_cast<u16>(index)});
    expect(answer, "can't read a drive's identity");
    return answer.as<identify_physical_drive_reply>();
}

failure_reason last_failure_of(unsigned drive)
{
    return failure_reason{sense_drive(drive).last_failure_reason};
}

bool carries_configuration(unsigned drive)
{
    return !read_record(drive, 1).empty();
}

bool carries_volume(unsigned drive, const volume_info &volume)
{
    return !disks_are_being_flashed() && has_volume(read_record(drive, RIS_BLOCKS), volume);
}

bytes record_of_newcomer(u64 disk_blocks, const block_reader &read)
{
    const bytes record = read(disk_blocks - METADATA_BLOCKS + METADATA_RIS, RIS_BLOCKS);
    return has_record_signature(record) ? record : bytes();
}

bool has_volume(const bytes &record, const volume_info &volume)
{
    return find_in(record, volume) != nullptr;
}

u32 drives_with_data(const volume_info &volume)
{
    const unit_status_reply status = sense_unit_status(volume.unit);
    const u32 lacking = status.failed_map | status.rebuilding_map | status.outdated_map |
                        (status.replaced_marked_ok_map & ~status.latest_map);
    return (to_mask(volume.members) | to_mask(volume.active_spares)) & ~lacking;
}

std::optional<past_service> service_of(const bytes &record, const std::string &disk, const volume_info &volume)
{
    const ris_volume *then = find_in(record, volume);
    const unsigned drive = then ? record[0] : MAX_DRIVES;
    if (drive >= MAX_DRIVES)
        return std::nullopt;

    // In the copy of a machine each disk has a new serial number. There the bays tell which is which.
    const bool is_copy = serial_number_in(record, drive) != disk;
    const auto disk_at = [&](unsigned other) {
        const std::optional<drive_info> now = is_copy ? identify_drive(other) : std::nullopt;
        return now ? now->serial_number : serial_number_in(record, other);
    };

    // All others of a RAID 5, and in a mirror those whose slots are one or more sets of members apart.
    const fault_tolerance_code level = then->fault_tolerance_mode;
    const unsigned members = std::min<unsigned>(then->physical_drive_count, MAX_DRIVES);
    const unsigned copies = level == FT_NWAY_MIRROR ? 3 : level == FT_RAID1 ? 2 : 1;
    const unsigned apart = level == FT_RAID5 ? 1 : std::max(members / copies, 1u);
    const auto serving = [&](unsigned slot) { return then->spare_map[then->drive_map[slot] % MAX_DRIVES]; };
    past_service service{.drive = drive,
                         .disk = disk,
                         .had_data = then->drive_state[drive] == MEMBER_OK || is_in(then->old_image_map, drive),
                         .needs_all_others = level == FT_RAID5};
    unsigned own = 0;
    while (own < members && serving(own) != drive)
        own++;
    for (unsigned slot = 0; own < members && slot < members; slot++)
        if (slot != own && slot % apart == own % apart)
            service.others.push_back(has_or_gets_data(*then, serving(slot)) ? disk_at(serving(slot)) : "");
    return service;
}

bool past_service::is_carried_on_by(const std::vector<std::string> &disks) const
{
    const auto carries_on = [&](const std::string &it) { return std::ranges::count(disks, it) != 0; };
    return needs_all_others ? std::ranges::all_of(others, carries_on) : std::ranges::any_of(others, carries_on);
}

std::vector<unsigned> outdated_members(const volume_info &volume)
{
    const unit_status_reply status = sense_unit_status(volume.unit);
    return to_list(status.outdated_map & ~status.failed_map);
}

bool can_be_accepted(const volume_info &volume)
{
    const unit_status_reply status = sense_unit_status(volume.unit);
    return (status.media_exchanged || status.cache_data_lost) && outdated_members(volume).empty();
}

std::vector<unsigned> members_to_bring_back(const volume_info &volume)
{
    const unit_status_reply status = sense_unit_status(volume.unit);
    return to_list(status.latest_map & status.failed_map);
}

void accept_media(unsigned unit)
{
    const u8 command = sense_unit_status(unit).cache_data_lost ? BMIC_BYPASS_UNIT_STATE : BMIC_ACCEPT_MEDIA;
    expect(bmic_write(command, {}, {.unit = static_cast<u8>(unit)}),
           "the controller refused: data is missing, or on a disk that is in another bay or waits for a start");
    expect(rescan(), "the volume is back, but the driver didn't follow");
}

void set_spares(unsigned unit, const std::vector<unsigned> &spares)
{
    u32 configured = to_mask(spares);
    for (const volume_info &volume : list_volumes())
        configured |= to_mask(volume.members) | (volume.unit == unit ? 0 : to_mask(volume.spares));

    config_buffer buffer = sense_configuration(unit);
    buffer.controller_physical_drive_count = static_cast<u16>(count_bits(configured));
    buffer.big_spare_assignment_map[0] = buffer.extended_spare_assignment_map = to_mask(spares);
    buffer.configuration_signature = new_signature();
    buffer.configuration_flags |= CONFIG_ALLOW_ABSENT_DRIVES;
    set_configuration(unit, buffer);
}

}  // namespace tarvo::host
