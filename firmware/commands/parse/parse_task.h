// The PARSE task: finishes start-up, then takes in the host's commands one at a time.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// 1 from load until the first command may be taken.
extern shared<u8> FirstCmdFlag;

// By the low-precision timer: when the controller last went from idle to busy while statistics were running.
extern shared<u32> logical_io_start_time;

// How often intake has waited for logical requests.
extern shared<u32> alloc_logical_stall_count_2;

// Whether the host has sent commands that the task has not taken yet.
bool commands_are_waiting();

void Parse_Task();

}  // namespace tarvo
