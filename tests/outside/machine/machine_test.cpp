// The adapter and its disks keep the promises of their standards, to a driver that knows only those.
#include <csignal>
#include <filesystem>
#include <numeric>
#include <set>
#include <sys/resource.h>

#include "machine/atapi_drive.h"
#include "tests/support/plain_ahci_driver.h"
#include "tests/support/rig.h"
#include "tests/support/scratch_folder.h"

namespace tarvo::test {
namespace {

using namespace machine;
using port = plain_ahci_driver;

constexpr u64 BLOCKS = 4096;

struct bench {
    explicit bench(u64 seed = 1) : time(scheduler_mode::simulated, seed) { drive.poke(0, contents); }
    ~bench() { EXPECT_EQ(take_kernel_faults().size(), 0u); }

    bool write(u64 block, const bytes &data)
    {
        std::ranges::copy(data, ahci.data(0, data.size()).begin());
        return ahci.run({ata::WRITE_FPDMA_QUEUED, 0, u16(data.size() / SECTOR_BYTES), block}, data.size());
    }

    bool read(u64 block) { return ahci.run({ata::READ_FPDMA_QUEUED, 0, 1, block}, SECTOR_BYTES); }

    std::span<u8> error_log()
    {
        ahci.restart();
        EXPECT_TRUE(ahci.run({ata::READ_LOG_EXT, 0, 1, ata::NCQ_ERROR_LOG}, SECTOR_BYTES));
        return ahci.data(0, SECTOR_BYTES);
    }

    scheduler time;
    const bytes contents = random_blocks(BLOCKS, 7);
    disk drive{disk_image::in_memory(BLOCKS, "ABCDEF"), {.volatile_write_cache = true}};
    port ahci{drive};
};

TEST(Machine, ADiskIdentifiesItself)
{
    bench b;
    EXPECT_EQ(b.ahci.get(port::SIG), 0x101u);
    ASSERT_TRUE(b.ahci.run({ata::IDENTIFY_DEVICE}, SECTOR_BYTES));

    const std::span<u8> data = b.ahci.data(0, SECTOR_BYTES);
    const u16 *word = reinterpret_cast<u16 *>(data.data());
    EXPECT_EQ(std::string(&data[20], &data[28]), "BADCFE  ");
    EXPECT_EQ(word[100], BLOCKS);
    EXPECT_EQ(word[75], 31);
    EXPECT_EQ(u8(std::accumulate(data.begin(), data.end(), 0)), 0);
}

TEST(Machine, ThirtyTwoQueuedReadsFinishOutOfOrder)
{
    bench b;
    std::vector<u64> order;
    b.drive.on_command([&](const ata_command &command) { return order.push_back(command.lba), fault{}; });
    for (unsigned slot = 0; slot < 32; slot++)
        b.ahci.issue(slot, {ata::READ_FPDMA_QUEUED, 0, 8, slot * 100}, 8 * SECTOR_BYTES);

    ASSERT_TRUE(b.ahci.settle());
    EXPECT_EQ(order.size(), 32u);
    EXPECT_FALSE(std::ranges::is_sorted(order));
    for (unsigned slot = 0; slot < 32; slot++)
        EXPECT_TRUE(same_blocks(b.ahci.data(slot, 8 * SECTOR_BYTES), b.drive.peek(slot * 100, 8)));
}

TEST(Machine, AnUnreadableSectorStopsTheQueueUntilItsLogIsReadAndHealsWhenWritten)
{
    bench b;
    b.drive.damage(0x30C);
    for (unsigned slot = 0; slot < 8; slot++)
        b.ahci.issue(slot, {ata::READ_FPDMA_QUEUED, 0, 16, slot * 0x100}, 16 * SECTOR_BYTES);
    ASSERT_FALSE(b.ahci.settle());
    EXPECT_EQ(b.ahci.get(port::TFD), 0x4051u);
    EXPECT_TRUE(b.ahci.get(port::SACT) & 1 << 3);

    b.ahci.restart();
    EXPECT_FALSE(b.read(0)) << "the disk takes nothing before its log is read";
    const std::span<u8> log = b.error_log();
    EXPECT_EQ(bytes(&log[0], &log[7]), (bytes{3, 0, 0x51, ata::UNC, 0x0C, 0x03, 0}));

    EXPECT_TRUE(b.read(0x30B) && b.read(0x30D));
    EXPECT_TRUE(b.write(0x30C, random_blocks(1, 2)) && b.read(0x30C));
}

TEST(Machine, ANonQueuedCommandAmongQueuedOnesAbortsThemAll)
{
    bench b;
    b.drive.answer_late(10 * NS_PER_MS);
    b.ahci.issue(1, {ata::READ_FPDMA_QUEUED, 0, 1, 0}, SECTOR_BYTES);
    b.ahci.issue(2, {ata::FLUSH_CACHE_EXT});
    ASSERT_FALSE(b.ahci.settle());
    msleep(100);
    EXPECT_EQ(b.ahci.get(port::SACT), 2u);
    EXPECT_EQ(b.error_log()[0], 0x80);

    // A queued command behind an unqueued one is allowed: it waits in the adapter.
    b.ahci.issue(1, {ata::FLUSH_CACHE_EXT});
    b.ahci.issue(2, {ata::READ_FPDMA_QUEUED, 0, 1, 0}, SECTOR_BYTES);
    EXPECT_EQ(b.ahci.get(port::CI), 6u);
    EXPECT_TRUE(b.ahci.settle());
}

TEST(Machine, MoreDataThanTheTableHoldsIsNeverWrittenPastIt)
{
    bench b;
    EXPECT_FALSE(b.ahci.run({ata::READ_DMA_EXT, 0, 2, 0}, SECTOR_BYTES));
    EXPECT_TRUE(b.ahci.get(port::IS) & port::IS_OFS);
    EXPECT_TRUE(same_blocks(b.ahci.data(0, 2 * SECTOR_BYTES).last(SECTOR_BYTES), bytes(SECTOR_BYTES)));
}

TEST(Machine, AHeaderThatBeliesItsCommandHaltsThePortAndMovesNoData)
{
    const std::pair<u8, u32> cases[] = {{ata::WRITE_DMA_EXT, port::HEADER_WRITE},
                                        {ata::READ_FPDMA_QUEUED, port::HEADER_WRITE},
                                        {ata::WRITE_DMA_EXT, port::HEADER_ATAPI},
                                        {ata::WRITE_DMA_EXT, 1}};
    for (const auto &[opcode, wrong_flags] : cases) {
        bench b;
        b.ahci.issue(0, {opcode, 0, 1, 0}, SECTOR_BYTES, wrong_flags);
        EXPECT_FALSE(b.ahci.settle());
        EXPECT_TRUE(b.ahci.get(port::IS) & port::IS_IFS);
        EXPECT_TRUE(same_blocks(b.drive.peek(0, BLOCKS), b.contents));
    }
}

TEST(Machine, AComresetCuresASilentDiskOnlyIfItCan)
{
    for (const auto how : {sata_device::silence::until_reset, sata_device::silence::for_good}) {
        bench b;
        b.drive.go_silent(how);
        EXPECT_FALSE(b.read(0));
        b.ahci.restart();
        EXPECT_TRUE(b.ahci.get(port::TFD) & ata::BSY);

        b.ahci.comreset();
        EXPECT_EQ(b.ahci.get(port::SSTS) & 0xF, 3u);
        b.ahci.restart();
        EXPECT_EQ(b.read(0), how == sata_device::silence::until_reset);
    }
}

TEST(Machine, HotPlugInterruptsUntilItsCauseIsCleared)
{
    bench b;
    struct seen {
        port &ahci;
        u32 causes = 0;
        int calls = 0;
    } seen{b.ahci};
    const auto handler = [](int, void *cookie) {
        auto &it = *static_cast<struct seen *>(cookie);
        it.causes |= it.ahci.get(port::IS);
        it.ahci.set(port::IS, ~0u);
        if (++it.calls % 2 == 0)
            it.ahci.set(port::SERR, ~0u);
        writel(1, it.ahci.window + 8);
        return IRQ_HANDLED;
    };
    ASSERT_EQ(request_irq(b.ahci.function->irq, handler, 0, "test", &seen), 0);
    b.ahci.set(port::IE, port::IS_PCS | port::IS_PRCS);
    writel(2, b.ahci.window + 4);

    b.ahci.adapter.pull(0);
    msleep(10);
    EXPECT_EQ(seen.causes, port::IS_PRCS);
    EXPECT_EQ(b.ahci.get(port::SSTS), 0u);

    atapi_drive optical;
    b.ahci.adapter.plug(0, optical);
    msleep(10);
    EXPECT_EQ(seen.causes, port::IS_PRCS | port::IS_PCS);
    EXPECT_EQ(seen.calls, 4);
    free_irq(b.ahci.function->irq, &seen);

    EXPECT_FALSE(b.ahci.run({ata::IDENTIFY_DEVICE}, SECTOR_BYTES));
    EXPECT_EQ(b.ahci.received_registers()[5] | b.ahci.received_registers()[6] << 8, 0xEB14);
    b.ahci.restart();
    ASSERT_TRUE(b.ahci.run({.opcode = ata::PACKET, .features = 1, .packet = {0x12, 0, 0, 0, 36}}, 36));
    EXPECT_EQ(b.ahci.data(0, 1)[0], 5);
    b.ahci.adapter.pull(0);
}

TEST(Machine, APowerLossKeepsWhatWasFlushedAndTearsTheRestBySectors)
{
    std::set<std::string> outcomes;
    for (u64 seed = 1; seed <= 20; seed++) {
        bench b(seed);
        const bytes flushed = random_blocks(8, 1), cached = random_blocks(4, 2);
        ASSERT_TRUE(b.write(0, flushed) && b.ahci.run({ata::FLUSH_CACHE_EXT}) && b.write(4, cached));
        b.ahci.adapter.lose_power();

        std::string outcome;
        for (u64 block = 0; block < 8; block++) {
            const bytes now = b.drive.peek(block);
            const bool is_old = same_blocks(now, {&flushed[block * SECTOR_BYTES], SECTOR_BYTES});
            ASSERT_TRUE(is_old ||
                        (block >= 4 && same_blocks(now, {&cached[(block - 4) * SECTOR_BYTES], SECTOR_BYTES})));
            outcome += is_old ? 'o' : 'n';
        }
        outcomes.insert(outcome);
    }
    EXPECT_TRUE(outcomes.contains("oooooooo") && outcomes.contains("oooonnnn") && outcomes.size() > 2);
}

// Whoever hears of no cut goes on to use the machine.
TEST(Machine, APowerCutJustAsTheWorkEndsIsNotMissed)
{
    for (u64 seed = 1; seed <= 50; seed++) {
        rig r({.disks = 0, .seed = seed, .mode = scheduler_mode::simulated, .load = false});
        bool cut = false;
        thread cutter("power cut", [&] {
            sleep_ns(10 * NS_PER_US);
            r.cut_power();
            cut = true;
        });
        while (!r.run_until_power_cut([] {}))
            ASSERT_FALSE(cut) << seed;
    }
}

// More than the system takes at once, each in two pieces, among them two that can't succeed.
void test_many_transfers(bool together)
{
    constexpr unsigned COMMANDS = 70, UNREADABLE = 3, BEYOND_THE_END = 20;
    constexpr size_t COMMAND_BYTES = 8 * SECTOR_BYTES, FIRST_PIECE = 3 * SECTOR_BYTES;
    const scheduler time(scheduler_mode::simulated);
    disk drive(disk_image::in_memory(COMMANDS * 8, "MANY"));
    bytes written = random_blocks(COMMANDS * 8, 7), read(written.size());

    const auto run = [&](u8 opcode, bytes &memory, unsigned beyond_the_end) {
        std::vector<std::array<iovec, 2>> pieces(COMMANDS);
        std::vector<ata_order> orders;
        for (unsigned place = 0; place < COMMANDS; place++) {
            u8 *start = &memory[place * COMMAND_BYTES];
            pieces[place] = {{{start, FIRST_PIECE}, {start + FIRST_PIECE, COMMAND_BYTES - FIRST_PIECE}}};
            const u64 block = place * 8 + (place == beyond_the_end ? COMMANDS * 8 : 0);
            orders.push_back({{opcode, 0, 8, block}, pieces[place], {}});
        }
        if (together)
            drive.execute_together(orders);

        std::set<unsigned> failed;
        for (unsigned place = 0; place < COMMANDS; place++) {
            const ata_order &it = orders[place];
            if ((it.result ? *it.result : drive.execute(it.command, it.memory, 8)).failed())
                failed.insert(place);
        }
        return failed;
    };
    EXPECT_EQ(run(ata::WRITE_DMA_EXT, written, COMMANDS), std::set<unsigned>{});
    EXPECT_TRUE(same_blocks(drive.peek(0, COMMANDS * 8), written));

    drive.damage(UNREADABLE * 8 + 7);
    EXPECT_EQ(run(ata::READ_DMA_EXT, read, BEYOND_THE_END), (std::set{UNREADABLE, BEYOND_THE_END}));
    for (const unsigned place : {UNREADABLE, BEYOND_THE_END})
        std::fill_n(&written[place * COMMAND_BYTES], COMMAND_BYTES, 0);
    EXPECT_TRUE(same_blocks(read, written));
}

TEST(Machine, TransfersMoveTheirOwnBlocksAndNoOthers)
{
    test_many_transfers(false);
    test_many_transfers(true);
}

TEST(Machine, AnImageThatCannotBeWrittenIsAWriteError)
{
    in_own_process([] {
        scratch_folder folder;
        std::string error;
        scheduler time(scheduler_mode::real);
        disk drive(*disk_image::open(folder / "full.img", BLOCKS * SECTOR_BYTES, error));
        port ahci(drive);

        // The limit is met in the middle of the second write, as a full file system would be.
        signal(SIGXFSZ, SIG_IGN);
        const rlimit limit{2 * MiB - 4 * SECTOR_BYTES, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &limit);
        EXPECT_TRUE(ahci.run({ata::WRITE_DMA_EXT, 0, 8, 0}, 8 * SECTOR_BYTES));
        EXPECT_FALSE(ahci.run({ata::WRITE_DMA_EXT, 0, 8, BLOCKS - 8}, 8 * SECTOR_BYTES));
        EXPECT_TRUE(ahci.get(port::TFD) & ata::ERR);
    });
}

TEST(Machine, AnEepromWhoseFileCannotBeWrittenKeepsWhatItHad)
{
    in_own_process([] {
        const scratch_folder folder;
        const scheduler time(scheduler_mode::simulated);
        eeprom nvram(0, 0xA4, {.bytes = 256, .offset_bytes = 1, .page_bytes = 8}, bytes(256, 1), folder / "nvram");
        signal(SIGXFSZ, SIG_IGN);
        const rlimit limit{0, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &limit);
        nvram.store(0, bytes(8, 2));
        EXPECT_EQ(nvram.contents(), bytes(256, 1));
    });
}

// A write behind the new end leaves a gap that reads as zeros.
TEST(Machine, AnImageThatWasCutShortIsNotReadOrRepaired)
{
    scratch_folder folder;
    const scheduler time(scheduler_mode::simulated);
    for (const bool writes_first : {false, true}) {
        const std::string path = folder / "cut.img";
        std::string error;
        disk drive(*disk_image::open(path, BLOCKS * SECTOR_BYTES, error));
        bytes block(SECTOR_BYTES);
        const iovec memory{block.data(), block.size()};
        const auto works = [&](u8 opcode, u64 where) {
            return !drive.execute({opcode, 0, 1, where}, {&memory, 1}, 1).failed();
        };

        EXPECT_TRUE(works(ata::READ_DMA_EXT, 0));
        std::filesystem::resize_file(path, 0);
        if (writes_first) {
            works(ata::WRITE_DMA_EXT, BLOCKS / 2);
            sleep_ns(NS_PER_MS);
        }
        EXPECT_FALSE(works(ata::READ_DMA_EXT, 0));
        EXPECT_FALSE(works(ata::WRITE_DMA_EXT, 0));
        std::filesystem::remove(path);
    }
}

TEST(Machine, WritesWithoutTheCacheAreAcknowledgedOnlyAfterASyncThatTheyShare)
{
    struct watched_disk : disk {
        using disk::disk;
        bool sync() override { return syncs++, disk::sync() && storage_works; }
        int syncs = 0;
        bool storage_works = true;
    };
    scheduler time(scheduler_mode::real);
    watched_disk drive(disk_image::in_memory(BLOCKS, "SYNC"), {.write_cache_at_power_on = false});
    port ahci(drive);

    std::atomic<bool> all_issued{false};
    drive.on_command([&](const ata_command &) {
        while (!all_issued)
            udelay(10);
        return fault{};
    });
    for (unsigned slot = 0; slot < 16; slot++)
        ahci.issue(slot, {ata::WRITE_FPDMA_QUEUED, 0, 1, slot}, SECTOR_BYTES);
    all_issued = true;
    ASSERT_TRUE(ahci.settle());
    EXPECT_EQ(drive.syncs, 1);

    drive.storage_works = false;
    EXPECT_FALSE(ahci.run({ata::FLUSH_CACHE_EXT}));
}

// 300 marks are more than most file systems keep with a file.
TEST(Machine, ABlockIsUnreadableAtTheNextStartExactlyIfItsMarkWasAcknowledged)
{
    constexpr u64 FIRST = 1'000'000, MARKS = 300;
    scratch_folder folder;
    std::string error;
    scheduler time(scheduler_mode::real);

    std::vector<bool> marked;
    {
        disk drive(*disk_image::open(folder / "a", 2 * FIRST * SECTOR_BYTES, error));
        for (u64 i = 0; i < MARKS; i++)
            marked.push_back(!drive.execute({ata::WRITE_UNCORRECTABLE_EXT, 0xAA, 1, FIRST + 2 * i}, {}, 0).failed());
    }
    if (!marked[0])
        GTEST_SKIP() << "this file system keeps no extended attributes";

    const disk drive(*disk_image::open(folder / "a", 0, error));
    for (u64 i = 0; i < MARKS; i++)
        ASSERT_EQ(drive.is_damaged(FIRST + 2 * i), marked[i]) << i;
}

TEST(Machine, AnImageKeepsItsSerialNumberUnderAnotherName)
{
    scratch_folder folder;
    std::string error;
    const std::string first = disk_image::open(folder / "a", MiB, error)->serial_number();
    std::filesystem::rename(folder / "a", folder / "b");

    EXPECT_EQ(disk_image::open(folder / "b", 0, error)->serial_number(), first);
    EXPECT_NE(disk_image::open(folder / "a", MiB, error)->serial_number(), first);
}

}  // namespace
}  // namespace tarvo::test
