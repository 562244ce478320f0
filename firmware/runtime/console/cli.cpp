// The console's engine: the registered commands, and the checks that a running command makes.
#include "firmware/runtime/console/cli.h"

#include <cstring>

#include "firmware/board/hooks.h"
#include "firmware/records/hooks.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

constexpr u32 MAX_OUTPUT_PAUSE = 3 * LP_TIMER_PER_SECOND;
constexpr u32 KEY_POLL_US = 100;

constexpr int XON = 17;
constexpr int XOFF = 19;

shared<bool> cli_command_forced;
shared<bool> cli_output_stopped;

struct cli_cmd_node {
    const cli_cmd_node *next;
    const char *group;
    const char *subgroup;
    const char *name;
    cli_handler handler;
    const char *help;
};

// Newest first. It only grows, at its head, so it is read without a lock.
shared<const cli_cmd_node *> cli_cmds;

// Null equals only null.
bool same(const char *a, const char *b)
{
    return a && b ? strcmp(a, b) == 0 : a == b;
}

// Any command of the subgroup when the name is null.
const cli_cmd_node *find_command(const char *group, const char *subgroup, const char *name)
{
    const cli_cmd_node *node = cli_cmds;
    while (node && !(same(node->group, group) && same(node->subgroup, subgroup) && (!name || same(node->name, name))))
        node = node->next;
    return node;
}

void list_group(const char *group)
{
    UART_Print(0, "Available Commands:\n");
    for (const cli_cmd_node *node = cli_cmds; node; node = node->next) {
        if (!same(node->group, group))
            continue;
        UART_Print(0, " %.16s ", group);
        if (node->subgroup)
            UART_Print(0, "%.16s ", node->subgroup);
        UART_Print(0, "%.24s : %s\n", node->name, node->help);
    }
}

void list_subgroup(const char *group, const char *subgroup)
{
    UART_Print(0, "%s %s Commands:\n", group, subgroup);
    for (const cli_cmd_node *node = cli_cmds; node; node = node->next)
        if (same(node->group, group) && same(node->subgroup, subgroup))
            UART_Print(0, " %.16s : %s\n", node->name, node->help);
}

// Returns the key that ends the pause, if one comes in time.
int pause_output()
{
    const u32 start = OS_LP_Timer();
    while (OS_LP_Timer() - start < MAX_OUTPUT_PAUSE) {
        const int key = cli_read_key();
        if (key != CLI_NO_KEY && key != XOFF)
            return key;
        OS_StallExecution(KEY_POLL_US);
    }
    return CLI_NO_KEY;
}

}  // namespace

void cli_register(const char *group, const char *subgroup, const char *name, cli_handler handler, const char *help)
{
    auto *node = mem_alloc_zeroed<cli_cmd_node>(MEM_LPRAM, MEM_NO_WAIT);
    if (!node) {
        UART_Print(0, "Failed allocating cli meta struct for %s\n", name);
        return;
    }

    do
        *node = {cli_cmds, group, subgroup, name, handler, help};
    while (!cli_cmds.replace(node->next, node));
}

void cli_register(const char *group, const char *subgroup, std::span<const cli_command> commands)
{
    for (const cli_command &command : commands)
        cli_register(group, subgroup, command.name, command.handler, command.help);
}

cli_result cli_handle_cmd(const char *group, int argc, char **argv)
{
    if (argc >= 1)
        if (const cli_cmd_node *command = find_command(group, nullptr, argv[0]))
            return command->handler(argc - 1, argv + 1);

    if (argc >= 2) {
        if (const cli_cmd_node *command = find_command(group, argv[0], argv[1]))
            return command->handler(argc - 2, argv + 2);
        UART_Print(0, "Unrecognized command %s\n", argv[1]);
    }

    if (argc >= 1 && find_command(group, argv[0], nullptr))
        list_subgroup(group, argv[0]);
    else
        list_group(group);
    return cli_result::refused;
}

int cli_read_key()
{
    return HAL_API_UART_KBHit() ? HAL_API_UART_GetChar() : CLI_NO_KEY;
}

void cli_command_begins(bool forced)
{
    cli_command_forced = forced;
    cli_output_stopped = false;
}

void cli_command_ends()
{
    cli_command_forced = false;
}

bool cli_check_break_requested()
{
    if (cli_output_stopped)
        return true;

    int key = cli_read_key();
    if (key == XOFF)
        key = pause_output();
    if (key != CLI_NO_KEY && key != '\r' && key != '\n' && key != XON) {
        UART_Print(0, "***Output stopped by serial input***\n");
        cli_output_stopped = true;
        return true;
    }

    // The Heartbeat task can't run while the caller holds the global lock.
    if (!OS_interrupt_status_get())
        host_transport_heartbeat();
    return false;
}

bool cli_check_invalid_mode()
{
    if (!locked_up() && !cli_command_forced)
        return false;
    UART_Print(0, "   Sorry that CLI command is disallowed in lock-up & forced contexts\n");
    return true;
}

const char *task_state_ascii(u32 state)
{
    static constexpr const char *names[] = {
        "READY",      "COMPLETED",    "TERMINATED",  "SUSPENDED", "SLEEP", "QUEUE_SUSP", "SEMAPHORE_SUSP",
        "EVENT_FLAG", "BLOCK_MEMORY", "BYTE_MEMORY", "IO_DRIVER", "FILE",  "TCP_IP",     "MUTEX_SUSP",
    };
    return state < count_of(names) ? names[state] : "UNKNOWN";
}

}  // namespace tarvo
