// Turns a terminal's characters into lines, with echo, backspace and a history on the arrow keys.
#pragma once
#include "firmware/cli/cli.h"

namespace tarvo {

// Ready for use when zeroed.
class line_editor {
public:
    // Returns the line that the character has finished, which stays valid until the history wraps round; else null.
    const char *feed(u8 character);

private:
    static constexpr unsigned HISTORY_LINES = 20;

    char *line() { return history_[current_]; }
    void escaped(u8 character);
    void append(char character);
    void erase_last();
    void recall(unsigned step);
    const char *finish();

    char history_[HISTORY_LINES][CLI_MAX_LINE + 1];
    unsigned current_;
    unsigned recalled_;
    unsigned length_;
    bool in_escape_;
    u8 line_end_partner_;  // the second half of a CR LF or LF CR, which is dropped if it comes next
};

}  // namespace tarvo
