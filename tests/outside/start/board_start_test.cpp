// What a start learns of the board, and the settings that the board keeps from one start to the next.
#include <numeric>

#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/nvram/nvram_layout.h"
#include "host/management.h"
#include "tests/support/rig.h"
#include "tests/support/scratch_folder.h"

namespace tarvo::test {
namespace {

using machine::BOOTSTRAP_NVRAM;
using machine::LOCAL_NVRAM;

testing::AssertionResult has(const std::string &text, std::string_view wanted)
{
    if (text.find(wanted) != text.npos)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "no \"" << wanted << "\" in:\n" << text;
}

machine::companion &board_of(rig &r)
{
    return *r.server().controller_function();
}

// Every byte is summed here without the firmware's help.
bool checksums_hold(const bytes &device)
{
    const auto sum = [&](size_t end) { return std::accumulate(&device[6], &device[end], 0) % 256; };
    return sum(256) == 0 && sum(4096) == 0;
}

TEST(BoardStart, EachBoardIsKnownByItsPciIds)
{
    const struct {
        machine::board kind;
        const char *architecture;
        std::string product;
        std::vector<const char *> facts;
    } boards[] = {
        {machine::board::split_6_4,
         "6-4 Split",
         "T48ax          ",
         {"Subsystem ID:     0x3381F1A7", "Phys: 10\n", "Connectors: 4 internal (I2C QV), 0 external",
          "1: name=P2I l_phy_map=0x000000F0 p_phy_map=0x000000F0", "3: name=P4I l_phy_map=0x00000200"}},
        {machine::board::eight_port,
         "8-0 Split",
         "T48ax          ",
         {"Subsystem ID:     0x3381F1A7", "Phys: 8\n", "Connectors: 2 internal", "0: name=P1I l_phy_map=0x0000000F"}},
        {machine::board::lone_ahci6,
         "6 Single",
         "T48ax-6*       ",
         {"Subsystem ID:     0x009CF1A8", "Phys: 10\n", "Connectors: 4 internal"}},
    };
    for (const auto &board : boards) {
        SCOPED_TRACE(board.architecture);
        rig r({.disks = 1, .server = {.kind = board.kind}});
        EXPECT_TRUE(r.logged(std::string("Board mode is: ") + board.architecture));
        EXPECT_TRUE(r.logged("I2C using Drune KZT"));

        const std::string description = r.console("hw board info");
        for (const char *fact : board.facts)
            EXPECT_TRUE(has(description, fact));

        const host::reply inquiry = host::ciss(host::CONTROLLER_LUN, {{SCSI_INQUIRY, 0, 0, 0, 36, 0}, 36});
        ASSERT_TRUE(ok(inquiry));
        EXPECT_EQ(std::string(&inquiry.data[16], &inquiry.data[31]), board.product);
    }
}

TEST(BoardStart, NoInterruptOfTheI2cEngineIsMissed)
{
    for (u64 seed : seeds(6)) {
        rig r({.disks = 0, .seed = seed, .load = false});
        if (seed % 2)
            set_failure_hook([](std::string_view call) { return call == "pci_enable_msix"; });
        r.load();

        EXPECT_TRUE(r.logged("9 total i2c devices were discovered"));
        EXPECT_TRUE(r.logged("PASSED: I2C Initialization"));
        EXPECT_TRUE(r.logged("lanes=4 rate=5.0 GT/s (2000 MB/sec)"));
        EXPECT_FALSE(r.logged("timed out"));
        EXPECT_FALSE(r.logged("Enter i2c_reset_engine"));
        EXPECT_EQ(board_of(r).pages_written(LOCAL_NVRAM), 0u);
    }
}

TEST(BoardStart, GoesOnWithoutNvramsThatAnswerAndForgetsNoSetting)
{
    const std::string boot_id(32, '7');
    rig r({.disks = 1});
    r.console("local_nvram pri_boot_vol_id " + boot_id);
    r.unload();
    board_of(r).misbehave(LOCAL_NVRAM, {.ignores = machine::i2c_fault::ALWAYS});
    board_of(r).misbehave(BOOTSTRAP_NVRAM, {.ignores = machine::i2c_fault::ALWAYS});
    r.load();
    EXPECT_TRUE(r.logged("I2C_Init: Bootstrap NVRAM not accessible!!!"));
    EXPECT_TRUE(r.logged("I2C_Init: Local NVRAM not accessible!!!"));
    EXPECT_TRUE(ok(host::ciss(host::CONTROLLER_LUN, {{SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}})));

    // The image that was begun without them is written as soon as the device takes it, with what was set meanwhile.
    host::create_volume({.drives = {0}});
    r.console("local_nvram set_tdp_level 5");
    board_of(r).misbehave(LOCAL_NVRAM, {});
    msleep(200'000);
    const bytes device = board_of(r).contents(LOCAL_NVRAM);
    EXPECT_TRUE(checksums_hold(device));
    EXPECT_NE(load_le32(&device[offsetof(local_nvram_image, global_config_sig)]), 0u);
    for (int start = 0; start < 2; start++, r.reload()) {
        EXPECT_TRUE(has(r.console("local_nvram sec_boot_vol_id"), boot_id));
        EXPECT_TRUE(has(r.console("local_nvram show_tdp_level"), "level 5"));
    }
}

TEST(BoardStart, AnI2cBusThatHangsDelaysStartAndCommandsBySeconds)
{
    static constexpr machine::i2c_fault HOLDS_CLOCK = {.delay_ns = 6 * NS_PER_SECOND};
    static const struct {
        const char *name;
        void (*spoil)(machine::companion &board);
    } cases[] = {
        {"a device holds the clock", [](auto &board) { board.misbehave(LOCAL_NVRAM, HOLDS_CLOCK); }},
        {"the multiplexer holds the clock", [](auto &board) { board.misbehave(machine::MULTIPLEXER, HOLDS_CLOCK); }},
        {"no interrupt comes", [](auto &board) { board.lose_interrupts(); }},
    };
    for (const auto &it : cases) {
        SCOPED_TRACE(it.name);
        rig r({.disks = 1, .load = false});
        r.allow_debug_assertions();
        it.spoil(board_of(r));
        const u64 start_ns = clock_ns();
        r.load();
        const u64 loaded_ns = clock_ns();
        EXPECT_LT(loaded_ns - start_ns, 20 * NS_PER_SECOND);
        host::create_volume({.drives = {0}});
        EXPECT_LT(clock_ns() - loaded_ns, 2 * NS_PER_SECOND);
    }
}

TEST(LocalNvram, SettingsLastInTheBoardsFiles)
{
    const scratch_folder folder;
    {
        rig r({.disks = 0, .server = {.nvram_folder = folder.path()}});
        r.console("local_nvram set_tdp_level 5");
        r.console("local_nvram set_override_sas_speed 1");
        r.console("local_nvram set_nvram_flags 0x42");
        const bytes device = board_of(r).contents(LOCAL_NVRAM);
        EXPECT_TRUE(checksums_hold(device));
        EXPECT_EQ((bytes{device[10], device[12], device[30]}), (bytes{0x42, 0x08, 5}));

        const unsigned pages = board_of(r).pages_written(LOCAL_NVRAM);
        r.console("local_nvram set_tdp_level 5");
        EXPECT_EQ(board_of(r).pages_written(LOCAL_NVRAM), pages);

        // These flags last for one start only.
        r.reload();
        EXPECT_TRUE(r.logged("Clearing HAL nvram flags.  Was set to 0x42"));
        EXPECT_TRUE(has(r.console("local_nvram show_nvram_flags"), "nvram_flags=0x00"));
    }
    {
        rig r({.disks = 0, .server = {.nvram_folder = folder.path()}});
        EXPECT_FALSE(r.logged("Clearing HAL nvram flags"));
        EXPECT_TRUE(has(r.console("local_nvram show_tdp_level"), "level 5"));
        EXPECT_TRUE(has(r.console("local_nvram show_override_sas_speed"), "is ON"));
    }
}

TEST(LocalNvram, TheConsoleShowsAndClearsItsFields)
{
    rig r({.disks = 0, .load = false});

    // Each pair of bytes sums to 0, so the checksums still hold.
    board_of(r).overwrite(LOCAL_NVRAM, offsetof(local_nvram_image, phy_map), bytes{1, 0xFF});
    board_of(r).overwrite(LOCAL_NVRAM, offsetof(local_nvram_image, power_mode), bytes{2, 0xFE});
    r.load();

    const std::string all = r.console("local_nvram show_all");
    EXPECT_TRUE(has(all, "  phy_map:\n"));
    EXPECT_TRUE(has(all, "= 0x0000FE02"));
    EXPECT_TRUE(has(r.console("local_nvram set_more_nvram_flags 0x88"), "=0x00000088"));
    EXPECT_TRUE(has(r.console("local_nvram set_forced_zmr_mode 2"), "is OFF"));
    EXPECT_TRUE(has(r.console("local_nvram show_hal"), "= 0x00000008"));

    r.console("local_nvram clear_phy_map");
    const bytes device = board_of(r).contents(LOCAL_NVRAM);
    EXPECT_EQ(bytes(&device[1465], &device[1476]), (bytes{0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0xFE}));
    EXPECT_TRUE(checksums_hold(device));
}

// The command writes with the global lock held.
TEST(LocalNvram, ADeferredWriteReachesTheDevice)
{
    rig r({.disks = 0});
    EXPECT_TRUE(has(r.console("local_nvram pri_boot_vol_id 00112233445566778899aabbccddeef"), "must be 32 hex digits"));
    EXPECT_EQ(board_of(r).pages_written(LOCAL_NVRAM), 0u);

    r.console("local_nvram pri_boot_vol_id 00112233445566778899aabbccddeeff");
    ASSERT_TRUE(eventually([&] { return board_of(r).pages_written(LOCAL_NVRAM) == 256; }));
    EXPECT_TRUE(r.logged("Background/flush local i2c..."));

    r.restart();
    EXPECT_TRUE(has(r.console("local_nvram sec_boot_vol_id"), "= 00112233445566778899AABBCCDDEEFF"));
}

TEST(LocalNvram, ADamagedImageIsReplacedAndNotObeyed)
{
    // Under the first checksum, and under the second alone.
    for (unsigned damaged_byte : {100, 2000}) {
        rig r({.disks = 0});
        r.console("local_nvram set_tdp_level 5");
        r.unload();
        board_of(r).overwrite(LOCAL_NVRAM, 0, bytes{1, 2, 3, 4, 5, 6});
        for (unsigned copy : {0u, 4096u})
            board_of(r).overwrite(LOCAL_NVRAM, copy + damaged_byte, bytes{0x10});
        r.load();

        EXPECT_TRUE(r.logged("Local NVRAM not accessible"));
        EXPECT_EQ(r.logged("HAL area checksum is bad"), damaged_byte < 256);
        EXPECT_TRUE(has(r.console("local_nvram show_tdp_level"), "not a TDP card"));

        const bytes device = board_of(r).contents(LOCAL_NVRAM);
        EXPECT_TRUE(checksums_hold(device));
        EXPECT_EQ(device[damaged_byte], 0);
        EXPECT_EQ(bytes(&device[0], &device[6]), (bytes{1, 2, 3, 4, 5, 6}));
    }
}

// One machine lives through all the cuts, so that each meets what the one before has left behind.
TEST(LocalNvram, KeepsItsSettingsWhenThePowerFailsDuringAWrite)
{
    rig r({.disks = 0});
    r.console("local_nvram set_override_sas_speed 1");
    std::string before(32, '0');
    for (unsigned cut = 1; cut <= 16; cut++) {
        const unsigned last_page = 1 + cut * 101 % 256;  // in the first copy, in the second, and back
        SCOPED_TRACE(last_page);
        unsigned pages = 0;
        board_of(r).after_page_write([&](machine::i2c_place) {
            if (++pages == last_page)
                r.cut_power();
        });
        const std::string id = std::to_string(10 + cut).append(30, '0');
        ASSERT_TRUE(r.run_until_power_cut([&] {
            (void)host::write_proc_file("local_nvram pri_boot_vol_id " + id + "\n");
            msleep(60000);
        }));
        board_of(r).after_page_write(nullptr);

        r.restart();
        const std::string ids = r.console("local_nvram sec_boot_vol_id");
        EXPECT_TRUE(has(ids, before) || has(ids, id));
        EXPECT_TRUE(has(r.console("local_nvram show_override_sas_speed"), "is ON"));
        if (has(ids, id))
            before = id;
    }
}

}  // namespace
}  // namespace tarvo::test
