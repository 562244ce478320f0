// The console's commands: from the words of a line to its handler.
#include "firmware/commands/cli/commands.h"

#include <cstring>

#include "firmware/base/shared.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/commands/cli/command_sets.h"
#include "firmware/commands/cli/drives/pal_console.h"
#include "firmware/commands/cli/memory_commands.h"
#include "firmware/commands/cli/numbers.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {

namespace {

enum command_kind : u8 {
    ARGUMENTS,   // the handler gets the words after the command
    WHOLE_LINE,  // it gets the command too
    GROUP,       // the next words name a registered command
};

struct top_level_command {
    const char *name;
    command_kind kind;
    cli_handler handler;
};

cli_result cli_help(int, char **);

constexpr top_level_command cli_table[] = {
    {"help", ARGUMENTS, cli_help},
    {"show", GROUP},
    {"set", GROUP},
    {"test", GROUP},
    {"hal", GROUP},
    {"bmic", WHOLE_LINE, cli_bmic},
    {"bmic_hex", WHOLE_LINE, cli_bmic},
    {"ciss", WHOLE_LINE, cli_bmic},
    {"ciss_hex", WHOLE_LINE, cli_bmic},
    {"mem_dump", WHOLE_LINE, cli_mem_dump},
    {"mem_dump_dw", WHOLE_LINE, cli_mem_dump},
    {"log", GROUP},
    {"ahci", WHOLE_LINE, cli_ahci},
    {"host_mem_dump", WHOLE_LINE, cli_host_mem_dump},
    {"host_mem_dump_dw", WHOLE_LINE, cli_host_mem_dump},
    {"calc", ARGUMENTS, cli_calc},
    {"vc_test", GROUP},
    {"tully_test", GROUP},
    {"uart", ARGUMENTS, UART_command_handler},
    {"lu_cache", GROUP},
    {"power", GROUP},
    {"ris", GROUP},
    {"drive", GROUP},
    {"phy", GROUP},
    {"local_nvram", GROUP},
    {"ctrlr", GROUP},
    {"sensor", GROUP},
    {"hw", GROUP},
    {"services", GROUP},
    {"resource", GROUP},
    {"bkgnd", GROUP},
    {"pci", GROUP},
    {"cache", GROUP},
    {"pbsi", GROUP},
    {"mancab", WHOLE_LINE, cli_mancab},
};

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

cli_result cli_help(int, char **)
{
    constexpr size_t COLUMNS = 4;

    UART_Print(0, "Available commands are:\n");
    for (size_t i = 1; i <= count_of(cli_table); i++)
        UART_Print(0, "%-18s%s", cli_table[i - 1].name, i % COLUMNS == 0 || i == count_of(cli_table) ? "\n" : ", ");
    UART_Print(0, "\n");
    UART_Print(0, "Hints:\n");
    UART_Print(0, "   ! prefix forces execution in Heartbeat context (otherwise bkgnd).\n");
    UART_Print(0, "   Hit any key during lengthy serial output to abort.\n");
    return cli_result::done;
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

// A quoted stretch keeps its case, its blanks and the quotes themselves.
int split_words(char *line, char **words)
{
    int count = 0;
    bool quoted = false;
    bool in_word = false;
    for (char *at = line[0] == '!' ? line + 1 : line; *at != '\0'; at++) {
        if (!quoted && (*at == ' ' || *at == ',')) {
            *at = '\0';
            in_word = false;
            continue;
        }

        if (!in_word) {
            if (count == CLI_MAX_WORDS)
                break;
            words[count++] = at;
            in_word = true;
        }
        if (*at == '"')
            quoted = !quoted;
        else if (!quoted && *at >= 'A' && *at <= 'Z')
            *at += 'a' - 'A';
    }
    return count;
}

cli_result dispatch(int count, char **words)
{
    for (const top_level_command &command : cli_table) {
        if (!same(command.name, words[0]))
            continue;
        if (command.kind == GROUP)
            return cli_handle_cmd(command.name, count - 1, words + 1);
        return command.kind == WHOLE_LINE ? command.handler(count, words) : command.handler(count - 1, words + 1);
    }
    return cli_refuse("   Unknown CLI command, %s\n", words[0]);
}

}  // namespace

void cli_init()
{
    cli_set_init();
    cli_show_init();
    pal_cli_init();
    cache_nvram_cli_init();
    cli_test_init();
}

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

void cli_execute(char *line)
{
    const bool is_comment = strlen(line) > 3 && line[0] == '/' && line[1] == '/';
    char *words[CLI_MAX_WORDS + 1] = {};
    const int count = is_comment ? 0 : split_words(line, words);
    if (count == 0)
        return;

    UART_disable_timestamps();
    (void)dispatch(count, words);  // the sender of a line learns its outcome only from what is printed
    UART_enable_timestamps();
}

}  // namespace tarvo
