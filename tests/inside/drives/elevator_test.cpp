// The order in which a drive gets its requests, how long it has for them, and what a bus reset does to them.
#include "firmware/bkgnd/heartbeat.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {
namespace {

using host::block_queue;

// One slow disk as a volume of its own. What these tests expect depends on time, so theirs is always simulated.
struct slow_disk {
    rig machine;
    volume_model volume{machine, {.drives = {0}}};
    block_queue queue{volume.unit()};
    host::dma_buffer memory{2016 * BLOCK_BYTES};
    std::vector<u64> order;

    slow_disk(u16 depth, u64 delay_ms, u16 rotation_rate = 7200)
        : machine({.disks = 1, .mode = scheduler_mode::simulated, .traits = {.rotation_rate = rotation_rate}})
    {
        volume.fill();
        drive_params[0].qdepth_limit = depth;
        machine.disk(0).on_command([this, delay_ms](const machine::ata_command &command) {
            if (command.is_read())
                order.push_back(command.lba);
            return machine::fault{.delay_ns = delay_ms * NS_PER_MS};
        });
    }

    void read(u64 block, u32 count = 1)
    {
        queue.submit(block_queue::reading, block, memory.span().first(count * BLOCK_BYTES), block);
    }

    void drain()
    {
        while (queue.outstanding() != 0)
            EXPECT_TRUE(ok(queue.wait()));
    }
};

TEST(Elevator, SortsInAscendingSweepsForARotatingDiskOnly)
{
    const std::vector<u64> arrivals = {900, 500, 700, 100, 600, 300, 800, 200};
    const std::vector<u64> swept = {900, 500, 600, 700, 800, 100, 200, 300};
    for (const u16 rotation_rate : {7200, 1})
        in_own_process([&] {
            slow_disk disk(1, 20, rotation_rate);
            for (const u64 block : arrivals) {
                disk.read(block);
                sleep_ns(NS_PER_MS);
            }
            disk.drain();
            EXPECT_EQ(disk.order, rotation_rate == 1 ? arrivals : swept);
        });
}

TEST(Elevator, ServesBothEndsOfADiskThatAStreamInTheMiddleKeepsBusy)
{
    // With 150 waiting, both sweeps are full and the rest spills.
    for (const size_t backlog : {8, 150})
        in_own_process([=] {
            slow_disk disk(1, 1);
            u64 next = 1000;
            while (disk.queue.outstanding() < backlog)
                disk.read(next++);
            disk.read(16000);
            disk.read(0);
            while (next < 1600) {
                EXPECT_TRUE(ok(disk.queue.wait()));
                disk.read(next++);
            }
            disk.drain();

            EXPECT_EQ(disk.order.size(), 602u);
            for (const u64 end : {0, 16000})
                EXPECT_LT(size_t(std::ranges::find(disk.order, end) - disk.order.begin()), backlog + 110) << end;
        });
}

TEST(Elevator, SendsNoMoreWhileARequestIsOverdue)
{
    in_own_process([] {
        slow_disk disk(32, 100);
        update_elevator(5);

        disk.read(1);
        sleep_ns(5 * NS_PER_MS);
        disk.read(2);
        sleep_ns(20 * NS_PER_MS);
        disk.read(3);
        sleep_ns(20 * NS_PER_MS);
        EXPECT_EQ(pdd[0].pdd_outstanding.get(), 2u);
        EXPECT_EQ(pdd[0].pdd_queued.get(), 1u);
        disk.drain();
    });
}

TEST(DriveTimeouts, GrowWithTheTransferAndForWhatWaitsBehindALongOne)
{
    in_own_process([] {
        slow_disk disk(32, 20);
        const auto seconds_for = [&](u64 block, u32 count) {
            disk.read(block, count);
            sleep_ns(NS_PER_MS);
            interrupts_off lock;
            for (const preq_struct *it : IoPathVars.outstanding_physicals)
                if (it->block == block)
                    return double(it->timeout_expiry - one_sec_tick);
            return 0.0;
        };

        EXPECT_NEAR(seconds_for(1, 1024), 20, 1);
        EXPECT_NEAR(seconds_for(2, 1025), 60, 1);
        EXPECT_NEAR(seconds_for(3, 1), 60, 1);
        disk.drain();
        EXPECT_NEAR(seconds_for(4, 1), 20, 1);
        disk.drain();
    });
}

TEST(BusReset, HoldsEveryRequestUntilItsDriveHasAnsweredAndLosesNone)
{
    for (const u64 seed : seeds(4))
        in_own_process([=] {
            rig machine({.disks = 8, .seed = seed, .traits = {}});
            volume_model volume(machine, {.level = seed % 2 ? host::raid_level::raid5 : host::raid_level::raid1,
                                          .drives = {4, 5, 6, 7},
                                          .strip_blocks = 16,
                                          .blocks = 1536});
            volume.fill();
            for (unsigned drive = 4; drive < 8; drive++)
                machine.disk(drive).answer_late(20 * NS_PER_MS);

            {
                const thread traffic("traffic", [&] { volume.run({.seed = seed, .depth = 24, .longest = 128}); });
                sleep_ns((10 + seed % 20 * 7) * NS_PER_MS);
                EXPECT_TRUE(eventually([] { return IoPathVars.physicals_outstanding != 0; }));
                EXPECT_EQ(PAL_API_ResetAllPorts(0), 0u);

                // The second comes at a different stage of the first one's recovery for each seed.
                sleep_ns(seed % 6 * 1100 * NS_PER_MS);
                EXPECT_EQ(PAL_API_ResetAllPorts(0), 0u);
            }

            EXPECT_TRUE(eventually([] { return !IoPathVars.reset_recovery_active; }));
            EXPECT_EQ(host::find_volume(volume.unit())->state, VOL_OK);
            EXPECT_TRUE(volume.disks_agree());
        });
}

}  // namespace
}  // namespace tarvo::test
