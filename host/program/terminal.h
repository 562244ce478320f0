// The program's dealings with whoever runs it: input lines, signals, the prompt and progress.
#pragma once
#include <optional>
#include <string>

#include "host/transport.h"

namespace tarvo::host {

// First of all. Whoever starts the program may have closed a standard stream. The next file to be opened would take its
// number, and if that is a disk's image, the log would be written over its blocks.
void occupy_closed_streams();

// Before any thread is started. From then on SIGINT, SIGTERM and SIGHUP only ask the program to stop, unless whoever
// started it has had them ignored, as nohup does. At the prompt SIGINT is forgotten again when it has ended the command
// or the line.
void catch_stop_signals();
bool stop_requested();
constexpr char INTERRUPTED[] = "interrupted";

// Nothing at the end of the input, or when the program is asked to stop.
std::optional<std::string> read_command_line();

// Any thread. To standard error; on a terminal it goes above the prompt or the progress, and leaves those whole.
void print_above_line(std::string_view text);

// Tells a command that has been left behind that it was interrupted, although the next one may run.
unsigned interrupts_forgotten();

// One line that a long command rewrites, only on the terminal in whose foreground the program runs.
class progress_line {
public:
    ~progress_line();

    // Also the place where a long command is interrupted: it fails when the program is asked to stop.
    outcome show(const std::string &text);

private:
    std::string shown_;
    const unsigned begun_after_ = interrupts_forgotten();
};

}  // namespace tarvo::host
