#include "host/console.h"

#include <mutex>
#include <optional>

#include "platform/wait.h"

namespace tarvo::host {
namespace {

constexpr size_t LONGEST_LINE = 254;
constexpr unsigned POLL_MS = 10;
constexpr unsigned QUIET_MS = 100;

// A character that the console's editor drops without an echo.
constexpr char NOTHING[] = "\x01";

leaf_lock overheard_lock;
std::optional<std::string> overheard;

// The console holds one text at a time.
outcome type(const std::string &text, u64 patience_ns)
{
    const u64 deadline = clock_ns() + patience_ns;
    outcome result;
    while ((result = write_proc_file(text)).error == CONSOLE_BUSY && clock_ns() < deadline)
        msleep(POLL_MS);
    return result;
}

}  // namespace

void route_kernel_log(log_sink sink)
{
    set_log_sink([sink = std::move(sink)](int level, std::string_view line) {
        sink(level, line);
        std::lock_guard guard(overheard_lock);
        if (overheard)
            overheard->append(line).append("\n");
    });
}

log_listener::log_listener()
{
    std::lock_guard guard(overheard_lock);
    overheard.emplace();
}

log_listener::~log_listener()
{
    std::lock_guard guard(overheard_lock);
    overheard.reset();
}

std::string log_listener::heard() const
{
    std::lock_guard guard(overheard_lock);
    return overheard.value_or("");
}

// Only a time stamp may stand before it: the console also echoes whatever is typed.
bool announces_lockup(std::string_view line)
{
    if (line.starts_with('[') && line.find("] ") != line.npos)
        line.remove_prefix(line.find("] ") + 2);
    return line.starts_with("LOCKUP: code=");
}

// The console has no prompt. But it takes the next text only when the last has run, so its taking one that means
// nothing tells that the command has ended.
outcome run_console_line(const std::string &line, std::string &answer, u64 patience_ns)
{
    if (line.size() > LONGEST_LINE)
        return {"a console line has at most " + std::to_string(LONGEST_LINE) + " characters"};
    if (outcome ready = type(NOTHING, patience_ns); !ready)
        return ready;

    const log_listener listener;
    outcome result = type(line + "\n", patience_ns);
    if (result && (result = type(NOTHING, patience_ns)).error == CONSOLE_BUSY)
        result = {"the console command has not ended yet"};

    const u64 deadline = clock_ns() + patience_ns;
    answer = listener.heard();
    for (size_t before = SIZE_MAX; result && answer.size() != before && clock_ns() < deadline;) {
        before = answer.size();
        msleep(QUIET_MS);
        answer = listener.heard();
    }

    if (const size_t echo = answer.find(line + "\n"); echo != answer.npos)
        answer.erase(0, echo + line.size() + 1);
    return result;
}

}  // namespace tarvo::host
