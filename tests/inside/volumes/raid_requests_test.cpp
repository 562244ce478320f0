// What the mappers ask of the disks and of the firmware's pools, with the switches that only the inside can reach.
#include "firmware/drives/core/complete_task.h"
#include "firmware/drives/core/schedule_drive_request.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/volumes/raid/parity/parity_mapper.h"
#include "firmware/volumes/raid/recovery/error_task.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "tests/inside/in_task.h"
#include "tests/support/management_calls.h"
#include "tests/support/volume_model.h"

#include <set>

namespace tarvo::test {
namespace {

using host::raid_level;

host::volume_request unscanned(raid_level level, unsigned drives, unsigned strip, u64 blocks)
{
    return {.level = level,
            .drives = first_drives(drives),
            .strip_blocks = strip,
            .blocks = blocks,
            .parity_shift_factor = 0,
            .alter = never_scan};
}

// Lists the reads and writes that reach the volume's part of the disks, sorted, as "R2:4+8" for drive, block and count.
class traffic {
public:
    traffic(rig &machine, const volume_model &volume)
    {
        for (const unsigned drive : volume.info().members)
            machine.disk(drive).on_command([this, drive, end = volume.info().blocks_per_drive](const auto &command) {
                std::lock_guard guard(lock_);
                if ((command.is_read() || command.is_write()) && command.lba < end)
                    seen_.insert((command.is_read() ? "R" : "W") + std::to_string(drive) + ":" +
                                 std::to_string(command.lba) + "+" + std::to_string(command.blocks()));
                return machine::fault{};
            });
    }

    std::string take()
    {
        std::lock_guard guard(lock_);
        std::string text;
        for (const std::string &command : std::exchange(seen_, {}))
            text += (text.empty() ? "" : " ") + command;
        return text;
    }

private:
    leaf_lock lock_;
    std::multiset<std::string> seen_;
};

// Everything that a request takes must come back.
class pool_watch {
public:
    ~pool_watch()
    {
        EXPECT_TRUE(eventually([this] { return IoPathVars.free_logicals == logicals_; }));
        EXPECT_EQ(physical_requests_available(), physicals_);
        EXPECT_EQ(XRRAM_Avail(), sectors_);
        EXPECT_EQ(locked_stripes.get(), 0u);
        EXPECT_EQ(locked_stripe_waiting.get(), 0u);
    }

private:
    const u32 logicals_ = (msleep(FIRST_CHORES_MS), IoPathVars.free_logicals.get());
    const u32 physicals_ = physical_requests_available();
    const u32 sectors_ = XRRAM_Avail();
};

struct write_case {
    const char *what;
    u64 block;
    u32 count;
    const char *commands;
};

void expect_writes(volume_model &volume, traffic &disks, std::initializer_list<write_case> cases)
{
    for (const write_case &it : cases) {
        volume.write(it.block, it.count);
        EXPECT_EQ(disks.take(), it.commands) << it.what;
    }
}

// Five drives with strips of 16: row 0 has its data on drives 0 to 3 and its parity on 4; row 1 its parity on 3.
TEST(ParityWrites, CostTheDisksWhatTheirKindNeedsAndNoMore)
{
    in_own_process([] {
        rig machine({.disks = 5, .traits = {}});
        volume_model volume(machine, unscanned(raid_level::raid5, 5, 16, 640));
        volume.fill();
        traffic disks(machine, volume);

        expect_writes(volume, disks,
                      {{"parity that is not built yet is not trusted", 4, 8, "R1:4+8 R2:4+8 R3:4+8 W0:4+8 W4:4+8"}});

        unit_cfg(volume.unit())->surface.flags |= SURFACE_INIT_COMPLETE;
        expect_writes(volume, disks,
                      {{"backed out", 4, 8, "R0:4+8 R4:4+8 W0:4+8 W4:4+8"},
                       {"backed out of two strips", 8, 20, "R0:8+8 R1:0+12 R4:0+16 W0:8+8 W1:0+12 W4:0+16"},
                       {"too short for a whole parity strip", 15, 3,
                        "R0:15+1 R1:0+2 R4:0+2 R4:15+1 W0:15+1 W1:0+2 W4:0+2 W4:15+1"},
                       {"reconstructed", 8, 36, "R0:0+8 R2:12+4 R3:0+16 W0:8+8 W1:0+16 W2:0+12 W4:0+16"},
                       {"a full stripe", 64, 64, "W0:16+16 W1:16+16 W2:16+16 W3:16+16 W4:16+16"},
                       {"the end of a row and a full stripe", 60, 68,
                        "R3:12+4 R4:12+4 W0:16+16 W1:16+16 W2:16+16 W3:12+4 W3:16+16 W4:12+4 W4:16+16"}});
        ASSERT_TRUE(volume.disks_agree());

        host::fail_drive(3);
        disks.take();
        expect_writes(
            volume, disks,
            {{"beside the missing strip", 4, 8, "R0:4+8 R4:4+8 W0:4+8 W4:4+8"},
             {"onto the missing strip", 52, 8, "R0:4+8 R1:4+8 R2:4+8 W4:4+8"},
             {"up to the missing strip", 44, 8, "R0:0+4 R1:0+4 R2:0+4 R2:12+4 R4:12+4 W2:12+4 W4:0+4 W4:12+4"},
             {"with the parity missing", 68, 8, "W0:20+8"}});
        EXPECT_TRUE(volume.disks_agree(3));
    });
}

TEST(ParityWrites, OfThreeDrivesRegenerateNothingWhenOneIsMissing)
{
    in_own_process([] {
        rig machine({.disks = 3, .traits = {}});
        volume_model volume(machine, unscanned(raid_level::raid5, 3, 16, 320));
        volume.fill();
        host::fail_drive(1);
        for (u64 block = 0; block < 320; block += 8)
            volume.write(block, 8);
        EXPECT_EQ(recover_requests_total.get(), 0u);
        EXPECT_TRUE(volume.disks_agree(1));
    });
}

TEST(ParityWrites, WaitForRowsThatABusyCompleteTaskHasYetToCopy)
{
    for (const u64 seed : seeds(4))
        in_own_process([=] {
            constexpr u32 ROW = 3 * 128, ROWS = 10;
            rig machine({.disks = 4, .seed = seed, .traits = {}});
            volume_model volume(machine, unscanned(raid_level::raid5, 4, 128, ROWS * ROW));
            volume.fill();
            const pool_watch pools;

            static std::atomic<bool> busy;
            busy = true;
            const auto keep_busy = [](preq_struct *) {
                while (busy)
                    udelay(1000);
            };
            ASSERT_TRUE(give_errand_to_complete_task(keep_busy, nullptr));

            // More rows than the task accepts, and behind them writes that want the same stripe locks.
            std::vector<thread> writers;
            for (const u32 row : {0, 0, 2, 6, 6})
                writers.emplace_back("writer", [&volume, row] { volume.write(row * ROW, 4 * ROW); });
            EXPECT_TRUE(eventually([] {
                interrupts_off lock;
                return !wait_physical.empty() && locked_stripe_waiting != 0;
            }));
            msleep(20);

            const std::optional<unsigned> missing = seed % 2 ? std::optional(1u) : std::nullopt;
            if (missing)
                machine.pull(*missing);
            busy = false;
            writers.clear();
            EXPECT_TRUE(volume.disks_agree(missing));
        });
}

TEST(ParityReads, ReadADegradedRowOnlyOnceWhenTheControllerIsSetTo)
{
    for (const u64 seed : seeds(2))
        in_own_process([=] {
            rig machine({.disks = 4, .seed = seed, .traits = {}});
            volume_model volume(machine, unscanned(raid_level::raid5, 4, 16, 384));
            volume.fill();
            host::fail_drive(1);
            traffic disks(machine, volume);
            const pool_watch pools;
            bytes data(40 * BLOCK_BYTES);

            global_ris->ctlr.misc_cfg_flags &= ~MISC_CFG_DEGRADED_ROW_READS;
            ASSERT_TRUE(ok(host::read_blocks(volume.unit(), 4, data)));
            EXPECT_EQ(disks.take(), "R0:0+16 R0:4+12 R2:0+12 R2:0+16 R3:0+16");

            global_ris->ctlr.misc_cfg_flags |= MISC_CFG_DEGRADED_ROW_READS;
            ASSERT_TRUE(ok(host::read_blocks(volume.unit(), 4, data)));
            EXPECT_EQ(disks.take(), "R0:0+16 R2:0+16 R3:0+16");

            volume.run({.seed = seed, .write_percent = 30});
            EXPECT_GT(parity_degraded_read_optimization_hits.get(), 100u);
            EXPECT_TRUE(volume.disks_agree(1));
        });
}

TEST(RedundantWrites, StayConsistentWhenTheHostChangesItsPagesMeanwhile)
{
    for (const raid_level level : {raid_level::raid1, raid_level::raid5})
        in_own_process([=] {
            rig machine({.disks = 4, .mode = scheduler_mode::simulated, .traits = {}});
            volume_model volume(machine, unscanned(level, 4, 4, 1024));
            global_ris->ctlr.misc_cfg_flags |= MISC_CFG_DOUBLE_BUFFER_MIRRORS;
            const pool_watch pools;
            volume.run({.commands = 60});
            ASSERT_TRUE(volume.disks_agree());

            host::dma_buffer pages(24 * BLOCK_BYTES);
            for (unsigned drive = 0; drive < 4; drive++)
                machine.disk(drive).on_command([&pages, drive](const machine::ata_command &) {
                    std::ranges::fill(pages.span(), u8(1 << drive));
                    return machine::fault{};
                });
            host::block_queue queue(volume.unit());
            queue.submit(host::block_queue::writing, 0, pages.span(), 0);
            ASSERT_TRUE(ok(queue.wait()));

            // Two pairs of equal copies add up to zero as a row of parity does.
            bytes sum(8 * BLOCK_BYTES);
            for (unsigned drive = 0; drive < 4; drive++) {
                machine.disk(drive).on_command(nullptr);
                std::ranges::transform(sum, machine.disk(drive).peek(0, 8), sum.begin(), std::bit_xor());
            }
            EXPECT_TRUE(same_blocks(sum, bytes(sum.size())));
        });
}

TEST(PredictiveSpare, GetsEveryWriteThatRunsWhileItsMemberIsCopied)
{
    for (const u64 seed : seeds(6))
        in_own_process([=] {
            constexpr raid_level levels[] = {raid_level::raid0, raid_level::raid1, raid_level::raid5};
            rig machine({.disks = 6, .seed = seed, .traits = {}});
            host::volume_request request = unscanned(levels[seed % 3], 4, 16, 1536);
            request.spares = {4};

            // RAID 0 takes a spare only with this setting, and there are no settings before the first volume.
            host::create_volume({.drives = {5}});
            global_ris->ctlr.drive_cfg_flags |= DRIVE_CFG_PREDICTIVE_SPARES;
            volume_model volume(machine, request);
            volume.fill();

            // The copy's reads overtake the member's writes. Each block is written once, so that no later write mends
            // what the copy has undone.
            machine.disk(1).on_command([](const machine::ata_command &command) {
                return machine::fault{.delay_ns = command.is_write() && command.lba < 1536 ? 100 * NS_PER_MS : 0};
            });
            machine.disk(4).on_command([](const machine::ata_command &command) {
                return machine::fault{
                    .delay_ns = command.is_write() && command.blocks() > 1 && command.lba == 0 ? 1500 * NS_PER_MS : 0};
            });
            drive_params[1].qdepth_limit = 1;
            std::vector<thread> writers;
            for (u64 row = 0; row < 12; row++)
                writers.emplace_back("writer", [&volume, row] { volume.write(row * 128 + 16, 1); });
            sleep_ns((1 + seed % 5 * 17) * NS_PER_MS);
            predictive_fail_drive(1);
            writers.clear();

            ASSERT_TRUE(eventually([&] { return unit_cfg(volume.unit())->drive_state[1] == MEMBER_FAILED; }));
            EXPECT_EQ(host::find_volume(volume.unit())->state, VOL_OK);
            EXPECT_TRUE(volume.disks_agree(1));
            EXPECT_TRUE(same_blocks(machine.disk(4).peek(0, volume.info().blocks_per_drive), volume.expected_image(1)));
        });
}

// The parity isn't built yet, so the other members can't tell what the retired one had.
TEST(PredictiveSpare, IsReadForRequestsThatWaitAtItsMemberWhenThatIsRetired)
{
    for (const u64 seed : seeds(2))
        in_own_process([=] {
            constexpr u64 STRIP = 16, ROW = 3 * STRIP, ROWS = 32;
            rig machine({.disks = 5, .seed = seed, .traits = {}});
            machine.disk(1).poke(0, random_blocks(ROWS * STRIP, seed));
            host::volume_request request = unscanned(raid_level::raid5, 4, STRIP, ROWS * ROW);
            request.spares = {4};
            const unsigned unit = host::create_volume(request);
            global_ris->ctlr.drive_cfg_flags |= DRIVE_CFG_PREDICTIVE_SPARES;
            unit_cfg(unit)->no_write_yet_zones = 0;  // or the copy would leave them out

            // The host writes what is there already.
            bytes data(ROWS * ROW * BLOCK_BYTES);
            ASSERT_TRUE(ok(host::read_blocks(unit, 0, data)));
            const auto holds = [&](u64 row, u64 blocks) {
                return volume_holds(unit, row * ROW, {&data[row * ROW * BLOCK_BYTES], blocks * BLOCK_BYTES});
            };
            const auto write = [&](u64 row) {
                EXPECT_TRUE(ok(host::write_blocks(unit, row * ROW, {&data[row * ROW * BLOCK_BYTES], BLOCK_BYTES})));
            };
            write(0);  // a volume's first write waits for a save
            const pool_watch pools;

            // The host comes when the copy is about to end.
            std::atomic<bool> copied{false};
            machine.disk(4).on_command([&](const machine::ata_command &command) {
                if (!command.is_write() || command.blocks() != ROWS * STRIP)
                    return machine::fault{};
                copied = true;
                return machine::fault{.delay_ns = 100 * NS_PER_MS};
            });
            predictive_fail_drive(1);
            ASSERT_TRUE(eventually([&] { return copied.load(); }));
            drive_params[1].qdepth_limit = 1;
            machine.disk(1).answer_late(10 * NS_PER_MS);
            std::vector<thread> users;
            for (u64 row = 0; row < ROWS / 2; row++) {
                users.emplace_back("reader", [&, row] { EXPECT_TRUE(holds(row, ROW)); });
                users.emplace_back("writer", [&, row] { write(ROWS / 2 + row); });
            }
            users.clear();
            ASSERT_TRUE(eventually([&] { return unit_cfg(unit)->drive_state[1] == MEMBER_FAILED; }));
            EXPECT_EQ(host::find_volume(unit)->state, VOL_OK);

            host::fail_drive(0);
            for (u64 row = ROWS / 2; row < ROWS; row++)
                EXPECT_TRUE(holds(row, 1));
        });
}

// What is left is enough for the largest chain, and little more.
class drained_pools {
public:
    explicit drained_pools(u32 strip_blocks = 16)
    {
        for (u32 left = physical_requests_available(); left > REQUESTS_LEFT; left--)
            requests_.push_back(alloc_physical_startup());
        for (const u32 left = STRIPS_LEFT * strip_blocks; XRRAM_Avail() > left;)
            XRRAM_Alloc_No_Wait(std::min(XRRAM_Largest(), XRRAM_Avail() - left), &buffers_.emplace_back());
    }

    ~drained_pools()
    {
        return_requests();
        std::ranges::for_each(buffers_, XRRAM_Free);
    }

    void return_requests() { std::ranges::for_each(std::exchange(requests_, {}), free_physical_request); }

private:
    static constexpr u32 REQUESTS_LEFT = 16;

    // A step of the rebuild takes five buffers of four strips. However the first four lie, the last must find a gap.
    static constexpr u32 STRIPS_LEFT = 40;

    std::vector<preq_struct *> requests_;
    std::vector<xrram_desc *> buffers_;
};

TEST(ExhaustedPools, MakeWritesWaitAndGoOnWithoutALeak)
{
    for (const u64 seed : seeds(6))
        in_own_process([=] {
            rig machine({.disks = 6, .seed = seed, .traits = {}});
            volume_model parity(machine, unscanned(raid_level::raid5, 6, 16, 1280));
            volume_model mirror(machine, unscanned(raid_level::raid1, 6, 16, 1024));
            parity.fill();
            mirror.fill();
            if (seed % 2)
                unit_cfg(parity.unit())->surface.flags |= SURFACE_INIT_COMPLETE;
            const std::optional<unsigned> missing = seed % 3 == 0 ? std::optional(2u) : std::nullopt;
            if (missing)
                host::fail_drive(*missing);
            const pool_watch pools;
            std::optional<drained_pools> drained(std::in_place);

            const workload load{.seed = seed, .commands = 60, .depth = 16, .longest = 200, .write_percent = 80};
            {
                const thread beside("mirror", [&] { mirror.run(load); });
                parity.run(load);
            }
            EXPECT_EQ(alloc_physical_stall_count.get(), 0u);  // writes wait in their volumes' queues, and no task does

            drained.emplace(4);  // fewer buffers than a long write needs
            drained->return_requests();
            machine.disk(0).answer_late(NS_PER_MS);
            parity.run(load);
            EXPECT_EQ(alloc_xrram_stall_count.get(), 0u);

            drained.reset();
            parity.run(load);
            EXPECT_GT(stripe_lock_fairness_counter1.get(), 0u);

            EXPECT_TRUE(parity.disks_agree(missing));
            EXPECT_TRUE(mirror.disks_agree(missing));
        });
}

// The writes that hold everything now wait for the Error task and for a save of the record, and the rebuild competes
// with them: none of these may need what the writes hold.
TEST(ExhaustedPools, StillLetAMemberFailAndItsSpareBeRebuilt)
{
    // The last has rows long enough for the Complete task to copy some of them.
    constexpr std::pair<raid_level, u32> shapes[] = {
        {raid_level::raid1, 16}, {raid_level::raid5, 16}, {raid_level::raid5, 128}};
    for (const u64 seed : seeds(6))
        in_own_process([=] {
            const auto [level, strip] = shapes[seed % count_of(shapes)];
            rig machine({.disks = 5, .seed = seed, .traits = {}});
            host::volume_request request = unscanned(level, 4, strip, 12 * strip);
            request.spares = {4};
            volume_model volume(machine, request);
            volume.fill();
            const pool_watch pools;
            drained_pools drained(strip);
            if (seed % 2)
                drained.return_requests();

            machine.disk(1).on_command([&machine, left = 20 + seed % 50](const machine::ata_command &) mutable {
                if (left-- == 0)
                    machine.pull(1);
                return machine::fault{};
            });
            const auto rebuilt = [ld = unit_cfg(volume.unit())] {
                return ld->spare_map[1] == 4 && ld->volume_state == VOL_OK;
            };
            for (u64 turn = 0; turn < 50 && !rebuilt(); turn++) {
                volume.run({.seed = seed + turn, .commands = 40, .depth = 16, .write_percent = 80});
                msleep(100);
            }

            ASSERT_TRUE(eventually(rebuilt));
            EXPECT_TRUE(volume.disks_agree(1));
            EXPECT_TRUE(same_blocks(machine.disk(4).peek(0, volume.info().blocks_per_drive), volume.expected_image(1)));
        });
}

}  // namespace
}  // namespace tarvo::test
