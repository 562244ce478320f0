// The background task: its pauses, and the chores that talk to devices.
#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/commands/cli/watchers.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "tests/inside/in_task.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

host::reply pause_background_work(bool hot_plug_too = false)
{
    return host::ciss(host::CONTROLLER_LUN,
                      {.cdb = {SCSI_BMIC_DATA_OUT, 0, 0, 0, 0, hot_plug_too, BMIC_BKGND_DISABLE}});
}

host::reply resume_background_work()
{
    return host::bmic_write(BMIC_BKGND_ENABLE, {});
}

TEST(BackgroundTask, APauseStopsARebuildAndNothingElse)
{
    for (const u64 seed : seeds(2)) {
        in_own_process([&] {
            rig r({.disks = 3, .data_blocks = 32768, .seed = seed});
            const unsigned unit =
                filled_volume({.level = raid1, .drives = {0, 1}, .blocks = 32768, .spares = {2}}).unit;
            std::atomic<unsigned> commands{0};
            r.disk(2).answer_late(500 * NS_PER_MS);
            r.pull(1);
            ASSERT_TRUE(reaches_state(unit, VOL_REBUILDING));

            ASSERT_TRUE(ok(pause_background_work()));
            r.disk(2).on_command([&](const machine::ata_command &) {
                commands++;
                return machine::fault{};
            });
            msleep(10000);
            EXPECT_EQ(commands, 0u);
            EXPECT_TRUE(contains(r.console("calc 6 * 7"), "= 42("));
            const bytes data = random_blocks(64, seed);
            EXPECT_TRUE(ok(host::write_blocks(unit, 30000, data)));
            EXPECT_EQ(host::find_volume(unit)->state, VOL_REBUILDING);

            ASSERT_TRUE(ok(resume_background_work()));
            ASSERT_TRUE(eventually([&] { return r.disk(2).peek(30000, 64) == data; }));
            EXPECT_TRUE(reaches_state(unit, VOL_OK));
            r.disk(2).on_command(nullptr);
        });
    }
}

TEST(BackgroundTask, ASecondHoldOfHotPlugEventsDoesNotForgetWhatTheFirstHasDropped)
{
    in_own_process([] {
        rig r({.disks = 1});
        ASSERT_TRUE(ok(pause_background_work(true)));
        r.plug(1, r.new_disk());
        msleep(5000);
        ASSERT_TRUE(ok(pause_background_work(true)));
        EXPECT_FALSE(host::identify_drive(1));

        ASSERT_TRUE(ok(resume_background_work()));
        EXPECT_TRUE(host::identify_drive(1));
    });
}

TEST(BackgroundTask, WhenItNeverLeavesTheUnloadAndAWaitingToolComeBackAllTheSame)
{
    in_own_process([] {
        rig r({.disks = 0, .mode = scheduler_mode::simulated});
        r.allow_debug_assertions();
        std::atomic<bool> unloaded{false};
        run_in_background_task([&] {
            while (!unloaded)
                msleep(1000);
        });
        thread tool("tool", [] { EXPECT_FALSE(host::bmic_read(BMIC_NOTIFY_ON_EVENT, 512)); });
        msleep(1000);

        // Without memory there is no final flush, which would have answered the tool.
        set_failure_hook([](std::string_view call) { return call.ends_with("malloc"); });
        EXPECT_NE(unload_module(), "");
        tool.join();
        unloaded = true;
        EXPECT_TRUE(r.logged("leaving their memory allocated"));
        EXPECT_EQ(take_kernel_faults().size(), 1u);
    });
}

TEST(BackgroundTask, ADriveIsStoppedWhenItsSelfTestIsOverOrHasTakenTooLong)
{
    constexpr u8 IN_PROGRESS = 0x0F;
    const auto results = [](u8 state) { return bytes{0x10, 0, 0, 20, 0, 1, 3, 16, state, 0, 0, 0}; };
    const struct {
        const char *name;
        bytes page;
        u32 stopped_after_s;
    } cases[] = {{"over", results(0), 0}, {"no results", {0x10, 0, 0, 0}, 0}, {"endless", results(IN_PROGRESS), 180}};

    for (const auto &each : cases) {
        in_own_process([&] {
            sas_disk disk;
            sas_port port;
            port.attach(disk, 0);
            rig r(NO_SATA_DISKS);

            // What an earlier user has left in the buffer must not be taken for the drive's answer.
            in_task([] { memset(XRRAM_buffer(1), IN_PROGRESS, BLOCK_BYTES); });
            locked([&] {
                disk.script = answering(SCSI_LOG_SENSE, {.data = each.page});
                disk.history.clear();
            });
            const u64 start = clock_ns();
            dst_start_time[0] = OS_time_get();
            dst_running[0] = 1;

            ASSERT_TRUE(eventually([] { return pal_device(0).DevState.has(DEV_FAILED); }, 200)) << each.name;
            EXPECT_NEAR(double(clock_ns() - start) / NS_PER_SECOND, each.stopped_after_s, 2) << each.name;
            EXPECT_EQ(locked([&] { return disk.received(SCSI_START_STOP_UNIT).size(); }), 1u) << each.name;
        });
    }
}

TEST(BackgroundTask, AVolumeThatIsNeverScannedToItsEndIsReportedEachWeek)
{
    in_own_process([] {
        constexpr u32 DAY_TICKS = 24 * 60 * TICKS_PER_MINUTE;
        rig r({.disks = 2, .data_blocks = 1024});
        const unsigned unit = filled_volume({.level = raid1, .drives = {0, 1}}).unit;
        ASSERT_TRUE(eventually([=] { return unit_cfg(unit)->surface.pass_count != 0; }));

        auto let_days_pass = [day = 0u](unsigned days) mutable {
            in_task([&] {
                for (const u32 start = OS_time_get(); days > 0; days--)
                    check_surface_analysis_pass_counts(start + ++day * (DAY_TICKS + TICKS_PER_MINUTE));
            });
        };
        take_events(EVENT_SURFACE_PASS_COUNT);
        IoPathVars.diags_options = DIAGS_NO_SURFACE_ANALYSIS;
        msleep(5000);
        let_days_pass(1);
        EXPECT_EQ(take_events(EVENT_SURFACE_PASS_COUNT).size(), 1u);
        let_days_pass(7);
        EXPECT_TRUE(r.logged("Logical drive U00 has not completed a Surface Analysis pass in 7 days."));

        unit_cfg(unit)->surface.pass_count++;
        let_days_pass(1);
        EXPECT_TRUE(r.logged("Logical drive U00 has completed a surface analysis pass."));
        EXPECT_EQ(take_events(EVENT_SURFACE_PASS_COUNT).size(), 1u);
    });
}

TEST(BackgroundTask, AsksADiskForItsHealthHoweverLongAgoItDidSo)
{
    in_own_process([] {
        rig r({.disks = 1});
        r.disk(0).predict_failure(true);
        drive_params[0].last_overheated_check_time = OS_time_get() + (1u << 30);  // one year ago
        EXPECT_TRUE(r.wait_for_log("Predictive fail device: D000", 10));
    });
}

TEST(BackgroundTask, TheConsolesWatcherReportsAndRaisesAParameterAtItsInterval)
{
    in_own_process([] {
        static shared<u32> parameter;
        rig r({.disks = 1});
        filled_volume volume({.drives = {0}});
        locked([] {
            cli_bump_address = &parameter;
            cli_bump_description = "depth";
            cli_bump_interval = 2;
        });
        ASSERT_TRUE(r.wait_for_log("$$bump$$ [depth]=0x0:"));

        ASSERT_TRUE(ok(host::write_blocks(volume.unit, 0, random_blocks(1, 1))));
        msleep(3000);
        EXPECT_TRUE(r.logged("$$bump$$ [depth]=0x1: Cmds:max=0,outst=0,cmpl=1,"));
        EXPECT_EQ(parameter, 2u);
    });
}

}  // namespace
}  // namespace tarvo::test
