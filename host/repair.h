// What a management tool needs when something has gone wrong: why a disk was given up, what the disks and the
// controller's log say of the past, and the commands by which a person steps in.
#pragma once
#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "firmware/protocol/failure_reason.h"
#include "host/management.h"
#include "host/transport.h"

namespace tarvo::host {

// The reply as it comes. There is one for a drive that isn't in service, too.
identify_physical_drive_reply sense_drive(unsigned index);

failure_reason last_failure_of(unsigned drive);

// Whether a drive in service has a configuration record on it, of whichever controller.
bool carries_configuration(unsigned drive);

// Nothing is read, and the answer is no, while disks get new firmware.
bool carries_volume(unsigned drive, const volume_info &volume);

// The configuration record of a disk that isn't in service yet. Empty if there is none.
using block_reader = std::function<bytes(u64 block, u64 count)>;
bytes record_of_newcomer(u64 disk_blocks, const block_reader &read);

bool has_volume(const bytes &record, const volume_info &volume);

// The members and active spares that are there with the latest data.
u32 drives_with_data(const volume_info &volume);

// What a disk's record tells of the time when the disk was last in service for the volume.
struct past_service {
    unsigned drive;
    bool had_data;      // or it was still to be rebuilt
    bool has_gone_on;   // the volume's present data isn't what came of that
    bool left_earlier;  // other drives have come or gone since
};
std::optional<past_service> service_of(const bytes &record, const volume_info &volume);

// What the checks of the redundant volumes have found, and how far they have come.
surface_status_reply sense_surface();

// Of a FAILED volume: the members that are back in their bays with older data, unless it can come back without them.
std::vector<unsigned> outdated_members(const volume_info &volume);

// Whether the controller takes a FAILED volume back now.
bool can_be_accepted(const volume_info &volume);

// Of a FAILED volume: the missing members that have its latest data, as far as the controller knows.
std::vector<unsigned> members_to_bring_back(const volume_info &volume);

// Takes whatever the members of a FAILED volume hold as its data.
void accept_media(unsigned unit);

// Not for a volume that is down: the command would also bring it back. Members and spares may be absent.
void set_spares(unsigned unit, const std::vector<unsigned> &spares);

}  // namespace tarvo::host
