#include "bench/small_commands.h"

#include <random>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

#include "bench/load.h"
#include "firmware/base/limits.h"
#include "platform/kernel.h"

namespace tarvo::bench {
namespace {

constexpr unsigned COMMANDS = 100000;

struct scattered_load {
    const char *what;
    block_queue::direction direction;
    unsigned depth;
    calls_per_command calls;
    const char *speed_goal;
    const char *processor_goal = "";
    unsigned callers = 1;  // each keeps `depth` commands outstanding
};

void scattered_rows(const disk_list &disks, unsigned unit, unsigned data_disks, const scattered_load &load)
{
    std::mt19937_64 dice;
    const auto call = [&](u64 seed) {
        const auto anywhere = [&, dice = std::mt19937_64(seed)](u64) mutable {
            return dice() % (data_disks * DISK_BYTES / SMALL_BYTES) * (SMALL_BYTES / BLOCK_BYTES);
        };
        stream(unit, load.direction, SMALL_BYTES, COMMANDS / load.callers, anywhere, load.depth);
    };
    const cost ours = measure([&] {
        std::vector<thread> others;
        for (unsigned other = 1; other < load.callers; other++)
            others.emplace_back("caller", [&call, seed = dice()] { call(seed); });
        call(dice());
    });
    const cost plain = measure([&] { plain_scattered(disks, load.calls, DISK_BYTES, SMALL_BYTES, COMMANDS, dice); });

    print_row(load.what, COMMANDS / ours.seconds / 1000, "k/s", "one thread making the same calls",
              COMMANDS / plain.seconds / 1000, load.speed_goal);
    print_row("  processor time of each", ours.processor_seconds * 1e6 / COMMANDS, "us", "that thread's",
              plain.processor_seconds * 1e6 / COMMANDS, load.processor_goal);
}

void explain_goals()
{
    const cost calls = measure([] {
        for (unsigned i = 0; i < COMMANDS; i++)
            syscall(SYS_getppid);
    });
    printf("A call to the system costs %.2f us here. The goals for 4 KiB commands are from where one costs 0.6 us:\n"
           "the less it is, the more the controller's own work counts beside it.\n",
           calls.seconds * 1e6 / COMMANDS);
}

}  // namespace

void small_command_rows(const disk_list &disks)
{
    using enum block_queue::direction;

    unsigned unit = create(raid_level::raid0, {0, 1, 2, 3});
    scattered_rows(disks, unit, DISKS, {"RAID 0, 4 KiB reads, 32 at once", reading, DEPTH, {1, 0}, ">= 0.9", "<= 1.3"});
    scattered_rows(disks, unit, DISKS,
                   {"RAID 0, 4 KiB reads, 4 callers of 32", reading, DEPTH, {1, 0}, ">= 0.9", "<= 1.3", 4});
    scattered_rows(disks, unit, DISKS, {"RAID 0, 4 KiB reads, one at a time", reading, 1, {1, 0}, ">= 0.45"});
    host::delete_volume(unit);

    unit = create(raid_level::raid1, {0, 1});
    scattered_rows({disks[0], disks[1]}, unit, 1, {"RAID 1, 4 KiB writes, 32 at once", writing, DEPTH, {0, 2}, ">= 1"});
    host::delete_volume(unit);

    unit = create(raid_level::raid5, {0, 1, 2, 3});
    scattered_rows(disks, unit, DISKS - 1,
                   {"RAID 5, 4 KiB reads, 32 at once", reading, DEPTH, {1, 0}, ">= 0.9", "<= 1.3"});
    scattered_rows(disks, unit, DISKS - 1, {"RAID 5, 4 KiB writes, 32 at once", writing, DEPTH, {2, 2}, ""});
    host::delete_volume(unit);
    explain_goals();
}

}  // namespace tarvo::bench
