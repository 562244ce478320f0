// The requests that have to wait.
//
// Whoever takes in the host's reads and writes never waits himself, or one sick disk would stop every volume; and the
// Flush task serves all of them too. They put such a request aside, and the Idle task does what it waits for.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Before any write to a volume, also one that is posted. The drives must know first that the volume is being written
// since this start (volumes/ris/lineage.h), and which of its zones hold data: rebuild, surface analysis and moves pass
// over the others. True when the write has been put aside: it is executed again once they know.
[[nodiscard]] bool put_aside_until_drives_know(logical_request *write);

// By whoever takes in requests. Goes on with those that wait for memory, as far as there is some again.
void go_on_with_freed_memory();

// For a command that waits for drives by itself, and that the Parse task has no time for.
void have_idle_task_execute(logical_request *command);

}  // namespace tarvo
