// The console's numbers, the firmware's variables that can stand for one, and the calculator.
#include "firmware/commands/cli/numbers.h"

#include <cstring>
#include <span>

#include "firmware/bkgnd/health/drive_test.h"
#include "firmware/cache/cache.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/parse/parse_task.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/volumes/raid/parity/parity_mapper.h"
#include "firmware/volumes/raid/recovery/error_task.h"

namespace tarvo {

namespace {

u64 cli_calc_result;
u64 cli_scratch_variable_0;
u64 cli_scratch_variable_1;

struct named_global {
    const char *name;
    const void *address;
    u8 width;
};

template <typename T>
constexpr named_global variable(const char *name, const T &object)
{
    return {name, &object, sizeof object};
}

// A record, or the pointer to one. Its value is its first 32 bits.
template <typename T>
constexpr named_global record(const char *name, const T &object)
{
    return {name, &object, sizeof(u32)};
}

constexpr named_global global_variables[] = {
    variable("performant_mode", PerformantMode),
    variable("leds_save", leds_save),
    variable("diags_options", IoPathVars.diags_options),
    variable("lockup_code", current_lockup_code),
    variable("lockup_detail", current_lockup_detail),
    variable("cmds", IoPathVars.cmds),
    variable("logical_io_submitted", IoPathVars.logical_io_submitted),
    variable("logical_io_completed", IoPathVars.logical_io_completed),
    variable("event_notify_request", event_notify_request),
    variable("active_host_read_count", IoPathVars.active_host_read_count),
    variable("active_write_thru_count", IoPathVars.active_write_thru_count),
    variable("physicals_outstanding", IoPathVars.physicals_outstanding),
    variable("sas_io_is_halted", IoPathVars.sas_io_is_halted),
    variable("driver_disabled", IoPathVars.driver_disabled),
    variable("locked_stripes", locked_stripes),
    variable("locked_stripe_waiting", locked_stripe_waiting),
    variable("stripe_lock_fairness_c1", stripe_lock_fairness_counter1),
    variable("stripe_lock_fairness_c2", stripe_lock_fairness_counter2),
    variable("stripe_lock_structures", stripe_lock_structures),
    variable("recover_requests_total", recover_requests_total),
    variable("total_logical_retries", total_logical_retries),
    variable("pms_running", IoPathVars.pms_running),
    variable("parity_mapper_requests", parity_mapper_requests),
    variable("par-degrad-rd-opt-hits", parity_degraded_read_optimization_hits),
    variable("priority_lpr_lock_wait", prioritized_lp_reqs_lock_wait),
    variable("priority_lpr_ca_retry", prioritized_lp_reqs_cache_retry),
    variable("total_flush_lgcl_retries", total_flush_logical_retries),
    variable("alloc_xrram_stall_cnt", alloc_xrram_stall_count),
    variable("alloc_physical_stall_cnt", alloc_physical_stall_count),
    variable("alloc_logical_stall_cnt", alloc_logical_stall_count),
    variable("alloc_logical_stall_c2", alloc_logical_stall_count_2),
    variable("alloc_mem_stall_cnt", alloc_mem_stall_count),
    variable("max_drive_queue_depth", max_drive_queue_depth),
    variable("artificial_failure_mode", IoPathVars.artificial_failure_mode),
    variable("lreq_sg_free_count", lreq_sg_free_count),
    variable("preq_sg_free_count", preq_sg_free_count),
    variable("result", cli_calc_result),
    variable("scratch0", cli_scratch_variable_0),
    variable("scratch1", cli_scratch_variable_1),
};

constexpr named_global global_pointers[] = {
    record("global_ris", global_ris),
    record("palmgr", PALMGR),
    record("cache", cache),
    record("drive_params", drive_params),
    record("physical_pool", physical_pool_start),
    record("last_failed_request", last_failed_request),
    record("cfg_table", HAL_cfg_table),
};

constexpr struct {
    const char *word;
    u32 value;
} cli_keywords[] = {
    {"off", 0},     {"on", 1}, {"false", 0}, {"true", 1}, {"no", 0},    {"yes", 1},   {"disabled", 0},
    {"enabled", 1}, {"0", 0},  {"1", 1},     {"byte", 1}, {"hword", 2}, {"dword", 4},
};

const named_global *find_global(const char *name)
{
    using table = std::span<const named_global>;
    for (const table globals : {table(global_variables), table(global_pointers)})
        for (const named_global &global : globals)
            if (strcmp(global.name, name) == 0)
                return &global;
    return nullptr;
}

u64 value_of(const named_global &global)
{
    interrupts_off lock;
    switch (global.width) {
    case sizeof(u8):
        return *static_cast<const shared<u8> *>(global.address);
    case sizeof(u16):
        return *static_cast<const shared<u16> *>(global.address);
    case sizeof(u32):
        return *static_cast<const shared<u32> *>(global.address);
    default:
        return *static_cast<const shared<u64> *>(global.address);
    }
}

u64 address_of_global(const char *name)
{
    if (const named_global *global = find_global(name))
        return reinterpret_cast<uintptr_t>(global->address);
    UART_Print(0, "(unrecognized global '%s', treated as 0)", name);
    return 0;
}

bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}

bool is_hex_letter(char c)
{
    return c >= 'a' && c <= 'f';
}

// "d003" and "u07", as the console prints drives and units.
bool is_drive_or_unit(const char *text)
{
    const size_t digits = text[0] == 'd' ? 3 : text[0] == 'u' ? 2 : 0;
    return digits != 0 && strspn(text + 1, "0123456789") == digits && text[digits + 1] == '\0';
}

u64 parse_decimal(const char *text)
{
    u64 value = 0;
    for (const char *at = text; *at != '\0'; at++) {
        if (is_hex_letter(*at))
            return atoh(text);
        if (!is_digit(*at)) {
            UART_Print(0, "(invalid numeric value '%s' treated as 0)\n", text);
            return 0;
        }
        if (__builtin_mul_overflow(value, 10, &value) || __builtin_add_overflow(value, *at - '0', &value)) {
            UART_Print(0, "(decimal value '%s' too large, treating as 0)\n", text);
            return 0;
        }
    }
    return value;
}

// False, after saying why, when there is no result.
bool calculate(u64 x, char operation, u64 y, u64 *result)
{
    constexpr u64 BITS = 64;

    if ((operation == '/' || operation == '%') && y == 0) {
        UART_Print(0, "Div-by-0\n");
        return false;
    }
    // clang-format off
    switch (operation) {
    case '+': *result = x + y; return true;
    case '-': *result = x - y; return true;
    case '*': *result = x * y; return true;
    case '/': *result = x / y; return true;
    case '%': *result = x % y; return true;
    case '&': *result = x & y; return true;
    case '|': *result = x | y; return true;
    case '^': *result = x ^ y; return true;
    case '<': *result = x << y % BITS; return true;
    case '>': *result = x >> y % BITS; return true;
    }
    // clang-format on
    UART_Print(0, "Unrecognized operation\n");
    return false;
}

}  // namespace

u64 aton(const char *text)
{
    const size_t length = strlen(text);
    if (length == 0)
        return 0;
    if (text[0] == '&' && length > 1)
        return address_of_global(text + 1);
    if (is_drive_or_unit(text)) {
        UART_Print(0, "(drive & unit numbers don't require leading D/U, treating as %s)", text + 1);
        return parse_decimal(text + 1);
    }
    if (const named_global *global = find_global(text))
        return value_of(*global);

    constexpr char BOUNDED_RANDOM[] = "rand%";
    if (strcmp(text, "rand") == 0)
        return rand64();
    if (strncmp(text, BOUNDED_RANDOM, strlen(BOUNDED_RANDOM)) == 0)
        if (const u64 bound = aton(text + strlen(BOUNDED_RANDOM)))
            return rand64() % bound;

    if (text[length - 1] == 'h')
        return atoh(text);
    if (length > 2 && text[0] == '0' && text[1] == 'x')
        return atoh(text + 2);
    return parse_decimal(text);
}

u64 atoh(const char *text)
{
    u64 value = 0;
    for (const char *at = text; *at != '\0' && *at != 'h'; at++) {
        if (!is_digit(*at) && !is_hex_letter(*at)) {
            UART_Print(0, "(hex value '%s' treated as 0)\n", text);
            return 0;
        }
        if (__builtin_mul_overflow(value, 16, &value)) {
            UART_Print(0, "(hex value '%s' too large, treating as 0)\n", text);
            return 0;
        }
        value += is_digit(*at) ? *at - '0' : *at - 'a' + 10;
    }
    return value;
}

u32 cli_arg_to_keyword_num(const char *text)
{
    for (const auto &keyword : cli_keywords)
        if (strcmp(keyword.word, text) == 0)
            return keyword.value;
    return CLI_NO_KEYWORD;
}

cli_result cli_calc(int argc, char **argv)
{
    if (argc != 3)
        return cli_refuse("   Usage:  calc <integer1> <operation(+,-,|,&,^,<<,>>,*,/,/!,%%,d*,d/)> <integer2>\n");

    const u64 x = aton(argv[0]);
    const u64 y = aton(argv[2]);
    UART_Print(0, "%lu(0x%lX) %s %lu(0x%lX) = ", x, x, argv[1], y, y);
    if (calculate(x, argv[1][0], y, &cli_calc_result))
        UART_Print(0, "%lu(0x%lX)\n", cli_calc_result, cli_calc_result);
    return cli_result::done;
}

}  // namespace tarvo
