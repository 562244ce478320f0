// What the local NVRAM remembers of lock-ups.
#include "firmware/board/nvram/lockup_log.h"

#include <algorithm>
#include <array>

#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/halapi/nv_device.h"
#include "firmware/board/hooks.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/nvram_access.h"
#include "firmware/records/start_flags.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/version.h"

namespace tarvo {

u8 last_lockup_saved;

namespace {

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

void board_record_lockup(u32 code)
{
    if (code != HAL_UNLOGGED_LOCKUP) {
        log_in_local_nvram(code, leds_save, 0);
        cache_nvram_update();
    }
    led_lockup(code);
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
    // Neither a lock-up nor a start can do anything about an NVRAM that doesn't take the record.
    (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
}

u8 get_last_lockup()
{
    interrupts_off lock;
    const u8 code = local_nvram_contents.last_lockup_context.code;
    return code != 0 ? code : last_lockup_saved;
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
    // Neither a lock-up nor a start can do anything about an NVRAM that doesn't take the record.
    (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
}

}  // namespace tarvo
