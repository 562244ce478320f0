// Turns a terminal's characters into lines, with echo, backspace and a history on the arrow keys.
#include "firmware/cli/line_editor.h"

#include <cstring>
#include <utility>

#include "firmware/resource/console_output.h"

namespace tarvo {

namespace {

constexpr u8 ESCAPE = 0x1B;
constexpr u8 FILE_SEPARATOR = 0x1C;  // some terminals send it for backspace
constexpr u8 DELETE = 0x7F;
constexpr u8 CONTROL_SEQUENCE_INTRODUCER = 0x9B;

constexpr u8 CURSOR_UP = 'A';
constexpr u8 CURSOR_DOWN = 'B';
constexpr u8 CURSOR_LEFT = 'D';

void rub_out()
{
    UART_Print(0, "\b \b");
}

}  // namespace

const char *line_editor::feed(u8 character)
{
    if (character == ESCAPE || character == CONTROL_SEQUENCE_INTRODUCER) {
        in_escape_ = true;
        return nullptr;
    }
    if (std::exchange(line_end_partner_, 0) == character && !in_escape_)
        return nullptr;

    if (in_escape_) {
        escaped(character);
    } else if (character == '\r' || character == '\n') {
        line_end_partner_ = character == '\r' ? '\n' : '\r';
        return finish();
    } else if (character == '\b' || character == DELETE || character == FILE_SEPARATOR) {
        erase_last();
    } else if (character >= ' ' && character <= '~') {
        append(static_cast<char>(character));
    }
    return nullptr;
}

void line_editor::escaped(u8 character)
{
    in_escape_ = character == '[';
    if (character == CURSOR_UP)
        recall(HISTORY_LINES - 1);
    else if (character == CURSOR_DOWN)
        recall(1);
    else if (character == CURSOR_LEFT)
        erase_last();
}

void line_editor::append(char character)
{
    if (length_ == CLI_MAX_LINE)
        return;
    UART_Print(0, "%c", character);
    line()[length_++] = character;
    line()[length_] = '\0';
}

void line_editor::erase_last()
{
    if (length_ == 0)
        return;
    rub_out();
    line()[--length_] = '\0';
}

void line_editor::recall(unsigned step)
{
    recalled_ = (recalled_ + step) % HISTORY_LINES;
    memmove(line(), history_[recalled_], sizeof history_[0]);

    for (; length_ != 0; length_--)
        rub_out();
    length_ = static_cast<unsigned>(strlen(line()));
    UART_Print(0, "%s", line());
}

const char *line_editor::finish()
{
    UART_Print(0, "\n");
    if (length_ == 0)
        return nullptr;

    const char *finished = line();
    recalled_ = current_ = (current_ + 1) % HISTORY_LINES;
    length_ = 0;
    line()[0] = '\0';
    return finished;
}

}  // namespace tarvo
