// A disk's predictions, heat, wear and age, as the host and the console learn of them.
#include "firmware/protocol/event_fields.h"
#include "tests/support/health_queries.h"

namespace tarvo::test {
namespace {

// Checks how a disk's predicted failure, heat, wear and age, and the record kept for each drive,
// reach the host's identify reply, its events and the console. A test changes the condition of a
// simulated disk, lets a probing round go by and then compares flags and counts events or log
// lines. The wait is 182 seconds, three minutes and two to spare. Much depends on memory: what is
// reported once, what outlives a restart, and what must not pass to the next disk in a bay.
constexpr u64 PROBE_PERIOD_S = 3 * 60 + 2;
// In ATA identify data a rotation rate of 1 stands for a medium that does not rotate.
const machine::disk_traits SOLID_STATE{.rotation_rate = 1};

bool is_flagged(unsigned drive)
{
    return drive_identity(drive).more_flags & IDP_SMART_ERRORS_EVER;
}

TEST(DriveHealth, APredictedFailureIsReportedOnceAndStaysWithItsDisk)
{
    for (const machine::board board : ALL_BOARDS) {
        guarded_volume v(RAID5, {.server = {.kind = board}});
        v.start_load();
        v.disk(2).predict_failure(true);
        ASSERT_TRUE(v.wait_for_log("Predictive fail device: D002", PROBE_PERIOD_S));
        v.stop_load();
        let_seconds_pass(PROBE_PERIOD_S);
        EXPECT_EQ(v.count_events(EVENT_DRIVE_FAILURE_PREDICTED), 1u);
        for (unsigned drive = 0; drive < 4; drive++)
            EXPECT_EQ(is_flagged(drive), drive == 2);

        // The disk has changed its mind, but its history hasn't.
        v.disk(2).predict_failure(false);
        v.reload();
        EXPECT_TRUE(is_flagged(2));
        // The second event comes from the saved history after the reload, since the disk itself no
        // longer predicts anything.
        ASSERT_TRUE(eventually([&] { return v.count_events(EVENT_DRIVE_FAILURE_PREDICTED) == 2; }));

        v.pull(2);
        ASSERT_TRUE(v.reaches(VOL_DEGRADED));
        v.plug(2, v.new_disk());
        ASSERT_TRUE(v.reaches(VOL_OK));
        let_seconds_pass(PROBE_PERIOD_S);
        EXPECT_FALSE(is_flagged(2));
        EXPECT_EQ(v.count_events(EVENT_DRIVE_FAILURE_PREDICTED), 2u);
        EXPECT_TRUE(v.reads_back());
    }
}

TEST(DriveHealth, ADiskThatIsSwappedInWhileHotPlugIsHeldInheritsNoPrediction)
{
    rig r({.disks = 1});
    r.disk(0).predict_failure(true);
    ASSERT_TRUE(r.wait_for_log("Predictive fail device: D000", PROBE_PERIOD_S));

    // With background work held, the disks are exchanged without the controller following it step
    // by step. When work resumes the bay is occupied as before, and only the disk's identity tells
    // the two apart.
    ASSERT_TRUE(ok(host::bmic_read(BMIC_BKGND_DISABLE, 0)));
    r.pull(0);
    let_seconds_pass(5);
    r.plug(0, r.new_disk());
    let_seconds_pass(20);
    ASSERT_TRUE(ok(host::bmic_read(BMIC_BKGND_ENABLE, 0)));
    let_seconds_pass(PROBE_PERIOD_S);
    // Disk 1 is the replacement, so this shows that the bay was identified anew before its flag is
    // judged.
    EXPECT_EQ(text_of(drive_identity(0).serial_number), r.disk(1).serial_number());
    EXPECT_FALSE(is_flagged(0));
    EXPECT_EQ(times_logged(r, "Predictive fail device"), 1u);
}

TEST(DriveHealth, HeatIsReportedOnceAnEpisodeAndTheHoursStayTheDisksOwn)
{
    // The line counts are running totals. 65 is still within the limit and 66 is not; 70 belongs
    // to the same episode, 40 ends it and 67 starts the second. The highest value is logged once,
    // even when it rises from 66 to 70. At -128 the host sees 255 and neither flag, although the
    // highest is 70.
    const struct {
        s8 now, highest;
        u8 shown;
        bool hot, was_hot;
        unsigned hot_lines, once_lines;
    } steps[] = {
        {65, 65, 65, false, false, 0, 0},    {40, 66, 40, false, true, 0, 1}, {66, 66, 66, true, true, 1, 1},
        {70, 70, 70, true, true, 1, 1},      {40, 70, 40, false, true, 1, 1}, {67, 70, 67, true, true, 2, 1},
        {-128, 70, 255, false, false, 2, 1},
    };
    rig r({.disks = 1, .load = false});
    r.disk(0).set_health({.power_on_hours = 31000});
    r.load();
    for (const auto &step : steps) {
        SCOPED_TRACE(int{step.now});
        r.disk(0).set_health({step.now, step.highest, 31000});
        let_seconds_pass(PROBE_PERIOD_S);
        const identify_physical_drive_reply identity = drive_identity(0);
        EXPECT_EQ(identity.temperature_current, step.shown);
        EXPECT_EQ(identity.temperature_max, step.highest);
        EXPECT_EQ(identity.power_on_hours, 31000u);
        EXPECT_EQ(bool(identity.even_more_flags & IDP_OVERHEATED), step.hot);
        EXPECT_EQ(bool(identity.extra_flags & IDP_WAS_OVERHEATED), step.was_hot);
        EXPECT_EQ(times_logged(r, "is overheated"), step.hot_lines);
        EXPECT_EQ(times_logged(r, "temperature once reached 66C (limit=65C)"), step.once_lines);
    }
}

TEST(DriveHealth, EachDegreeOfWearIsOneEvent)
{
    // Wear is in hundredths of a percent, so 9500 leaves 5 percent. The days follow from the pace
    // so far: 4230 in 1000 hours leaves 5770, which lasts 1364 hours or 56 whole days. With 4200
    // it would be 57 days, one too many for an event, and at 23 hours the disk is too young for an
    // estimate.
    const struct {
        u16 hours, wear;
        unsigned left;  // in the event: days, or percent; 0 for no event
    } steps[] = {{23, 4230, 0},   {1000, 4200, 0}, {1000, 4230, 56}, {1001, 9499, 0},
                 {1002, 9500, 5}, {1003, 9799, 0}, {1004, 9800, 2},  {1005, 9900, 0}};
    rig r({.disks = 1, .traits = SOLID_STATE});
    EXPECT_TRUE(contains(r.console("set gas_gauge_timer 0"), "SSD usage check time: 30 minutes (Default)"));
    EXPECT_TRUE(contains(r.console("set gas_gauge_timer 1"), "SSD usage check time: 1 minutes\n"));
    for (const auto &step : steps) {
        SCOPED_TRACE(step.wear);
        r.disk(0).set_health({.power_on_hours = step.hours, .wear = step.wear});
        let_seconds_pass(61);
        const std::vector<event_notify_record> events = take_events(EVENT_DRIVE_WEAR_THRESHOLD);
        ASSERT_EQ(events.size(), step.left != 0);
        if (step.left) {
            EXPECT_TRUE(contains(events[0].text, std::to_string(step.left) + (step.left == 56 ? " days" : " percent")));
        }
        EXPECT_EQ(drive_identity(0).ssd_percentage_used, step.wear);
        EXPECT_EQ(drive_identity(0).power_on_hours, step.hours);
    }

    r.disk(0).on_command([](const machine::ata_command &command) {
        return machine::fault{command.opcode == machine::ata::READ_LOG_EXT ? machine::fault::abort
                                                                           : machine::fault::none};
    });
    let_seconds_pass(61);
    EXPECT_EQ(drive_identity(0).power_on_hours, 1005u) << "a question without an answer";
    r.disk(0).on_command(nullptr);

    r.disk(0).predict_failure(true);
    let_seconds_pass(PROBE_PERIOD_S);
    // A predicted failure alone must not pass for wear; the flag and its single event come when
    // the wear reaches 10000, which is 100 percent.
    EXPECT_FALSE(drive_identity(0).extra_flags & IDP_WORN_OUT);
    r.disk(0).set_health({.wear = 10000});
    let_seconds_pass(2 * PROBE_PERIOD_S);
    EXPECT_EQ(take_events(EVENT_DRIVE_WORN_OUT).size(), 1u);
    EXPECT_TRUE(drive_identity(0).extra_flags & IDP_WORN_OUT);
}

TEST(DriveHealth, ThePerDriveRecordIsWrittenAndShownAndASpoiledOneIsNotUsed)
{
    rig r({.disks = 2});
    const filled_volume volume({.drives = {0}});
    const u64 at = metadata_block(r.disk(0), 25480);

    EXPECT_TRUE(contains(r.console("ris show_drive_specific 0"), "Drive Specific data was invalid on D000"));
    r.console("ris set_bandwidth 0 0x1234 2 9");
    bytes record = r.disk(0).peek(at);
    EXPECT_EQ(load_le32(&record[4]), 12345u);
    EXPECT_EQ(load_le32(&record[32]), 0x1234u);
    EXPECT_EQ(load_le32(&record[40]), 9u);
    r.reload();
    EXPECT_TRUE(contains(r.console("ris show_drive_specific 0"), "1234"));

    // One flipped bit must have the whole record refused, so the bandwidth must not be shown
    // either, although its own bytes are intact.
    record[63] ^= 1;
    r.disk(0).poke(at, record);
    const std::string spoiled = r.console("ris show_drive_specific 0");
    EXPECT_TRUE(contains(spoiled, "was invalid") && !contains(spoiled, "1234")) << spoiled;

    r.console("ris clear_all_bandwidth");
    EXPECT_TRUE(contains(r.console("ris show_bandwidth 0"), "Drive Specific RIS: "));
    EXPECT_EQ(load_le32(&r.disk(0).peek(at)[32]), 0u);
    // The expected 512 bytes are all zero: nothing was ever written there.
    EXPECT_EQ(r.disk(1).peek(at), bytes(512)) << "a disk of no volume";
    EXPECT_TRUE(contains(r.console("ris set_bandwidth 200 1 2 3"), "D200 is not present"));
}

}  // namespace
}  // namespace tarvo::test
