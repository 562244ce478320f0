// What only a SAS disk tells of its health, the record on a failed drive, and the settings that act on a prediction.
#include <numeric>

#include "firmware/bkgnd/health/drive_health.h"
#include "firmware/bkgnd/health/monitor_pass.h"
#include "firmware/drives/drive/failed_drive_record.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/health_queries.h"

namespace tarvo::test {
namespace {

// Checks how the health data of a scripted SAS disk reaches the drive records, the log and the
// volumes. Most tests change what the disk reports and then make the firmware look, either by a
// direct call in a task or by a whole monitor pass. Setting mon_perf_needed asks for that pass,
// which is over once this flag and mon_perf_running are both clear; run_pass() waits for that, so
// the checks after it see a finished pass. Each test body runs in a process of its own, so globals
// changed by one don't reach the next.
void run_pass()
{
    mon_perf_needed = 1;
    ASSERT_TRUE(eventually([] { return !mon_perf_needed && !mon_perf_running; }));
}

TEST(SasHealth, OnlyTheFieldsOfTheExceptionsPageThatCameAreBelieved)
{
    in_own_process([] {
        sas_disk disk;
        disk.health = {.power_on_minutes = 600};
        sas_port port;
        port.attach(disk, 0);
        rig r(NO_SATA_DISKS);
        EXPECT_EQ(drive_identity(0).power_on_hours, 10u);

        // The cases build on each other: a field that did not come keeps its value from the case
        // before. The first ends in 0x0E10 = 3600 minutes, hence 60 hours. The second has length
        // 3, which covers two sense bytes and the temperature 42, so the 99 behind them is ignored
        // and the highest stays 50.
        const struct {
            bytes parameter;  // from its length on
            u8 temperature, highest;
            u16 hours;
            const char *line;
        } cases[] = {
            {{16, 0, 0, 41, 60, 50, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x0E, 0x10}, 41, 50, 60},
            {{3, 0, 0, 42, 60, 99, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 42, 50, 60},
            {{16, 0, 0, 43, 60, 61}, 43, 61, 60, "temperature once reached 61C (limit=60C)"},
            {{5, 0x0B, 1, 59, 60, 61}, 59, 61, 60, "is overheated (temp=59C, limit=60C)"},
            {{16, 0}, 59, 61, 60},
            {{5, 0x5D, 0, 62, 60, 62}, 62, 62, 60, "is overheated (temp=62C, limit=60C)"},
        };
        for (const auto &each : cases) {
            SCOPED_TRACE(int{each.temperature});
            locked([&] {
                // The three bytes are the parameter code and the control byte; the case adds
                // length and data. The page may end sooner than the length says: the third case
                // declares 16 bytes and brings 5, so 61 is taken and the hours stay 60.
                bytes &page = disk.log_pages[0x2F] = {0, 0, 3};
                page.insert(page.end(), each.parameter.begin(), each.parameter.end());
            });
            r.clear_log();
            in_task([] { check_for_drive_overheated(0); });
            const identify_physical_drive_reply identity = drive_identity(0);
            EXPECT_EQ(identity.temperature_current, each.temperature);
            EXPECT_EQ(identity.temperature_max, each.highest);
            EXPECT_EQ(identity.power_on_hours, each.hours);
            // The fourth case is overheated at 59C, below its limit of 60C, because of its sense
            // bytes 0x0B, 1.
            EXPECT_TRUE(each.line ? r.wait_for_log(each.line, 2) : !r.logged("SN="));
        }
        // Sense code 0x5D in the last case is a failure prediction, reported besides the heat.
        EXPECT_TRUE(r.wait_for_log("Predictive fail device: D000"));
    });
}

TEST(SasHealth, ScanResultsDefectsAndTheSpinUpTimeAreTakenIn)
{
    in_own_process([] {
        sas_disk disk, slow;
        // The second number is the entry's status: 1, 4 and 8 lead to a rewrite, 2 and 6 do not.
        // Block disk.blocks lies just past the end of the disk.
        disk.scan_results = {{100, 1}, {101, 2}, {102, 4}, {disk.blocks, 1}};
        disk.scan_results->resize(40, {103, 6});  // more than a block of them
        // Entry 41, behind 36 copies of block 103, is found only if reading goes on past the first
        // block of results.
        disk.scan_results->push_back({104, 8});
        disk.defects = 3;
        slow.started = false;
        slow.answers_start_after_ns = 7 * NS_PER_SECOND;
        sas_port port;
        port.attach(disk, 0);
        rig r(NO_SATA_DISKS);
        const filled_volume volume({.drives = {0}});
        run_pass();

        // Each block is tested by rewriting it, and then leaves the list.
        ASSERT_TRUE(eventually([] { return get_media_error_count() == 0; }));
        // Blocks in hex: 0x64 is 100 and 0x68 is 104.
        for (const auto &[block, listed] :
             {std::pair{"64", true}, {"65", false}, {"66", true}, {"67", false}, {"68", true}})
            EXPECT_EQ(r.wait_for_log("Clear media error D000 block=0x" + std::string(block), 1), listed) << block;
        EXPECT_TRUE(volume.is_whole());

        // Parameter 0 has no data, parameter 1 has only 5 bytes, and parameter 2 claims 200 bytes
        // where the page ends.
        locked([&] { disk.log_pages[0x15] = {0, 0, 3, 0, 0, 1, 3, 5, 0, 0, 0, 0, 0x10, 0, 2, 3, 200}; });
        r.clear_log();
        run_pass();
        EXPECT_FALSE(r.wait_for_log("media error", 2)) << "parameters that are too short, or too long";

        // A page that is gone must also lose its flag, which the next pass takes back.
        locked([&] { disk.log_pages.clear(), disk.scan_results.reset(); });
        run_pass();
        EXPECT_FALSE(drive_params[0].supported_log_page_flags.has(HAS_LOG_BACKGROUND_SCAN));

        const bytes text(MONITOR_CLEARING_TEXT, MONITOR_CLEARING_TEXT + MONITOR_CLEARING_TEXT_BYTES);
        EXPECT_TRUE(ok(host::bmic_write(BMIC_MON_PERF, text, {.parameter = monitor_parameter(0, 0, MONITOR_CLEAR)})));
        EXPECT_EQ(mp_get(0, MP_REALLOCATED_SECTORS, false), 3u);

        // The start takes 7 seconds and the time is kept in tenths of a second, hence 70.
        port.attach(slow, 1);
        let_seconds_pass(40);
        const monitor_reply life = host::drive_counters(port.index_of(slow)).value();
        EXPECT_EQ(life.spin_up_cycles, 1u);
        EXPECT_EQ(life.last_spin_up_time, 70u);
    });
}

TEST(FailedDriveRecord, LiesInTheDisksLogOrElseInItsMetadataArea)
{
    in_own_process([] {
        sas_disk disk;
        // An empty page 0x0F gives the SAS disk a log to write to; the SATA disk, drive 0, takes
        // the other way, into its metadata area.
        disk.log_pages[0x0F] = {};
        sas_port port;
        port.attach(disk, 1);
        rig r({.disks = 1});
        for (unsigned drive : {0, 1}) {
            mp_add(drive, MP_TIMEOUTS, 7 + drive);
            in_task([=] {
                check_for_drive_overheated(drive);
                EXPECT_EQ(save_failed_drive_acl_data(drive, FAIL_PREDICTED).bits, 0);
            });
        }

        // The metadata copy opens with a log page header: page 0x0F, length 0x0900 = 2304. With
        // these 4 bytes it ends at 2308, within the five blocks read.
        const bytes stored = r.disk(0).peek(metadata_block(r.disk(0), 0x6250), 5);
        EXPECT_EQ(load_be32(&stored[0]), 0x0F000900u);
        EXPECT_TRUE(locked([&] { return disk.written.empty(); }));
        const bytes pages[] = {bytes(&stored[4], &stored[2308]), locked([&] { return disk.log_pages[0x0F]; })};
        for (unsigned drive : {0, 1}) {
            ASSERT_EQ(pages[drive].size(), 2304u);
            bytes record;
            // The record is cut into 9 parameters of 256 bytes, each with a 4-byte header (number,
            // 0x83, length 0xFC = 252), so the headers must be taken out before any offset into
            // the record holds.
            for (u32 k = 0; k < 9; k++) {
                const u8 *parameter = &pages[drive][256 * k];
                EXPECT_EQ(load_be32(parameter), k << 16 | 0x83FC);
                record.insert(record.end(), parameter + 4, parameter + 256);
            }
            // The first 2140 bytes, checksum included, add up to 0 modulo 256.
            EXPECT_EQ(u8(std::accumulate(&record[0], &record[2140], 0)), 0);
            EXPECT_EQ(load_le16(&record[22]), controller_identity().subsystem_id);
            EXPECT_EQ(record[82], 55);
            EXPECT_EQ(record[87], drive == 0 ? 31 : 30);
            EXPECT_EQ(load_le32(&record[104]) & 0xFFFFFF, 0x4014u);
            EXPECT_EQ(load_le16(&record[1396 + 152]), 7 + drive);
            EXPECT_EQ(load_le16(&record[1812]), 0x0054);
        }
    });
}

TEST(PredictedFailure, IsCopiedToASpareOrFailedWhereTheSettingsSaySo)
{
    for (const drive_cfg_bits setting : {DRIVE_CFG_PREDICTIVE_SPARES, DRIVE_CFG_FAIL_ON_PREDICTION}) {
        in_own_process([=] {
            guarded_volume v(RAID5, {.spares = 1});
            locked([=] { global_ris->ctlr.drive_cfg_flags |= setting; });
            v.start_load();
            v.disk(1).predict_failure(true);
            ASSERT_TRUE(eventually([&] { return !v.info().active_spares.empty(); }, 200));
            ASSERT_TRUE(eventually([&] { return v.info().drives_to_rebuild.empty(); }, 200));
            EXPECT_EQ(v.logged("DEGRADED"), setting == DRIVE_CFG_FAIL_ON_PREDICTION);

            // RAID 5 bears the loss of one disk. Losing disk 1 and then disk 0 leaves the data
            // readable only if the spare has really taken the place of disk 1.
            v.pull(1);
            v.run_load(50);
            v.pull(0);
            v.run_load(50);
            v.stop_load();
            EXPECT_TRUE(v.reads_back());
        });
    }
}

}  // namespace
}  // namespace tarvo::test
