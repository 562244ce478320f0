// The firmware's start from load to its first command, and its stop.
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

TEST(StartUp, GoesThroughBothHalvesInOrderOnEveryBoard)
{
    using machine::board;
    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        for (const u64 seed : seeds(2)) {
            SCOPED_TRACE(int(kind));
            rig r({.disks = machine::bays_of(kind), .seed = seed, .server = {.kind = kind}, .load = false});
            const u64 start = clock_ns();
            r.load();

            EXPECT_LT(clock_ns() - start, 15 * NS_PER_SECOND);
            EXPECT_TRUE(logged_in_order(r, {"Storage Controller Firmware", "Firmware version          = 3.02",
                                            "Operating System: Linux", "PASSED: HAL API Initialization",
                                            "PASSED: Memory Initialization", "PASSED: Command I/O initialization",
                                            "Board is ", "PL Rev: ", "I2C Initialization", "XOR Verify: PASSED!",
                                            "PASSED: DMAXOR Initialization", "PASSED: Cache Controller Initialization",
                                            "Start Up Complete", "wait_for_vx_start: i= "}));

            r.unload();
            EXPECT_TRUE(logged_in_order(r, {"calling stop_background_ios", "cache flush succeeded", "Exiting thread",
                                            "free_os_resources: exiting"}));

            // A lone adapter has no I2C, and the firmware complains of that.
            for (const char *complaint : {"FAILED", "not accessible", "DBGBREAKPOINT"})
                EXPECT_TRUE(kind == board::lone_ahci6 || !r.logged(complaint)) << complaint;
        }
    }
}

// The unload can find each task anywhere in its first pass.
TEST(StartUp, StopsAgainAtOnceWhateverTheTasksAreDoing)
{
    for (const u64 seed : seeds(6)) {
        rig r({.disks = 2, .seed = seed});
        const u64 start = clock_ns();
        r.unload();
        EXPECT_LT(clock_ns() - start, 10 * NS_PER_SECOND);
    }
}

}  // namespace
}  // namespace tarvo::test
