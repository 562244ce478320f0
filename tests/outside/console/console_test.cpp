// Lines typed into the proc file, before and after a lock-up.
#include <cstring>

#include "firmware/protocol/bmic/opcodes.h"
#include "host/dma_buffer.h"
#include "host/management.h"
#include "tests/support/console_calls.h"

namespace tarvo::test {
namespace {

TEST(Console, AnswersLines)
{
    const std::pair<std::string, std::string> dialogue[] = {
        {"help", "help              , show              , set               , test              \n"},
        {"SHOW, Version", "Firmware version          = 3.02"},
        {"!show version", "Firmware version          = 3.02"},
        {"show", " show xrram_pool : Show xrram pool\n"},
        {"show no such", "Unrecognized command such\nAvailable Commands:\n"},
        {"show no " + std::string(240, 'x'), "x\nAvailable Commands:\n"},
        {"hw board", "hw board Commands:\n start : "},
        {"nonsense", "Unknown CLI command, nonsense\n"},
        {"\"Two Words\" more", "Unknown CLI command, \"Two Words\"\n"},
        {"//x", "Unknown CLI command, //x\n"},
        {"show xrram_pool 2", "Total XRRAM pool:   58720256 bytes"},
        {"show lreq_pool", "Allocated: 23\nFree: 1030\n"},
        {"show preq_struct 8", "Cannot read"},
        {"mem_dump 8 16", "Cannot read"},

        {"calc 0x10 + 10h", "= 32(0x20)\n"},
        {"calc result * 1f", "= 992(0x3E0)\n"},
        {"calc d012 - u02", "= 10(0xA)\n"},
        {"calc 1 << 65", "= 2(0x2)\n"},
        {"calc 7 % 0", "Div-by-0\n"},
        {"calc 18446744073709551615 + 0", "= 18446744073709551615("},
        {"calc 18446744073709551616 + 0", "too large, treating as 0"},
        {"calc 0x10000000000000000 + 0", "too large, treating as 0"},
        {"calc 12z + 0", "invalid numeric value '12z'"},
        {"calc stripe_lock_structures + rand%1", "= 2154("},
        {"calc 1 +", "Usage:"},

        // A backspace; the line before, recalled and added to; more words than there is room for.
        {"calc 6 * 8\b7", "= 42("},
        {"\x1b[A0", "= 420("},
        {"calc 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1", "Usage:"},
    };

    rig r({.disks = 1});
    for (const auto &[line, part] : dialogue)
        EXPECT_TRUE(answers(r, line, part));
    EXPECT_EQ(r.console("// calc 1 + 1"), "");
}

TEST(Console, TheAnswerOfACommandThatIsSilentForLongIsWaitedFor)
{
    rig r({.disks = 1});
    const std::string prompt_answer = r.console("test has_ris 0");
    ASSERT_NE(prompt_answer, "");

    r.disk(0).answer_late(3 * NS_PER_SECOND);
    const u64 start = clock_ns();
    EXPECT_TRUE(answers(r, "test has_ris 0", prompt_answer));
    EXPECT_GT(clock_ns() - start, 3 * NS_PER_SECOND);
    r.disk(0).answer_late(0);
}

TEST(Console, JoinsAndSplitsTextsAtLineEnds)
{
    rig r({.disks = 1});
    const auto type = [](const std::string &text) {
        return eventually([&] { return bool(host::write_proc_file(text)); });
    };

    ASSERT_TRUE(type("calc 1 + 2\r\ncalc 3 "));
    ASSERT_TRUE(type("+ 4\n"));
    EXPECT_TRUE(r.wait_for_log("= 7(0x7)"));
    EXPECT_TRUE(r.logged("= 3(0x3)"));

    ASSERT_TRUE(type("calc 1 + " + std::string(200, '0')));
    ASSERT_TRUE(type(std::string(45, '0').append("89 beyond the longest line\n")));
    EXPECT_TRUE(r.wait_for_log("= 9(0x9)"));
}

TEST(Console, ShowsSearchesAndFollowsMemory)
{
    struct node {
        char text[24];
        node *next;
    };

    rig r({.disks = 1});
    const host::dma_buffer memory(4096);
    memset(memory.data(), 0, memory.size());
    auto *nodes = reinterpret_cast<node *>(memory.data());
    nodes[0] = {"The first Needle\x01ok", &nodes[1]};
    nodes[1] = {"second", &nodes[0]};

    EXPECT_TRUE(answers(r, "host_mem_dump " + hex(nodes) + " 19",
                        " 0x0000: 54 68 65 20 66 69 72 73 74 20 4E 65 65 64 6C 65  The first Needle\n"
                        " 0x0010: 01 6F 6B                                         .ok\n"));
    EXPECT_TRUE(answers(r, "host_mem_dump_dw " + hex(nodes) + " 8", " 0x0000: 20656854 73726966 \n"));
    EXPECT_TRUE(answers(r, "host_mem_dump " + hex(nodes) + " 64 grep=\"T NEED\"", " 0x0008: 74 20 4E 65 65 64 "));
    EXPECT_TRUE(answers(r, "mem_dump " + hex(nodes) + " 6 24", "second\n   END OF LIST (maybe)\n"));
}

TEST(Console, ADumpMakesWayForACommandThatPausesTheBackgroundTask)
{
    rig r({.disks = 1});
    const host::dma_buffer memory(4 * MiB);
    memset(memory.data(), 'x', memory.size());

    ASSERT_TRUE(host::write_proc_file("mem_dump " + hex(memory.data()) + " 0x400000\n"));
    ASSERT_TRUE(r.wait_for_log("xxxxxxxxxxxxxxxx\n"));
    ASSERT_TRUE(ok(host::ciss({}, {{CISS_BMIC_WRITE, 0, 0, 0, 0, 1, BMIC_BKGND_DISABLE}})));
    EXPECT_TRUE(r.logged("Stopped, because other work waits"));
}

TEST(Console, ADumpInTheHeartbeatTaskDoesNotHoldUpTheHost)
{
    constexpr char LAST_ROW[] = "here is its end.";
    rig r({.disks = 1});
    const host::dma_buffer memory(256 * KiB);
    memset(memory.data(), 'x', memory.size());
    memcpy(memory.data() + memory.size() - strlen(LAST_ROW), LAST_ROW, strlen(LAST_ROW));

    ASSERT_TRUE(host::write_proc_file("!mem_dump " + hex(memory.data()) + " 0x40000\n"));
    while (!r.logged("xxxxxxxxxxxxxxxx\n"))
        msleep(1);
    EXPECT_FALSE(host::bmic_read(BMIC_SENSE_CTLR_PARAMS, 512).data.empty());
    EXPECT_FALSE(r.logged(LAST_ROW));
    EXPECT_TRUE(r.wait_for_log(LAST_ROW));
}

TEST(Console, ShowsThePoolsWhileRequestsComeAndGo)
{
    rig r({.disks = 3, .data_blocks = 2048});
    const unsigned unit =
        host::create_volume({.level = host::raid_level::raid5, .drives = {0, 1, 2}, .strip_blocks = 16});
    ASSERT_TRUE(ok(host::rescan()));
    r.disk(0).answer_late(20 * NS_PER_MS);

    std::atomic<bool> done{false};
    thread traffic("traffic", [&] {
        for (u64 round = 0; !done; round++)
            ASSERT_TRUE(ok(host::write_blocks(unit, round % 100, random_blocks(40, round))));
    });
    EXPECT_TRUE(answers(r, "show lreq_pool", "(Host)"));
    EXPECT_TRUE(answers(r, "show preq_pool", "D000  2A "));
    EXPECT_TRUE(answers(r, "show xrram_pool 2", "Total XRRAM pool:"));
    EXPECT_TRUE(answers(r, "test lreq_sgl 2", "Logicals Qualified"));
    done = true;
    EXPECT_FALSE(r.logged("***XRRAM"));
}

// From inside a command, and from a timer.
TEST(Console, StillAnswersAfterALockUpAndTheMachineCanBeRestarted)
{
    const std::pair<const char *, std::string> causes[] = {{"test lockup", "cli_test_lockup"},
                                                           {"test lockup int", "heartbeat_timer_timeout"}};
    rig r({.disks = 2});
    r.expect_lockup();
    for (const auto &[line, function] : causes) {
        r.clear_log();
        r.console(line);
        ASSERT_TRUE(r.wait_for_log("Waiting for CLI input...", 5));
        EXPECT_TRUE(r.logged("LOCKUP: function=" + function));
        EXPECT_TRUE(r.logged("code=0xEF=LU_CLI_FORCED_LOCKUP"));

        EXPECT_TRUE(answers(r, "calc lockup_code + 0", "= 239(0xEF)\n"));
        EXPECT_TRUE(answers(r, "show preq_pool", "Allocated: "));
        EXPECT_TRUE(answers(r, "test raid_offload unit=0 1", "disallowed in lock-up"));
        EXPECT_TRUE(answers(r, "phy check_errors", "disallowed in lock-up"));

        r.restart();
        EXPECT_TRUE(answers(r, "calc lockup_code + 0", "= 0(0x0)\n"));
    }
}

// The contexts that the lock-up stops may hold requests, buffers and locks of their own.
TEST(Console, ShowsThePoolsAfterALockUpInTheMiddleOfWrites)
{
    for (const u64 seed : seeds(4)) {
        rig r({.disks = 3, .data_blocks = 2048, .seed = seed});
        r.expect_lockup();
        const unsigned unit =
            host::create_volume({.level = host::raid_level::raid5, .drives = {0, 1, 2}, .strip_blocks = 16});
        r.disk(0).answer_late(20 * NS_PER_MS);

        EXPECT_TRUE(r.run_until_power_cut([&] {
            const thread traffic("traffic", [&] {
                const bytes data = random_blocks(200, seed);
                while (host::write_blocks(unit, 7, data)) {
                }
            });
            r.console("test lockup int");
            EXPECT_TRUE(r.wait_for_log("Waiting for CLI input...", 5));
            EXPECT_TRUE(answers(r, "show lreq_pool", "(Host)"));
            EXPECT_TRUE(answers(r, "show xrram_pool 2", "Total XRRAM pool:"));
            EXPECT_TRUE(answers(r, "show mem_info", "PREQS"));
            r.cut_power();
        }));
        r.restart();
        EXPECT_TRUE(ok(host::write_blocks(unit, 0, random_blocks(1, seed))));
    }
}

}  // namespace
}  // namespace tarvo::test
