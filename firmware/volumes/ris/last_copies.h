// What each disk was last given of the record, to tell whether one that is pulled and put back has been used elsewhere.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// The disk that is at this index gets a record with this checksum, or has been found with it.
void note_copy(unsigned drive, u32 crc);

// `first_block` is that of the record which the disk holds. True when this very disk was last seen at this index, and
// nobody has written its record since. It may have missed the last save, which it was pulled in.
bool holds_last_copy(unsigned drive, const void *first_block);

}  // namespace tarvo
