// The Error task: takes failed drive requests one at a time, retries them, regenerates their data from redundancy,
// repairs or fails the drive, and hands them back to completion.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/list.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

// The failed requests that wait for the task. Under the global lock.
extern list_queue<&preq_struct::next_recover> recover_q;

constexpr u32 RECOVERY_BUFFER_BLOCKS = 1024;
constexpr u32 PHYSICAL_BLOCK_BUFFER_BLOCKS = 512;

// The task's own requests and transfer memory, so that recovery never waits for a pool. The levels' regenerating
// slots run in this task and use them too.
extern preq_struct *recover_physical;
extern preq_struct *regen_request[MAX_DRIVES];
extern u8 *recovery_buffer_address;  // RECOVERY_BUFFER_BLOCKS: where regenerated data is put together
extern u8 *recovery_read_address;    // recovery_read_buffer_size blocks: where its sources land
extern u32 recovery_read_buffer_size;
extern u8 *recovery_non_xor_buffer;  // 6 blocks, for small commands
extern preq_struct *ure_physical_block_request;
extern u8 *ure_recovery_phys_block_buffer;  // PHYSICAL_BLOCK_BUFFER_BLOCKS

// Cleared for each request. A level sets the bit when regeneration met an unreadable block on another member.
constexpr u8 RECOVER_MET_UNREADABLE_BLOCK = 0x01;
extern u8 recover_status;

extern shared<preq_struct *> active_recover_request;  // null when the queue has been drained
extern shared<u32> active_recover_start_time;         // of the low-power timer
extern shared<preq_struct *> last_failed_request;
extern shared<u32> recover_requests_total;

// At start-up, before the first drive I/O.
void error_handling_init();

void Error_Task();

// Global lock held. No request is being recovered or waits to be.
bool is_error_task_idle();

}  // namespace tarvo
