// Turns a terminal's characters into lines, with echo, backspace and a history on the arrow keys.
#include "firmware/commands/cli/line_editor.h"

#include <cstring>
#include <utility>

#include "firmware/entry_points.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

constexpr u8 ESCAPE = 0x1B;
constexpr u8 FILE_SEPARATOR = 0x1C;  // some terminals send it for backspace
constexpr u8 DELETE = 0x7F;
constexpr u8 CONTROL_SEQUENCE_INTRODUCER = 0x9B;

constexpr u8 CURSOR_UP = 'A';
constexpr u8 CURSOR_DOWN = 'B';
constexpr u8 CURSOR_LEFT = 'D';

constexpr unsigned HISTORY_LINES = 20;

char cli_command_buffers[HISTORY_LINES][CLI_MAX_LINE + 1];
unsigned cmd_history_idx_current;
unsigned cmd_history_idx_scroll;
unsigned cli_buf_idx;
bool cli_escape_sequence;
u8 discard_next_char_if;  // the second half of a CR LF or LF CR

char *cli_command_buffer()
{
    return cli_command_buffers[cmd_history_idx_current];
}

void rub_out()
{
    UART_Print(0, "\b \b");
}

void append(char character)
{
    if (cli_buf_idx == CLI_MAX_LINE)
        return;
    UART_Print(0, "%c", character);
    cli_command_buffer()[cli_buf_idx++] = character;
    cli_command_buffer()[cli_buf_idx] = '\0';
}

void erase_last()
{
    if (cli_buf_idx == 0)
        return;
    rub_out();
    cli_command_buffer()[--cli_buf_idx] = '\0';
}

void recall(unsigned lines_ahead)
{
    cmd_history_idx_scroll = (cmd_history_idx_scroll + lines_ahead) % HISTORY_LINES;
    memmove(cli_command_buffer(), cli_command_buffers[cmd_history_idx_scroll], sizeof cli_command_buffers[0]);

    for (; cli_buf_idx != 0; cli_buf_idx--)
        rub_out();
    cli_buf_idx = static_cast<unsigned>(strlen(cli_command_buffer()));
    UART_Print(0, "%s", cli_command_buffer());
}

void continue_escape_sequence(u8 character)
{
    cli_escape_sequence = character == '[';
    if (character == CURSOR_UP)
        recall(HISTORY_LINES - 1);
    else if (character == CURSOR_DOWN)
        recall(1);
    else if (character == CURSOR_LEFT)
        erase_last();
}

const char *finish_line()
{
    UART_Print(0, "\n");
    if (cli_buf_idx == 0)
        return nullptr;

    const char *finished = cli_command_buffer();
    cmd_history_idx_scroll = cmd_history_idx_current = (cmd_history_idx_current + 1) % HISTORY_LINES;
    cli_buf_idx = 0;
    cli_command_buffer()[0] = '\0';
    return finished;
}

}  // namespace

const char *cli_edit_line(u8 character)
{
    assert_interrupts_off();
    if (character == ESCAPE || character == CONTROL_SEQUENCE_INTRODUCER) {
        cli_escape_sequence = true;
        return nullptr;
    }
    if (std::exchange(discard_next_char_if, 0) == character && !cli_escape_sequence)
        return nullptr;

    if (cli_escape_sequence) {
        continue_escape_sequence(character);
    } else if (character == '\r' || character == '\n') {
        discard_next_char_if = character == '\r' ? '\n' : '\r';
        return finish_line();
    } else if (character == '\b' || character == DELETE || character == FILE_SEPARATOR) {
        erase_last();
    } else if (character >= ' ' && character <= '~') {
        append(static_cast<char>(character));
    }
    return nullptr;
}

}  // namespace tarvo
