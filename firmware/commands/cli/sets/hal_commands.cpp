// The group "hal": the board's pins, its backup power, its memory and its DMA engine.
#include <cstring>

#include "firmware/base/codes.h"
#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/halapi/dma.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/commands/cli/board/i2c_console.h"
#include "firmware/commands/cli/memory_commands.h"
#include "firmware/commands/cli/sets/command_sets.h"
#include "firmware/records/cache_state.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/lockup.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

// ---- Pins

void show_gpio_handles()
{
    constexpr u32 CPLD_REVISION = 8, ENCRYPTION_LED = 25;
    constexpr std::pair<u32, const char *> pins[] = {
        {CPLD_REVISION, "cpld revision (parallel detection) (ro)"},
        {HAL_GPIO_BATTERY_ENABLE, "batt_enable (wo)"},
        {HAL_GPIO_PIN_10, "batt_enabled (ro)"},
        {HAL_GPIO_PIN_11, "batt_pic_int (ro)"},
        {ENCRYPTION_LED, "Encryption LED"},
        {HAL_GPIO_PIN_12, "Backplane_type (ro)"},
        {HAL_GPIO_MANCAB_INTERRUPT, "Managed cable interrupt (ro)"},
        {HAL_GPIO_CPLD_DATA, "Managed cable CPLD data (ro)"},
        {HAL_GPIO_FLASH_ABSENT, "flash_mem_present (ro)"},
    };
    for (const auto &[pin, name] : pins)
        UART_Print(0, "   [%u] %s\n", pin, name);
}

cli_result cli_gpio_read(int argc, char **argv)
{
    if (argc != 1)
        return cli_refuse("   Usage:  hal gpio read <handle#>\n");
    const std::optional<u32> pin = cli_value<u32>(argv[0], "Handle");
    u32 level;
    if (!pin || HAL_API_GPIO_Read_Pin(*pin, &level) != HAL_OK)
        return cli_refuse("   GPIO read error\n");
    UART_Print(0, "   GPIO read: %c\n", level != 0 ? '1' : '0');
    return cli_result::done;
}

cli_result cli_gpio_write(int argc, char **argv)
{
    if (argc != 2)
        return cli_refuse("   Usage:  hal gpio write <handle#> <value>\n");
    const std::optional<u32> pin = cli_value<u32>(argv[0], "Handle");
    const std::optional<u64> level = cli_value<u64>(argv[1], "Value");
    if (!pin || !level)
        return cli_result::refused;
    if (HAL_API_GPIO_Write_Pin(*pin, *level != 0) != HAL_OK)
        return cli_refuse("   Invalid device handle!\n");
    UART_Print(0, "   OK\n");
    return cli_result::done;
}

cli_result cli_leds(int argc, char **argv)
{
    const std::optional<u32> pattern = argc == 1 ? cli_value<u32>(argv[0], "Bitmap") : std::nullopt;
    if (!pattern)
        return cli_refuse("   Usage:  hal leds <bitmap>\n");
    UART_Print(0, "  Setting LEDs and leds_save to 0x%02X\n", *pattern);
    leds_save = *pattern;
    HAL_API_LEDs_Write(*pattern);
    return cli_result::done;
}

// ---- Backup power

bool module_is_needed()
{
    if (!module_may_hold_only_copy())
        return false;
    UART_Print(0, "   The cache module may hold data that no drive has yet\n");
    return true;
}

cli_result cli_batt(int argc, char **argv)
{
    const u32 on = argc == 1 ? cli_arg_to_keyword_num(argv[0]) : CLI_NO_KEYWORD;
    if (on > 1)
        return cli_refuse("   Usage:  hal batt {on | off}\n");

    interrupts_off lock;
    if (on == 0 && module_is_needed())
        return cli_result::refused;
    gb_set_preservation(on);
    UART_Print(0, "   Battery state set to 0x%X\n\n", on);
    return cli_result::done;
}

cli_result cli_fbwc_get_status(int, char **)
{
    fbwc_flash_status status = {};
    if (cli_check_invalid_mode())
        return cli_result::refused;
    if (gb_get_flash_status(&status) != HAL_OK)
        return cli_refuse("Error calling gb_get_flash_status.\n");

    UART_Print(0, "Data returned from call to gb_get_flash_status:\n");
    UART_Print(0, "fbwc_status    = 0x%X\n", status.fbwc_status);
    UART_Print(0, "restore_time   = 0x%X\n", status.restore_time);
    UART_Print(0, "valid_status   = 0x%X\n", status.valid_status);
    UART_Print(0, "erase_status   = 0x%X\n", code_of(status.erase_status));
    UART_Print(0, "backup_status  = 0x%X\n", code_of(status.backup_status));
    UART_Print(0, "restore_status = 0x%X\n", code_of(status.restore_status));
    return cli_result::done;
}

cli_result cli_fbwc_erase(int, char **)
{
    if (cli_check_invalid_mode() || module_is_needed())
        return cli_result::refused;
    if (const hal_status status = gb_start_flash_erase(); status != HAL_OK)
        return cli_refuse("Error calling gb_start_flash_erase. status = 0x%X\n", status);
    UART_Print(0, "Success calling gb_start_flash_erase.\n");
    return cli_result::done;
}

// ---- The DMA engine

// Machine memory that can be read can be written too.
bool engine_can_reach(u64 address, u32 bytes)
{
    bool reachable = address + bytes >= address && vmk_MA2VA(address) && vmk_MA2VA(address + bytes - 1);
    for (u64 at = address; reachable && at < address + bytes; at += PAGE_SIZE - at % PAGE_SIZE) {
        u8 byte;
        reachable = probe_kernel_read(&byte, at, sizeof(byte));
    }
    if (!reachable)
        UART_Print(0, "   Cannot reach %u bytes at 0x%lX\n", bytes, address);
    return reachable;
}

cli_result cli_dma(int argc, char **argv)
{
    constexpr const char *directions[] = {"local", "to_host", "from_host"};  // in the order of their flags
    u32 direction = 0;
    while (argc > 0 && direction < count_of(directions) && strcmp(argv[0], directions[direction]) != 0)
        direction++;
    if ((argc != 4 && argc != 6) || direction == count_of(directions))
        return cli_refuse("   Usage:  hal dma <LOCAL|TO_HOST|FROM_HOST> <src> <dest> <count> [DEK_idx, tweak]\n");
    if (argc == 6) {
        sob_error("ENCRYPTION_SUPPORT is disabled\n");
        return cli_result::refused;
    }

    const std::optional<u64> from = cli_value<u64>(argv[1], "Source"), to = cli_value<u64>(argv[2], "Destination");
    const std::optional<u32> bytes = cli_value<u32>(argv[3], "Count");
    if (!from || !to || !bytes || !engine_can_reach(*from, *bytes) || !engine_can_reach(*to, *bytes))
        return cli_result::refused;
    if (*from - *to < *bytes || *to - *from < *bytes)
        return cli_refuse("   Source and destination overlap\n");

    dma_status record = {.sequence_count = 1};
    DMA_SimpleMove(DMA_RUN_TO_COMPLETION | direction, *from, *to, *bytes, &record);
    UART_Print(0, " (API return status ignored)  HAL_DMA_status=0x%X\n", record.status.get());
    return cli_result::done;
}

// The engine has one way of making an XOR, and its test one size.
cli_result cli_varkel_hal_xor_handler(int argc, char **argv)
{
    if (argc == 0)
        return cli_refuse("   Syntax:  hal xor <size> [<0/1 for sse>]\n");
    if (cli_check_invalid_mode())
        return cli_result::refused;
    UART_Print(0, "\nWill try to re-init XOR with size=%d, use_sse=%d\n", static_cast<int>(aton(argv[0])),
               argc < 2 || aton(argv[1]) != 0);
    return HAL_XOR_ReInit() == HAL_OK ? cli_result::done : cli_result::refused;
}

// ---- The read cache's memory

u32 varkel_pattern_check = 0x01010101;

void check_read_cache_pattern()
{
    constexpr u32 MARGIN = 0x4000, MOST_BREAKS_SHOWN = 10, CHECKED_WORD = 4;

    const u64 start = rc_ram_start, end = start + rc_ram_size;
    UART_Print(0, "\nRAC: Start= %p. End= %p. Size=%luMiB=0x%x\n", bytes_at(start), bytes_at(end), rc_ram_size / MiB,
               rc_ram_size);
    UART_Print(0, "Scanning ddr starting at %p, looking for pattern 0x%x...\n\n", bytes_at(start + MARGIN),
               varkel_pattern_check);

    u32 checks = 0, hits = 0, misses = 0, breaks = 0;
    u32 w[8];
    for (u64 at = start + MARGIN; at < end - MARGIN && cli_read_memory(w, at, sizeof(w)); at += BLOCK_BYTES, checks++) {
        const bool hit = w[CHECKED_WORD] == varkel_pattern_check;
        if (hit && misses != 0)
            UART_Print(0, "Found good data after %u consecutive misses\n", misses);
        if (!hit && hits != 0 && breaks++ < MOST_BREAKS_SHOWN) {
            UART_Print(0, "\nDiscontinuity %u at %p after %u consecutive successes\n", breaks, bytes_at(at), hits);
            UART_Print(0, "+0x%08lx: [%08x %08x %x %x] %08x %08x %08x %08x\n", at - start, w[0], w[1], w[2], w[3], w[4],
                       w[5], w[6], w[7]);
        }
        hits = hit ? hits + 1 : 0;
        misses = hit ? 0 : misses + 1;
    }
    UART_Print(0, "\nDone.  Completed %u checks of RAC.\n", checks);
    UART_Print(0, "Leaving with %u consec. misses and %u consec. success\n\n", misses, hits);
}

cli_result cli_varkel_hal_ram_handler(int argc, char **argv)
{
    const std::optional<u32> pattern = argc > 1 ? cli_value<u32>(argv[1], "Pattern") : varkel_pattern_check;
    if (argc == 0 || !cli_after(argv[0], "rac") || !pattern)
        return cli_refuse("   Syntax:  hal ram rac [<pattern>]\n");

    varkel_pattern_check = *pattern;
    if (rc_ram_start == 0 || rc_ram_size == 0)
        return cli_refuse("No cache found!\n");
    check_read_cache_pattern();
    return cli_result::done;
}

// The controller has neither registers nor a processor of its own.
void cli_varkel_hal_reg_handler() {}

void cli_varkel_hal_cpu_handler()
{
    UART_Print(0, "CPU Stats not enabled!\n");
}

}  // namespace

void hal_cli_init()
{
    static constexpr cli_command gpio[] = {
        {"show_handles", without_arguments<show_gpio_handles>, "Show the handles"},
        {"read", cli_gpio_read, "Read from the handle"},
        {"write", cli_gpio_write, "Write to the handle"},
    };
    static constexpr cli_command switches[] = {
        {"leds", cli_leds, "Setting LEDs and leds_save"},
        {"batt", cli_batt, "Turn the battery on or off"},
    };
    static constexpr cli_command fbwc[] = {
        {"get_status", cli_fbwc_get_status, "Show the status of the FBWC"},
        {"erase", cli_fbwc_erase, "Erases the FBWC's back-up flash memory"},
    };
    static constexpr cli_command others[] = {
        {"dma", cli_dma, "Do a DMA"},
        {"reg", without_arguments<cli_varkel_hal_reg_handler>, "reg_handler"},
        {"xor", cli_varkel_hal_xor_handler, "xor_handler"},
        {"ram", cli_varkel_hal_ram_handler, "ram_handler"},
        {"cpu", without_arguments<cli_varkel_hal_cpu_handler>, "cpu_handler"},
    };

    hal_i2c_cli_init();
    cli_register("hal", "gpio", gpio);
    cli_register("hal", nullptr, switches);
    cli_register("hal", "fbwc", fbwc);
    cli_register("hal", nullptr, others);
}

}  // namespace tarvo
