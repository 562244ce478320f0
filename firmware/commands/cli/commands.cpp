// The console's commands: from the words of a line to its handler.
#include "firmware/commands/cli/commands.h"

#include <cstring>

#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/commands/cli/bays/backplane_console.h"
#include "firmware/commands/cli/bays/carrier_console.h"
#include "firmware/commands/cli/board/board_console.h"
#include "firmware/commands/cli/board/cable_console.h"
#include "firmware/commands/cli/drives/ahci_console.h"
#include "firmware/commands/cli/drives/health_console.h"
#include "firmware/commands/cli/drives/pal_console.h"
#include "firmware/commands/cli/memory_commands.h"
#include "firmware/commands/cli/numbers.h"
#include "firmware/commands/cli/requests/bmic_console.h"
#include "firmware/commands/cli/requests/log_commands.h"
#include "firmware/commands/cli/sets/command_sets.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/resource/console_output.h"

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
    {"ahci", WHOLE_LINE, cli_ahci_handler},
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
        if (strcmp(command.name, words[0]) != 0)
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
    cli_log_init();
    hal_cli_init();
    pal_cli_init();
    cache_nvram_cli_init();
    cli_test_init();
    cli_tully_test_init();
    cli_vc_test_init();
    health_console_init();
}

void cli_run_command(char *line)
{
    char *words[CLI_MAX_WORDS + 1] = {};
    if (const int count = split_words(line, words))
        (void)dispatch(count, words);  // the sender of a line learns its outcome only from what is printed
}

void cli_execute(char *line)
{
    if (strlen(line) > 3 && line[0] == '/' && line[1] == '/')
        return;

    UART_disable_timestamps();
    cli_run_command(line);
    UART_enable_timestamps();
}

}  // namespace tarvo
