// Repairs an unreadable block of a drive. Its data is saved in the drive's metadata area first and the progress kept
// in the configuration record, so that a repair cut by a power loss is finished at the next start.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

enum remap_result : u8 {
    REMAP_DONE = 0,
    REMAP_DATA_LOST = 1,  // nothing to regenerate from: the block stays unreadable, and the drive stays
    REMAP_FAILED = 2,
    REMAP_POSTPONED = 3,  // the record can't be saved now, and nothing has been changed
};

// Error task. Enters the bad block in the record, for remap_listed_sectors.
void begin_remap(unsigned unit, const logical_data *volume, unsigned drive, u64 block);

// Repairs the blocks that the record lists. `opcode` is that of the failed request: only a read has data to save.
// Further bad blocks that turn up must lie between `first` and `last`.
remap_result remap_listed_sectors(u8 opcode, u8 unit, logical_data *volume, u64 first, u64 last, u8 parity_group);

// At load, when the record says that a remap was in progress.
void finish_remap();

}  // namespace tarvo
