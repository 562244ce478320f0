// The fatal stop, and what the local NVRAM remembers of it.
#include "firmware/runtime/lockup.h"

#include <algorithm>
#include <array>

#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/halapi/nv_device.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/nvram_access.h"
#include "firmware/project_varkel/start.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/version.h"

namespace tarvo {

shared<u32> current_lockup_code;
shared<u32> current_lockup_detail;
shared<u32> current_lockup_time;
shared<u8> last_lockup_saved;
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

nvram_error_log_entry *find_log_entry(u16 code)
{
    auto &log = local_nvram_contents.error_log;
    auto *found = std::ranges::find_if(log, [&](const nvram_error_log_entry &entry) { return entry.log_code == code; });
    return found != std::end(log) ? found : nullptr;
}

// The log is a ring in which the entry after the newest is kept free.
nvram_error_log_entry &claim_log_entry()
{
    auto &log = local_nvram_contents.error_log;
    const nvram_error_log_entry *free = find_log_entry(0);
    const size_t slot = free ? free - log : 0;
    log[(slot + 1) % NVRAM_ERROR_LOG_ENTRIES].log_code = 0;
    return log[slot];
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
    current_lockup_time = HAL_API_Timer_ReadLPTimer();
    if (code != HAL_UNLOGGED_LOCKUP) {
        log_in_local_nvram(code, leds_save, 0);
        cache_nvram_update();
    }
    led_lockup(code);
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

void log_in_local_nvram(u32 code, u32 leds, u32 detail)
{
    if (!nvram_init_complete)
        return;
    {
        interrupts_off lock;
        const u8 short_code = static_cast<u8>(code);
        if (short_code == DLU_MEMORY_CORR_ERR && find_log_entry(short_code))
            return;

        nvram_error_log_entry &entry = claim_log_entry();
        entry = {.info_high = static_cast<u8>(leds),
                 .log_code = short_code,
                 .fw_revision = fw_rev_major * 100 + fw_rev_minor};
        if (startup_complete) {
            local_nvram_contents.last_lockup_context.code = short_code;
            entry.info_high = static_cast<u16>(detail >> 16);
            entry.info_low = static_cast<u16>(detail);
            entry.config_update_count = global_ris ? global_ris->array_config.save_count.get() : 0;
        }
    }
    I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
}

u8 get_last_lockup()
{
    interrupts_off lock;
    const u8 code = local_nvram_contents.last_lockup_context.code;
    return code != 0 ? code : last_lockup_saved.get();
}

void print_last_lockup()
{
    interrupts_off lock;
    const nvram_lockup_context &context = local_nvram_contents.last_lockup_context;
    UART_Print(0, " Last lockup (code=0x%0x) registers:\n", context.code);
    for (const u32 value : context.registers)
        UART_Print(0, " %08X", value);
    UART_Print(0, "\n");
}

void clear_last_lockup()
{
    {
        interrupts_off lock;
        u8 &code = local_nvram_contents.last_lockup_context.code;
        UART_Print(0, "Clearing last lockup (code=0x%X) from NVRAM\n", code);
        last_lockup_saved = code;
        code = 0;
    }
    I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
}

}  // namespace tarvo
