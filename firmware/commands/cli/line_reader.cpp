// The debug console: how a line gets in, and in which context it runs.
#include "firmware/commands/cli/line_reader.h"

#include <cstring>
#include <utility>

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/commands/cli/commands.h"
#include "firmware/commands/cli/line_editor.h"
#include "firmware/commands/cli/watchers.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/sg.h"
#include "firmware/entry_points.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

namespace {

constexpr u32 PROMPT_DELAY = 15 * LP_TIMER_PER_SECOND;

// The slot that holds one text on its way to the editor. It is claimed without the global lock, which a lock-up keeps
// for ever.
enum slot_state : u8 { SLOT_EMPTY, SLOT_FILLING, SLOT_FULL };
shared<u8> cli_pass_through_command_ready;
char cli_pass_through_command_buffer[CLI_MAX_LINE + 1];
const char *cli_pass_through_byte_ptr;

// The finished line that waits to be run, or null. Under the global lock.
const char *cli_command_ready;
u32 cli_command_submit_time;
bool cli_command_force_enable;  // the user has been asked what to do about it

shared<bool> cli_command_in_progress;

// `fill` writes at most CLI_MAX_LINE characters.
template <typename Fill>
bool fill_slot(Fill fill)
{
    if (!cli_pass_through_command_ready.replace(SLOT_EMPTY, SLOT_FILLING))
        return false;
    memset(cli_pass_through_command_buffer, 0, sizeof cli_pass_through_command_buffer);
    fill(cli_pass_through_command_buffer);
    cli_pass_through_byte_ptr = cli_pass_through_command_buffer;
    cli_pass_through_command_ready = SLOT_FULL;
    return true;
}

// After a lock-up the command that was running never ends, and doesn't count.
bool command_is_running()
{
    return cli_command_in_progress && !locked_up();
}

// The slot stays full until a text's last line has run, which is all that tells its sender so.
int read_slot()
{
    assert_interrupts_off();
    if (cli_pass_through_command_ready != SLOT_FULL)
        return CLI_NO_KEY;
    if (*cli_pass_through_byte_ptr != '\0')
        return static_cast<u8>(*cli_pass_through_byte_ptr++);

    if (!command_is_running())
        cli_pass_through_command_ready = SLOT_EMPTY;
    return CLI_NO_KEY;
}

int read_character()
{
    const int character = read_slot();
    return character != CLI_NO_KEY ? character : cli_read_key();
}

void read_line()
{
    while (!cli_command_ready) {
        const int character = read_character();
        if (character == CLI_NO_KEY)
            return;
        cli_command_ready = cli_edit_line(static_cast<u8>(character));
    }
    cli_command_submit_time = HAL_API_Timer_ReadLPTimer();
    cli_command_force_enable = false;
}

// Heartbeat task: a line that the background task hasn't come round to. Tells whether it is to run here instead.
bool ask_about_stuck_line()
{
    assert_in_task(TASK_HEARTBEAT);
    if (!cli_command_force_enable) {
        if (HAL_API_Timer_ReadLPTimer() - cli_command_submit_time <= PROMPT_DELAY)
            return false;
        UART_Print(0, "**Bkgnd hasn't started CLI command! (F)orce, (D)iscard, or keep waiting.\n");
        cli_command_force_enable = true;
    }

    switch (cli_read_key()) {
    case 'F':
    case 'f':
        UART_Print(0, "Forcing CLI command in Heartbeat context!\n");
        return true;
    case 'D':
    case 'd':
        cli_command_ready = nullptr;
        UART_Print(0, "CLI command discarded!\n");
        return false;
    default:
        return false;
    }
}

// Copies out the waiting line, if this context is to run it.
bool take_line(char *line)
{
    interrupts_off lock;
    if (!cli_command_ready)
        read_line();
    if (!cli_command_ready || command_is_running())
        return false;

    const bool in_heartbeat = current_task_id() == TASK_HEARTBEAT;
    const bool urgent = cli_command_ready[0] == '!';
    const bool forced = locked_up() || (in_heartbeat && (urgent || ask_about_stuck_line()));
    if (!forced && (in_heartbeat || urgent))
        return false;

    strcpy(line, std::exchange(cli_command_ready, nullptr));
    cli_command_begins(forced);
    cli_command_in_progress = true;
    return true;
}

}  // namespace

bool host_cli_pass_through(const char *text, size_t length)
{
    return length <= CLI_MAX_LINE && fill_slot([&](char *to) { memcpy(to, text, length); });
}

cli_pass_through_result cli_pass_through(const char *text)
{
    if (!text)
        return CLI_NO_TEXT;
    return host_cli_pass_through(text, strnlen(text, CLI_MAX_LINE)) ? CLI_ACCEPTED : CLI_BUSY;
}

cli_pass_through_result cli_pass_through_from_host(logical_request *lreq)
{
    if (!lreq)
        return CLI_NO_TEXT;
    const bool accepted = fill_slot([&](char *to) { MEM_SGHostCopy(lreq, to, CLI_MAX_LINE, 0, SGCOPY_FROM_HOST); });
    return accepted ? CLI_ACCEPTED : CLI_BUSY;
}

bool cli_further_text_waits()
{
    assert_interrupts_off();
    if (cli_pass_through_command_ready == SLOT_FULL && *cli_pass_through_byte_ptr == '\0')
        cli_pass_through_command_ready = SLOT_EMPTY;
    return cli_pass_through_command_ready == SLOT_FULL && *cli_pass_through_byte_ptr != '\0';
}

void check_for_cli_input()
{
    char cli_parse_buffer[CLI_MAX_LINE + 1];
    if (take_line(cli_parse_buffer)) {
        cli_execute(cli_parse_buffer);
        cli_command_ends();
        cli_command_in_progress = false;
    }

    if (!locked_up())
        cli_run_watchers();
}

}  // namespace tarvo
