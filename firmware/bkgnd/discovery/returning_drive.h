// What the record on a drive that is plugged in tells of its past in the volumes.
#pragma once
#include "firmware/base/records.h"
#include "firmware/volumes/ris/lineage.h"

namespace tarvo {

struct returning_drive {
    unsigned drive;
    bool as_it_left;            // the disk that was last seen at this index, and nobody has written its record since
    data_age holds[MAX_UNITS];  // of the failed units that have it as a member
};

// Task context. Waits for the drive; the buffer is HOT_PLUG_BUFFER_SECTORS of memory that it can reach.
returning_drive examine_record(unsigned drive, preq_struct *preq, logical_request *lreq, void *buffer);

// Task context. The drives that by their own records hold the latest of the unit's data, but have been put into other
// bays: of no members, or of such as should hold another part.
u32 members_in_other_bays(unsigned unit);

}  // namespace tarvo
