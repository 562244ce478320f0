// A disk stops working under the host's hands, and the volume goes on.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/volumes/ris.h"
#include "host/repair.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/travelling_disks.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using machine::ata_command;
using machine::fault;

enum class ending { pulled, silent, aborts_everything, aborts_writes, device_fault };

struct way_to_fail {
    const char *name;
    ending how;
    std::vector<u8> reasons;
};

// A save of the record may be the first to notice.
const way_to_fail WAYS[] = {
    {"pulled", ending::pulled, {FAIL_HOT_REMOVED}},
    {"silent", ending::silent, {FAIL_TIMEOUT, FAIL_REPORTED_BY_PORT}},
    {"aborts everything", ending::aborts_everything, {FAIL_ABORTED_COMMAND, FAIL_SPIN_UP_IN_RECOVERY}},
    {"aborts writes", ending::aborts_writes, {FAIL_ABORTED_COMMAND}},
    {"device fault", ending::device_fault, {FAIL_HARDWARE_ERROR}},
};

// From one of its next commands on, before or after that one has been carried out.
void doom(guarded_volume &v, unsigned bay, ending how)
{
    machine::disk &disk = v.in_bay(bay);
    const bool afterwards = v.pick(2);
    const unsigned first_bad = v.pick(30);
    const auto strike = [&v, &disk, bay, how] {
        if (how == ending::pulled)
            v.pull(bay);
        else
            disk.go_silent(machine::disk::silence::for_good);
    };

    disk.on_command([=, seen = std::make_shared<std::atomic<unsigned>>(0)](const ata_command &command) -> fault {
        const unsigned number = (*seen)++;
        if (number < first_bad || (how == ending::aborts_writes && !command.is_write()))
            return {};
        if (how != ending::pulled && how != ending::silent) {
            if (command.opcode == machine::ata::READ_LOG_EXT || command.opcode == machine::ata::READ_LOG_DMA_EXT)
                return {};
            return {how == ending::device_fault ? fault::device_fault : fault::abort};
        }
        if (number != first_bad)
            return {};
        if (afterwards)
            return {.after = strike};
        strike();
        return {fault::lost};
    });
}

using DriveFailure = layout_test;
INSTANTIATE_TEST_SUITE_P(, DriveFailure, REDUNDANT_LAYOUTS);

TEST_P(DriveFailure, AtAnyMomentOfARequestCostsTheHostNothing)
{
    for (const way_to_fail &way : WAYS) {
        for (const u64 seed : seeds(way.how == ending::pulled ? 3 : 1)) {
            SCOPED_TRACE(way.name);
            guarded_volume v(GetParam(), {.seed = seed, .spares = seed % 2 == 0});
            const unsigned bay = v.pick(v.shape.drives);
            doom(v, bay, way.how);
            v.start_load();
            v.run_load(200);
            ASSERT_TRUE(seed % 2 == 0 ? v.reaches_state_with_spare() : v.reaches(VOL_DEGRADED));
            v.run_load(30);
            v.stop_load();

            EXPECT_EQ(v.info().failed_drives, std::vector{bay});
            EXPECT_EQ(std::ranges::count(way.reasons, v.failure_reason(bay)), 1) << int(v.failure_reason(bay));
            EXPECT_EQ(v.count_events(EVENT_DRIVE_FAILED), 1u);
            EXPECT_TRUE(v.reads_back());
            if (seed % 2 == 0) {
                EXPECT_TRUE(v.is_redundant());
            }
            ASSERT_FALSE(HasFailure());
        }
    }
}

TEST_P(DriveFailure, IsNotDeclaredOverAPassingTrouble)
{
    for (const u64 seed : seeds(1)) {
        guarded_volume v(GetParam(), {.seed = seed});
        machine::disk &disk = v.in_bay(v.pick(v.shape.drives));
        v.on_data_command(disk, [&, offset = v.pick(20)](const ata_command &, unsigned number) -> fault {
            constexpr fault::kind_type TROUBLES[] = {fault::abort, fault::link_error, fault::lost};
            return number % 20 == offset && number < 60 ? fault{TROUBLES[number / 20]} : fault{};
        });
        v.start_load();
        v.run_load(400);
        v.stop_load();

        EXPECT_EQ(v.info().state, VOL_OK);
        EXPECT_TRUE(v.reads_back());
        EXPECT_TRUE(v.is_redundant());
    }
}

// The disk is there again when the power returns, with data that is old and a record that calls it good.
TEST_P(DriveFailure, IsOnTheOtherDisksBeforeAWriteThatItMissedIsAnswered)
{
    for (const u64 seed : seeds(2)) {
        guarded_volume v(GetParam(), {.seed = seed, .spares = seed % 2 == 0});
        const auto place = v.places_of(0).at(0);
        machine::disk &disk = v.in_bay(place.bay);
        v.pull(place.bay);
        ASSERT_TRUE(v.write(0, 4));
        v.cut_power();

        v.plug(place.bay, disk);
        v.boot();
        EXPECT_TRUE(v.reads_back());
        ASSERT_TRUE(v.reaches(VOL_OK));
        EXPECT_TRUE(v.reads_back());
        EXPECT_TRUE(v.is_redundant());
    }
}

// More may go wrong at once than the volume can bear. Then the host gets errors, but never wrong data.
TEST_P(DriveFailure, InAnyMixWithReturnsBadSectorsAndPowerCutsYieldsNoWrongData)
{
    for (const u64 seed : seeds(1)) {
        const more_unit_bits unit_flags = seed % 4 == 3 ? UNIT_ROAMING_SPARES : more_unit_bits{};
        guarded_volume v(GetParam(), {.seed = seed,
                                      .spares = unsigned(seed % 3),
                                      .blocks_per_drive = 512,
                                      .scans = true,
                                      .alter = [=](config_buffer &buffer) { buffer.more_unit_flags = unit_flags; }});
        const unsigned bays = v.shape.drives + seed % 3;
        std::map<unsigned, machine::disk *> pulled;
        const auto plug_back = [&](bool may_be_new) {
            const auto [bay, disk] = *pulled.begin();
            pulled.erase(bay);
            v.plug(bay, may_be_new && v.pick(3) == 0 ? v.new_disk() : *disk);
        };
        v.allow_errors();
        v.start_load();

        const auto alive = [] {
            const std::optional<host::volume_info> volume = host::find_volume(0);
            return volume && volume->state != VOL_FAILED;
        };
        for (unsigned step = 0; step < 12 && !HasFailure() && alive(); step++) {
            v.hurry_load(20);
            sleep_ns(v.pick(10 * NS_PER_MS));
            const unsigned bay = v.pick(bays), what = v.pick(10);
            if (what < 3 && !pulled.contains(bay) && pulled.size() <= v.pick(2)) {
                pulled[bay] = &v.in_bay(bay);
                v.pull(bay);
            } else if (what < 6 && !pulled.empty()) {
                plug_back(true);
            } else if (what < 8 && !pulled.contains(bay)) {
                for (int sectors = 0; sectors < 4; sectors++)
                    v.in_bay(bay).damage(v.pick(v.blocks_per_drive));
            } else if (what == 9) {
                // A parity write that is cut in half leaves its row wrong, and nothing on this board remembers it.
                if (v.shape.has_parity())
                    v.stop_load();
                v.cut_power();
                while (!pulled.empty())
                    plug_back(false);
                v.boot();
                v.start_load();
            }

            // A disk takes ten seconds to come back, and then a rebuild begins.
            constexpr unsigned PAUSES_MS[] = {0, 0, 20, 10'000, 11'000};
            msleep(PAUSES_MS[v.pick(std::size(PAUSES_MS))] + v.pick(20));
        }
        v.stop_load();
        for (u64 block = 0; block < v.blocks(); block += guarded_volume::STRIP)
            ASSERT_TRUE(v.reads_back(block, guarded_volume::STRIP));
    }
}

TEST(LossOfAMember, HoldsUpOnlyItsVolumeWhileASlowDiskIsToldOfIt)
{
    rig r({.disks = 4, .data_blocks = 1024});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}}), slow({.drives = {2}}), other({.drives = {3}});
    r.disk(2).answer_late(3 * NS_PER_SECOND);
    r.pull(1);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));

    const u64 start = clock_ns();
    EXPECT_TRUE(ok(host::write_blocks(other.unit, 0, random_blocks(8, 1))));
    EXPECT_TRUE(ok(host::flush_volume(other.unit)));
    EXPECT_LT(clock_ns() - start, NS_PER_SECOND);
    EXPECT_TRUE(ok(host::write_blocks(mirror.unit, 0, random_blocks(8, 1))));
    EXPECT_GT(clock_ns() - start, 2 * NS_PER_SECOND);
}

TEST(LossOfAVolume, FailsEveryRequestAndOnlyTheHostBringsItBack)
{
    for (const layout &shape : {RAID0, RAID1, RAID5}) {
        SCOPED_TRACE(shape.name);
        guarded_volume v(shape);
        const unsigned lost = shape.data_drives == shape.drives ? 1 : 2;
        for (unsigned bay = 0; bay < lost; bay++)
            v.pull(bay);
        EXPECT_FALSE(v.write(0, 64));
        ASSERT_TRUE(v.reaches(VOL_FAILED));
        EXPECT_FALSE(v.write(0, 64));
        EXPECT_FALSE(v.reads_back(64, 64));

        // Blank disks make it complete, but not good.
        for (unsigned bay = 0; bay < lost; bay++)
            v.plug(bay, v.new_disk());
        ASSERT_TRUE(eventually(
            [] { return host::sense_unit_status(0).media_exchanged && !host::sense_unit_status(0).failed_map; }));
        EXPECT_EQ(v.info().state, VOL_FAILED);

        // Nobody should be told to bring one of them back.
        machine::disk &blank = v.in_bay(0);
        v.pull(0);
        ASSERT_TRUE(eventually([] { return !host::identify_drive(0); }));
        EXPECT_FALSE(host::sense_unit_status(0).latest_map & 1);
        v.plug(0, blank);
        ASSERT_TRUE(eventually([] { return !host::sense_unit_status(0).failed_map; }));
        v.reload();
        EXPECT_EQ(v.info().state, VOL_FAILED);
        EXPECT_EQ(host::outdated_members(v.info()).size(), lost) << "they would be accepted unasked";

        ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
        ASSERT_TRUE(v.reaches(VOL_OK));
        ASSERT_TRUE(ok(host::rescan()));
        EXPECT_TRUE(v.write(0, v.blocks()));
        EXPECT_TRUE(v.reads_back());
    }
}

// The disk without which a volume has failed has missed no write. The stale one, which left earlier, may be back too.
TEST(LossOfAVolume, IsUndoneByTheDiskThatLeftLast)
{
    const struct {
        host::raid_level level;
        std::vector<unsigned> members, spares, leave;
    } cases[] = {
        {host::raid_level::raid5, {0, 1, 2}, {}, {1, 2}},        {host::raid_level::raid5, {0, 1, 2}, {3}, {0, 1, 2}},
        {host::raid_level::raid5, {0, 1, 2}, {3}, {0, 1, 3}},    {host::raid_level::raid1, {0, 1}, {2}, {0, 1, 2}},
        {host::raid_level::raid1, {0, 1, 2, 3}, {4}, {0, 2, 4}},
    };
    for (const auto &loss : cases)
        for (const bool stale_too : {false, true})
            for (const bool restarted : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << int(loss.level) << " without " << loss.leave.back() << stale_too << restarted);

                rig r({.disks = 5, .data_blocks = 1024});
                filled_volume volume({.level = loss.level, .drives = loss.members, .spares = loss.spares});
                bool spared = !loss.spares.empty();
                for (const unsigned bay : loss.leave) {
                    volume.refill(bay + 2);
                    r.pull(bay);
                    ASSERT_TRUE(eventually([=] { return !host::identify_drive(bay); }));
                    ASSERT_TRUE(bay == loss.leave.back() ? reaches_state(0, VOL_FAILED)
                                                         : reaches_state(0, spared ? VOL_OK : VOL_DEGRADED));
                    spared = false;
                }

                if (stale_too)
                    r.plug(loss.leave[loss.leave.size() - 2], r.disk(loss.leave[loss.leave.size() - 2]));
                r.plug(loss.leave.back(), r.disk(loss.leave.back()));
                msleep(60'000);
                if (restarted)
                    r.reload();
                EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
                ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
                ASSERT_TRUE(ok(host::rescan()));
                EXPECT_TRUE(volume_holds(0, 0, volume.data));
                if (stale_too) {
                    ASSERT_TRUE(reaches_state(0, VOL_OK));
                    r.pull(loss.leave.back());
                    ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
                    EXPECT_TRUE(volume_holds(0, 0, volume.data));
                }
            }
}

// The controller has forgotten who left last, and meets the disks one by one.
TEST(LossOfAVolume, IsUndoneByTheDiskThatLeftLastAlsoAfterAStartWithoutIt)
{
    const struct {
        host::raid_level level;
        std::vector<unsigned> members, spares, leave;
    } cases[] = {
        {host::raid_level::raid1, {0, 1}, {}, {1, 0}},        {host::raid_level::raid1, {0, 1, 2, 3}, {}, {0, 2}},
        {host::raid_level::raid5, {0, 1, 2}, {}, {0, 1}},     {host::raid_level::raid1, {0, 1}, {2}, {0, 1, 2}},
        {host::raid_level::raid5, {0, 1, 2}, {3}, {0, 1, 3}},
    };
    enum { GONE_AT_THE_START, GONE_BEFORE, GONE_TWICE };
    for (const auto &loss : cases)
        for (const auto story : {GONE_AT_THE_START, GONE_BEFORE, GONE_TWICE}) {
            const bool stale_first = (&loss - cases + story) % 2 != 0;
            const unsigned last = loss.leave.back(), stale = loss.leave[loss.leave.size() - 2];
            SCOPED_TRACE(testing::Message()
                         << int(loss.level) << " without " << last << ", story " << story << stale_first);
            rig r({.disks = 5, .data_blocks = 1024});
            filled_volume volume({.level = loss.level, .drives = loss.members, .spares = loss.spares});
            const filled_volume other({.drives = {4}});
            bool spared = !loss.spares.empty();
            for (const unsigned bay : loss.leave) {
                if (bay == last)
                    break;
                r.pull(bay);
                ASSERT_TRUE(eventually([=] { return !host::identify_drive(bay); }));
                ASSERT_TRUE(reaches_state(0, spared ? VOL_OK : VOL_DEGRADED));
                spared = false;
                volume.refill(bay + 2);
            }
            if (story != GONE_AT_THE_START) {
                r.pull(last);
                ASSERT_TRUE(reaches_state(0, VOL_FAILED));
            }

            for (int start = story == GONE_TWICE ? 0 : 1; start < 2; start++) {
                r.unload();
                r.pull(last);
                r.pull(stale);
                r.load();
                ASSERT_EQ(host::find_volume(0)->state, VOL_FAILED);
                for (const unsigned bay : {stale_first ? stale : last, stale_first ? last : stale}) {
                    r.plug(bay, r.disk(bay));
                    msleep(60'000);
                }
                EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
            }
            ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
            ASSERT_TRUE(ok(host::rescan()));
            EXPECT_TRUE(volume_holds(0, 0, volume.data));
            ASSERT_TRUE(reaches_state(0, VOL_OK));
            r.pull(last);
            ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
            EXPECT_TRUE(volume_holds(0, 0, volume.data));
        }
}

// Neither a spare nor a member that was being rebuilt will do for the disk that left last and is back for a moment.
TEST(LossOfAVolume, IsNotUndoneByADiskThatIsHalfRebuilt)
{
    for (const layout &shape : {RAID1, TRIPLE_MIRROR, RAID5})
        for (const unsigned spares : {0, 1})
            for (const bool restarted : {false, true}) {
                SCOPED_TRACE(testing::Message() << shape.name << ", spares " << spares << ", restarted " << restarted);
                guarded_volume v(shape, {.spares = spares, .blocks_per_drive = 8192});
                machine::disk &first = v.in_bay(0), &last = v.in_bay(1), &target = v.in_bay(spares ? shape.drives : 0);
                v.on_data_command(target, [](const machine::ata_command &, unsigned) {
                    return machine::fault{.delay_ns = 8 * NS_PER_SECOND};
                });
                if (shape.name == TRIPLE_MIRROR.name)
                    v.pull(2);
                v.pull(0);
                EXPECT_TRUE(v.write(0, 64));
                if (!spares)
                    v.plug(0, first);
                ASSERT_TRUE(v.reaches(VOL_REBUILDING));
                v.pull(1);
                ASSERT_TRUE(v.reaches(VOL_FAILED));
                target.on_command(nullptr);

                for (const bool for_good : {false, true}) {
                    v.plug(1, last);
                    ASSERT_TRUE(eventually([] { return host::sense_unit_status(0).media_exchanged != 0; }));
                    if (for_good)
                        break;
                    v.pull(1);
                    ASSERT_TRUE(eventually([] { return !host::identify_drive(1); }));
                    if (restarted)
                        v.reload();
                    EXPECT_FALSE(host::bmic_write(BMIC_ACCEPT_MEDIA, {}));
                    EXPECT_EQ(v.info().state, VOL_FAILED);
                }
                ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
                ASSERT_TRUE(ok(host::rescan()));
                EXPECT_TRUE(v.reads_back());
            }
}

// The latest data is gone for good. What is left must at least be of one moment.
TEST(LossOfAVolume, IsNotPatchedUpFromDisksThatLeftAtDifferentTimes)
{
    enum { PLUGGED_IN, THERE_AT_THE_START };
    for (const auto story : {PLUGGED_IN, THERE_AT_THE_START})
        for (const unsigned first : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "story " << story << ", first " << first);
            rig r({.disks = 4, .data_blocks = 1024});
            filled_volume volume({.level = host::raid_level::raid1_triple, .drives = {0, 1, 2}});
            const filled_volume other({.drives = {3}});
            r.pull(first);
            ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
            volume.refill(2);
            const bytes kept = volume.data;
            r.pull(1 - first);
            ASSERT_TRUE(eventually([=] { return !host::identify_drive(1 - first); }));
            volume.refill(3);
            r.unload();
            r.pull(2);

            for (const bool running : {false, true}) {
                if (running)
                    r.load();
                if (running == (story == PLUGGED_IN))
                    for (const unsigned bay : {first, 1 - first}) {
                        r.plug(bay, r.disk(bay));
                        if (running)
                            msleep(60'000);
                    }
            }
            EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
            ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
            ASSERT_TRUE(ok(host::rescan()));
            EXPECT_TRUE(volume_holds(0, 0, kept));
            ASSERT_TRUE(eventually([] { return host::sense_unit_status(0).rebuilding_map == 0; }));
            r.pull(1 - first);
            ASSERT_TRUE(eventually([=] { return !host::identify_drive(1 - first); }));
            EXPECT_TRUE(volume_holds(0, 0, kept));
        }
}

// Of the strips on bays 0 and 2 only an old copy is left, but of the others the latest.
TEST(LossOfAVolume, IsUndoneWithTheLatestCopyThatIsLeftOfEachBlock)
{
    rig r({.disks = 4, .data_blocks = 1024});
    filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1, 2, 3}});
    bytes expected = volume.data;
    for (const unsigned bay : {2, 3, 0}) {
        r.pull(bay);
        ASSERT_TRUE(eventually([=] { return !host::identify_drive(bay); }));
        if (bay != 0)
            volume.refill(bay);
    }
    constexpr size_t STRIP_BYTES = 16 * machine::SECTOR_BYTES;
    for (size_t strip = STRIP_BYTES; strip < expected.size(); strip += 2 * STRIP_BYTES)
        std::copy_n(&volume.data[strip], STRIP_BYTES, &expected[strip]);

    for (const unsigned bay : {2, 3}) {
        r.plug(bay, r.disk(bay));
        ASSERT_TRUE(eventually([=] { return host::identify_drive(bay).has_value(); }));
    }
    ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
    ASSERT_TRUE(ok(host::rescan()));
    EXPECT_TRUE(volume_holds(0, 0, expected));
    ASSERT_TRUE(eventually([] { return host::sense_unit_status(0).rebuilding_map == 0; }));
    r.pull(1);
    ASSERT_TRUE(eventually([] { return !host::identify_drive(1); }));
    EXPECT_TRUE(volume_holds(0, 0, expected));
}

// Its halves 'a' and 'b' are plugged in after the start, and each takes itself for a good one.
TEST(LossOfAVolume, IsUndoneWithTheLaterOfTwoHalves)
{
    enum { OLD_IMAGE_OF_B, B_WAS_WRITTEN_ELSEWHERE };
    for (const auto story : {OLD_IMAGE_OF_B, B_WAS_WRITTEN_ELSEWHERE})
        for (const unsigned first : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "story " << story << ", first " << first);
            travelling_disks disks;
            disks.start("abz");
            filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}, .alter = never_scan});
            const filled_volume other({.drives = {2}});
            disks.stop();
            const bytes image = disks['b'].peek(0, disks['b'].blocks());
            disks.start(story == OLD_IMAGE_OF_B ? "abz" : ".b",
                        story == OLD_IMAGE_OF_B ? machine_choice{} : OTHER_NVRAM);
            mirror.refill(2);
            disks.stop();
            if (story == OLD_IMAGE_OF_B)
                disks['b'].poke(0, image);

            disks.start("..z");
            for (const unsigned bay : {first, 1 - first}) {
                disks->plug(bay, disks[char('a' + bay)]);
                ASSERT_TRUE(eventually([=] { return host::identify_drive(bay).has_value(); }));
            }
            if (story == OLD_IMAGE_OF_B) {
                ASSERT_TRUE(eventually([] { return host::sense_unit_status(0).media_exchanged != 0; }));
                ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
                ASSERT_TRUE(ok(host::rescan()));
            } else {  // only a start can compare them
                EXPECT_FALSE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
                disks.start("abz");
            }
            ASSERT_TRUE(reaches_state(0, VOL_OK));
            for (const char half : {'a', 'b'})
                EXPECT_TRUE(same_blocks(disks[half].peek(0, 384), mirror.data)) << half;
        }
}

constexpr size_t WRITING = stored_record::cfg(0) + offsetof(logical_data, writing);

TEST(HalvesOfAMirror, AreWrittenUnderANewNumberAfterEachStartFailureOrChangeOfDrives)
{
    rig r({.disks = 2, .data_blocks = 1024});
    host::create_volume({.level = host::raid_level::raid1, .drives = {0, 1}, .strip_blocks = 16, .blocks = 384});
    u64 next_block = 0;
    const auto number_of_next_write = [&] {
        EXPECT_TRUE(ok(host::write_blocks(0, next_block += 48, random_blocks(8, 1))));
        return stored_record(r.disk(0)).get(WRITING, 4);
    };
    std::vector numbers{number_of_next_write()};
    EXPECT_EQ(number_of_next_write(), numbers[0]);

    r.reload();
    numbers.push_back(number_of_next_write());
    r.pull(1);
    ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
    numbers.push_back(number_of_next_write());
    r.pull(0);
    ASSERT_TRUE(reaches_state(0, VOL_FAILED));
    r.plug(0, r.disk(0));
    ASSERT_TRUE(eventually([] { return host::sense_unit_status(0).media_exchanged != 0; }));
    ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
    ASSERT_TRUE(ok(host::rescan()));
    numbers.push_back(number_of_next_write());
    EXPECT_EQ(std::ranges::adjacent_find(numbers, std::ranges::greater_equal{}), numbers.end())
        << testing::PrintToString(numbers);
}

// That one renewed `writing` only at a start, so both halves may have the same number.
TEST(HalvesOfAMirror, ThatPartedUnderAnEarlierVersionAreNotTakenForEqual)
{
    travelling_disks disks;
    disks.start("ab");
    filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}, .alter = never_scan});
    disks->pull(0);
    ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
    mirror.refill(2);
    disks.start("a");
    disks.stop();
    for (const char half : {'a', 'b'}) {
        stored_record record(disks[half]);
        record.set(WRITING, 0x10001, 4);
        record.seal();
        record.write_both_copies(disks[half]);
    }
    disks.start("ab");
    EXPECT_EQ(host::find_volume(0)->state, VOL_WRONG_REPLACE);
}

// The other disk has heard of a write that the volume has never taken. It may have been busy with an earlier save.
TEST(LossOfAVolume, InTheSaveBeforeItsFirstWriteIsUndoneByAStart)
{
    for (const int earlier_saves : {0, 1}) {
        SCOPED_TRACE(earlier_saves);
        rig r({.disks = 2, .data_blocks = 1024});
        const filled_volume single({.drives = {0}}), other({.drives = {1}});
        r.reload();
        r.disk(1).answer_late(NS_PER_SECOND);
        std::atomic<int> copies = 0;
        r.disk(0).on_command([&](const ata_command &command) {
            if (!command.is_write() || command.blocks() < stored_record::BLOCKS || copies++ != 2 * earlier_saves)
                return fault{};
            r.pull(0);
            return fault{fault::lost};
        });
        std::optional<thread> earlier;
        if (earlier_saves != 0) {
            earlier.emplace("earlier", [&] {
                EXPECT_TRUE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "label"}), {1})));
            });
            ASSERT_TRUE(eventually([&] { return copies != 0; }));
        }
        EXPECT_FALSE(host::write_blocks(single.unit, 0, single.data));
        ASSERT_TRUE(reaches_state(single.unit, VOL_FAILED));
        earlier.reset();
        msleep(30'000);
        r.disk(0).on_command({});
        r.unload();
        r.plug(0, r.disk(0));
        r.load();
        EXPECT_TRUE(single.is_whole());
    }
}

// One half is out, and the other leaves before all disks know of that. So the volume has taken no write in between.
TEST(LossOfAVolume, InTheSaveAfterALossMakesNoDataOld)
{
    for (const bool running : {false, true}) {
        SCOPED_TRACE(running);
        rig r({.disks = 3, .data_blocks = 1024});
        const filled_volume mirror({.level = raid1, .drives = {0, 1}}), other({.drives = {2}});
        r.unload();
        if (running)
            r.load();
        std::atomic<bool> saving = false;
        r.disk(2).on_command([&](const ata_command &command) {
            const bool saves = command.is_write() && command.blocks() >= stored_record::BLOCKS;
            saving = saving || saves;
            return fault{.delay_ns = saves ? NS_PER_SECOND : 0};
        });
        r.pull(1);
        {
            const thread loss("loss", [&] {
                ASSERT_TRUE(eventually([&] { return saving.load(); }));
                std::optional<thread> write;
                if (running)
                    write.emplace("write", [&] { EXPECT_FALSE(host::write_blocks(mirror.unit, 0, mirror.data)); });
                msleep(100);
                r.pull(0);
            });
            if (!running)
                r.load();
        }
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_FAILED));
        r.plug(1, r.disk(1));
        ASSERT_TRUE(eventually([&] { return host::sense_unit_status(mirror.unit).media_exchanged != 0; }));
        EXPECT_TRUE(host::outdated_members(*host::find_volume(mirror.unit)).empty());
        ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
        ASSERT_TRUE(ok(host::rescan()));
        EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
    }
}

// Of a triple mirror, 'a' and 'b' have the latest data, but 'b' stands in another bay. 'c' had left before.
TEST(LossOfAVolume, IsUndoneWithoutADiskInAnotherBayThatItCanSpare)
{
    travelling_disks disks;
    disks.start("abcz");
    filled_volume mirror({.level = host::raid_level::raid1_triple, .drives = {0, 1, 2}, .alter = never_scan});
    const filled_volume other({.drives = {3}});
    disks->pull(2);
    ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
    mirror.refill(2);

    disks.start("...z");
    const auto plug = [&](unsigned bay, char name) {
        disks->plug(bay, disks[name]);
        msleep(60'000);
    };
    plug(2, 'c');
    plug(1, 'x');
    plug(4, 'b');
    EXPECT_FALSE(host::bmic_write(BMIC_ACCEPT_MEDIA, {}));
    plug(0, 'a');
    ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
    ASSERT_TRUE(ok(host::rescan()));
    EXPECT_TRUE(volume_holds(0, 0, mirror.data));
}

// No device has ever been at the absent member's index, so the port layer has no way to it.
TEST(DriveFailureAfterADegradedStart, EndsEveryWriteThatWasUnderWay)
{
    for (const u64 seed : seeds(6)) {
        rig r({.disks = 3, .seed = seed});
        const unsigned unit = host::create_volume({.level = host::raid_level::raid5, .drives = {0, 1, 2}});
        r.unload();
        r.pull(2);
        r.load();

        r.disk(seed % 2).on_command(
            [left = std::make_shared<std::atomic<int>>(5 + seed % 16)](const machine::ata_command &it) {
                const bool full = it.is_write() && it.lba < 16384 && --*left < 0;
                return machine::fault{full ? machine::fault::device_fault : machine::fault::none};
            });
        EXPECT_FALSE(host::write_blocks(unit, 0, random_blocks(16384, seed)));
        EXPECT_EQ(host::find_volume(unit)->state, VOL_FAILED);
        EXPECT_FALSE(r.logged("LUN Reset from host"));
    }
}

}  // namespace
}  // namespace tarvo::test
