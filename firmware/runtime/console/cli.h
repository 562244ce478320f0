// The debug console's engine: registering a command, and what a command needs to run. Output goes through UART_Print.
#pragma once
#include <span>

#include "firmware/base/records.h"

namespace tarvo {

enum class [[nodiscard]] cli_result{done, refused};

// Gets the words after its own name, in lower case, and checks them with arguments.h. It prints why it refuses.
using cli_handler = cli_result (*)(int argc, char **argv);

constexpr int CLI_MAX_WORDS = 32;

// Adds the command "group [subgroup] name". The subgroup may be null. The texts must stay where they are.
void cli_register(const char *group, const char *subgroup, const char *name, cli_handler handler, const char *help);

struct cli_command {
    const char *name;
    cli_handler handler;
    const char *help;
};
void cli_register(const char *group, const char *subgroup, std::span<const cli_command> commands);

// Runs the command of the group that the words name, or lists the group.
cli_result cli_handle_cmd(const char *group, int argc, char **argv);

// The name of a state of the RTOS's tasks.
const char *task_state_ascii(u32 state);  // nothing calls it

constexpr int CLI_NO_KEY = -1;

// The key that has been typed at the serial port, or CLI_NO_KEY.
int cli_read_key();

// The line reader brackets each command with these, for the two checks below. A forced command runs in the Heartbeat
// task or after a lock-up.
void cli_command_begins(bool forced);
void cli_command_ends();

// Every long print asks once a line, and stops when told to.
bool cli_check_break_requested();

// A command that may sleep or wait for a task asks first. True, after saying so, when it must not run here.
bool cli_check_invalid_mode();

}  // namespace tarvo
