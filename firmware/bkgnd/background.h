// The background task: everything that is not on the road of a read or write, and how to make it stand still.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/bkgnd/hooks.h"

namespace tarvo {

// The requests to pause, and the task's copies of them, which say that it has finished the step it was in.
// They are flags, not counts: one resume ends every pause of its kind.
extern shared<u8> background_pause;
extern shared<u8> background_paused;
extern shared<u8> host_background_pause;
extern shared<u8> host_background_paused;
extern shared<u8> disabled_background_paused;

// The task itself waits for a management command typed at the console, so nobody may wait for it to pause.
extern shared<u8> background_waiting_for_cli_bmic;

extern shared<u32> last_host_activity_time;

void Bkgnd_Disk_Task();
void Idle_Task();

// The Parse task, at the end of start-up.
void start_bkgnd_disk_task();

// Runs at most one step of background work and tells whether the task should go on without sleeping.
[[nodiscard]] bool check_task_by_priority_only(u32 now, bool forced, u32 idle_ticks);

// Between two steps of a self-test, which may take hours: a rebuild and whatever else the volumes' safety hangs on
// can't wait for its end.
void go_on_beside_self_test();

bool is_background_paused();
void background_resume_on_cfg_tbl_update();  // nothing calls it

// background_suspend() on behalf of the host. Clearing host_background_pause ends the pause.
void host_background_suspend();

// Asks for the host's pause, in which not even LEDs are written. The caller waits for host_background_paused.
void host_background_pause_for_stop();

// In the Parse task. Has hot-plug events handled again, and tells whether any were dropped.
[[nodiscard]] bool release_hot_plug_events();

}  // namespace tarvo
