// For runs in which named disks go from bay to bay, and volumes are known by their identifiers.
#pragma once
#include "host/management.h"
#include "tests/support/rig.h"

namespace tarvo::test {

using disk_set = u32;  // bit 0 is disk 'a'

// Of the names, in which a '.' is an empty bay.
inline disk_set set_of(std::string_view bays)
{
    disk_set disks = 0;
    for (char name : bays)
        disks |= name == '.' ? 0 : 1u << (name - 'a');
    return disks;
}

inline disk_set disks_in(const std::vector<unsigned> &drives, std::string_view bays)
{
    disk_set disks = 0;
    for (unsigned drive : drives)
        if (drive < bays.size())
            disks |= set_of(bays.substr(drive, 1));
    return disks;
}

inline bytes identifier_of(unsigned unit)
{
    const identify_unit_reply reply = host::identify_unit(unit);
    return {std::begin(reply.inquiry_vpd_page_83_id), std::end(reply.inquiry_vpd_page_83_id)};
}

inline std::optional<host::volume_info> find_volume_by(const bytes &identifier)
{
    for (const host::volume_info &info : host::list_volumes())
        if (identifier_of(info.unit) == identifier)
            return info;
    return std::nullopt;
}

inline bool is_served(volume_state_code state)
{
    return state == VOL_OK || state == VOL_DEGRADED || state == VOL_NEEDS_REBUILD || state == VOL_REBUILDING;
}

}  // namespace tarvo::test
