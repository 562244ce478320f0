// What the record on a drive that is plugged in tells of its past in the volumes.
#pragma once
#include "firmware/base/records.h"
#include "firmware/volumes/ris/lineage.h"

namespace tarvo {

struct returning_drive {
    unsigned drive;
    data_age holds[MAX_UNITS];  // of the failed units that have it as a member
};

// Task context. Waits for the drive.
returning_drive examine_record(unsigned drive, preq_struct *preq, logical_request *lreq);

// How old is what the drive has of the unit, by its `copy`, which knows it under `index`? In the place of a member with
// another part of the data it has nothing. The copy may be null.
data_age age_by_record(unsigned drive, unsigned unit, const ris *copy, unsigned index);

// By its `copy`, which knows it under `index`, the drive holds the latest of the unit's data. But it has been put into
// another bay: of no member, or of one that should hold another part.
bool is_misplaced_member(unsigned drive, unsigned unit, const ris *copy, unsigned index);

// Task context. All misplaced members of the unit, by the copies that are on the drives now.
u32 members_in_other_bays(unsigned unit);

// Task context. The failed units that need the drive in another bay, or were used apart from it, by the copy that is on
// it now, a bit each.
u64 units_that_miss(unsigned drive, preq_struct *preq, logical_request *lreq);

}  // namespace tarvo
