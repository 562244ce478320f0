// Spares, new disks and disks that come back are rebuilt while the host works, whatever happens meanwhile.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/volumes/ris.h"
#include "host/cache.h"
#include "tests/support/filled_volume.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using machine::ata_command;
using machine::fault;

constexpr u64 ITERATION_BLOCKS = 2048;
constexpr u64 THREE_ITERATIONS = 2 * ITERATION_BLOCKS + 512;

bool is_rebuild_command(const ata_command &command)
{
    return command.blocks() >= 512;
}

// Each of the rebuild's commands at this disk takes long, and the host is busy meanwhile: before, behind and inside its
// range. `event` happens at one of them.
void slow_down_rebuild(guarded_volume &v, machine::disk &disk, std::function<fault(const ata_command &)> event = {})
{
    v.on_data_command(disk, [&v, event](const ata_command &command, unsigned) {
        if (!is_rebuild_command(command))
            return fault{};
        v.hurry_load(30);
        fault outcome = event ? event(command) : fault{};
        outcome.delay_ns = 20 * NS_PER_MS;
        return outcome;
    });
}

// Once, at the write of the iteration that begins at `block`.
std::function<fault(const ata_command &)> at_write_of(u64 block, std::function<void()> event)
{
    return [=, done = std::make_shared<std::atomic<bool>>(false)](const ata_command &command) {
        return command.is_write() && command.lba == block && !done->exchange(true) ? fault{.after = event} : fault{};
    };
}

// The proof of a rebuild: the disks agree, and the volume is whole without another of them.
void expect_whole(guarded_volume &v, unsigned rebuilt_member)
{
    v.stop_load();
    EXPECT_TRUE(v.is_redundant());
    const unsigned other = v.shape.has_parity() ? rebuilt_member + 1 : rebuilt_member + v.shape.data_drives;
    v.pull(other % v.shape.drives);
    EXPECT_TRUE(v.reads_back());
}

using Rebuild = layout_test;
INSTANTIATE_TEST_SUITE_P(, Rebuild, REDUNDANT_LAYOUTS);

TEST_P(Rebuild, FillsASpareAndThenTheNewDiskAndKeepsEveryWrite)
{
    for (const u64 seed : seeds(1)) {
        guarded_volume v(GetParam(), {.seed = seed, .spares = 1, .blocks_per_drive = THREE_ITERATIONS});
        const unsigned member = v.pick(v.shape.drives), spare = v.shape.drives;
        slow_down_rebuild(v, v.in_bay(spare));
        v.start_load();
        v.pull(member);
        ASSERT_TRUE(v.reaches_state_with_spare());
        EXPECT_EQ(v.info().active_spares, std::vector{spare});
        v.stop_load();
        EXPECT_TRUE(v.is_redundant());

        v.start_load();
        machine::disk &fresh = v.new_disk();
        slow_down_rebuild(v, fresh);
        v.plug(member, fresh);
        ASSERT_TRUE(eventually([&] { return v.info().state == VOL_OK && v.info().active_spares.empty(); }));
        v.pull(spare);
        expect_whole(v, member);
    }
}

TEST_P(Rebuild, ThatFreesASpareIsOnTheDisksBeforeAWriteThatTheSpareMissedIsAnswered)
{
    guarded_volume v(GetParam(), {.spares = 1});
    v.pull(0);
    ASSERT_TRUE(v.reaches_state_with_spare());

    // Every save begins by asking all drives whether they are ready, and the spare is slow to answer.
    v.in_bay(v.shape.drives).on_command([](const ata_command &command) {
        return fault{.delay_ns = command.opcode == machine::ata::CHECK_POWER_MODE ? 2 * NS_PER_SECOND : 0};
    });
    v.plug(0, v.new_disk());
    ASSERT_TRUE(eventually([&] { return v.info().active_spares.empty(); }));

    ASSERT_TRUE(v.write(0, 200));
    v.cut_power();
    v.in_bay(v.shape.drives).on_command(nullptr);
    v.boot();
    ASSERT_TRUE(v.reaches(VOL_OK));
    EXPECT_TRUE(v.reads_back());
    expect_whole(v, 0);
}

TEST_P(Rebuild, ComesBeforeAnyReadOfADiskThatReturnsWithOldContents)
{
    enum absence { while_running, returns_while_off, leaves_while_off };
    for (const absence how : {while_running, returns_while_off, leaves_while_off}) {
        for (const u64 seed : seeds(1)) {
            SCOPED_TRACE(how);
            guarded_volume v(GetParam(), {.seed = seed + 100 * how});
            const unsigned member = v.pick(v.shape.drives);
            machine::disk &disk = v.in_bay(member);
            if (how == leaves_while_off)
                v.cut_power();
            v.pull(member);
            if (how == leaves_while_off)
                v.boot();
            ASSERT_TRUE(v.write(0, v.blocks()));

            // The rebuild is slow to write, and the host reads everything meanwhile.
            v.on_data_command(disk, [](const ata_command &command, unsigned) {
                return fault{.delay_ns = command.is_write() && is_rebuild_command(command) ? NS_PER_SECOND : 0};
            });
            if (how != while_running)
                v.cut_power();
            v.plug(member, disk);
            if (how != while_running)
                v.boot();
            v.start_load();
            ASSERT_TRUE(eventually([&] { return v.info().state != VOL_DEGRADED; }));
            EXPECT_TRUE(v.reads_back());
            ASSERT_TRUE(v.reaches(VOL_OK));
            EXPECT_TRUE(v.logged("Starting rebuild"));
            expect_whole(v, member);
        }
    }
}

TEST_P(Rebuild, SurvivesAPowerCutAndARestart)
{
    for (const u64 seed : seeds(2)) {
        guarded_volume v(GetParam(), {.seed = seed, .spares = 1, .blocks_per_drive = THREE_ITERATIONS});
        const unsigned member = v.pick(v.shape.drives);
        machine::disk &spare = v.in_bay(v.shape.drives);
        const u64 position = ITERATION_BLOCKS * v.pick(3);

        std::atomic<bool> reached{false};
        v.on_data_command(spare, [&](const ata_command &command, unsigned) -> fault {
            if (is_rebuild_command(command) && !reached)
                v.hurry_load(30);
            if (is_rebuild_command(command) && command.is_write() && command.lba == position)
                reached = true;
            return {.delay_ns = is_rebuild_command(command) ? NS_PER_SECOND * 4 / 3 : 0};
        });
        v.start_load();
        v.pull(member);
        ASSERT_TRUE(eventually([&] { return reached.load(); }));
        ASSERT_EQ(v.info().state, VOL_REBUILDING);

        if (seed % 2) {
            sleep_ns(v.pick(NS_PER_SECOND));

            // With a member missing, a parity write that is cut in half takes that member's blocks in its row with it,
            // and nothing on this board could remember such a write.
            if (v.shape.has_parity())
                v.stop_load();
            v.cut_power();
            slow_down_rebuild(v, spare);
            v.boot();
        } else {
            v.stop_load();
            v.unload();
            slow_down_rebuild(v, spare);
            v.load();
        }
        v.start_load();
        ASSERT_TRUE(v.reaches_state_with_spare());
        expect_whole(v, member);
    }
}

TEST_P(Rebuild, GoesToTheNextSpareWhenItsTargetIsLost)
{
    for (const u64 seed : seeds(2)) {
        guarded_volume v(GetParam(), {.seed = seed, .spares = 2, .blocks_per_drive = THREE_ITERATIONS});
        const unsigned member = v.pick(v.shape.drives), first_spare = v.shape.drives;
        const u64 position = ITERATION_BLOCKS * v.pick(3);
        if (seed % 2)
            slow_down_rebuild(v, v.in_bay(first_spare), at_write_of(position, [&] { v.pull(first_spare); }));
        else
            slow_down_rebuild(v, v.in_bay(first_spare), [=](const ata_command &command) {
                return command.is_write() && command.lba == position ? fault{fault::abort} : fault{};
            });
        slow_down_rebuild(v, v.in_bay(first_spare + 1));
        v.start_load();
        v.pull(member);

        ASSERT_TRUE(v.reaches_state_with_spare());
        EXPECT_EQ(v.info().active_spares, std::vector{first_spare + 1});
        expect_whole(v, member);
    }
}

TEST_P(Rebuild, MakesUpNothingForBlocksThatItsSourcesCannotRead)
{
    guarded_volume v(GetParam(), {.spares = 1, .blocks_per_drive = 256});
    const u64 block = 77;
    const auto places = v.places_of(block);
    const unsigned member = places[0].bay, spare = v.shape.drives;
    const unsigned source = v.shape.has_parity() ? (member + 1) % v.shape.drives : places[1].bay;
    v.in_bay(source).damage(places[0].block);
    v.pull(member);
    ASSERT_TRUE(v.reaches_state_with_spare());

    // A third copy makes up for it.
    if (places.size() == 3) {
        EXPECT_TRUE(v.reads_back());
        EXPECT_TRUE(v.is_redundant());
        return;
    }
    EXPECT_EQ(v.count_events(EVENT_REBUILD_UNREADABLE), 1u);
    EXPECT_TRUE(v.in_bay(spare).is_damaged(places[0].block));
    v.reload();
    EXPECT_EQ(v.sense_key_of_reading(block), MEDIUM_ERROR_SENSE_KEY);

    unsigned lost = 0;
    for (u64 each = 0; each < v.blocks(); each++) {
        if (each % guarded_volume::STRIP == block % guarded_volume::STRIP && v.sense_key_of_reading(each) != 0) {
            lost++;
            EXPECT_TRUE(v.write(each));
        }
    }
    EXPECT_LE(lost, v.shape.has_parity() ? 2u : 1u);
    EXPECT_TRUE(v.reads_back());
}

// A copy that reads as good where the data is lost would be worse than none.
TEST(RebuildOfALostBlock, EndsWhenItCannotBeMarkedOnTheNewDiskAndSucceedsOnceItIsWritten)
{
    guarded_volume v(RAID1, {.spares = 1, .blocks_per_drive = 256});
    const u64 block = 77;
    v.in_bay(1).damage(v.places_of(block)[1].block);
    v.in_bay(2).on_command([](const ata_command &command) {
        return fault{command.opcode == machine::ata::WRITE_UNCORRECTABLE_EXT ? fault::abort : fault::none};
    });
    v.pull(0);
    ASSERT_TRUE(v.wait_for_log("Ending rebuild U00 D002 status=0x1"));
    msleep(60'000);
    EXPECT_EQ(v.info().state, VOL_NEEDS_REBUILD);
    EXPECT_EQ(v.count_events(EVENT_REBUILD_READ_ERROR), 1u);
    EXPECT_EQ(v.sense_key_of_reading(block), MEDIUM_ERROR_SENSE_KEY);

    EXPECT_TRUE(v.write(block));
    v.reload();
    ASSERT_TRUE(v.reaches_state_with_spare());
    v.pull(1);
    EXPECT_TRUE(v.reads_back());
}

TEST(RebuildOfALostBlock, OutlastsAMarkThatTheNewDiskDoesNotAnswer)
{
    guarded_volume v(RAID1, {.spares = 1, .blocks_per_drive = 256});
    const u64 block = 77;
    v.in_bay(1).damage(v.places_of(block)[1].block);
    v.in_bay(2).on_command([marks = 0](const ata_command &command) mutable {
        const bool first = command.opcode == machine::ata::WRITE_UNCORRECTABLE_EXT && marks++ == 0;
        return fault{first ? fault::lost : fault::none};
    });
    v.pull(0);
    ASSERT_TRUE(v.reaches_state_with_spare());
    EXPECT_EQ(v.sense_key_of_reading(block), MEDIUM_ERROR_SENSE_KEY);
}

// The new disk is as good as the old one where the rebuild has passed.
TEST_P(Rebuild, ProtectsWhatItHasWrittenWhileItGoesOn)
{
    std::atomic<bool> has_passed{false};
    guarded_volume v(GetParam(), {.spares = 1, .blocks_per_drive = THREE_ITERATIONS});
    const u64 block = 100;
    const auto places = v.places_of(block);
    const unsigned bay = places[0].bay, lost = v.shape.has_parity() ? (bay + 1) % v.shape.drives : places[1].bay;

    v.on_data_command(v.in_bay(v.shape.drives), [&](const ata_command &command, unsigned) {
        if (!is_rebuild_command(command) || command.lba < ITERATION_BLOCKS)
            return fault{};
        has_passed = true;
        return fault{.delay_ns = 5 * NS_PER_SECOND};
    });
    v.pull(lost);
    ASSERT_TRUE(eventually([&] { return has_passed.load(); }, 600));

    v.in_bay(bay).damage(places[0].block);
    EXPECT_TRUE(v.reads_back(0, 2 * block));
    EXPECT_EQ(v.info().state, VOL_REBUILDING);
}

// The bad block's old data is lost, but the new data doesn't need it.
TEST(RebuildBesideABadBlock, LetsTheHostWriteOverIt)
{
    guarded_volume v(RAID5, {.spares = 1, .blocks_per_drive = THREE_ITERATIONS});
    const u64 block = v.blocks() - 1;
    const auto place = v.places_of(block)[0], beside = v.places_of(block - guarded_volume::STRIP)[0];
    v.in_bay(place.bay).damage(place.block);
    v.on_data_command(v.in_bay(place.bay), [](const ata_command &command, unsigned) {
        return fault{.delay_ns = is_rebuild_command(command) ? NS_PER_SECOND : 0};
    });
    v.pull(beside.bay);
    ASSERT_TRUE(v.reaches(VOL_REBUILDING));

    EXPECT_TRUE(v.write(block));
    EXPECT_TRUE(v.reads_back(block));
    EXPECT_EQ(v.info().state, VOL_REBUILDING);
}

// The only good disk aborts one of the many reads that the bad block costs.
TEST(RebuildBesideABadBlock, SurvivesAPassingFaultOfItsSource)
{
    constexpr u64 BAD = 100;
    for (int reads_before = 0; reads_before < 10; reads_before++) {
        SCOPED_TRACE(reads_before);
        rig r({.disks = 2, .data_blocks = 1024});
        const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
        r.pull(1);
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));
        r.disk(0).damage(BAD);
        const auto left = std::make_shared<std::atomic<int>>(reads_before);
        r.disk(0).on_command([=](const ata_command &command) {
            return fault{command.is_read() && command.touches(BAD) && (*left)-- == 0 ? fault::abort : fault::none};
        });

        r.plug(1, r.new_disk());
        EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
        EXPECT_LT(*left, 0);
        EXPECT_TRUE(volume_holds(mirror.unit, 0, std::span(mirror.data).first(BAD * BLOCK_BYTES)));
    }
}

// The dying disk takes seconds for each read, and can't read thousands of blocks, or just the one that is looked for
// last.
TEST(RebuildFromADyingDisk, HoldsUpNoUnloadAndLosesNoneOfItsProgressToPauses)
{
    for (const u64 first_bad : {u64{0}, ITERATION_BLOCKS - 1}) {
        guarded_volume v(RAID1, {.spares = 1, .blocks_per_drive = ITERATION_BLOCKS});
        std::atomic<u64> reached{0};
        v.on_data_command(v.in_bay(0), [&](const ata_command &command, unsigned) {
            if (command.is_read() && command.blocks() == 1)
                reached = std::max(reached.load(), command.lba);
            const bool unreadable = command.is_read() && command.lba + command.blocks() > first_bad;
            return fault{unreadable ? fault::unreadable : fault::none, command.is_read() ? 3 * NS_PER_SECOND : 0};
        });
        v.pull(1);
        ASSERT_TRUE(eventually([&] { return reached > 2; }, 1000));
        for (int pause = 0; pause < 4; pause++) {
            const u64 before = reached, start = clock_ns();
            ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
            ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
            EXPECT_LT(clock_ns() - start, 100 * NS_PER_SECOND);
            EXPECT_TRUE(eventually([&] { return reached > before; }, 1000));
        }

        const u64 start = clock_ns();
        v.unload();
        EXPECT_LT(clock_ns() - start, 100 * NS_PER_SECOND);
        v.in_bay(0).on_command({});
        v.load();
        EXPECT_TRUE(v.reaches_state_with_spare());
    }
}

TEST_P(Rebuild, ThatLosesItsLastSourceFailsTheVolumeInsteadOfServingHalfADisk)
{
    for (const u64 seed : seeds(2)) {
        const bool onto_spare = seed % 2 == 0;
        guarded_volume v(GetParam(), {.seed = seed, .spares = onto_spare});
        machine::disk &target = onto_spare ? v.in_bay(v.shape.drives) : v.new_disk();
        v.on_data_command(target, [](const ata_command &command, unsigned) {
            return fault{is_rebuild_command(command) ? fault::lost : fault::none};
        });
        v.pull(0);
        ASSERT_TRUE(eventually([&] { return v.info().state != VOL_OK; }));
        if (!onto_spare)
            v.plug(0, target);
        ASSERT_TRUE(v.reaches(VOL_REBUILDING));

        // The load's reads wait for the rebuild's lock or for their disk while the volume fails.
        v.allow_errors();
        v.start_load();
        msleep(10);
        for (unsigned bay = 1; bay < v.shape.drives; bay++)
            if (v.shape.has_parity() ? bay == 1 : bay % v.shape.data_drives == 0)
                v.pull(bay);
        ASSERT_TRUE(v.reaches(VOL_FAILED));
        target.on_command(nullptr);
        v.run_load(20);
        v.stop_load();

        v.restart();
        for (const host::volume_info &volume : host::list_volumes())
            EXPECT_EQ(volume.state, VOL_FAILED);
    }
}

TEST_P(Rebuild, LeavesOutUnusedZonesAndStillProtectsWhatIsWrittenToThemMeanwhile)
{
    constexpr u64 USED_AGAIN = 5 * ITERATION_BLOCKS;
    guarded_volume v(GetParam(), {.spares = 1, .blocks_per_drive = 8 * ITERATION_BLOCKS, .filled = false});
    const unsigned member = 1;
    for (unsigned bay = 0; bay <= v.shape.drives; bay++)
        v.in_bay(bay).poke(2 * ITERATION_BLOCKS, random_blocks(512, bay));
    ASSERT_TRUE(v.write(0, 100));
    for (u64 on_disk = USED_AGAIN; on_disk < v.blocks_per_drive; on_disk += ITERATION_BLOCKS)
        ASSERT_TRUE(v.write(on_disk * v.shape.data_drives, 100));

    std::atomic<unsigned> iterations{0}, other_reads{0};
    std::atomic<bool> has_passed{false};
    for (unsigned bay = 0; bay <= v.shape.drives; bay++) {
        v.on_data_command(v.in_bay(bay), [&](const ata_command &command, unsigned) -> fault {
            if (!is_rebuild_command(command)) {
                other_reads += command.is_read();
                return {};
            }
            iterations += command.is_write();
            has_passed = has_passed || command.lba >= USED_AGAIN;
            return {.delay_ns = has_passed ? NS_PER_SECOND : 0};
        });
    }
    v.pull(member);
    ASSERT_TRUE(eventually([&] { return has_passed.load(); }));

    // Where nothing is skipped a write needs no regeneration.
    const u64 last = (v.blocks_per_drive - ITERATION_BLOCKS) * v.shape.data_drives;
    for (u64 nth = 0; nth < 10; nth++)
        ASSERT_TRUE(v.write(last + 53 * nth));
    EXPECT_LE(other_reads, 2 * 10u);

    // One in a row: the next would put its parity right.
    const u64 skipped = 2 * ITERATION_BLOCKS * v.shape.data_drives;
    for (u64 block = skipped; block < skipped + 512 * v.shape.data_drives; block += 53)
        ASSERT_TRUE(v.write(block));
    EXPECT_EQ(v.info().state, VOL_REBUILDING) << "the writes have come too late";
    ASSERT_TRUE(v.reaches_state_with_spare());
    EXPECT_LE(iterations, 5u);

    // No later rebuild may leave it out.
    v.plug(member, v.new_disk());
    ASSERT_TRUE(eventually([&] { return v.info().state == VOL_OK && v.info().active_spares.empty(); }));
    v.pull(v.shape.has_parity() ? 2 : (member + v.shape.data_drives) % v.shape.drives);
    EXPECT_TRUE(v.reads_back());
}

// Beside what is written the parity has to fit what the new disk holds, also while a spare still serves its place and
// while it empties its cache at the end.
TEST(UnusedZones, AreProtectedFromTheirFirstWriteOn)
{
    constexpr u64 USED = 4 * ITERATION_BLOCKS;
    for (const bool copied_from_spare : {false, true}) {
        SCOPED_TRACE(copied_from_spare);
        guarded_volume v(RAID5, {.spares = copied_from_spare, .blocks_per_drive = 2 * USED, .filled = false});
        for (unsigned bay = 0; v.server().device(bay); bay++)
            v.in_bay(bay).poke(0, random_blocks(ITERATION_BLOCKS, bay));
        for (u64 on_disk = USED; on_disk < v.blocks_per_drive; on_disk += ITERATION_BLOCKS)
            ASSERT_TRUE(v.write(on_disk * v.shape.data_drives, 100));
        v.pull(1);
        ASSERT_TRUE(copied_from_spare ? v.reaches_state_with_spare() : v.reaches(VOL_DEGRADED));

        std::atomic<bool> has_passed = false;
        machine::disk &fresh = v.new_disk();
        fresh.on_command([&](const ata_command &command) {
            EXPECT_TRUE(has_passed || !command.is_write() || command.lba >= USED) << "an unused zone is rebuilt";
            has_passed = has_passed || (command.is_write() && is_rebuild_command(command) && command.lba == USED);
            const bool slow = is_rebuild_command(command) || command.opcode == machine::ata::FLUSH_CACHE_EXT;
            return fault{.delay_ns = has_passed && slow ? NS_PER_SECOND : 0};
        });
        v.plug(1, fresh);
        ASSERT_TRUE(eventually([&] { return has_passed.load(); }));
        for (u64 block = 0; v.info().state == VOL_REBUILDING; block += 53) {
            ASSERT_TRUE(v.write(block));
            msleep(50);
        }
        ASSERT_TRUE(v.reaches(VOL_OK));

        if (copied_from_spare)
            v.pull(v.shape.drives);
        v.pull(2);
        EXPECT_TRUE(v.reads_back());
    }
}

TEST(ManualRebuild, WaitsForTheHostToAskForIt)
{
    guarded_volume v(RAID5, {.blocks_per_drive = THREE_ITERATIONS});
    controller_parameter_buffer parameters = host::sense_parameters();
    parameters.more_cfg_flags |= MORE_CFG_MANUAL_REBUILD.bits;
    host::set_parameters(parameters);

    // Asked for while there is nothing to rebuild, it doesn't count for later.
    EXPECT_TRUE(ok(host::bmic_write(BMIC_START_REBUILD, {})));
    v.pull(1);
    ASSERT_TRUE(v.reaches(VOL_DEGRADED));
    v.plug(1, v.new_disk());
    ASSERT_TRUE(v.reaches(VOL_NEEDS_REBUILD));
    msleep(30'000);
    EXPECT_EQ(v.info().state, VOL_NEEDS_REBUILD);

    v.start_load();
    EXPECT_TRUE(ok(host::bmic_write(BMIC_START_REBUILD, {})));
    ASSERT_TRUE(v.reaches(VOL_OK));
    expect_whole(v, 1);
}

// While it is filled, the new disk has its write cache on. What it can't flush it drops, and its next flush succeeds.
// The host may flush, too, while the second half is being written.
TEST(RebuildIntoADisksCache, CountsOnlyWhenNothingOfItWasLost)
{
    for (const bool host_flushes : {false, true}) {
        SCOPED_TRACE(host_flushes);
        constexpr u64 BLOCKS = 2 * ITERATION_BLOCKS;
        rig r({.disks = 2, .data_blocks = BLOCKS});
        const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}, .blocks = BLOCKS});
        r.pull(1);
        ASSERT_TRUE(reaches_state(volume.unit, VOL_DEGRADED));

        machine::disk &fresh = r.new_disk();
        std::atomic<bool> half_filled = false, lost = false;
        fresh.on_command([&](const ata_command &command) {
            const bool is_second_half = command.is_write() && command.lba == ITERATION_BLOCKS;
            half_filled = half_filled || is_second_half;
            if (!half_filled || command.opcode != machine::ata::FLUSH_CACHE_EXT || lost.exchange(true))
                return fault{.delay_ns = is_second_half ? 10 * NS_PER_SECOND : 0};
            fresh.poke(0, bytes(machine::SECTOR_BYTES));
            return fault{fault::abort};
        });
        r.plug(1, fresh);
        ASSERT_TRUE(eventually([&] { return half_filled.load(); }));
        if (host_flushes)
            std::ignore = host::flush_volume(volume.unit);
        ASSERT_TRUE(r.wait_for_log("Ending rebuild", 600));
        EXPECT_TRUE(lost);
        EXPECT_TRUE(reaches_state(volume.unit, VOL_DEGRADED));
        EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
    }
}

// The rebuild onto the spare has left out the unused zones, and the copy from the spare builds no parity.
TEST(CopyFromASpare, DoesNotMakeParityPassForBuilt)
{
    guarded_volume v(RAID5, {.spares = 1, .blocks_per_drive = 4 * ITERATION_BLOCKS, .filled = false});
    for (unsigned bay = 0; bay <= v.shape.drives; bay++)
        v.in_bay(bay).poke(2 * ITERATION_BLOCKS, random_blocks(256, bay));
    ASSERT_TRUE(v.write(0, 100));
    v.pull(1);
    ASSERT_TRUE(v.reaches_state_with_spare());

    machine::disk &fresh = v.new_disk();
    v.on_data_command(fresh, [](const ata_command &command, unsigned) {
        return fault{.delay_ns = is_rebuild_command(command) && command.lba == 0 ? 10 * NS_PER_SECOND : 0};
    });
    v.plug(1, fresh);
    ASSERT_TRUE(v.reaches(VOL_REBUILDING));
    const u64 unused = 2 * ITERATION_BLOCKS * v.shape.data_drives;
    for (u64 block = unused; block < unused + 256 * v.shape.data_drives; block += 67)
        ASSERT_TRUE(v.write(block));
    ASSERT_TRUE(v.reaches(VOL_OK));

    v.pull(v.shape.drives);
    v.pull(2);
    EXPECT_TRUE(v.reads_back());
}

// A power cut has left new data in one row, whose parity has not followed.
TEST(CopyFromASpare, TakesOnlyWhatTheSpareCannotReadFromTheOthers)
{
    guarded_volume v(RAID5, {.spares = 1});
    v.pull(1);
    ASSERT_TRUE(v.reaches_state_with_spare());

    const unsigned spare = v.shape.drives;
    u64 block = 0;
    while (v.places_of(block)[0].bay != spare)
        block++;
    for (u64 bad = 0; bad < 8; bad++)
        v.in_bay(spare).damage(512 + 3 * bad);
    v.in_bay(0).poke(v.places_of(block)[0].block, random_blocks(1, 1));

    v.plug(1, v.new_disk());
    ASSERT_TRUE(eventually([&] { return v.info().state == VOL_OK && v.info().active_spares.empty(); }));
    EXPECT_TRUE(v.reads_back(block));
}

// The new disk refuses a write of part of a physical block that it can't read, and so needs the rest of that too.
TEST(CopyFromASpare, LeavesTheOthersToRepairWhatTheSpareCannotRead)
{
    guarded_volume v(
        RAID5, {.spares = 1, .blocks_per_drive = 4 * ITERATION_BLOCKS, .traits = {.physical_sector_exponent = 3}});
    v.pull(1);
    ASSERT_TRUE(v.reaches_state_with_spare());

    std::atomic<bool> has_passed = false;
    machine::disk &spare = v.in_bay(v.shape.drives), &fresh = v.new_disk();
    v.on_data_command(spare, [&](const ata_command &command, unsigned) {
        const bool is_later = is_rebuild_command(command) && command.lba != 0;
        has_passed = has_passed || is_later;
        return fault{.delay_ns = is_later ? NS_PER_SECOND : 0};
    });
    v.plug(1, fresh);
    ASSERT_TRUE(eventually([&] { return has_passed.load(); }));

    refuse_writes_of_part(fresh, 0);
    spare.damage(5);
    EXPECT_TRUE(v.write(v.STRIP + 3));  // block 3 of both
    ASSERT_TRUE(v.reaches(VOL_OK));
    expect_whole(v, 1);
}

// Progress is saved every ten minutes, and kept only for a drive whose cache is off.
TEST(LongRebuild, IsTakenUpWhereItWasUnlessItsTargetMayLackWrites)
{
    for (const auto &[shape, target_away, caches_on] :
         {std::tuple{RAID5, false, false}, {RAID1, true, false}, {RAID1, false, true}}) {
        const bool resumes = !target_away && !caches_on;
        guarded_volume v(shape, {.blocks_per_drive = 8 * ITERATION_BLOCKS});
        v.unload();
        for (unsigned bay = 0; bay < shape.drives && !caches_on; bay++) {
            stored_record record(v.in_bay(bay));
            record.set(offsetof(ris, ctlr.drive_cfg_flags), DRIVE_CFG_WRITE_CACHE_OFF.bits);
            record.seal();
            record.write_both_copies(v.in_bay(bay));
        }
        v.load();

        v.pull(0);
        ASSERT_TRUE(v.reaches(VOL_DEGRADED));
        machine::disk &target = v.new_disk();
        v.plug(0, target);
        const auto delay_rebuild = [&](u64 delay_ns) {
            for (unsigned bay = 0; bay < 2; bay++)
                v.on_data_command(v.in_bay(bay), [=](const ata_command &command, unsigned) {
                    return fault{.delay_ns = is_rebuild_command(command) ? delay_ns : 0};
                });
        };
        delay_rebuild(55 * NS_PER_SECOND);
        ASSERT_TRUE(eventually([&] { return v.info().rebuild_percent.value_or(0) > 0; }, 1000));
        const auto saves = [&] { return stored_record(target).get(stored_record::SAVE_COUNT, 4); };
        const u64 saves_before = saves();
        ASSERT_TRUE(v.wait_for_log("if reset)", 1000));
        ASSERT_TRUE(eventually([&] { return saves() != saves_before; }));
        delay_rebuild(NS_PER_SECOND);
        EXPECT_GT(v.info().rebuild_percent.value_or(0), 50u);

        if (target_away)
            v.pull(0);
        ASSERT_TRUE(v.write(0, 200));
        v.cut_power();
        if (target_away)
            v.plug(0, target);
        delay_rebuild(0);
        v.clear_log();
        v.boot();
        ASSERT_TRUE(v.reaches(VOL_OK));
        EXPECT_EQ(v.logged("Resuming rebuild of U00 D000"), resumes);
        EXPECT_EQ(v.logged("Starting rebuild"), !resumes);
        expect_whole(v, 0);
    }
}

TEST(VolumesOnTheSameDisks, ShareOneSpareAndAreRebuiltInTurnWhereverThePowerFails)
{
    for (const u64 seed : seeds(4)) {
        rig r({.disks = 5, .data_blocks = 2 * ITERATION_BLOCKS, .seed = seed});
        const bytes data[] = {random_blocks(2 * ITERATION_BLOCKS, 1), random_blocks(3 * ITERATION_BLOCKS, 2)};
        for (unsigned unit = 0; unit < 2; unit++) {
            host::create_volume({.level = unit == 0 ? host::raid_level::raid1 : host::raid_level::raid5,
                                 .drives = {0, 1, 2, 3},
                                 .strip_blocks = 32,
                                 .blocks = data[unit].size() / BLOCK_BYTES,
                                 .spares = {4}});
            ASSERT_TRUE(ok(host::write_blocks(unit, 0, data[unit])));
        }

        // At one of the commands of the two rebuilds, or of the saves around them.
        r.disk(4).on_command([&, left = (13 * seed) % 25](const ata_command &) mutable {
            return left-- == 0 ? fault{.after = [&] { r.cut_power(); }} : fault{};
        });
        r.pull(1);
        const auto both_on_spare = [] {
            return std::ranges::count_if(host::list_volumes(), [](const host::volume_info &volume) {
                       return volume.state == VOL_OK && volume.active_spares == std::vector{4u};
                   }) == 2;
        };
        r.run_until_power_cut([&] { EXPECT_TRUE(eventually(both_on_spare)); });
        r.disk(4).on_command(nullptr);
        r.restart();

        ASSERT_TRUE(eventually(both_on_spare));
        r.pull(3);
        for (unsigned unit = 0; unit < 2; unit++)
            EXPECT_TRUE(volume_holds(unit, 0, data[unit]));
    }
}

// At night no command of the host's wakes anybody.
TEST(Spare, TakesOverOnAnIdleServerAlsoAfterAConsoleLine)
{
    rig r({.disks = 3, .data_blocks = 1024});
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}, .spares = {2}});
    EXPECT_TRUE(ok(host::rescan()));
    r.console("bmic write unit=0 count=1 block=3");
    r.pull(0);
    EXPECT_TRUE(r.wait_for_log("Ending rebuild U00"));
}

TEST(RoamingSpare, TakesTheMembersPlaceForGood)
{
    for (const layout &shape : {RAID1, RAID5}) {
        guarded_volume v(shape,
                         {.spares = 1, .alter = [](config_buffer &b) { b.more_unit_flags = UNIT_ROAMING_SPARES; }});
        v.start_load();
        v.hurry_load(100);
        v.pull(0);
        ASSERT_TRUE(eventually([&] { return v.info().members[0] == shape.drives && v.info().state == VOL_OK; }));
        v.stop_load();
        v.reload();
        EXPECT_EQ(v.info().members[0], shape.drives);
        expect_whole(v, 0);
    }
}

// The member goes on belonging to the volume that has no spare, or has failed without it.
TEST(RoamingSpare, LeavesOtherVolumesTheirMembers)
{
    const auto roaming = [](config_buffer &b) { b.more_unit_flags = UNIT_ROAMING_SPARES; };
    for (const bool shares_spare : {false, true}) {
        SCOPED_TRACE(shares_spare);
        rig r({.disks = 4, .data_blocks = 1024});
        const filled_volume roams(
            {.level = host::raid_level::raid1_triple, .drives = {0, 1, 2}, .spares = {3}, .alter = roaming});
        const filled_volume stays({.level = host::raid_level::raid5,
                                   .drives = {0, 1, 2},
                                   .spares = shares_spare ? std::vector{3u} : std::vector<unsigned>{},
                                   .alter = roaming});
        for (const unsigned bay : {0, 1})
            r.pull(bay);
        ASSERT_TRUE(eventually([] { return host::find_volume(0)->members[0] == 3; }));
        ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
        ASSERT_TRUE(reaches_state(1, VOL_FAILED));
        r.reload();
        ASSERT_TRUE(host::find_volume(0) && host::find_volume(1));
        EXPECT_TRUE(volume_holds(0, 0, roams.data));

        for (const unsigned bay : {0, 1})
            r.plug(bay, r.disk(bay));
        msleep(60'000);
        ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {1})));
        ASSERT_TRUE(ok(host::rescan()));
        EXPECT_TRUE(volume_holds(0, 0, roams.data));
        EXPECT_TRUE(volume_holds(1, 0, stays.data));
    }
}

// The spare stands in for the third disk of the RAID 5 when the mirror, whose spares roam, needs it for its second
// disk.
TEST(RoamingSpare, LeavesNoVolumeThatItStandsInFor)
{
    rig r({.disks = 4, .data_blocks = 1024});
    const filled_volume parity({.level = host::raid_level::raid5, .drives = {0, 1, 2}, .spares = {3}});
    const filled_volume mirror(
        {.level = host::raid_level::raid1, .drives = {0, 1}, .spares = {3}, .alter = [](config_buffer &b) {
             b.more_unit_flags = UNIT_ROAMING_SPARES;
         }});
    r.pull(2);
    ASSERT_TRUE(eventually([] { return !host::find_volume(0)->active_spares.empty(); }));
    ASSERT_TRUE(reaches_state(parity.unit, VOL_OK));
    r.pull(1);
    ASSERT_TRUE(eventually([&] { return host::find_volume(mirror.unit)->members[1] == 3; }));

    for (const bool again : {false, true}) {
        SCOPED_TRACE(again);
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));  // a restart may come before the end of the rebuild is saved
        EXPECT_TRUE(mirror.is_whole());
        EXPECT_TRUE(parity.is_whole(VOL_DEGRADED));
        r.restart();
    }
}

// Beyond block 2^32 the commands and the sense data have other forms, and a block number cut short is somebody's data.
TEST(DisksOfMoreThanTwoTebibytes, AreRepairedAndRebuiltAcrossTheLimit)
{
    constexpr u64 LIMIT = u64{1} << 32, SIDE = 128;
    for (const layout &shape : {RAID1, RAID5}) {
        SCOPED_TRACE(shape.name);
        const unsigned spare = shape.drives;
        rig r({.disks = spare + 1, .data_blocks = LIMIT + SIDE});
        host::volume_request request{.level = shape.level,
                                     .blocks = 2 * SIDE * shape.data_drives,
                                     .spares = {spare},
                                     .offset = LIMIT - SIDE,
                                     .alter = never_scan};
        for (unsigned drive = 0; drive < shape.drives; drive++)
            request.drives.push_back(drive);
        const filled_volume volume(request);

        r.disk(1).damage(LIMIT - 2, 4);
        r.disk(0).damage(LIMIT + 40);
        for (int reads = 0; reads < 4; reads++)  // each mends only a few blocks
            EXPECT_TRUE(volume.is_whole());
        ASSERT_FALSE(r.disk(0).is_damaged(0, 2 * LIMIT) || r.disk(1).is_damaged(0, 2 * LIMIT));

        const bytes contents = r.disk(0).peek(LIMIT - SIDE, 2 * SIDE);
        r.disk(1).damage(LIMIT + SIDE - 1);
        r.pull(0);
        ASSERT_TRUE(r.wait_for_log("Ending rebuild U00"));
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(same_blocks(r.disk(spare).peek(LIMIT - SIDE, 2 * SIDE - 1),
                                std::span(contents).first(contents.size() - BLOCK_BYTES)));
        EXPECT_TRUE(r.disk(spare).is_damaged(LIMIT + SIDE - 1));

        for (unsigned disk = 0; disk <= spare; disk++) {
            EXPECT_FALSE(r.disk(disk).is_damaged(0, SIDE));
            EXPECT_TRUE(same_blocks(r.disk(disk).peek(0, SIDE), bytes(SIDE * BLOCK_BYTES)));
        }
    }
}

}  // namespace
}  // namespace tarvo::test
