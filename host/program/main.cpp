// The program: puts a machine together, loads the module, takes commands, and unloads it.
#include <cerrno>
#include <cstring>
#include <memory>
#include <optional>
#include <sstream>

#include "host/program/commands.h"
#include "host/program/terminal.h"
#include "platform/wait.h"

namespace tarvo::host {
namespace {

constexpr char USAGE[] =
    "usage: tarvo [--board 6-4|8|ahci6] [--disk FILE]... [--dir DIR] [--size SIZE] [--cache-module] [COMMAND]...\n"
    "The FILEs are drives 0, 1 and so on, for this start only. Without any, the machine in DIR (./disks) is used, as\n"
    "its last start has left it. In a folder that has no disks, four are made, of SIZE (1G) each.\n"
    "A COMMAND is quoted with its words, as in 'create 1 0 1'. The first that fails is the last. Without any, they\n"
    "come from standard input, and all are run, whether one fails or not.\n"
    "--cache-module fits 256M of backed memory for write-back. It lives in DIR and stays fitted.\n"
    "Board 6-4, the usual one, has ten bays on two adapters. Board 8 has eight, with each disk in a carrier. ahci6 is\n"
    "an adapter with six bays and nothing beside it: no LEDs, and no write-back.\n";
constexpr char LOCKED_UP[] = "the controller has locked up: only its console answers, and 'unload' resets the machine";
constexpr u64 POLL_TICKS = HZ / 10;

// After a signal a command has this long to end by itself. One that waits for an event never would.
constexpr unsigned POLLS_OF_GRACE = 2 * HZ / POLL_TICKS;

struct invocation {
    installation_options machine;
    std::vector<std::string> commands;
    bool wants_help = false;
};

void apply_option(installation_options &options, const std::string &name, const std::string &value)
{
    if (name == "--disk")
        options.disks.push_back(value);
    else if (name == "--dir")
        options.folder = value;
    else if (name == "--size")
        options.new_image_bytes = parse_size(value);
    else if (const auto board = machine::parse_board(value))
        options.board = *board;
    else
        throw user_error("unknown board '" + value + "': there are 6-4, 8 and ahci6");
}

invocation parse_arguments(std::span<char *const> arguments)
{
    invocation parsed;
    for (size_t i = 0; i < arguments.size(); i++) {
        const std::string word = arguments[i];
        if (word == "--help" || word == "-h")
            parsed.wants_help = true;
        else if (word == "--cache-module")
            parsed.machine.fit_cache_module = true;
        else if (!word.starts_with('-'))
            parsed.commands.push_back(word);
        else if (word != "--board" && word != "--disk" && word != "--dir" && word != "--size")
            throw user_error("unknown option " + word + "; try --help");
        else if (++i == arguments.size())
            throw user_error(word + " needs a value");
        else
            apply_option(parsed.machine, word, arguments[i]);
    }
    return parsed;
}

// Runs one command after the other.
struct command_thread {
    ~command_thread()
    {
        row = nullptr;
        complete(&given);
    }

    void serve()
    {
        for (wait_for_completion(&given); row; wait_for_completion(&given)) {
            try {
                result = {};
                row->run(*what);
            } catch (const std::exception &problem) {
                result = {problem.what()};
            }
            complete(&done);
        }
    }

    const command_row *row = nullptr;  // null: there are no more
    std::optional<call> what;
    outcome result;
    completion given, done;
    thread context{"commands", [this] { serve(); }};
};

// A command may never return, as after a lock-up. Then its thread is left behind, and the next ones get another.
class command_runner {
public:
    explicit command_runner(installation &machine) : machine_(machine) {}
    ~command_runner()
    {
        if (!stuck_.empty())
            machine_.reset();
    }

    outcome run(words arguments, std::string &answer)
    {
        try {
            const std::string name = arguments.take("COMMAND");
            const command_row &row = find_command(name);
            if (machine_.locked_up() && row.run == unload_command)
                return reset();
            if (machine_.locked_up() && !row.works_after_lockup)
                return {LOCKED_UP};
            return run_in_thread(row, std::move(arguments), answer);
        } catch (const user_error &problem) {
            return {problem.what()};
        }
    }

private:
    outcome reset()
    {
        machine_.reset();
        stuck_.clear();
        thread_.reset();
        return {};
    }

    // Null when the command has ended, else why it is left behind.
    const char *await(const command_row &row, completion &done) const
    {
        const bool must_end = row.run == load_command || row.run == unload_command;
        for (unsigned polls_since_signal = 0; !wait_for_completion_timeout(&done, POLL_TICKS);) {
            if (machine_.locked_up() && !row.works_after_lockup)
                return LOCKED_UP;
            if (!must_end && stop_requested() && ++polls_since_signal > POLLS_OF_GRACE)
                return INTERRUPTED;
        }
        return nullptr;
    }

    outcome run_in_thread(const command_row &row, words arguments, std::string &answer)
    {
        if (!thread_)
            thread_ = std::make_unique<command_thread>();
        thread_->row = &row;
        thread_->what.emplace(call{machine_, std::move(arguments)});
        complete(&thread_->given);

        if (const char *reason = await(row, thread_->done)) {
            stuck_.push_back(std::move(thread_));
            return {reason};
        }
        answer = std::move(thread_->what->answer);
        return thread_->result;
    }

    installation &machine_;
    std::unique_ptr<command_thread> thread_;
    std::vector<std::unique_ptr<command_thread>> stuck_;
};

bool run_and_report(installation &machine, command_runner &runner, const words &command)
{
    std::string answer;
    const outcome result = runner.run(command, answer);
    if (!answer.empty() && !answer.ends_with('\n'))
        answer += '\n';
    answer += machine.take_image_errors();
    answer += result ? "ok\n" : "error: " + result.error + "\n";

    const bool delivered = fwrite(answer.data(), 1, answer.size(), stdout) == answer.size() && fflush(stdout) == 0;
    if (!delivered && errno != EPIPE)
        print_above_line(std::string("error: the answer can't be written: ") + strerror(errno));
    return result && delivered;
}

// Whatever would follow is left out, as at the input's end.
bool ends_program(const std::string &line)
{
    std::istringstream words(line);
    std::string first, more;
    words >> first >> more;
    return more.empty() && (first == "exit" || first == "quit");
}

// A later command may count on an earlier one: a `write` on the volume that a `create` should have made.
bool run_arguments(installation &machine, command_runner &runner, const std::vector<std::string> &lines)
{
    return std::all_of(lines.begin(), std::ranges::find_if(lines, ends_program), [&](const std::string &line) {
        return !stop_requested() && run_and_report(machine, runner, words(line, &line != &lines.back()));
    });
}

bool run_input(installation &machine, command_runner &runner)
{
    bool all_well = true;
    for (std::optional<std::string> line; (line = read_command_line()) && !ends_program(*line);) {
        const words command(*line);
        if (!command.empty())
            all_well &= run_and_report(machine, runner, command);
    }
    return all_well && !stop_requested();
}

bool run_program(const invocation &wanted)
{
    if (wanted.wants_help)
        return printf("%s\n%s", USAGE, command_help().c_str()) > 0 && fflush(stdout) == 0;

    catch_stop_signals();
    installation machine(wanted.machine);
    command_runner runner(machine);
    std::string troubles, nothing;

    require(runner.run(words("load"), troubles));
    if (!troubles.empty())
        print_above_line(troubles.substr(0, troubles.size() - 1));
    const bool all_well =
        wanted.commands.empty() ? run_input(machine, runner) : run_arguments(machine, runner, wanted.commands);
    if (module_loaded())
        require(runner.run(words("unload"), nothing));
    return all_well && take_kernel_faults().empty();
}

}  // namespace
}  // namespace tarvo::host

int main(int argc, char **argv)
{
    try {
        tarvo::host::occupy_closed_streams();
        return tarvo::host::run_program(tarvo::host::parse_arguments({argv + 1, argv + argc})) ? 0 : 1;
    } catch (const std::exception &problem) {
        fprintf(stderr, "error: %s\n", problem.what());
        return 1;
    }
}
