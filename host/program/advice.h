// What a person has to do about a volume, and words that are also said of its disks.
#pragma once
#include "host/program/detail.h"

namespace tarvo::host {

// Nothing is wrong with the disk but that its image could not grow.
bool lacks_room(installation &machine, unsigned drive);

// A disk of the volume is in the lost member's bay again, though the controller leaves it alone.
bool is_back(unsigned lost_member, const volume_info &volume);

// For which volume a person has to do something before one that is NOT_AVAILABLE is served. As long as one is
// WRONG_REPLACE the controller serves none, and neither does it with another cache module than a move began with.
std::optional<unsigned> unit_that_stops_the_others();

std::string advice_on_unavailable_volume();
std::string advice_on_full_image(unsigned drive);

// Where blocks may be that no disk of the volume can read. Empty, or sentences that end with a blank.
std::string advice_on_older_copies(const installation &machine, const volume_info &volume);

// A section of `detail`.
void advise_on_state(device_report &report, const volume_info &volume);

}  // namespace tarvo::host
