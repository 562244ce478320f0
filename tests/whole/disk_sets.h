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

inline bytes identifier_of(unsigned unit)
{
    const identify_unit_reply reply = host::identify_unit(unit);
    return {std::begin(reply.inquiry_vpd_page_83_id), std::end(reply.inquiry_vpd_page_83_id)};
}

inline bool is_served(volume_state_code state)
{
    return state == VOL_OK || state == VOL_DEGRADED || state == VOL_NEEDS_REBUILD || state == VOL_REBUILDING;
}

}  // namespace tarvo::test
