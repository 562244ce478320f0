/*
 * Builds the simulated machine, boots the kernel on it and watches its log on behalf of a test.
 * Log lines arrive in on_log_line(), which stores them, remembers the first failed assertion and
 * reacts to a lock-up; the destructor turns what was gathered into test failures. Cutting the
 * power and stopping the kernel are separate steps: cut_power() only halts the hardware and wakes
 * waiters, while restart(), run_until_power_cut() and the destructor also crash the kernel. The
 * free functions at the end poll, make test data and compare results with a readable reason.
 */
#include "tests/support/rig.h"

#include <csignal>
#include <cstring>
#include <malloc.h>
#include <mutex>
#include <utility>

#include "host/console.h"

namespace tarvo::test {
namespace {

constexpr size_t LOG_TAIL_LINES = 60;
constexpr u64 LOCKUP_REPORT_NS = 50 * NS_PER_MS;
constexpr u64 CONSOLE_LIMIT_NS = 300 * NS_PER_SECOND;  // several silent disks, one after the other

// The disks keep what a loss of power would bring back until the next flush. To return that memory to the system and
// get it again takes most of a run's time.
[[maybe_unused]] const bool keeps_memory = mallopt(M_TRIM_THRESHOLD, 512 * MiB) && mallopt(M_MMAP_THRESHOLD, 32 * MiB);

// For the last words of a run that aborts.
const std::string *running_log;
std::string running_repeat;

// Walks back from the end, counting newlines. The log's last character is the first of them, so
// stopping in front of the 61st leaves 60 whole lines. A shorter log is shown in full.
std::string tail_of(const std::string &log)
{
    size_t start = log.size();
    for (size_t lines = 0; start > 0 && (log[start - 1] != '\n' || lines++ < LOG_TAIL_LINES);)
        start--;
    return "---- the end of the kernel log\n" + log.substr(start) + "---- to repeat: " + running_repeat + "\n";
}

// Reads the log without taking log_lock_, because on_log_line() calls abort() while holding it.
// The default action is restored first, so that the raise at the end really ends the process.
void show_log_and_die(int number)
{
    signal(number, SIG_DFL);
    if (running_log)
        fputs(tail_of(*running_log).c_str(), stderr);
    raise(number);
}

// Needs a running test, since gtest has no current test outside one.
int failures_so_far()
{
    return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
}

// One test may build several rigs, so each compares against the count at its own start.
int failures_before_rig;

}  // namespace

rig::rig(rig_options options)
    : options_(std::move(options)), scheduler_(options_.mode, options_.seed), server_(options_.server)
{
    running_log = &log_;
    running_repeat = command_to_repeat(options_.seed);
    failures_before_rig = failures_so_far();
    signal(SIGABRT, show_log_and_die);
    if (!options_.idles)
        no_idle_time_.emplace();
    // The log is routed before the boot in restart(), so that its lines are caught too.
    host::route_kernel_log([this](int, std::string_view line) { on_log_line(line); });

    for (unsigned bay = 0; bay < options_.disks; bay++)
        plug(bay, new_disk());
    restart(options_.load);
}

rig::~rig()
{
    // Hooks capture the test's variables, which may be gone by now.
    for (machine::disk &it : disks_)
        it.on_command(nullptr);
    set_failure_hook(nullptr);

    // unload() turns a non-empty answer into a failure of its own, so it is left out once the test
    // has failed, an exception is passing, or the machine is off or locked up.
    const bool failed_already = failures_so_far() > failures_before_rig || std::uncaught_exceptions();
    if (module_loaded() && powered_ && !locked_up_ && !failed_already)
        unload();
    // With powered_ false, on_log_line() merely stores lines, so what the teardown logs isn't
    // taken for an assertion or a lock-up.
    cut_power();
    stop_kernel();
    set_log_sink(nullptr);

    for (const std::string &fault : take_kernel_faults())
        ADD_FAILURE() << "kernel fault: " << fault;
    EXPECT_EQ(first_assertion_, "");
    // Counted again, so that faults and assertions reported just above bring the log as well.
    if (failures_so_far() > failures_before_rig || std::uncaught_exceptions())
        fputs(tail_of(log_).c_str(), stdout);
    running_log = nullptr;
}

machine::disk &rig::new_disk()
{
    return new_disk(options_.data_blocks, options_.traits);
}

machine::disk &rig::new_disk(u64 data_blocks, machine::disk_traits traits)
{
    // The first disk gets SERIAL1000 and the fifth SERIAL1004. A deque keeps references to its
    // elements valid as more are added, which callers of new_disk() rely on.
    const std::string serial_number = "SERIAL" + std::to_string(1000 + disks_.size());
    return disks_.emplace_back(machine::disk_image::in_memory(data_blocks + RESERVED_BLOCKS, serial_number), traits);
}

void rig::load(const module_parameters &parameters)
{
    EXPECT_EQ(load_module_under_test(parameters), "");
}

void rig::unload()
{
    EXPECT_EQ(unload_module(), "");
}

void rig::reload()
{
    unload();
    load();
}

void rig::cut_power()
{
    server_.lose_power();
    // Set before the wake-up, or a waiter could look, see the power still on and sleep again.
    powered_ = false;
    wake_up(&power_watchers_);
}

// The worker refers to locals of this function, so it must be joined or killed before the return.
// If `work` finishes and the power is cut as well, the answer is still true.
bool rig::run_until_power_cut(const std::function<void()> &work)
{
    std::atomic<bool> done{false};
    thread worker("until the power is cut", [&] {
        try {
            work();
        } catch (const std::exception &problem) {
            if (powered_)
                ADD_FAILURE() << "exception: " << problem.what();
        }
        done = true;
        wake_up(&power_watchers_);
    });
    wait_event(power_watchers_, [&] { return done || !powered_; });
    if (done)
        worker.join();  // meanwhile the power may still be cut
    if (powered_)
        return false;
    stop_kernel();
    return true;
}

// The exchange lets this be called again without a second crash: restart() and the destructor both
// call it after run_until_power_cut() may have done so.
void rig::stop_kernel()
{
    if (std::exchange(kernel_running_, false))
        kernel_crash();
}

void rig::restart(bool load_module)
{
    cut_power();
    stop_kernel();

    server_.power_on();
    powered_ = true;
    locked_up_ = false;
    kernel_start();
    kernel_running_ = true;
    if (load_module)
        load();
}

void rig::on_log_line(std::string_view line)
{
    // Reading the clock moves it in a simulated run, which must not depend on whether its log is shown.
    const double now = double(clock_ns()) / NS_PER_SECOND;
    static const bool show = getenv("TARVO_LOG");
    if (show)
        fprintf(stderr, "%9.4f %.*s\n", now, int(line.size()), line.data());

    std::lock_guard guard(log_lock_);
    log_.append(line).append("\n");
    if (!powered_)
        return;
    if (first_assertion_.empty() && !assertions_allowed_ && line.find("DEBUG ASSERT:") != line.npos)
        first_assertion_ = line;

    // Nothing answers after a lock-up, so the test can't go on to fail in an orderly way.
    if (!host::announces_lockup(line) || locked_up_.exchange(true) || lockup_expected_)
        return;
    if (!is_simulated())
        abort();
    // Leaves 50 ms of simulated time for the rest of the report to reach the log.
    set_simulated_time_limit(LOCKUP_REPORT_NS);
}

std::string rig::log() const
{
    std::lock_guard guard(log_lock_);
    return log_.substr(log_start_);
}

bool rig::logged(std::string_view text) const
{
    std::lock_guard guard(log_lock_);
    return log_.find(text, log_start_) != log_.npos;
}

// Moves only the start that log() and logged() use; the tail shown after a failure still covers
// the older lines.
void rig::clear_log()
{
    std::lock_guard guard(log_lock_);
    log_start_ = log_.size();
}

bool rig::wait_for_log(std::string_view text, double seconds)
{
    return eventually([&] { return logged(text); }, seconds);
}

std::string rig::console(const std::string &line)
{
    std::string answer;
    EXPECT_TRUE(ok(host::run_console_line(line, answer, CONSOLE_LIMIT_NS))) << line;
    return answer;
}

bool eventually(const std::function<bool()> &condition, double seconds)
{
    constexpr u64 LONGEST_PAUSE_NS = 250 * NS_PER_MS;
    const u64 deadline = clock_ns() + u64(seconds * NS_PER_SECOND);
    // Pauses grow by half, 1 ms, 1.5 ms, 2.25 ms and so on up to 250 ms. The condition is tested
    // before the deadline, so it gets a last look after the final pause.
    for (u64 pause = NS_PER_MS; !condition(); pause = std::min(pause * 3 / 2, LONGEST_PAUSE_NS)) {
        if (clock_ns() >= deadline)
            return false;
        sleep_ns(pause);
    }
    return true;
}

// Checking each of these stores would take most of some tests' time.
__attribute__((no_sanitize("address", "undefined", "thread"))) bytes random_blocks(u64 count, u64 seed)
{
    bytes data(count * machine::SECTOR_BYTES);
    u64 *words = reinterpret_cast<u64 *>(data.data());
    // Multiplying by an odd number maps different seeds to different starting states.
    u64 state = (seed + 1) * 0xD1B54A32D192ED03;
    for (size_t i = 0, end = data.size() / sizeof(u64); i < end; i++) {
        state = state * 6364136223846793005 + 1442695040888963407;
        // The low bits of such a generator repeat quickly, so higher bits are mixed into them.
        words[i] = state ^ state >> 29;
    }
    return data;
}

// Each search starts where the previous text was found, not behind it, so one occurrence satisfies
// two equal texts in a row.
testing::AssertionResult logged_in_order(const rig &r, std::initializer_list<std::string_view> texts)
{
    const std::string log = r.log();
    size_t at = 0;
    for (const std::string_view text : texts)
        if ((at = log.find(text, at)) == log.npos)
            return testing::AssertionFailure() << "missing or out of order: " << text;
    return testing::AssertionSuccess();
}

testing::AssertionResult ok(const host::outcome &outcome)
{
    return outcome ? testing::AssertionSuccess() : testing::AssertionFailure() << outcome.error;
}

testing::AssertionResult same_blocks(std::span<const u8> actual, std::span<const u8> expected)
{
    if (actual.size() != expected.size())
        return testing::AssertionFailure() << actual.size() << " bytes, not " << expected.size();
    // Empty spans may hold null pointers, which memcmp must not be given.
    if (actual.empty() || memcmp(actual.data(), expected.data(), actual.size()) == 0)
        return testing::AssertionSuccess();

    const size_t at = std::ranges::mismatch(actual, expected).in1 - actual.begin();
    return testing::AssertionFailure() << "byte " << at % machine::SECTOR_BYTES << " of block "
                                       << at / machine::SECTOR_BYTES << " is " << int(actual[at]) << ", not "
                                       << int(expected[at]);
}

testing::AssertionResult volume_holds(unsigned unit, u64 block, std::span<const u8> expected)
{
    bytes actual(expected.size());
    const host::outcome read = host::read_blocks(unit, block, actual);
    // same_blocks() counts from the start of the read, so the message names the block it started
    // at.
    return read ? same_blocks(actual, expected) << ", counted from block " << block : ok(read);
}

}  // namespace tarvo::test
