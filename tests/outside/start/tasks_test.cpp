// The module's life as a whole: its tasks come and go in both modes, and a seed repeats a run.
#include <regex>

#include "host/management.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

TEST(Tasks, AllStartAndLeaveInBothModes)
{
    for (const scheduler_mode mode : {scheduler_mode::simulated, scheduler_mode::real}) {
        rig machine({.mode = mode});
        const std::string running = describe_contexts();
        for (const char *name :
             {"PAL_EVENT", "ERROR", "PARSE", "CMPLT", "FLUSH", "BKGND", "SERVICES", "IDLE", "HEARTBEAT", "DISPATCH"})
            EXPECT_TRUE(std::regex_search(running, std::regex(std::string(name) + " (waits|runs)"))) << name << running;

        machine.unload();
        for (std::string line = "Exiting thread... thread ID = 0x0"; line.back() <= '9'; line.back()++)
            EXPECT_TRUE(machine.logged(line)) << line;
    }
}

// The loader puts the module somewhere else each time, so addresses in it are no part of the run.
std::string log_of_run(u64 seed)
{
    rig machine({.seed = seed, .mode = scheduler_mode::simulated});
    const unsigned unit = host::create_volume({.level = host::raid_level::raid5, .drives = {0, 1, 2}});
    machine.pull(1);
    EXPECT_TRUE(ok(host::write_blocks(unit, 0, random_blocks(3000, seed))));
    machine.unload();
    return std::regex_replace(machine.log(), std::regex("0x[0-9a-f]{12}"), "ADDRESS") + std::to_string(clock_ns());
}

TEST(Tasks, TheSameSeedGivesTheSameRunLineForLine)
{
    const std::string first = log_of_run(5);
    EXPECT_NE(log_of_run(6), first);
    EXPECT_EQ(log_of_run(5), first);
}

}  // namespace
}  // namespace tarvo::test
