// A batch of tests may take hours, and meanwhile the background task can't pause and the batch's request stays open.
// Whoever waits for either would stop the host's I/O with it, so the tests keep asking, and end with DIAG_UNFINISHED.
// For the background task.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Whether somebody waits for the background task or the Parse task. Once true, it stays so for the rest of the batch.
bool diag_must_give_way();

// Every test calls it between its steps: a sleep, in which other tasks and the background task's own urgent work get
// their turn, and then diag_must_give_way.
bool diag_rest_and_give_way(u32 ticks = 1);

// At the end of a batch: whether it was told to.
bool diag_batch_gave_way();

}  // namespace tarvo
