// Capacity expansion: moves a volume's data into a new layout while the host goes on using it.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// The unit being moved and the chunk it has reached, in volume blocks.
struct expand_progress {
    shared<u8> unit;
    u8 upward;
    u8 running;
    u8 chunk_phase;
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
    u64 buffer;
    u32 buffer_size_in_blocks;
    u32 reserved76[2];
    u32 buffer_base;
    u32 config_signature;
    u32 save_count;
    u32 checksum;
    u32 reserved100;
};
static_assert(sizeof(expand_progress) == 104);
extern expand_progress xp;

// Why the head of the queue may not start; 0 when it may.
constexpr u8 EXPAND_NOTHING_QUEUED = 0x01;
constexpr u8 EXPAND_NO_BUFFER = 0x10;
extern shared<u8> expand_disable_code;

extern shared<u8> host_waiting_on_expanding_stripe;

void init_expand();
void restart_expand();

// Background task: one step.
void expand();

// Recomputes expand_needed and expand_disable_code.
void expand_update_status();

// The unit is in the queue, and so still lies in its old_cfg. MAX_UNITS: any unit.
bool expand_pending(unsigned unit);

// The drive is a member or spare of the unit that is being moved.
bool drive_is_in_expanding_unit(unsigned drive);

// Takes the unit out of the queue.
constexpr u8 EXPAND_ENDED_BY_HOST = 4;
constexpr u8 EXPAND_PROGRESS_LOST = 2;
void expand_abort(unsigned unit, u8 reason);

// The layout that holds the request's blocks.
logical_data *logical_request_to_logical_data(logical_request *lreq);
void expand_dequeue_req_for_old_cfg(logical_request *lreq);

// Management commands.
handler_result bmic_expand_sense_capability(logical_request *lreq);

}  // namespace tarvo
