#include "platform/log.h"

#include <backtrace.h>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <mutex>
#include <utility>

#include "platform/internal.h"

namespace tarvo {
namespace {

constexpr int LEVEL_FAULT = 2;
constexpr int LEVEL_INFO = 6;
constexpr int DEEPEST_BACKTRACE = 24;

leaf_lock log_lock;
log_sink sink;
std::string open_line;
int open_line_level;
std::vector<std::string> faults;

std::mutex symbols_lock;
backtrace_state *symbols;

std::string format_text(const char *format, va_list arguments)
{
    char *text;
    if (vasprintf(&text, format, arguments) < 0)
        return format;
    std::string result(text);
    free(text);
    return result;
}

// Needs log_lock held.
void end_line()
{
    if (sink)
        sink(open_line_level, open_line);
    else
        fprintf(stderr, "%s\n", open_line.c_str());
    open_line.clear();
}

void log_text(int level, std::string_view text)
{
    std::lock_guard guard(log_lock);
    for (const char character : text) {
        if (open_line.empty())
            open_line_level = level;
        if (character == '\n')
            end_line();
        else
            open_line += character;
    }
}

std::string function_name(const char *symbol)
{
    char *demangled = symbol ? abi::__cxa_demangle(symbol, nullptr, nullptr, nullptr) : nullptr;
    std::string name = demangled ? demangled : symbol ? symbol : "?";
    free(demangled);
    for (const std::string_view noise : {"tarvo::", "(anonymous namespace)::"}) {
        for (size_t at; (at = name.find(noise)) != name.npos;)
            name.erase(at, noise.size());
    }
    return name.substr(0, name.find('(', 1));
}

int add_frame(void *data, uintptr_t, const char *file, int line, const char *function)
{
    auto &frames = *static_cast<std::vector<std::string> *>(data);
    if (file && !strstr(file, "/include/c++/"))
        frames.push_back("    " + function_name(function) + " at " + basename(file) + ":" + std::to_string(line) +
                         "\n");
    return frames.size() >= DEEPEST_BACKTRACE;
}

void ignore_error(void *, const char *, int) {}

}  // namespace

std::string symbolic_backtrace()
{
    std::lock_guard guard(symbols_lock);
    if (!symbols)
        symbols = backtrace_create_state(nullptr, 0, ignore_error, nullptr);

    std::vector<std::string> frames;
    backtrace_full(symbols, 1, add_frame, ignore_error, &frames);
    std::string text;
    for (const std::string &frame : frames)
        text += frame;
    return text;
}

void forget_symbols()
{
    std::lock_guard guard(symbols_lock);
    symbols = nullptr;
}

void printk(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string text = format_text(format, arguments);
    va_end(arguments);

    if (text.size() >= 3 && text[0] == '<' && text[1] >= '0' && text[1] <= '7' && text[2] == '>')
        log_text(text[1] - '0', std::string_view(text).substr(3));
    else
        log_text(LEVEL_INFO, text);
}

void vmk_LogNoLevel(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    log_text(LEVEL_INFO, format_text(format, arguments));
    va_end(arguments);
}

// A caller can cause these at will, so they are kept cheap: one line of offsets, for addr2line.
void vmk_LogBacktraceMessage(const char *message)
{
    void *frames[DEEPEST_BACKTRACE];
    const int depth = backtrace(frames, DEEPEST_BACKTRACE);

    std::string text = message;
    for (int i = 0; i < depth; i++) {
        Dl_info object;
        if (!dladdr(frames[i], &object) || !strstr(basename(object.dli_fname), "tarvo"))
            continue;
        char frame[128];
        snprintf(frame, sizeof(frame), " %s+%#tx", basename(object.dli_fname),
                 static_cast<char *>(frames[i]) - static_cast<char *>(object.dli_fbase));
        text += frame;
    }
    log_text(LEVEL_INFO, text + "\n");
}

void kernel_fault(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string report = format_text(format, arguments) + "\n" + symbolic_backtrace();
    va_end(arguments);

    log_text(LEVEL_FAULT, "kernel fault: " + report);
    std::lock_guard guard(log_lock);
    faults.push_back(report);
}

void panic(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string reason = format_text(format, arguments);
    va_end(arguments);

    const std::string state = current_context() ? describe_contexts() : symbolic_backtrace();
    fprintf(stderr, "%skernel panic: %s\n", state.c_str(), reason.c_str());
    abort();
}

void set_log_sink(log_sink new_sink)
{
    std::lock_guard guard(log_lock);
    if (!open_line.empty())
        end_line();
    sink = std::move(new_sink);
}

std::vector<std::string> take_kernel_faults()
{
    std::lock_guard guard(log_lock);
    return std::exchange(faults, {});
}

}  // namespace tarvo
