// The reset of the controller.
#include "firmware/commands/bmic/controller_reset.h"

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/halapi/controller_memory.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/records/requests/host_transport.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

namespace {

constexpr u32 RESET_POLL_TICKS = 10;

}  // namespace

void reset_controller(u8 type, bool keep_adapters)
{
    assert_task_context();
    controller_pre_reset();
    if (!keep_adapters)
        PAL_API_ShutdownAdapter(0);
    // The transport refuses, with a message, while host I/O is outstanding. The reset goes ahead regardless.
    (void)host_transport_shutdown();
    HAL_API_ResetController(type != 0);

    interrupts_on unlocked;
    while (!threads_should_stop)
        OS_sleep(RESET_POLL_TICKS);
}

}  // namespace tarvo
