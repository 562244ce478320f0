// The step that rebuild and surface analysis repeat: read a range from some members, XOR it together, and either write
// the result to one more member or check that it is zero. All of it happens under the range's stripe lock.
#pragma once
#include "firmware/records/requests/request_type.h"
#include "firmware/volumes/raid/common/raid_api.h"

namespace tarvo {

// The members to read, the drive that serves each, and the volume blocks to lock. A check reads the target too.
struct source_list {
    u32 group;
    u64 lock_block;
    u32 lock_count;
    u32 count;
    u8 member[MAX_DRIVES];
    u8 drive[MAX_DRIVES];

    void add(u8 of_member, u8 serving_drive)
    {
        member[count] = of_member;
        drive[count++] = serving_drive;
    }
};

// Asked anew for every attempt. False when the members' states don't allow the operation.
using source_finder = bool (*)(const member_range &range, u32 mode, source_list *sources);

// Background task: waits for the drives, and starts over when recovery has mended something. `mode` is a
// background_mode.
background_result run_background_io(const member_range &range, source_finder find_sources, u32 mode,
                                    lreq_type request_type);

// Starts such an operation for a surface scan, without waiting. Its end is reported to the unit's scan, also when it
// could not be started and the result is BKGND_IO_IMPOSSIBLE.
background_result start_surface_io(const member_range &range, source_finder find_sources, u32 mode);

// Whether a scan's failure means that a block is lost. Recovery mends only a few bad blocks of one read, and the others
// get their turn when the range is gone through singly.
constexpr bool tells_of_lost_block(background_result result, u32 count)
{
    return count == 1 && (result & (BKGND_IO_SOURCE_READ_ERROR | BKGND_IO_TARGET_READ_ERROR));
}

// For the levels: these volume blocks could not be read, nor regenerated.
void surface_note_unreadable(unsigned unit, u64 block, u32 count);

}  // namespace tarvo
