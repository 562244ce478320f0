// Which units wait for their expansion, and how far the running one has come.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

enum chunk_phase_code : u8 { CHUNK_TO_READ = 0, CHUNK_IN_BUFFER = 1, CHUNK_WRITTEN = 2 };

constexpr u64 NO_EXPAND_BUFFER = 0xFFFFFFFF;

// Changed by the background task, or while that is paused, under the global lock. It is checkpointed as it stands.
struct expand_progress {
    shared<u8> unit;
    u8 upward;
    u8 running;
    chunk_phase_code chunk_phase;
    u32 reserved4;
    u64 current;
    u64 end;
    u32 chunk_size;
    u32 reserved28;
    u64 blocks_left_to_expand;
    u32 iteration_block_count;
    u32 reserved44;
    u64 total_blocks;
    u64 first_chunk_start;
    u64 buffer;  // its offset in backed memory
    u32 buffer_size_in_blocks;
    u32 reserved76[2];
    u32 buffer_base;
    u32 config_signature;  // the unit's own
    u32 save_count;
    u32 checksum;
    u32 reserved100;
};
static_assert(sizeof(expand_progress) == 104);
// The unit being moved and the chunk it has reached, in volume blocks.
extern expand_progress xp;

// The unit is in the queue, and so still lies in its old_cfg. MAX_UNITS: any unit.
bool expand_pending(unsigned unit);

// Some of the unit's data, or all of it, still lies in old_cfg.
bool lies_in_old_layout(unsigned unit);

// The unit is half moved, and nothing here tells how far: its cache module is elsewhere, or has lost that.
bool lacks_progress(unsigned unit);

// The drive is a member or spare of the unit that is being moved.
bool drive_is_in_expanding_unit(unsigned drive);

// The drive is a member of the moving unit's old or new layout, and the unit has not failed.
bool drive_being_expanded(unsigned drive);

}  // namespace tarvo
