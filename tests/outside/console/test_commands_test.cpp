// "test", "ahci" and "hal": commands that do something to drives and devices.
#include <cstring>

#include "firmware/protocol/bmic/nvram_buffers.h"
#include "firmware/protocol/nvram/bootstrap_layout.h"
#include "host/dma_buffer.h"
#include "tests/support/console_calls.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/health_queries.h"

namespace tarvo::test {
namespace {

using TestCommands = layout_test;
INSTANTIATE_TEST_SUITE_P(, TestCommands, REDUNDANT_LAYOUTS);

TEST_P(TestCommands, FailUnfailResetAndRebuildADriveUnderLoad)
{
    guarded_volume r(GetParam());
    r.start_load();

    r.console("test fail_drive 1 0x20");
    EXPECT_EQ(r.info().failed_drives, std::vector<unsigned>{1});
    EXPECT_EQ(r.failure_reason(1), 0x20);
    r.run_load(50);
    r.console("test unfail_drive 1");
    ASSERT_TRUE(r.reaches(VOL_OK));

    const unsigned resets = r.disk(0).resets(), others = r.disk(1).resets();
    r.disk(0).go_silent(machine::sata_device::silence::until_reset);
    r.hurry_load(50);
    msleep(1000);
    r.console("test reset drive=0");
    EXPECT_GT(r.disk(0).resets(), resets);
    EXPECT_EQ(r.disk(1).resets(), others);
    r.stop_load();

    r.disk(0).poke(0, random_blocks(r.blocks_per_drive, 5));
    r.console("test force_rebuild 0");
    ASSERT_TRUE(r.reaches(VOL_OK));
    EXPECT_TRUE(r.is_redundant());
    EXPECT_TRUE(r.reads_back());
}

TEST(TestCommand, ResetsDisksOnScheduleUntilToldToStop)
{
    constexpr unsigned FIRST_DELAY_MS = 30'000, INTERVAL_MS = 7000;
    guarded_volume r(RAID5);
    r.start_load();
    r.clear_log();
    r.console("test reset all_drives interval=7");
    msleep(FIRST_DELAY_MS + 4 * INTERVAL_MS);
    r.console("test reset stop");
    msleep(2 * INTERVAL_MS);
    r.stop_load();

    for (const char *line : {"PALResetDevice: D000", "PALResetDevice: D003"})
        EXPECT_EQ(times_logged(r, line), 5u);
    EXPECT_EQ(r.info().state, VOL_OK);
    EXPECT_TRUE(r.reads_back());
}

TEST(TestCommand, RebuildsNoDriveWhoseDataIsNowhereElse)
{
    for (const layout &shape : {RAID0, RAID5}) {
        guarded_volume r(shape);
        if (shape.has_parity())
            r.console("test fail_drive 2");
        EXPECT_TRUE(answers(r, "test force_rebuild 0", "Cannot force a rebuild"));
        EXPECT_TRUE(r.reads_back());
    }
}

TEST(TestCommand, MapsABlockToWhereTheDisksHaveItAndBack)
{
    for (const layout &shape : {RAID0, RAID1, RAID10, TRIPLE_MIRROR, RAID5}) {
        guarded_volume r(shape);
        for (const u64 block : {u64{0}, u64{16}, r.pick(r.blocks()), r.blocks() - 1}) {
            SCOPED_TRACE(testing::Message() << shape.name << ", block " << block);
            const std::string mapped = r.console("test mapper 0 " + std::to_string(block) + " 1");
            const auto rows = rows_of<2>(mapped, " D%lu LBA: %lx");

            for (const auto [bay, on_disk] : r.places_of(block)) {
                EXPECT_EQ(std::ranges::count(rows, std::array<u64, 2>{bay, on_disk}), 1) << mapped;

                const std::string place = std::to_string(bay) + " " + std::to_string(on_disk);
                EXPECT_EQ(
                    rows_of<1>(r.console("test read_phys_block " + place + " 4"), " D%*u block=%*x: %lx").at(0)[0],
                    load_le32(r.disk(bay).peek(on_disk).data()));

                const std::string back = r.console("test mapper " + place + " r");
                if (shape.has_parity())
                    EXPECT_NE(back.find("not supported in RAID-5"), back.npos);
                else
                    EXPECT_EQ(rows_of<1>(back, " D%*u LBA %*x = U00 LBA %lx").at(0)[0], block);
            }
        }
    }
}

TEST(TestCommand, AWordThatIsNoNumberIsNotDriveZero)
{
    guarded_volume r(RAID1);
    r.disk(0).damage(3);
    r.disk(1).damage(4);
    for (unsigned round = 0; round < 4; round++)
        EXPECT_TRUE(r.reads_back(0, 16));
    const auto errors = [&] { return rows_of<1>(r.console("drive show_errlog 0"), " Errors logged = %lu").at(0)[0]; };
    ASSERT_GT(errors(), 0u);

    EXPECT_TRUE(answers(r, "test erase pattern=1 pdrive=xyz", "Usage:"));
    r.console("drive clear_errlog xyz");
    EXPECT_GT(errors(), 0u);
    r.console("drive clear_errlog 0");
    EXPECT_EQ(errors(), 0u);
}

TEST(AhciCommand, RemovesAndAddsADiskUnderLoadOnEveryBoard)
{
    using machine::board;
    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        guarded_volume r({"six", host::raid_level::raid5, 6, 5}, {.server = {.kind = kind}});
        r.start_load();
        for (const unsigned drive : {1u, 5u}) {
            r.disk(drive).answer_late(5 * NS_PER_MS);
            r.hurry_load(400);
            r.console("ahci remove " + std::to_string(drive));
            EXPECT_TRUE(eventually([&] { return !host::identify_drive(drive); }));
            r.run_load(50);
            EXPECT_EQ(r.info().failed_drives, std::vector<unsigned>{drive});

            r.console("ahci add " + std::to_string(drive));
            ASSERT_TRUE(r.reaches(VOL_OK));
        }
        r.stop_load();
        EXPECT_TRUE(r.is_redundant());
    }
}

TEST(TestCommand, AHangEndsWithTheUnload)
{
    guarded_volume r(RAID1);
    for (const std::string arguments : {"", " heartbeat"}) {
        ASSERT_TRUE(host::write_proc_file("test hang" + arguments + "\n"));
        ASSERT_TRUE(r.wait_for_log("Press a key to resume operation"));
        r.reload();
        EXPECT_TRUE(r.reads_back());
    }
}

TEST(HalCommand, ListsItsCommandsFromTheBoardsOwnToTheBuses)
{
    rig r({.disks = 0});
    const std::string list = r.console("hal");
    size_t at = 0;
    for (const char *next : {"cpu", "dma", "fbwc erase", "batt", "leds", "gpio write", "i2c read"}) {
        at = list.find(std::string(" hal ") + next + " :", at);
        ASSERT_NE(at, std::string::npos) << next << "\n" << list;
    }
}

TEST(HalCommand, ReachesTheNvramsButPrintsNoKey)
{
    rig r({.disks = 0});
    EXPECT_TRUE(answers(r, "hal i2c write 7 0xF0 0x5A", "OK"));
    EXPECT_EQ(dumped_bytes(r.console("hal i2c read 7 0xF0 1")), bytes{0x5A});
    EXPECT_TRUE(answers(r, "hal i2c read 7 0xF0 0xffffff20", "Invalid offset"));

    // The chain of tables begins with the key's.
    const bytes chain = dumped_bytes(r.console("show platform_nvram"));
    ASSERT_EQ(chain.at(offsetof(platform_table_header, id)), PLATFORM_TABLE_CARRIER);
    const bytes device = dumped_bytes(r.console("hal i2c read 1 0 0x2000"));
    const size_t table = std::ranges::search(device, chain).begin() - device.begin();
    ASSERT_LT(table, device.size());

    for (size_t at = offsetof(carrier_table, key_index); at < sizeof(carrier_table); at += 8)
        ASSERT_TRUE(answers(r, "hal i2c write 1 " + std::to_string(table + at) + " 0xC7", "OK"));
    EXPECT_EQ(dumped_bytes(r.console("show platform_nvram")), chain);
    EXPECT_EQ(dumped_bytes(r.console("hal i2c read 1 " + std::to_string(table + 11) + " 9")), bytes(9));

    const std::string parameter = std::to_string(nvram_passthru_parameter(NVRAM_ID_BOOTSTRAP, false, u16(table)));
    EXPECT_EQ(dumped_bytes(r.console("bmic i2c_nvram_passthru count=36 block=" + parameter)),
              bytes(chain.begin(), chain.begin() + offsetof(platform_table_header, checksum)));
    EXPECT_FALSE(answers(r, "ciss bmic_data_in cdb[6]=0x46 count=36 block=" + parameter, " C7 "));
    for (const char *address : {"0xAC", "0xAD"})
        EXPECT_TRUE(answers(r, std::string("hal i2c direct_read 0 ") + address + " 100 0 64", "holds a key"));
    EXPECT_TRUE(answers(r, "hal i2c direct_write 0 0xA4 100 0 0xF05A 2", "I2C write Succeeded"));
    EXPECT_EQ(dumped_bytes(r.console("hal i2c read 7 0xF0 1")), bytes{0x5A});
}

TEST(TestCommand, LendsMemoryAndRequestsButNeverTheLast)
{
    guarded_volume r(RAID5);
    for (const std::string kind : {"lpram", "shram", "xrram", "lreq", "preq"}) {
        const std::string answer = r.console("test alloc " + kind + " 1");
        const size_t handle = answer.rfind("=0x");  // that of the descriptor, where there are two
        ASSERT_NE(handle, answer.npos) << answer;
        const std::string give_back =
            "test free " + kind + " " + answer.substr(handle + 1, answer.find('\n', handle) - handle - 1);
        EXPECT_TRUE(answers(r, give_back, " OK\n"));
        EXPECT_TRUE(answers(r, give_back, "has not come from"));
    }

    for (const char *line : {"test alloc shram 100000", "test alloc shram 100", "test alloc xrram 1000",
                             "test alloc xrram 10", "test alloc lreq 100000", "test alloc preq 100000"})
        while (!answers(r, line, "returned ptr=0x0\n"))
            ASSERT_FALSE(HasFailure());
    r.start_load();
    r.run_load(50);
    r.stop_load();
    EXPECT_TRUE(r.reads_back());
    EXPECT_TRUE(answers(r, "test has_ris 0", "has a RIS present"));
}

TEST(HalCommand, HasTheDmaEngineCopyWhatItCanReach)
{
    rig r({.disks = 0});
    const host::dma_buffer memory(4096);
    const bytes data = random_blocks(2, 1);
    memset(memory.data(), 0, memory.size());
    memcpy(memory.data(), data.data(), data.size());

    const std::string from = hex(memory.data()), to = hex(memory.data() + 2048);
    EXPECT_TRUE(answers(r, "hal dma local " + from + " " + to + " 1000", "HAL_DMA_status=0x0"));
    EXPECT_EQ(memcmp(memory.data() + 2048, data.data(), 1000), 0);
    EXPECT_EQ(memory.data()[3048], 0);

    EXPECT_TRUE(answers(r, "hal dma local " + from + " 8 16", "Cannot reach"));
    EXPECT_TRUE(answers(r, "hal dma to_host " + from + " " + to + " 0xffffffff", "Cannot reach"));
}

}  // namespace
}  // namespace tarvo::test
