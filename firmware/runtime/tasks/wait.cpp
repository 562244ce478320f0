// The dispatch round of a wait, kept out of the header so that every floor may include that.
#include "firmware/runtime/tasks/wait.h"

#include "firmware/commands/hooks.h"

namespace tarvo {

void dispatch_while_waiting()
{
    dispatch_ready_logicals();
}

}  // namespace tarvo
