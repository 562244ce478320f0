// The polling of the server's management processor: what it has asked for, and whose turn it is in the window.
#pragma once
#include "firmware/base/codes.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/management_processor/window.h"

namespace tarvo {

// Whose the window is, and what has become of the command in it.
enum class window_state : u8 {
    theirs,         // the management processor's
    command_waits,  // the next poll fetches it
    command_runs,
    command_has_run,  // and has sent its reply elsewhere or nowhere, so the window is still the controller's
};

// Under the global lock. Times are in ticks.
struct periodic_sampling_state {
    // The record of the fetched command; null until polling starts. The I/O path compares it without the lock.
    shared<listbuff *> obel_cmd_parent;

    // The window, fixed before the tasks start; null without one.
    u8 *obel_host_virt_addr;
    u32 window_bytes;

    u64 host_address;  // of the command in it
    u64 ownership_address;
    u32 ownership;  // as it was read last
    u32 periodic_sampling_control;

    // The background task's chores read these two without the lock, to have the drives' temperatures ready.
    shared<u32> bkgnd_sampling_control;       // all that has been asked for since they last did
    shared<u32> obel_command_fetch_interval;  // 0 is off

    window_state window;
    u32 ownership_start_time;
    u32 last_obel_command_fetch_time;  // the next poll is timed from it
    u32 last_flush_command_time;
    u32 last_completion_time;
    u32 failed_returns;  // since the window last went back

    // The last change of owner that was seen, for reporting one who keeps the window.
    u32 debug_prev_owner_change_time;
    u32 debug_prev_owner;
    u32 debug_prev_sample_interval;
    bool debug_is_owner_timeout;
    bool own_hold_reported;

    bool flush_command_outstanding;

    // What the console shows of `window`.
    u32 obel_command_fetch_stage;
    bool is_owner;
    bool obel_command_outstanding;
};
extern periodic_sampling_state ps;

}  // namespace tarvo
