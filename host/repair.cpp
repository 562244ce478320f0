#include "host/repair.h"

#include <cstring>

#include "firmware/base/bit_set.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/event_fields.h"
#include "firmware/protocol/record_signature.h"
#include "host/health.h"
#include "host/transport.h"

namespace tarvo::host {
namespace {

void expect(const outcome &result, const std::string &what)
{
    if (!result)
        throw management_error(what + ": " + result.error);
}

// A volume's past, told one event after the other.
struct volume_history {
    const unsigned unit;
    const u32 members;

    bool failed = false;
    u32 lost = 0;       // since the volume was last whole, or has failed
    u32 last_lost = 0;  // since its state last changed
    u32 outdated = 0;
    u32 current = 0;

    // The loss that fails a volume is logged just before that.
    void state_changed(volume_state_code state)
    {
        if (state == VOL_FAILED && !failed) {
            current = last_lost;
            outdated = lost & ~last_lost;
        }
        if (state == VOL_OK || state == VOL_UNUSED)
            lost = 0;
        failed = state == VOL_FAILED;
        last_lost = 0;
    }

    // After the failure nothing is written any more, so a member that is seen to leave only then has missed nothing.
    void drive_failed(u32 drive)
    {
        if (failed) {
            current |= drive & ~outdated;
        } else {
            lost |= drive;
            last_lost = drive;
        }
    }

    // A drive that comes back without having been seen to leave was absent at a start, or before the log begins.
    void drive_inserted(u32 drive)
    {
        if (failed && current)
            outdated |= drive & ~current;
    }

    void take(const event_notify_record &event)
    {
        const auto &change = *reinterpret_cast<const volume_state_fields *>(event.fields);
        const unsigned drive = load_le16(event.fields);
        const u32 member = drive < MAX_DRIVES ? drive_bit(drive) & members : 0;

        if (event.id() == EVENT_VOLUME_STATE_CHANGED && change.unit == unit)
            state_changed(change.new_state);
        else if (event.id() == EVENT_DRIVE_FAILED && member)
            drive_failed(member);
        else if (event.id() == EVENT_DRIVE_INSERTED)
            drive_inserted(member);
    }
};

volume_history history_of(const volume_info &volume)
{
    volume_history history{volume.unit, to_mask(volume.members)};
    for (const event_notify_record &event : kept_events())
        history.take(event);
    return history;
}

bool has_record_signature(const bytes &record)
{
    return record.size() >= BLOCK_BYTES &&
           memcmp(&record[RIS_SIGNATURE_OFFSET], ris_signature, strlen(ris_signature)) == 0;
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
    command read{bytes(SCSI_MAX_CDB_BYTES), BLOCK_BYTES};
    read.cdb[0] = SCSI_READ_16;
    store_be64(&read.cdb[2], sense_drive(drive).record_block);
    store_be32(&read.cdb[10], 1);

    return has_record_signature(ciss(drive_lun(drive), read).data);
}

// The record lies as far from the end as on every other disk, and has the identifiers of its volumes.
bool carries_other_configuration(const std::vector<volume_info> &known, u64 disk_blocks, const block_reader &read)
{
    const std::vector<unsigned> served = identify_controller().drives;
    if (served.empty())
        return false;
    const identify_physical_drive_reply drive = sense_drive(served.front());
    const bytes record = read(disk_blocks - (drive.total_blocks - drive.record_block), drive.record_blocks);
    return has_record_signature(record) && std::ranges::none_of(known, [&](const volume_info &volume) {
               const auto &identifier = identify_unit(volume.unit).inquiry_vpd_page_83_id;
               return !std::ranges::search(record, identifier).empty();
           });
}

std::vector<unsigned> outdated_members(const volume_info &volume)
{
    const volume_history history = history_of(volume);

    // A member that was lost once and has been rebuilt since is in neither map.
    const unit_status_reply status = sense_unit_status(volume.unit);
    const u32 come_back = (status.replaced_marked_ok_map | status.rebuilding_map) & ~status.failed_map;
    const u32 by_log = history.current ? history.members & ~history.current : history.outdated;
    return to_list(come_back & (status.outdated_map | (history.failed ? by_log & ~status.latest_map : 0)));
}

missing_members members_to_bring_back(const volume_info &volume)
{
    const volume_history history = history_of(volume);
    const u32 missing = to_mask(volume.failed_drives) & history.members;
    if (!history.failed)
        return {};
    return {to_list(missing & (history.current ? history.current : ~history.outdated)), history.current == 0};
}

void accept_media(unsigned unit)
{
    const u8 command = sense_unit_status(unit).cache_data_lost ? BMIC_BYPASS_UNIT_STATE : BMIC_ACCEPT_MEDIA;
    expect(bmic_write(command, {}, {.unit = static_cast<u8>(unit)}),
           "the controller refused: data is missing, or on a disk that is in another bay");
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
