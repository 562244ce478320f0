// The Dispatch task stands in for the Parse task while that waits in the middle of a command.
//
// A handler runs in the Parse task and may wait as it likes: for a disk, for another task, or just for a while. The
// Dispatch task then takes in the host's reads and writes, and runs the retries and whatever else has been queued. The
// two work in turn. Each gives its turn up in every wait of rtos.h and has it back when that returns, so between two
// waits a handler has the host's requests to itself. What must not change in a wait either is for host_io_held
// (commands/hooks.h).
//
// Whoever takes in the host's reads and writes never waits, or one sick disk would stop every volume: what has to wait
// he puts aside (put_aside.h). If he does wait, that fails a test.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// The scope of whatever the Parse task does that may wait, but for the reads and writes themselves. Does nothing within
// another such scope, or in another task.
class handler_scope {
public:
    handler_scope();
    ~handler_scope();
    handler_scope(const handler_scope &) = delete;

private:
    const bool outermost_;
    bool was_awake_;
};

// The scope of the waits that belong to the intake itself: it has nothing to do, or can't take a command in because all
// logical requests are out. No sick disk can bring that about, for the host never has so many commands out.
class intake_pause {
public:
    intake_pause();
    ~intake_pause();
    intake_pause(const intake_pause &) = delete;
};

// The Parse task is about to leave, and won't need its turn again.
void leave_turns();

void Dispatch_Thread();

}  // namespace tarvo
