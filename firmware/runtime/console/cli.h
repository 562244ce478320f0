// The debug console. Lines come from the host and run in the background task; output goes through UART_Print.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

enum class [[nodiscard]] cli_result{done, refused};

// Gets the words after its own name, in lower case, and checks them with arguments.h. It prints why it refuses.
using cli_handler = cli_result (*)(int argc, char **argv);

constexpr unsigned CLI_MAX_LINE = 255;
constexpr int CLI_MAX_WORDS = 32;

void cli_init();

// Adds the command "group [subgroup] name". The subgroup may be null. The texts must stay where they are.
void cli_register(const char *group, const char *subgroup, const char *name, cli_handler handler, const char *help);

// Runs the command of the group that the words name, or lists the group.
cli_result cli_handle_cmd(const char *group, int argc, char **argv);

// Any context, also after a lock-up. The text needs a line end to run. 0, or -1 when it is too long or the last text
// hasn't been read yet.
int host_cli_pass_through(const char *text, size_t length);

enum cli_pass_through_result { CLI_ACCEPTED = 0, CLI_NO_TEXT = 1, CLI_BUSY = 2 };

// The same for a text of the firmware's own, and for the one in a host command's buffer.
cli_pass_through_result cli_pass_through(const char *text);
cli_pass_through_result cli_pass_through_from_host(logical_request *lreq);

// The name of a state of the RTOS's tasks.
const char *task_state_ascii(u32 state);

// Reads what has come in, and runs a finished line if this is the context for it.
void check_for_cli_input();

// Every long print asks once a line, and stops when told to.
bool cli_check_break_requested();

// A command that may sleep or wait for a task asks first. True, after saying so, when it must not run here.
bool cli_check_invalid_mode();

// Decimal, hexadecimal ("0x10", "10h", "1f"), a named global or its address ("&name"), or "rand". 0, after a note,
// for anything else.
u64 aton(const char *text);
u64 atoh(const char *text);

constexpr u32 CLI_NO_KEYWORD = 255;

// "off", "on", "no", "yes" and their like, and the widths "byte", "hword" and "dword".
u32 cli_arg_to_keyword_num(const char *text);

}  // namespace tarvo
