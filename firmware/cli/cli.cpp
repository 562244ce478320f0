// The debug console: how a line gets in, and in which context it runs.
#include "firmware/cli/cli.h"

#include <cstring>
#include <utility>

#include "firmware/cache/cache.h"
#include "firmware/cli/commands.h"
#include "firmware/cli/line_editor.h"
#include "firmware/core/io_path.h"
#include "firmware/core/sg.h"
#include "firmware/hal_varkel/hal.h"
#include "firmware/halapi/lockup.h"
#include "firmware/resource/console_output.h"
#include "firmware/rtos_lin/rtos.h"
#include "firmware/tasks/task_table.h"

namespace tarvo {

namespace {

constexpr u32 PROMPT_DELAY = 15 * LP_TIMER_PER_SECOND;
constexpr u32 MAX_OUTPUT_PAUSE = 3 * LP_TIMER_PER_SECOND;
constexpr u32 KEY_POLL_US = 100;

constexpr int NO_CHARACTER = -1;
constexpr int XON = 17;
constexpr int XOFF = 19;

// Holds one text on its way to the editor. It is claimed without the global lock, which a lock-up keeps for ever.
class pass_through_slot {
public:
    // `fill` writes at most CLI_MAX_LINE characters.
    template <typename Fill>
    bool offer(Fill fill)
    {
        if (!state_.replace(EMPTY, FILLING))
            return false;
        memset(text_, 0, sizeof text_);
        fill(text_);
        position_ = 0;
        state_ = FULL;
        return true;
    }

    // Global lock held. The slot stays full until the poll after a text's last line, which tells its sender that the
    // line has been started.
    int take()
    {
        if (state_ != FULL)
            return NO_CHARACTER;

        const u8 character = text_[position_++];
        if (character != '\0')
            return character;
        state_ = EMPTY;
        return NO_CHARACTER;
    }

private:
    enum : u8 { EMPTY, FILLING, FULL };

    shared<u8> state_;
    char text_[CLI_MAX_LINE + 1];
    unsigned position_;
};

pass_through_slot slot;

// Under the global lock.
line_editor editor;
struct {
    const char *text;  // null while there is none
    u32 submit_time;
    bool prompt_shown;
} waiting_line;

shared<bool> cli_command_in_progress;
shared<bool> cli_command_forced;
shared<bool> cli_output_stopped;

bool locked_up()
{
    return current_lockup_code != 0;
}

int read_key()
{
    return HAL_API_UART_KBHit() ? HAL_API_UART_GetChar() : NO_CHARACTER;
}

int read_character()
{
    const int character = slot.take();
    return character != NO_CHARACTER ? character : read_key();
}

void read_line()
{
    for (int character; !waiting_line.text && (character = read_character()) != NO_CHARACTER;)
        if (const char *line = editor.feed(static_cast<u8>(character)))
            waiting_line = {line, HAL_API_Timer_ReadLPTimer(), false};
}

// Heartbeat task: a line that the background task hasn't come round to. Tells whether it is to run here instead.
bool ask_about_stuck_line()
{
    if (!waiting_line.prompt_shown) {
        if (HAL_API_Timer_ReadLPTimer() - waiting_line.submit_time <= PROMPT_DELAY)
            return false;
        UART_Print(0, "**Bkgnd hasn't started CLI command! (F)orce, (D)iscard, or keep waiting.\n");
        waiting_line.prompt_shown = true;
    }

    switch (read_key()) {
    case 'F':
    case 'f':
        UART_Print(0, "Forcing CLI command in Heartbeat context!\n");
        return true;
    case 'D':
    case 'd':
        waiting_line.text = nullptr;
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
    read_line();
    if (!waiting_line.text || (cli_command_in_progress && !locked_up()))
        return false;

    const bool in_heartbeat = current_task_id() == TASK_HEARTBEAT;
    const bool urgent = waiting_line.text[0] == '!';
    const bool forced = locked_up() || (in_heartbeat && (urgent || ask_about_stuck_line()));
    if (!forced && (in_heartbeat || urgent))
        return false;

    strcpy(line, std::exchange(waiting_line.text, nullptr));
    cli_command_forced = forced;
    cli_command_in_progress = true;
    return true;
}

// Returns the key that ends the pause, if one comes in time.
int pause_output()
{
    const u32 start = HAL_API_Timer_ReadLPTimer();
    while (HAL_API_Timer_ReadLPTimer() - start < MAX_OUTPUT_PAUSE) {
        const int key = read_key();
        if (key != NO_CHARACTER && key != XOFF)
            return key;
        OS_StallExecution(KEY_POLL_US);
    }
    return NO_CHARACTER;
}

}  // namespace

int host_cli_pass_through(const char *text, size_t length)
{
    return length <= CLI_MAX_LINE && slot.offer([&](char *to) { memcpy(to, text, length); }) ? 0 : -1;
}

cli_pass_through_result cli_pass_through(const char *text)
{
    if (!text)
        return CLI_NO_TEXT;
    return host_cli_pass_through(text, strnlen(text, CLI_MAX_LINE)) == 0 ? CLI_ACCEPTED : CLI_BUSY;
}

cli_pass_through_result cli_pass_through_from_host(logical_request *request)
{
    if (!request)
        return CLI_NO_TEXT;
    const bool accepted = slot.offer([&](char *to) { MEM_SGHostCopy(request, to, CLI_MAX_LINE, 0, SGCOPY_FROM_HOST); });
    return accepted ? CLI_ACCEPTED : CLI_BUSY;
}

void check_for_cli_input()
{
    char line[CLI_MAX_LINE + 1];
    if (take_line(line)) {
        cli_output_stopped = false;
        cli_execute(line);
        cli_command_forced = false;
        cli_command_in_progress = false;
    }

    if (cli_cache_watch_interval != 0 && !locked_up())
        cli_cache_watch();
}

bool cli_check_break_requested()
{
    if (cli_output_stopped)
        return true;

    int key = read_key();
    if (key == XOFF)
        key = pause_output();
    if (key != NO_CHARACTER && key != '\r' && key != '\n' && key != XON) {
        UART_Print(0, "***Output stopped by serial input***\n");
        cli_output_stopped = true;
        return true;
    }

    // The Heartbeat task can't run while the caller holds the global lock.
    if (!OS_interrupt_status_get() && IoPathVars.transport.heartbeat)
        IoPathVars.transport.heartbeat();
    return false;
}

bool cli_check_invalid_mode()
{
    if (!locked_up() && !cli_command_forced)
        return false;
    UART_Print(0, "   Sorry that CLI command is disallowed in lock-up & forced contexts\n");
    return true;
}

}  // namespace tarvo
