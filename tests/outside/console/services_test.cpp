// The services, and what the boards say of the sensors and cables that they don't have.
#include "tests/support/console_calls.h"
#include "tests/support/management_calls.h"

namespace tarvo::test {
namespace {

TEST(Sensors, NoBoardHasAnyNorACable)
{
    for (const auto kind : {machine::board::split_6_4, machine::board::eight_port, machine::board::lone_ahci6}) {
        rig r({.disks = 0, .server = {.kind = kind}});
        const subsystem_reply reply = sense_subsystem();
        // Joined by "or", the three readings give 0 only if each of them is 0. The power reading
        // is different: there, all bits set stand for no value.
        EXPECT_EQ(reply.board_temperature | reply.cache_module_temperature | reply.capacitor_temperature, 0);
        EXPECT_EQ(reply.total_power, 0xFFFFFFFF);
        EXPECT_EQ(reply.external_connectors | reply.cable[0].state, 0u);
        EXPECT_TRUE(answers(r, "sensor show_info all", "Sensor Count:0\n"));
        EXPECT_TRUE(answers(r, "sensor show_info 0", "Not a valid index"));
        EXPECT_TRUE(answers(r, "show temperature 0", "Not a valid index"));
        // Only the absence of the word is checked here, so a reply without any row passes.
        EXPECT_EQ(r.console("show sensor").find("Unsupported"), std::string::npos) << "a table has a row";
        EXPECT_TRUE(answers(r, "mancab dump_data", "Cable install map : 0x0 "));
        EXPECT_TRUE(answers(r, "mancab dump_data conn=0", "invalid conn given (0)"));
        EXPECT_TRUE(answers(r, "mancab reg_read addr=4", "   0\n"));
    }
}

TEST(Services, AreStartedStoppedAndDisabledFromTheConsole)
{
    rig r({.disks = 0});
    EXPECT_TRUE(answers(r, "services show",
                        "0) OCSD -- Stopped \n1) Sensor Monitoring -- Running \n2) Monitoring Table -- Stopped \n"));
    EXPECT_TRUE(answers(r, "services start 0", "You can't start the OCSD service"));
    EXPECT_TRUE(answers(r, "services start 3", "unsupported service index 3"));
    // 0x100000001 cut to 32 bits is 1, a service that exists. The complaint has to repeat the
    // number in full, which shows that it wasn't cut before the check.
    for (const std::string command : {"restart", "stop", "enable", "disable", "status"})
        EXPECT_TRUE(answers(r, "services " + command + " 0x100000001", "Unsupported service index 0x100000001"));

    // Starts the table in 20 seconds, with a row every 3. Nothing may be logged after 18 seconds,
    // and by 28 the rows due at about 20, 23 and 26 have come.
    r.console("services start 2 20 3");
    r.clear_log();
    msleep(18'000);
    // Each row of the table has commas in it, so a single comma in the log would mean that it
    // began too early.
    EXPECT_FALSE(r.logged(","));
    msleep(10'000);
    // The background task may be a second late for a row.
    const auto rows = rows_of<1>(r.log(), ",%lu,");
    ASSERT_EQ(rows.size(), 3u);
    EXPECT_EQ(rows[0][0], 0u);
    // The distance may be 3 to 4 seconds, which allows for the second that a row may be late.
    for (const size_t row : {1, 2})
        EXPECT_NEAR(double(rows[row][0] - rows[row - 1][0]), 3.5, 0.5);
    EXPECT_TRUE(answers(r, "services stop 2", "Stopping Monitoring Table"));

    // A stop also calls off a start that is still to come.
    r.console("services start 2 20");
    r.console("services stop 2");
    r.clear_log();
    // Twice the delay of 20 seconds, so a start that had not been called off would have shown by
    // now.
    msleep(40'000);
    EXPECT_FALSE(r.logged("Starting Monitoring Table"));

    // The restart proves that the disabling is stored. A start by hand is then skipped as well,
    // until the service is enabled and the controller restarted once more.
    r.console("services disable 1");
    r.restart();
    EXPECT_TRUE(answers(r, "services show", "1) Sensor Monitoring -- Stopped (NVRAM Disable)"));
    EXPECT_TRUE(answers(r, "services start 1", "Skipping start of service 1"));
    EXPECT_TRUE(r.wait_for_log("Service Sensor Monitoring needs to be turned back on", 140));
    r.console("services enable 1");
    r.restart();
    EXPECT_TRUE(answers(r, "services status 1", "Sensor Monitoring is Running"));
}

TEST(Services, DontHoldUpAnUnload)
{
    rig r({.disks = 0});
    const auto time_to_unload = [&] {
        const u64 before = clock_ns();
        r.unload();
        return clock_ns() - before;
    };
    // Measured with the services as they are after a start, so that the limit below doesn't depend
    // on how long an unload takes on its own.
    const u64 plain_ns = time_to_unload();

    // The measurement has unloaded the driver, so it has to be loaded again before the console can
    // be used.
    r.load();
    r.console("services stop 1");
    // This start is due only in an hour. An unload that waited for it would be far beyond the one
    // extra second allowed.
    r.console("services start 2 3600");
    EXPECT_LT(time_to_unload(), plain_ns + 1'000'000'000);
}

}  // namespace
}  // namespace tarvo::test
