#include "firmware/commands/diags/give_way.h"

#include <utility>

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/expand/host_requests.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/records/io_path.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

bool gave_way;

// The host may hold its own pause just to run the tests in it. Every other belongs to work that is under way.
// A request that touches the chunk of an expansion waits for the background task to move it.
bool somebody_waits()
{
    return threads_should_stop || quiesce_waiting_logical || background_pause || IoPathVars.driver_disabled ||
           (host_background_pause && !host_background_paused) || host_waiting_on_expanding_stripe();
}

}  // namespace

bool diag_must_give_way()
{
    return gave_way = gave_way || somebody_waits();
}

bool diag_rest_and_give_way(u32 ticks)
{
    OS_sleep(ticks);
    go_on_beside_self_test();
    return diag_must_give_way();
}

bool diag_batch_gave_way()
{
    return std::exchange(gave_way, false);
}

}  // namespace tarvo
