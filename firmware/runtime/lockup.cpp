// The fatal stop.
#include "firmware/runtime/lockup.h"

#include "firmware/board/hooks.h"
#include "firmware/commands/hooks.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

shared<u32> current_lockup_code;
shared<u32> current_lockup_detail;
shared<u32> current_lockup_time;
shared<u32> leds_save;

namespace {

constexpr u32 CONSOLE_POLL_US = 10000;

shared<bool> in_lockup_state;

// The global lock is never given back, so whatever else runs stops at its next use of it.
// Tells whether the caller came without the lock.
bool freeze_firmware()
{
    const bool interrupts_were_enabled = OS_interrupt_status_get();
    if (interrupts_were_enabled)
        OS_int_global_disable();
    OS_started = 0;
    return interrupts_were_enabled;
}

}  // namespace

void HAL_LockUp(u32 code, u32 detail, const char *text, const char *function, const char *file, u32 line)
{
    if (in_lockup_state.exchange(true))
        return;
    freeze_firmware();

    if (text)
        UART_Print(0, "ASSERT: %s,", text);
    else
        UART_Print(0, "LOCKUP:");
    UART_Print(0, " function=%s, file=%s, line=%u\n", function, file, line);

    HAL_CO_PreLockUp_SaveInfo(code, detail);
    HAL_CO_LockUp();
}

void HAL_CO_PreLockUp_SaveInfo(u32 code, u32 detail)
{
    DBGBREAKPOINT();
    const bool lockup_ints_enabled = freeze_firmware();

    UART_Print(0, "LOCKUP: code=0x%02X detail=0x%08X leds=0x%02X address=0x%X ie=%u\n", code, detail, leds_save.get(),
               0, lockup_ints_enabled);
    UART_Print(0, "  task=%u\n", current_task_id());
    UART_Print(0, "  code=0x%02X=%s\n", code, lockup_code_name(code));
    if (current_lockup_code != 0) {
        UART_Print(0, "RECURSIVE LOCKUP!!\n");
        HAL_CO_LockUp();
    }

    current_lockup_code = code;
    current_lockup_detail = detail;
    current_lockup_time = OS_LP_Timer();
    board_record_lockup(code);
}

void HAL_CO_LockUp()
{
    freeze_firmware();
    UART_Print(0, "Waiting for CLI input...\n");
    for (;;) {
        check_for_cli_input();
        OS_StallExecution(CONSOLE_POLL_US);
    }
}

}  // namespace tarvo
