// The firmware's variables that can stand for a number at the console, and the calculator.
#include "firmware/commands/cli/numbers.h"

#include <cstring>
#include <span>

#include "firmware/cache/flush/flush_complete.h"
#include "firmware/commands/cli/memory_commands.h"
#include "firmware/commands/hooks.h"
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
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/random.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/rtos_lin/byte_pool.h"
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

    // The address again, of a counter or a switch. Null for the firmware's books, which can only be shown: it would
    // hang, or worse, if they were wrong.
    void *settable;

    // Of a record, which lies at `address` or where that points.
    u32 record_bytes;
    bool indirect;
};

template <typename T>
constexpr named_global variable(const char *name, T &object)
{
    return {name, &object, sizeof object, &object};
}

template <typename T>
constexpr named_global books(const char *name, const T &object)
{
    return {name, &object, sizeof object};
}

// The value of these two is the first 32 bits of the object.
template <typename T>
constexpr named_global record(const char *name, const T &object)
{
    return {name, &object, sizeof(u32), nullptr, sizeof object, false};
}

template <typename T>
constexpr named_global pointer(const char *name, const T &object)
{
    return {name, &object, sizeof(u32), nullptr, sizeof *object, true};
}

constexpr named_global global_variables[] = {
    variable("performant_mode", PerformantMode),
    variable("leds_save", leds_save),
    variable("diags_options", IoPathVars.diags_options),
    books("lockup_code", current_lockup_code),
    variable("lockup_detail", current_lockup_detail),
    books("cmds", IoPathVars.cmds),
    books("logical_io_submitted", IoPathVars.logical_io_submitted),
    books("logical_io_completed", IoPathVars.logical_io_completed),
    books("event_notify_request", event_notify_request),
    books("active_host_read_count", IoPathVars.active_host_read_count),
    books("active_write_thru_count", IoPathVars.active_write_thru_count),
    books("physicals_outstanding", IoPathVars.physicals_outstanding),
    books("sas_io_is_halted", IoPathVars.sas_io_is_halted),
    books("driver_disabled", IoPathVars.driver_disabled),
    books("locked_stripes", locked_stripes),
    books("locked_stripe_waiting", locked_stripe_waiting),
    variable("stripe_lock_fairness_c1", stripe_lock_fairness_counter1),
    variable("stripe_lock_fairness_c2", stripe_lock_fairness_counter2),
    books("stripe_lock_structures", stripe_lock_structures),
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
    pointer("global_ris", global_ris),
    record("system_memory", System_Memory),
    record("shared_memory", Shared_Memory),
    record("palmgr", PALMGR),
    record("cache", cache),
    pointer("drive_params", drive_params),
    pointer("physical_pool", physical_pool_start),
    pointer("last_failed_request", last_failed_request),
    pointer("cfg_table", HAL_cfg_table),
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

template <typename Number>
void store(void *address, u64 value)
{
    *static_cast<shared<Number> *>(address) = static_cast<Number>(value);
}

void set_value(const named_global &global, u64 value)
{
    interrupts_off lock;
    switch (global.width) {
    case sizeof(u8):
        return store<u8>(global.settable, value);
    case sizeof(u16):
        return store<u16>(global.settable, value);
    case sizeof(u32):
        return store<u32>(global.settable, value);
    default:
        return store<u64>(global.settable, value);
    }
}

void print_value(const named_global &global)
{
    const u64 value = value_of(global);
    dump_data_field(&value, global.width);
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

u64 cli_address_of_global(const char *name)
{
    const named_global *global = find_global(name);
    return global ? address_of(global->address) : 0;
}

bool cli_value_of_name(const char *name, u64 *value)
{
    constexpr char BOUNDED_RANDOM[] = "rand%";

    if (const named_global *global = find_global(name)) {
        *value = value_of(*global);
    } else if (strcmp(name, "rand") == 0) {
        *value = rand64();
    } else {
        const bool bounded = strncmp(name, BOUNDED_RANDOM, strlen(BOUNDED_RANDOM)) == 0;
        const u64 bound = bounded ? aton(name + strlen(BOUNDED_RANDOM)) : 0;
        if (bound == 0)
            return false;
        *value = rand64() % bound;
    }
    return true;
}

void show_globals()
{
    UART_Print(0, "   Power-on minutes          = %u\n", OS_time_get() / TICKS_PER_MINUTE);
    UART_Print(0, "   interrupts                = %s\n", OS_interrupt_status_get() ? "Enabled" : "Disabled");
    UART_Print(0, "   logical_io_count          = %u\n", logical_io_count());
    for (const named_global &global : global_variables) {
        UART_Print(0, "   %-26s= ", global.name);
        print_value(global);
    }
}

cli_result cli_show_pointers(int argc, char **argv)
{
    const bool with_contents = argc == 1 && strcmp(argv[0], "all") == 0;
    for (const named_global &global : global_pointers) {
        const u64 address =
            global.indirect ? static_cast<const shared<u64> *>(global.address)->get() : address_of(global.address);
        UART_Print(0, "  %c%20s = 0x%08lx, len=0x%X\n", global.indirect ? ' ' : '&', global.name, address,
                   global.record_bytes);
        if (with_contents && address != 0)
            cli_dump_memory(address, global.record_bytes);
    }
    return cli_result::done;
}

cli_result cli_set_global(int argc, char **argv)
{
    if (argc != 2)
        return cli_refuse("   Usage: set global <variable_name> <#>\n   Use 'show globals' for list\n");
    const named_global *global = find_global(argv[0]);
    if (!global || global->record_bytes != 0)
        return cli_refuse("  Unrecognized global variable '%s', use 'show globals' for list\n", argv[0]);
    if (!global->settable)
        return cli_refuse("  '%s' is kept by the firmware, and cannot be set\n", argv[0]);
    const std::optional<u64> value = cli_value<u64>(argv[1], "Value");
    if (!value)
        return cli_result::refused;

    set_value(*global, *value);
    UART_Print(0, " %s = ", global->name);
    print_value(*global);
    return cli_result::done;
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
