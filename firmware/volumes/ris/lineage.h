// Which drives have served a volume, one set after the other. A volume's record keeps the latest of these *ages*, so
// two records that have been apart tell whether one has gone on from the other, or both have gone on from a third.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// Global lock held, just before the live record is stored. A drive that no longer serves a volume, or does so anew,
// begins a new age of it. That is on the drives before the volume takes another write.
void note_ages();

// Global lock held. The volume takes over the identity of another, of which old records may exist.
void forget_ages(logical_data *volume);

enum class descent { unknown, same, later, earlier, parted };

// Of `a` as seen from `b`. Unknown if either was last saved by older firmware, or if they parted too long ago.
descent compare_ages(const logical_data &a, const logical_data &b);

// How old is what a drive with the record `own` holds of the volume? A lower number is later.
enum data_age : u8 {
    AGE_UNKNOWN = 0,
    AGE_LATER = 1,   // than the latest that is known here
    AGE_LATEST = 2,  // and one more for each age that it has missed

    // It has been back already, but the host hasn't accepted it, and its own record has been overwritten since.
    AGE_DOUBTFUL = 0xFE,
};
data_age age_of_data(const logical_data &own, const logical_data &latest);

}  // namespace tarvo
