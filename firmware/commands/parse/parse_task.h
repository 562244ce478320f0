// The PARSE task: finishes start-up, then takes in the host's commands one at a time.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/commands/hooks.h"

namespace tarvo {

// 1 from load until the first command may be taken.
extern shared<u8> FirstCmdFlag;

// How often intake has waited for logical requests.
extern shared<u32> alloc_logical_stall_count_2;

// These two are for the task that takes in the host's requests. The first returns when the pool has enough logical
// requests for another; the second parses a command and executes it.
void wait_for_logical_requests();
void run_command(listbuff *record);

void Parse_Task();

}  // namespace tarvo
