#include "host/program/terminal.h"

#include <atomic>
#include <climits>
#include <csignal>
#include <fcntl.h>
#include <mutex>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include "host/program/words.h"
#include "platform/scheduler.h"

namespace tarvo::host {
namespace {

constexpr char ERASE_LINE[] = "\r\033[K";

// Makes room below the cursor's line and pushes that line into it, with whatever has been typed there. The cursor
// comes back to its column afterwards.
constexpr char OPEN_LINE_ABOVE[] = "\033D\033M\0337\r\033[L";
constexpr char RETURN_FROM_ABOVE[] = "\n\0338\033D";

// The cursor stands behind the prompt or the progress.
std::atomic<bool> line_in_use;

// Readable from the first signal on. Only interrupts are ever read, and only at the prompt.
int stop_signals = -1;
int interrupts = -1;
std::atomic<unsigned> forgotten;

bool is_signalled(int signals)
{
    pollfd source{signals, POLLIN, 0};
    return poll(&source, 1, 0) > 0;
}

bool forget_interrupt()
{
    signalfd_siginfo signal;
    const bool interrupted = read(interrupts, &signal, sizeof signal) == sizeof signal;
    forgotten += interrupted;
    return interrupted;
}

std::string unread_input;
bool input_ended;

// False when a signal has come instead.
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

// 0 when standard error is no terminal.
size_t terminal_columns()
{
    winsize size{};
    return ioctl(STDERR_FILENO, TIOCGWINSZ, &size) == 0 ? size.ws_col : 0;
}

}  // namespace

void occupy_closed_streams()
{
    // Each is opened the wrong way round, so that its use still fails.
    constexpr int UNUSABLE[] = {O_WRONLY, O_RDONLY, O_RDONLY};
    for (int stream = STDIN_FILENO; stream <= STDERR_FILENO; stream++) {
        if (fcntl(stream, F_GETFD) < 0 && open("/dev/null", UNUSABLE[stream]) != stream)
            throw user_error("a standard stream is closed, and /dev/null can't take its place");
    }
}

void catch_stop_signals()
{
    sigset_t signals;
    sigemptyset(&signals);
    for (const int number : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction inherited;
        if (sigaction(number, nullptr, &inherited) != 0 || inherited.sa_handler != SIG_IGN)
            sigaddset(&signals, number);
    }
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    stop_signals = signalfd(-1, &signals, SFD_CLOEXEC);
    for (const int number : {SIGTERM, SIGHUP})
        sigdelset(&signals, number);
    interrupts = signalfd(-1, &signals, SFD_CLOEXEC | SFD_NONBLOCK);

    // A reader that has gone, or a file that may not grow, must not end the program before the unload.
    signal(SIGPIPE, SIG_IGN);
    signal(SIGXFSZ, SIG_IGN);
}

bool stop_requested()
{
    return is_signalled(stop_signals);
}

unsigned interrupts_forgotten()
{
    return forgotten;
}

std::optional<std::string> read_command_line()
{
    const bool prompted = isatty(STDIN_FILENO) && isatty(STDOUT_FILENO);
    do {
        if (prompted && forget_interrupt())
            unread_input.clear();
        line_in_use = prompted;
        if (prompted) {
            fputs("tarvo> ", stdout);
            fflush(stdout);
        }
        while (unread_input.find('\n') == std::string::npos && !input_ended && read_more_input()) {
        }
        line_in_use = false;
    } while (prompted && is_signalled(interrupts) && puts("") >= 0);
    if (unread_input.empty() || stop_requested()) {
        if (prompted)
            puts("");
        return std::nullopt;
    }

    const std::string line = unread_input.substr(0, unread_input.find('\n'));
    unread_input.erase(0, line.size() + 1);
    return line;
}

void print_above_line(std::string_view text)
{
    const size_t columns = line_in_use ? terminal_columns() : 0;
    if (columns == 0) {
        fprintf(stderr, "%.*s\n", int(text.size()), text.data());
        return;
    }
    do {
        const std::string_view row = text.substr(0, columns);
        fprintf(stderr, "%s%.*s%s", OPEN_LINE_ABOVE, int(row.size()), row.data(), RETURN_FROM_ABOVE);
        text.remove_prefix(row.size());
    } while (!text.empty());
}

progress_line::~progress_line()
{
    if (shown_.empty())
        return;
    fputs(ERASE_LINE, stderr);
    line_in_use = false;
}

outcome progress_line::show(const std::string &text)
{
    if (text != shown_ && tcgetpgrp(STDERR_FILENO) == getpgrp()) {
        line_in_use = true;
        fprintf(stderr, "%s%s", ERASE_LINE, (shown_ = text).c_str());
    }
    return {stop_requested() || interrupts_forgotten() != begun_after_ ? INTERRUPTED : ""};
}

}  // namespace tarvo::host
