// SENSE_CTLR_PARAMS and SET_CTLR_PARAMS.
#include "host/cache.h"
#include "tests/support/backed_volume.h"
#include "tests/support/console_calls.h"
#include "tests/support/drive_queries.h"
#include "tests/support/health_reader.h"
#include "tests/support/management_calls.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using parameters = controller_parameter_buffer;

constexpr u8 DRIVE_CACHES_ON = 0x01;

bytes sensed()
{
    const parameters now = host::sense_parameters();
    return {bytes_of(now).begin(), bytes_of(now).end()};
}

template <typename Change>
bytes change_parameters(Change change)
{
    parameters wanted = host::sense_parameters();
    change(wanted);
    host::set_parameters(wanted);
    return {bytes_of(wanted).begin(), bytes_of(wanted).end()};
}

// All of these lie in the configuration record.
void change_the_record(parameters &it)
{
    it.parameter_byte = 0x11;
    it.validate_command_lists = 1;
    it.misc_cfg_flags = 0x10;
    it.max_drive_queue_depth = 7;
    it.elevator_trend_count = 300;
    it.disable_elevator = 1;
    it.rebuild_priority = 200;
    it.expand_priority = 100;
    std::iota(std::begin(it.parameter_block), std::end(it.parameter_block), 1);
    it.parameter_word = 0x12345678;
    it.post_prompt_timeout = 9;
    it.auto_drive_slamming = 1;
    it.drive_cfg_flags = 0x08;
    it.more_cfg_flags = 0x01000000;
    it.elevator_latency_setting = 4;
}

void change_everything(parameters &it)
{
    change_the_record(it);
    it.bridge_revision = 3;
    it.more_nvram_flags = 0x01000000;
    std::iota(std::begin(it.access_id), std::end(it.access_id), 0x40);
    std::iota(std::begin(it.primary_boot_unit_id), std::end(it.primary_boot_unit_id), 0x60);
    std::iota(std::begin(it.secondary_boot_unit_id), std::end(it.secondary_boot_unit_id), 0x80);
}

u64 saves(rig &r)
{
    return stored_record(r.disk(0)).get(stored_record::SAVE_COUNT, 4);
}

std::vector<std::string> logged_changes(health_reader &reader)
{
    reader.catch_up();
    std::vector<std::string> changes;
    for (const health_record &record : reader.events())
        for (const auto &[name, value] : record.fields)
            if (record.text(name).find("was changed") != std::string::npos)
                changes.push_back(record.text(name));
    return changes;
}

TEST(ControllerParameters, ReadBackAsSetAndAreKept)
{
    rig r({.disks = 1, .data_blocks = 1024});
    host::create_volume({.drives = {0}});
    const bytes wanted = change_parameters(change_everything);
    EXPECT_TRUE(same_blocks(sensed(), wanted));
    r.console("set fls_setting 4");
    EXPECT_TRUE(same_blocks(sensed(), wanted));
    health_reader reader;
    const std::vector<std::string> changes = logged_changes(reader);
    ASSERT_EQ(changes.size(), 9u);
    EXPECT_TRUE(changes[0].starts_with("Maximum Queue Depth was changed from 0x0 to 0x7")) << changes[0];
    r.restart();
    EXPECT_TRUE(same_blocks(sensed(), wanted));

    // Parameters that can't be changed keep their values, and so do those that aren't sent.
    change_parameters([](parameters &it) {
        it.host_prefetch_disable = 1;
        it.elevator_latency_setting = 6;
        it.ram_drive_mb = 5;
    });
    EXPECT_TRUE(r.logged("Host Prefetch is STILL ENABLED"));
    EXPECT_TRUE(ok(host::bmic_write(BMIC_SET_CTLR_PARAMS, bytes{0x22})));
    bytes expected = wanted;
    expected[0] = 0x22;
    r.restart();
    EXPECT_TRUE(same_blocks(sensed(), expected));
}

TEST(ControllerParameters, SendingBackWhatWasSensedChangesNothing)
{
    for (const bool changed_before : {false, true}) {
        rig r({.disks = 1, .data_blocks = 1024});
        host::create_volume({.drives = {0}});
        if (changed_before)
            change_parameters(change_everything);
        health_reader reader;
        const std::vector<std::string> changes = logged_changes(reader);

        machine::companion &board = *r.server().controller_function();
        const auto written = [&] {
            return std::tuple(saves(r), board.pages_written(machine::LOCAL_NVRAM),
                              board.pages_written(machine::BOOTSTRAP_NVRAM));
        };
        const auto before = written();
        EXPECT_EQ(change_parameters([](parameters &) {}), sensed());
        EXPECT_EQ(written(), before);
        EXPECT_EQ(logged_changes(reader), changes);
    }
}

// How long 16 scattered reads take that are sent at once, to a disk that answers each 10 ms late.
u64 milliseconds_for_reads(rig &r)
{
    r.disk(0).answer_late(10 * NS_PER_MS);
    const u64 start = clock_ns();
    {
        std::vector<thread> readers;
        for (u64 block = 0; block < 1024; block += 64)
            readers.emplace_back("reader", [=] {
                bytes data(BLOCK_BYTES);
                EXPECT_TRUE(ok(host::read_blocks(0, block, data)));
            });
    }
    r.disk(0).answer_late(0);
    return (clock_ns() - start) / NS_PER_MS;
}

TEST(ControllerParameters, TheDrivesCachesAndTheirQueueDepthFollowAtOnceAndAfterAStart)
{
    rig r({.disks = 1, .data_blocks = 1024, .mode = scheduler_mode::simulated});
    host::create_volume({.drives = {0}});
    host::set_cache({.on = false});
    for (const bool on : {true, false}) {
        change_parameters([=](parameters &it) {
            it.drive_cfg_flags = on ? DRIVE_CACHES_ON : 0;
            it.max_drive_queue_depth = on ? 2 : 0;
        });
        for (const bool restarted : {false, true}) {
            if (restarted)
                r.restart();
            EXPECT_EQ(r.disk(0).write_cache_enabled(), on);
            EXPECT_EQ(milliseconds_for_reads(r) >= 80, on) << restarted;
        }
    }
}

TEST(ControllerParameters, TurningTheDrivesCachesOnDoesNotExposeWhatWasSynchronized)
{
    backed_volume v;
    ASSERT_TRUE(v.write_is_posted());
    ASSERT_TRUE(ok(host::flush_volume(0)));
    ASSERT_NE(v.blocks_not_on_disks(), 0u) << "with backup power the lines may stay dirty";
    for (unsigned disk = 0; disk < v.shape.drives; disk++)
        ASSERT_FALSE(v.disk(disk).write_cache_enabled());

    change_parameters([](parameters &it) { it.drive_cfg_flags = DRIVE_CACHES_ON; });
    EXPECT_EQ(v.blocks_not_on_disks(), 0u) << "a later flush would leave them in the drives' caches";
    v.boot();
    EXPECT_TRUE(v.reads_back());
}

TEST(ControllerParameters, ADiskThatHasPredictedItsFailureIsFailedOnceTheHostWantsThat)
{
    constexpr u8 FAIL_ON_PREDICTION = 0x40;
    guarded_volume v(RAID5);
    v.disk(2).predict_failure(true);
    ASSERT_TRUE(v.wait_for_log("Predictive fail device: D002", 200));
    EXPECT_EQ(v.info().state, VOL_OK);

    v.start_load();
    change_parameters([](parameters &it) { it.drive_cfg_flags |= FAIL_ON_PREDICTION; });
    EXPECT_TRUE(v.reaches(VOL_DEGRADED));
    v.stop_load();
    EXPECT_EQ(drive_identity(2).last_failure_reason, 55);

    // The new disk in its bay has predicted nothing.
    v.pull(2);
    v.plug(2, v.new_disk());
    ASSERT_TRUE(v.reaches(VOL_OK));
    change_parameters([](parameters &it) { it.rebuild_priority++; });
    EXPECT_EQ(v.info().state, VOL_OK);
    EXPECT_TRUE(v.reads_back());
}

TEST(ControllerParameters, WithAMediumPriorityARebuildGetsPastABusyHost)
{
    rig r({.disks = 4, .data_blocks = 16384, .mode = scheduler_mode::simulated});
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}, .blocks = 16384, .spares = {2}});
    const filled_volume busy({.drives = {3}});
    change_parameters([](parameters &it) { it.rebuild_priority = 0; });
    r.disk(2).answer_late(300 * NS_PER_MS);
    host::fail_drive(1);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_REBUILDING));

    // The two readers overlap, so the host is never idle for a tick.
    std::atomic<bool> stopping{false};
    std::vector<thread> readers;
    r.disk(3).answer_late(6 * NS_PER_MS);
    for (unsigned reader = 0; reader < 2; reader++, sleep_ns(3 * NS_PER_MS))
        readers.emplace_back("reader", [&] {
            while (!stopping)
                EXPECT_TRUE(volume_holds(busy.unit, 0, std::span(busy.data).first(BLOCK_BYTES)));
        });
    r.disk(2).answer_late(0);
    sleep_ns(3 * NS_PER_SECOND);
    EXPECT_EQ(host::sense_unit_status(mirror.unit).unit_status, VOL_REBUILDING);

    host::raise_initial_priorities();
    sleep_ns(3 * NS_PER_SECOND);
    EXPECT_EQ(host::sense_unit_status(mirror.unit).unit_status, VOL_OK);
    stopping = true;
}

TEST(ControllerParameters, ALongRebuildAtTheHighestPriorityStillLeavesTheHostItsTurn)
{
    constexpr u64 BLOCKS = 16384;
    rig r({.disks = 3, .data_blocks = BLOCKS, .mode = scheduler_mode::simulated});
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}, .blocks = BLOCKS, .spares = {2}});
    change_parameters([](parameters &it) { it.rebuild_priority = 118; });
    r.disk(2).answer_late(4 * NS_PER_SECOND);
    host::fail_drive(1);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_REBUILDING));

    // The blocks that are just being copied are locked, so these are others.
    u64 longest_ns = 0;
    std::string report;
    for (auto now = host::find_volume(mirror.unit); now->state != VOL_OK; now = host::find_volume(mirror.unit)) {
        const unsigned percent = now->rebuild_percent.value_or(0);
        const u64 block = percent < 50 ? BLOCKS - 1 : 0, start = clock_ns();
        EXPECT_TRUE(volume_holds(mirror.unit, block, std::span(mirror.data).subspan(block * BLOCK_BYTES, BLOCK_BYTES)));
        longest_ns = std::max(longest_ns, clock_ns() - start);
        if (percent > 60 && report.empty())
            report = r.console("show bkgnd");
        msleep(100);
    }
    EXPECT_LE(longest_ns, NS_PER_SECOND + 50 * NS_PER_MS);
    const auto evaluations = rows_of<2>(report, " Skipped Quiesce: %lu Implemented Quiesce: %lu");
    EXPECT_TRUE(evaluations.size() == 1 && evaluations[0][0] == 0 && evaluations[0][1] != 0) << report;
    EXPECT_TRUE(mirror.is_whole());
}

TEST(ControllerParameters, TheModeIsThatOfTheNextStartAndNeedsNoVolume)
{
    constexpr u8 HBA_MODE = 1;
    rig r({.disks = 1, .data_blocks = 1024});
    change_parameters([](parameters &it) { it.next_boot_modes.controller_mode = HBA_MODE; });
    EXPECT_TRUE(r.logged("Reboot: HBA"));

    const nvram_ctrlr_mode modes = host::sense_parameters().next_boot_modes;
    EXPECT_EQ(modes.controller_mode, HBA_MODE);
    EXPECT_EQ(modes.connector_mode[3], HBA_MODE);
    EXPECT_EQ(r.server().controller_function()->pages_written(machine::BOOTSTRAP_NVRAM), 1u);
    r.restart();
    EXPECT_EQ(host::sense_parameters().next_boot_modes.connector_mode[3], HBA_MODE);
    EXPECT_EQ(host::sense_parameters().next_boot_modes.controller_mode, HBA_MODE);
}

// Of a write that is under way at the cut, any part may reach the disk.
TEST(ControllerParameters, APowerCutLeavesTheOldOnesOrTheNew)
{
    rig r({.disks = 2, .data_blocks = 1024, .seed = seeds(1)[0]});
    const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
    r.restart();
    const parameters first = host::sense_parameters();
    parameters second = first;
    change_the_record(second);

    unsigned old_ones = 0, new_ones = 0;
    while (std::min(old_ones, new_ones) < 2) {
        const unsigned round = old_ones + new_ones;
        ASSERT_LT(round, 100u);
        const bytes before = sensed();
        const parameters &wanted = std::ranges::equal(before, bytes_of(first)) ? second : first;

        std::atomic<unsigned> writes{0};
        for (unsigned disk : {0, 1})
            r.disk(disk).on_command([&](const machine::ata_command &command) {
                if (command.is_write() && writes++ == round % 3 / 2)
                    r.cut_power();
                return machine::fault{};
            });
        ASSERT_TRUE(r.run_until_power_cut([&] { host::set_parameters(wanted); }));
        for (unsigned disk : {0, 1})
            r.disk(disk).on_command(nullptr);
        r.restart();

        const bool is_new = std::ranges::equal(sensed(), bytes_of(wanted));
        ASSERT_TRUE(is_new || sensed() == before) << round;
        EXPECT_TRUE(volume.is_whole());
        (is_new ? new_ones : old_ones)++;
    }
}

}  // namespace
}  // namespace tarvo::test
