#include "host/program/terminal.h"

#include <csignal>
#include <poll.h>
#include <sys/signalfd.h>
#include <unistd.h>

namespace tarvo::host {
namespace {

constexpr char ERASE_LINE[] = "\r\033[K";

// Readable from the first signal on, since nobody ever reads it.
int stop_signals = -1;

std::string unread_input;
bool input_ended;

// False when the program is asked to stop.
bool read_more_input()
{
    pollfd sources[] = {{stop_signals, POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
    if (poll(sources, count_of(sources), -1) > 0 && sources[0].revents)
        return false;

    char buffer[4096];
    const ssize_t length = read(STDIN_FILENO, buffer, sizeof(buffer));
    if (length > 0)
        unread_input.append(buffer, length);
    else if (length == 0 || (errno != EINTR && errno != EAGAIN))
        input_ended = true;
    return true;
}

}  // namespace

void catch_stop_signals()
{
    sigset_t signals;
    sigemptyset(&signals);
    for (const int number : {SIGINT, SIGTERM, SIGHUP})
        sigaddset(&signals, number);
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    stop_signals = signalfd(-1, &signals, SFD_CLOEXEC);

    // A reader that has gone, or a file that may not grow, must not end the program before the unload.
    signal(SIGPIPE, SIG_IGN);
    signal(SIGXFSZ, SIG_IGN);
}

bool stop_requested()
{
    pollfd source{stop_signals, POLLIN, 0};
    return poll(&source, 1, 0) > 0;
}

std::optional<std::string> read_command_line()
{
    const bool prompted = isatty(STDIN_FILENO) && isatty(STDOUT_FILENO);
    if (prompted) {
        fputs("tarvo> ", stdout);
        fflush(stdout);
    }

    while (unread_input.find('\n') == std::string::npos && !input_ended && read_more_input()) {
    }
    if (unread_input.empty() || stop_requested()) {
        if (prompted)
            puts("");
        return std::nullopt;
    }

    const std::string line = unread_input.substr(0, unread_input.find('\n'));
    unread_input.erase(0, line.size() + 1);
    return line;
}

progress_line::~progress_line()
{
    if (!shown_.empty())
        fputs(ERASE_LINE, stderr);
}

outcome progress_line::show(const std::string &text)
{
    static const bool on_terminal = isatty(STDERR_FILENO);
    if (on_terminal && text != shown_)
        fprintf(stderr, "%s%s", ERASE_LINE, (shown_ = text).c_str());
    return {stop_requested() ? "interrupted" : ""};
}

}  // namespace tarvo::host
