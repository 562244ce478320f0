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

// A disk has gone on apart if the controller doesn't know its latest age, or not any more, or if it has been written
// later than the volume was in that age. The disks that serve the volume aren't asked: their records may be a save
// behind, or still those that they came back with.
std::optional<past_service> service_of(const bytes &record, const volume_info &volume)
{
    const ris_volume *then = find_in(record, volume);
    const unsigned drive = then ? record[0] : MAX_DRIVES;
    if (drive >= MAX_DRIVES)
        return std::nullopt;
    const unit_status_reply now = sense_unit_status(volume.unit);
    const u32 last_age = then->age[0];
    const size_t ages_since = std::ranges::find(now.age, last_age, &le32::get) - now.age;
    const u32 writing = now.writing[std::min(ages_since, std::size(now.writing) - 1)];
    const bool is_known =
        ages_since < std::size(now.age) && (writing == 0 || !is_written_later(then->writing, writing));
    return past_service{.drive = drive,
                        .had_data = then->drive_state[drive] == MEMBER_OK || is_in(then->old_image_map, drive),
                        .has_gone_on = last_age != 0 && !is_known,
                        .left_earlier = ages_since > 1};
}

surface_status_reply sense_surface()
{
    const reply answer = bmic_read(BMIC_SENSE_SURFACE, sizeof(surface_status_reply));
    expect(answer, "can't read what the checks have found");
    return answer.as<surface_status_reply>();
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
