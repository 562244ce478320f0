// A machine with small disks in memory, the kernel on it and the module loaded: what most tests start from.
//
// Commands go through host/transport.h, host/block_queue.h and host/management.h; disks are told to misbehave through
// machine/sata_device.h and machine/disk.h; tarvo::thread runs things side by side; msleep and sleep_ns let time pass.
// A kernel fault, a failed debug assertion, a lock-up or a leak at the unload fails the test, and a failed test shows
// the end of the kernel log. TARVO_LOG=1 shows all of it as it comes.
#pragma once
#include <atomic>
#include <deque>
#include <gtest/gtest.h>
#include <optional>

#include "host/transport.h"
#include "machine/disk.h"
#include "machine/server.h"
#include "platform/wait.h"
#include "tests/support/seeds.h"

namespace tarvo::test {

using host::bytes;

// The controller keeps the last 65,536 blocks of a disk for itself.
constexpr u64 RESERVED_BLOCKS = 65536;

struct rig_options {
    unsigned disks = 4;       // in the first bays
    u64 data_blocks = 16384;  // of each, beside the reserved ones
    u64 seed = 0;
    scheduler_mode mode = default_mode();
    bool idles = false;  // real time also passes while every context sleeps
    machine::server_options server;
    machine::disk_traits traits{.volatile_write_cache = true};
    bool load = true;
};

class rig {
public:
    explicit rig(rig_options options = {});
    ~rig();

    // ---- Disks. They keep their number wherever they are plugged; disk n starts in bay n.

    machine::disk &disk(unsigned number) { return disks_.at(number); }
    machine::disk &new_disk();

    // Among the first blocks of any of them, wherever that is.
    bool has_unreadable_block(u64 blocks) const
    {
        return std::ranges::any_of(disks_, [=](const machine::disk &disk) { return disk.is_damaged(0, blocks); });
    }
    machine::disk &new_disk(u64 data_blocks, machine::disk_traits traits = {.volatile_write_cache = true});

    // Both return at once. The controller notices the change in its own time.
    void pull(unsigned bay) { server_.pull(bay); }
    void plug(unsigned bay, machine::sata_device &device) { server_.plug(bay, device); }

    machine::server &server() { return server_; }

    // ---- The module.

    void load(const module_parameters &parameters = {});
    void unload();
    void reload();

    // ---- Power.

    // From any thread, or from a disk's hook. The hardware stands still; restart() comes next.
    void cut_power();

    // Runs `work` in a thread of its own. True when the power was cut meanwhile, and then the thread, with all that
    // it started, has been killed where it stood: see tarvo::thread.
    bool run_until_power_cut(const std::function<void()> &work);

    // Cuts the power if it is still on, and boots again. For the test's own thread.
    void restart(bool load_module = true);

    // ---- The log and the console.

    std::string log() const;
    bool logged(std::string_view text) const;
    void clear_log();
    bool wait_for_log(std::string_view text, double seconds = 60);
    std::string console(const std::string &line);

    // For tests that cause these on purpose. After a lock-up the machine is torn down without an unload.
    void expect_lockup() { lockup_expected_ = true; }
    void allow_debug_assertions() { assertions_allowed_ = true; }

private:
    void on_log_line(std::string_view line);
    void stop_kernel();

    const rig_options options_;
    scheduler scheduler_;
    std::optional<idle_time_skipped> no_idle_time_;
    std::deque<machine::disk> disks_;
    machine::server server_;

    mutable leaf_lock log_lock_;
    std::string log_;
    size_t log_start_ = 0;
    std::string first_assertion_;
    std::atomic<bool> lockup_expected_{false};
    std::atomic<bool> assertions_allowed_{false};
    std::atomic<bool> locked_up_{false};

    std::atomic<bool> powered_{true};
    bool kernel_running_ = false;
    wait_queue_head_t power_watchers_;
};

// For tests that use the buses or the box records themselves.
inline machine::server_options without_backplanes()
{
    machine::server_options options;
    options.backplanes.fill({.fitted = false});
    return options;
}

// Polls, and tells whether the condition came true in time.
[[nodiscard]] bool eventually(const std::function<bool()> &condition, double seconds = 120);

// Blocks that differ from each other, and from those of every other seed.
bytes random_blocks(u64 count, u64 seed);

// For EXPECT_TRUE: these say why not.
testing::AssertionResult ok(const host::outcome &outcome);
testing::AssertionResult logged_in_order(const rig &r, std::initializer_list<std::string_view> texts);
testing::AssertionResult same_blocks(std::span<const u8> actual, std::span<const u8> expected);
testing::AssertionResult volume_holds(unsigned unit, u64 block, std::span<const u8> expected);

// Each test program defines this for itself: one loads the shared object, the other has the module linked in.
std::string load_module_under_test(const module_parameters &parameters);

}  // namespace tarvo::test
