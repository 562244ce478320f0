// Sectors that can't be read: the host gets its data or an error, and nothing else.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/failure_reason.h"
#include "tests/support/filled_volume.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {
namespace {

using machine::ata_command;
using machine::fault;

// Mirrors choose the copy that they read, so every copy but one has to be bad for a read to be likely to meet one.
std::vector<guarded_volume::place> damage_all_but_one_copy(guarded_volume &v, u64 block)
{
    auto places = v.places_of(block);
    if (places.size() > 1)
        places.erase(places.begin() + v.pick(places.size()));
    for (const auto &place : places)
        v.in_bay(place.bay).damage(place.block);
    return places;
}

// The blocks go bad on whichever disk is asked for them first, as a mirror may choose any of its copies.
struct ambush {
    machine::disk *victim = nullptr;
    u64 block_on_disk;

    // `on_write` sees the victim's writes from then on.
    ambush(
        guarded_volume &v, u64 block, u64 count, std::function<fault()> on_write = [] { return fault{}; })
        : block_on_disk(v.places_of(block).at(0).block), volume(v)
    {
        for (const auto &place : v.places_of(block)) {
            machine::disk *disk = &v.in_bay(place.bay);
            disk->on_command([=, this](const ata_command &command) {
                if (!victim && command.is_read() && command.touches(block_on_disk, count))
                    (victim = disk)->damage(block_on_disk, count);
                return victim == disk && command.is_write() ? on_write() : fault{};
            });
        }
    }

    ~ambush()
    {
        for (unsigned bay = 0; bay < volume.shape.drives; bay++)
            volume.in_bay(bay).on_command(nullptr);
    }

    guarded_volume &volume;
};

using BadSectors = layout_test;
INSTANTIATE_TEST_SUITE_P(, BadSectors, REDUNDANT_LAYOUTS);

TEST_P(BadSectors, AreRegeneratedAndRepairedAtAnyMomentOfTheHostsWork)
{
    for (const u64 seed : seeds(2)) {
        guarded_volume v(GetParam(), {.seed = seed});

        // On the disk that is read first, a sector of every few reads goes bad just before the disk comes to it.
        std::atomic<int> bay{-1};
        std::atomic<unsigned> reads{0};
        const unsigned every = 2 + v.pick(4);
        for (int each = 0; each < int(v.shape.drives); each++) {
            v.on_data_command(v.in_bay(each), [&, each](const ata_command &command, unsigned number) {
                int none = -1;
                if (command.is_read() && command.blocks() > 1 &&
                    (bay.compare_exchange_strong(none, each) || bay == each) && reads++ % every == 0 && number < 60)
                    v.in_bay(each).damage(command.lba + number % command.blocks());
                return fault{};
            });
        }
        v.start_load();
        v.run_load(300);
        v.stop_load();

        ASSERT_TRUE(v.logged("Logging media error"));
        EXPECT_TRUE(v.reads_back());
        EXPECT_TRUE(eventually([&] { return !v.in_bay(bay).is_damaged(0, v.blocks_per_drive); }));
        EXPECT_TRUE(v.is_redundant());
        EXPECT_EQ(v.info().state, VOL_OK);
        EXPECT_NE(host::sense_unit_status(0).remapped_blocks[bay], 0);
        EXPECT_TRUE(eventually([&] { return v.console("show chkblk").find("count=0") != std::string::npos; }));
    }
}

TEST_P(BadSectors, InDifferentBlocksOfOneRequestOnTwoDisksLoseNothing)
{
    guarded_volume v(GetParam());
    const u64 first = 5 * guarded_volume::STRIP;
    const auto one = damage_all_but_one_copy(v, first + 2);
    const unsigned other_bay = v.shape.has_parity() ? (one[0].bay + 1) % v.shape.drives : 0;
    for (const auto &place : v.places_of(first + 9))
        if (v.shape.has_parity() || !v.in_bay(place.bay).is_damaged(one[0].block))
            v.in_bay(v.shape.has_parity() ? other_bay : place.bay).damage(place.block);

    EXPECT_TRUE(v.reads_back(first, guarded_volume::STRIP));
    EXPECT_TRUE(v.reads_back());
    EXPECT_EQ(v.info().state, VOL_OK);
}

TEST_P(BadSectors, SideBySideAreAllRepairedByOneRead)
{
    guarded_volume v(GetParam());
    const u64 first = 5 * guarded_volume::STRIP;
    const ambush bad(v, first + 3, 9);
    EXPECT_TRUE(v.reads_back(first, guarded_volume::STRIP));
    ASSERT_TRUE(bad.victim);
    EXPECT_TRUE(v.is_redundant());
}

TEST(BadSectorsWithoutRedundancy, GiveAMediumErrorUntilTheHostWritesThem)
{
    const struct {
        layout shape;
        bool degraded;
    } cases[] = {{RAID0, false}, {RAID1, false}, {TRIPLE_MIRROR, false}, {RAID5, false}, {RAID10, true}, {RAID5, true}};

    for (const auto &[shape, degraded] : cases) {
        SCOPED_TRACE(testing::Message() << shape.name << (degraded ? ", degraded" : ""));
        guarded_volume v(shape);
        const u64 block = 100;
        const auto places = v.places_of(block);
        const unsigned partner = shape.has_parity() ? (places[0].bay + 1) % shape.drives : places.back().bay;
        for (const auto &place : places)
            v.in_bay(place.bay).damage(place.block);
        if (degraded)
            v.pull(partner);
        else
            v.in_bay(partner).damage(places[0].block);

        for (int again = 0; again < 2; again++)
            EXPECT_EQ(v.sense_key_of_reading(block), MEDIUM_ERROR_SENSE_KEY);
        EXPECT_TRUE(v.reads_back(block - 1));
        EXPECT_TRUE(v.reads_back(block + 1));
        msleep(2000);
        v.reload();
        EXPECT_EQ(v.sense_key_of_reading(block), MEDIUM_ERROR_SENSE_KEY);
        EXPECT_EQ(v.info().state, degraded ? VOL_DEGRADED : VOL_OK);

        EXPECT_TRUE(v.write(block));
        EXPECT_TRUE(v.reads_back(block));

        // The block beside it in the row was lost with it, and the new parity must not make it up.
        for (u64 other = block % guarded_volume::STRIP; other < 4 * block; other += guarded_volume::STRIP)
            EXPECT_TRUE(v.reads_back(other) ||
                        (shape.has_parity() && v.sense_key_of_reading(other) == MEDIUM_ERROR_SENSE_KEY));
    }
}

// A write to the missing strip can be kept in the parity alone, and that can't be made while another strip of the row
// is unreadable at the same place.
TEST(BadSectorsWithoutRedundancy, FailAWriteThatNoDiskCanKeep)
{
    for (unsigned beside = 1; beside < RAID5.drives; beside++) {
        SCOPED_TRACE(beside);
        guarded_volume v(RAID5);
        const u64 block = 100;
        const auto missing = v.places_of(block).at(0);
        v.pull(missing.bay);
        ASSERT_TRUE(v.reaches(VOL_DEGRADED));
        machine::disk &other = v.in_bay((missing.bay + beside) % v.shape.drives);
        other.damage(missing.block);

        // If the unreadable strip is the row's parity, the write mends it.
        const bool written = bool(v.write(block));
        EXPECT_EQ(written, !other.is_damaged(missing.block));
        if (written) {
            EXPECT_TRUE(v.reads_back(block));
        } else {
            EXPECT_EQ(v.sense_key_of_reading(block), MEDIUM_ERROR_SENSE_KEY);
        }
        EXPECT_TRUE(v.reads_back(block - 1));
        EXPECT_TRUE(v.reads_back(block + 1));
        EXPECT_EQ(v.info().state, VOL_DEGRADED);
    }
}

// While one of the row's sectors can't be read, nothing can be made of the missing strip, nor the parity for a write
// beside it. When the disk manages to read the sector after all, that parity is an old one.
TEST(BadSectorsWithoutRedundancy, ThatCanBeReadAgainGiveNoOldParity)
{
    for (unsigned beside = 1; beside < RAID5.drives; beside++) {
        SCOPED_TRACE(beside);
        guarded_volume v(RAID5);
        const u64 block = 100, row = block / (3 * guarded_volume::STRIP) * 3 * guarded_volume::STRIP;
        const auto missing = v.places_of(block).at(0);
        v.pull(missing.bay);
        ASSERT_TRUE(v.reaches(VOL_DEGRADED));
        std::atomic<bool> unreadable = true;
        v.on_data_command(v.in_bay((missing.bay + beside) % v.shape.drives), [&](const ata_command &command, unsigned) {
            return unreadable && command.is_read() && command.touches(missing.block) ? fault{fault::unreadable}
                                                                                     : fault{};
        });

        EXPECT_EQ(v.sense_key_of_reading(block), MEDIUM_ERROR_SENSE_KEY);
        for (u64 other = row + block % guarded_volume::STRIP; other < row + 48; other += guarded_volume::STRIP)
            EXPECT_TRUE(other == block || v.write(other));
        unreadable = false;
        v.reload();
        EXPECT_TRUE(v.reads_back(block) || v.sense_key_of_reading(block) == MEDIUM_ERROR_SENSE_KEY);
    }
}

TEST_P(BadSectors, TakeTheirWholePhysicalBlockWithThemOnADiskWithLargeOnes)
{
    guarded_volume v(GetParam(), {.traits = {.physical_sector_exponent = 3}});
    const ambush bad(v, 200, 8);
    EXPECT_TRUE(v.reads_back(203));
    ASSERT_TRUE(bad.victim);
    EXPECT_TRUE(v.is_redundant());
    EXPECT_TRUE(v.reads_back());
}

// Each read of one costs a second here, and on many disks seven. Hosts give up after thirty.
TEST_P(BadSectors, KeepAReadWaitingNoLongerWherePhysicalBlocksAreLarge)
{
    for (const u8 exponent : {0, 3}) {
        guarded_volume v(GetParam(), {.traits = {.physical_sector_exponent = exponent}});
        machine::disk *victim = nullptr;
        for (const auto &place : v.places_of(200)) {
            machine::disk *disk = &v.in_bay(place.bay);
            disk->on_command([=, &victim](const ata_command &command) {
                if (!victim && command.is_read() && command.touches(place.block))
                    (victim = disk)->damage(place.block, u64{1} << exponent);
                const bool slow = command.is_read() && disk->is_damaged(command.lba, command.blocks());
                return fault{.delay_ns = slow ? NS_PER_SECOND : 0};
            });
        }

        const u64 start = clock_ns();
        EXPECT_TRUE(v.reads_back(200, 8));
        EXPECT_LT(clock_ns() - start, 5 * NS_PER_SECOND) << int{exponent};
        ASSERT_TRUE(victim);
        EXPECT_TRUE(v.is_redundant());
    }
}

TEST(BadSectorsWithoutRedundancy, FailAWriteOfPartOfAnUnreadablePhysicalBlockButNeverTheDisk)
{
    for (const layout &shape : {RAID0, RAID1, TRIPLE_MIRROR, RAID5}) {
        SCOPED_TRACE(shape.name);
        guarded_volume v(shape, {.traits = {.physical_sector_exponent = 3}});
        const auto place = v.places_of(203).at(0);
        const u64 first = place.block / 8 * 8;
        machine::disk &disk = v.in_bay(place.bay);
        refuse_writes_of_part(disk, first);

        const bool redundant = shape.level != host::raid_level::raid0;
        EXPECT_EQ(bool(v.write(203)), redundant);
        EXPECT_EQ(v.info().state, VOL_OK);
        EXPECT_EQ(disk.is_damaged(first, 8), !redundant);
        EXPECT_TRUE(v.write(200, 8));
        EXPECT_TRUE(v.reads_back());
    }
}

// The write begins in the physical block before the bad one. What that gets has to fit the parity, which alone has the
// missing disk's data.
TEST(BadSectorsWithoutRedundancy, CostNoDegradedVolumeItsLastDisksOverSuchAWrite)
{
    for (const layout &shape : {RAID1, RAID5}) {
        for (unsigned beside = 1; beside < shape.drives; beside++) {
            SCOPED_TRACE(testing::Message() << shape.name << " " << beside);
            guarded_volume v(shape, {.traits = {.physical_sector_exponent = 3}});
            const u64 strip = 192, bad = strip + 8;
            const auto place = v.places_of(bad)[0];
            v.pull((place.bay + beside) % shape.drives);
            ASSERT_TRUE(v.reaches(VOL_DEGRADED));
            refuse_writes_of_part(v.in_bay(place.bay), place.block);

            EXPECT_FALSE(v.write(strip, 11));
            EXPECT_EQ(v.info().state, VOL_DEGRADED);
            for (u64 block = 0; block < v.blocks(); block++) {
                const bool may_be_lost =
                    block / shape.data_drives / 16 == strip / shape.data_drives / 16 && block % 16 >= 8;
                EXPECT_TRUE(may_be_lost || v.reads_back(block)) << block;
            }
            EXPECT_TRUE(v.write(bad, 8));
            EXPECT_TRUE(v.reads_back(strip, 16));
            EXPECT_EQ(v.info().state, VOL_DEGRADED);
        }
    }
}

// A power cut may have spoiled the same place on both.
TEST(BadSectorsWithoutRedundancy, OnBothCopiesCostAMirrorNeitherDiskOverSuchAWrite)
{
    guarded_volume v(RAID1, {.traits = {.physical_sector_exponent = 3}});
    for (unsigned bay : {0, 1})
        refuse_writes_of_part(v.in_bay(bay), 200);
    EXPECT_FALSE(v.write(203));
    EXPECT_EQ(v.info().state, VOL_OK);
    EXPECT_TRUE(v.write(200, 8));
    EXPECT_TRUE(v.reads_back());
}

TEST(BadSectorsWithoutRedundancy, ThatCanNotEvenBeWrittenCostOnlyThemselves)
{
    for (const layout &shape : {RAID0, RAID1, RAID5}) {
        SCOPED_TRACE(shape.name);
        guarded_volume v(shape);
        const u64 strip = 192;
        const auto place = v.places_of(strip + 5)[0];
        const bool degraded = shape.level != host::raid_level::raid0;
        if (degraded) {
            v.pull((place.bay + 1) % shape.drives);
            ASSERT_TRUE(v.reaches(VOL_DEGRADED));
        }
        machine::disk &disk = v.in_bay(place.bay);
        disk.damage(place.block);
        disk.on_command([place](const ata_command &command) {
            return command.is_write() && command.touches(place.block)
                       ? fault{.kind = fault::unreadable, .only_blocks = 0}
                       : fault{};
        });

        EXPECT_FALSE(v.write(strip, 16));
        EXPECT_EQ(v.info().state, degraded ? VOL_DEGRADED : VOL_OK);
        for (u64 block = 0; block < v.blocks(); block++)
            EXPECT_TRUE(block % 16 == 5 || v.reads_back(block)) << block;
    }
}

// After one failed read only the background writes the block back, after two the recovery does.
TEST(BadSectorsWithoutRedundancy, ThatReadAgainButCanNotBeWrittenCostNothing)
{
    enum class other_copy { none, unreadable, missing };
    const std::pair<layout, other_copy> cases[] = {{RAID0, other_copy::none},
                                                   {RAID1, other_copy::unreadable},
                                                   {RAID1, other_copy::missing},
                                                   {RAID5, other_copy::unreadable},
                                                   {RAID5, other_copy::missing}};
    for (const auto &[shape, other] : cases) {
        for (const unsigned failures : {1, 2}) {
            SCOPED_TRACE(testing::Message() << shape.name << " " << int(other) << " " << failures);
            guarded_volume v(shape);
            const u64 block = 100;
            const auto place = v.places_of(block)[0];
            const unsigned beside = (place.bay + 1) % shape.drives;
            if (other == other_copy::unreadable)
                v.in_bay(beside).damage(place.block);
            if (other == other_copy::missing) {
                v.pull(beside);
                ASSERT_TRUE(v.reaches(VOL_DEGRADED));
            }
            std::atomic<unsigned> reads{0}, writes{0};
            v.on_data_command(v.in_bay(place.bay), [&](const ata_command &command, unsigned) {
                if (!command.touches(place.block))
                    return fault{};
                if (command.is_write())
                    return writes++, fault{.kind = fault::abort, .only_blocks = 0};
                return reads++ < failures ? fault{fault::unreadable} : fault{};
            });

            EXPECT_TRUE(v.reads_back(block));
            EXPECT_TRUE(eventually([&] { return writes != 0; }));
            msleep(2000);
            EXPECT_EQ(v.info().state, other == other_copy::missing ? VOL_DEGRADED : VOL_OK);
            EXPECT_TRUE(v.reads_back());
        }
    }
}

// The address in a disk's error may be that of a block which only its read-ahead has met.
TEST_P(BadSectors, AreRepairedThoughTheDiskBlamesABlockThatItWasNotAskedFor)
{
    guarded_volume v(GetParam(), {.traits = {.blames_right_block = false}});
    const ambush bad(v, 200, 1);
    EXPECT_TRUE(v.reads_back(194, 9));
    ASSERT_TRUE(bad.victim);
    EXPECT_TRUE(v.reads_back());
    EXPECT_EQ(v.info().state, VOL_OK);
}

TEST(BadSectorRepair, IsFinishedAtTheNextStartWhereverThePowerFails)
{
    for (const layout &shape : {RAID1, RAID5}) {
        guarded_volume v(shape);
        bool finished_one = false;
        for (unsigned cut_at = 0;; cut_at++) {
            SCOPED_TRACE(testing::Message() << shape.name << ", cut after write " << cut_at);
            const u64 block = 7 * cut_at;

            // Every write of the repair: the saved copy, the record, the block itself, the record again.
            std::optional<ambush> bad(std::in_place, v, block, 1, [&, writes = 0u]() mutable {
                return writes++ == cut_at ? fault{.after = [&] { v.cut_power(); }} : fault{};
            });
            if (!v.run_until_power_cut([&] { EXPECT_TRUE(v.reads_back(block)); }))
                break;
            machine::disk &disk = *bad->victim;
            const u64 on_disk = bad->block_on_disk;
            bad.reset();

            const bool was_damaged = disk.is_damaged(on_disk);
            v.boot();
            finished_one |= was_damaged && !disk.is_damaged(on_disk);
            EXPECT_TRUE(v.reads_back());

            // Before the record knew of the repair, it takes another read or a write to begin it again.
            if (cut_at == 0) {
                EXPECT_TRUE(v.write(block));
            }
            EXPECT_TRUE(v.is_redundant());
        }
        EXPECT_TRUE(finished_one);
    }
}

TEST(BadSectorRepair, ThatTheDiskRefusesFailsTheDiskAndNoRequest)
{
    for (const bool blames_right_block : {true, false}) {
        for (const bool write_beside : {false, true}) {
            SCOPED_TRACE(testing::Message() << blames_right_block << write_beside);
            guarded_volume v(RAID5, {.traits = {.blames_right_block = blames_right_block}});
            const auto place = v.places_of(50).at(0);
            v.in_bay(place.bay).damage(place.block);
            v.in_bay(place.bay).on_command([&](const ata_command &command) {
                const bool repairs = command.is_write() || command.opcode == machine::ata::WRITE_UNCORRECTABLE_EXT;
                return repairs && command.lba == place.block ? fault{fault::abort} : fault{};
            });

            EXPECT_TRUE(write_beside ? v.write(50 + guarded_volume::STRIP) : v.reads_back(50));
            EXPECT_EQ(v.info().state, VOL_DEGRADED);
            EXPECT_EQ(v.failure_reason(place.bay), FAIL_REMAP);
            EXPECT_TRUE(v.reads_back());
        }
    }
}

TEST(BadSectorRepair, OfALongRunOnASlowDiskDoesNotKeepTheHostWaiting)
{
    guarded_volume v(RAID5);
    const auto place = v.places_of(0).at(0);
    machine::disk &disk = v.in_bay(place.bay);
    disk.damage(place.block, guarded_volume::STRIP);
    v.on_data_command(disk, [&](const ata_command &command, unsigned) {
        return fault{.delay_ns =
                         command.is_read() && disk.is_damaged(command.lba, command.blocks()) ? NS_PER_SECOND : 0};
    });

    const u64 start = clock_ns();
    EXPECT_TRUE(v.reads_back(0, guarded_volume::STRIP));
    EXPECT_LT(clock_ns() - start, 15 * NS_PER_SECOND);
}

// The disk gives up long reads, and takes half a second for each sector. While its volume has no other copy, the bad
// one is searched for. With another copy, one after the other is repaired.
TEST(RecoveryFromASlowDisk, DoesNotHoldUpThatOfOtherVolumes)
{
    for (const bool degraded : {true, false}) {
        SCOPED_TRACE(degraded);
        rig r({.disks = 5, .data_blocks = 1024});
        const filled_volume slow({.level = host::raid_level::raid1, .drives = {0, 1}, .blocks = 1024});
        const filled_volume other({.level = host::raid_level::raid5, .drives = {2, 3, 4}});
        if (degraded) {
            r.pull(1);
            ASSERT_TRUE(reaches_state(slow.unit, VOL_DEGRADED));
        }
        const host::volume_info info = host::find_volume(other.unit).value();
        std::atomic<unsigned> single_reads{0};
        r.disk(0).on_command([&](const ata_command &command) {
            if (!command.is_read())
                return fault{};
            single_reads += command.blocks() == 1;
            return command.blocks() > 1 ? fault{fault::unreadable} : fault{.delay_ns = NS_PER_SECOND / 2};
        });

        std::deque<thread> readers;
        for (unsigned i = 0; i < (degraded ? 1 : 16); i++)
            readers.emplace_back("reader", [&, i] {
                bytes data(64 * BLOCK_BYTES);
                (void)host::read_blocks(slow.unit, 64 * i, data);
            });
        ASSERT_TRUE(eventually([&] { return single_reads > (degraded ? 20 : 2); }));
        r.disk(info.members[data_slot_of(info, 0, 0)]).damage(info.offset);
        const u64 start = clock_ns();
        EXPECT_TRUE(volume_holds(other.unit, 0, other.data));
        EXPECT_LT(clock_ns() - start, 10 * NS_PER_SECOND);
    }
}

// The write needs what the disk has in its row. The search for the second bad sector there takes longer than a turn,
// and gives way to a change of the configuration, too.
TEST(RecoveryFromASlowDisk, RefusesNoWriteWhileOthersWait)
{
    rig r({.disks = 5, .data_blocks = 1024});
    const host::volume_request request{.level = host::raid_level::raid5, .drives = {0, 1, 2}};
    const filled_volume volume(request), other(request);
    for (const filled_volume *it : {&volume, &other})
        for (u64 strip = 0; strip < 12; strip++)
            r.disk(0).damage(host::find_volume(it->unit)->offset + 16 * strip + 12, 4);
    r.disk(0).on_command(
        [](const ata_command &command) { return fault{.delay_ns = command.is_read() ? NS_PER_SECOND / 2 : 0}; });
    thread reader("reader", [&] { EXPECT_TRUE(volume_holds(other.unit, 0, other.data)); });
    thread maker("maker", [] {
        msleep(8000);
        host::create_volume({.level = host::raid_level::raid1, .drives = {3, 4}});
    });
    EXPECT_TRUE(ok(host::write_blocks(volume.unit, 16, random_blocks(16, 2))));
}

// Each read of a bad sector takes a second, and soon there is always another one that waits for recovery.
TEST(RecoveryFromASlowDisk, RefusesNoRequestOfABusyHost)
{
    for (const u64 seed : seeds(20)) {
        SCOPED_TRACE(seed);
        guarded_volume v(RAID5, {.seed = seed});
        machine::disk &disk = v.in_bay(0);
        for (int sectors = 0; sectors < 64; sectors++)
            disk.damage(v.pick(v.blocks_per_drive));
        disk.on_command([&](const ata_command &command) {
            const bool slow = command.is_read() && disk.is_damaged(command.lba, command.blocks());
            return fault{.delay_ns = slow ? NS_PER_SECOND : 0};
        });
        v.start_load();
        v.run_load(200);
        v.stop_load();
    }
}

// One read of a degraded row takes the stripe lock for the missing strip and reads the others without one. It may be
// done with the missing strip long before a block of another has been repaired.
TEST(BadSectorRepair, InADegradedRowUndoesNoWriteThatComesMeanwhile)
{
    guarded_volume v(RAID5);
    const auto place = v.places_of(0).at(0);
    v.pull(v.places_of(guarded_volume::STRIP).at(0).bay);
    ASSERT_TRUE(v.reaches(VOL_DEGRADED));
    msleep(5000);  // until the record has been saved

    // The sector fails until it is read alone, and its saved copy takes a while.
    std::atomic<bool> has_failed{false}, being_saved{false};
    const auto on_its_disk = [&](const ata_command &command) {
        if (command.is_read() && command.lba == place.block && command.blocks() > 8 && !being_saved) {
            has_failed = true;
            return fault{fault::unreadable};
        }
        const bool saves = command.is_write() && command.lba >= v.blocks_per_drive && has_failed;
        return fault{.delay_ns = saves && !being_saved.exchange(true) ? NS_PER_SECOND : 0};
    };
    for (unsigned bay = 0; bay < v.shape.drives; bay++)
        if (v.server().device(bay))
            v.in_bay(bay).on_command([&, bay](const ata_command &command) {
                return bay == place.bay ? on_its_disk(command)
                                        : fault{.delay_ns = command.is_read() ? 100 * NS_PER_MS : 0};
            });

    const bytes fresh = random_blocks(1, 1);
    {
        const thread reader("reader", [&] {
            bytes data((guarded_volume::STRIP + 8) * BLOCK_BYTES);
            EXPECT_TRUE(ok(host::read_blocks(0, 0, data)));
        });
        ASSERT_TRUE(eventually([&] { return being_saved.load(); }));
        msleep(200);

        // After traffic in another row, the write needs nothing from the missing member, and so nothing from the
        // recovery, which is busy.
        EXPECT_TRUE(v.reads_back(10 * guarded_volume::STRIP));
        EXPECT_TRUE(ok(host::write_blocks(0, 0, fresh)));
    }
    EXPECT_TRUE(volume_holds(0, 0, fresh));
}

// Many reads have met bad sectors and wait for their turn in the recovery, while somebody changes the disk.
TEST(BadSectorRecovery, ReadsNothingFromTheDiskThatHasTakenTheBadOnesPlace)
{
    guarded_volume v(RAID5);
    const unsigned bay = v.places_of(0)[0].bay;
    std::vector<u64> strips;
    for (u64 block = 0; strips.size() < 10; block += guarded_volume::STRIP)
        if (const auto place = v.places_of(block)[0]; place.bay == bay) {
            v.in_bay(bay).damage(place.block + 5);
            strips.push_back(block);
        }
    v.on_data_command(v.in_bay((bay + 1) % v.shape.drives), [](const ata_command &command, unsigned) {
        return fault{.delay_ns = command.is_read() ? 4 * NS_PER_SECOND : 0};
    });

    std::deque<thread> readers;
    for (const u64 block : strips)
        readers.emplace_back("reader", [&v, block] { EXPECT_TRUE(v.reads_back(block, guarded_volume::STRIP)); });
    msleep(1000);
    v.pull(bay);
    v.plug(bay, v.new_disk());
    readers.clear();
}

// The repair waits for slow saves while the disk is exchanged. The disk that comes is new, or belongs to another volume
// and was put into the wrong bay. The repair ends while that disk is still settling, or when it is in service.
TEST(BadSectorRepair, ThatIsOvertakenByAnExchangeOfTheDiskLeavesTheNextOneAlone)
{
    const struct {
        const char *what;
        bool is_new;
        unsigned slow_writes;  // of the saves
        u64 seconds;
    } cases[] = {{"new", true, 1, 8}, {"new, in service", true, ~0u, 2}, {"of another volume", false, 1, 8}};

    for (const auto &[what, is_new, slow_writes, seconds] : cases) {
        SCOPED_TRACE(what);
        rig r({.disks = 4, .data_blocks = 1024});
        const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
        const filled_volume striped({.level = host::raid_level::raid0, .drives = {2, 3}});
        r.pull(2);
        ASSERT_TRUE(reaches_state(striped.unit, VOL_FAILED));
        msleep(10'000);  // until the record has been saved

        r.disk(0).damage(50);
        std::atomic<unsigned> writes_of_saves{0};
        r.disk(1).on_command([&, most = slow_writes, each = seconds * NS_PER_SECOND](const ata_command &command) {
            const bool saves = command.is_write() && command.lba >= 1024;
            return fault{.delay_ns = saves && writes_of_saves++ < most ? each : 0};
        });
        {
            const thread reader("reader", [&] {
                while (writes_of_saves == 0)
                    EXPECT_TRUE(volume_holds(mirror.unit, 0, mirror.data));
            });
            EXPECT_TRUE(eventually([&] { return writes_of_saves != 0; }));
            msleep(100);
            r.pull(0);
            msleep(1000);
            r.plug(0, is_new ? r.new_disk() : r.disk(2));
        }
        if (is_new) {
            EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
            continue;
        }

        msleep(20'000);
        r.cut_power();
        r.plug(0, r.disk(0));
        r.plug(2, r.disk(2));
        r.restart();
        EXPECT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {u8(striped.unit)})));
        EXPECT_TRUE(striped.is_whole());
    }
}

// No host ever writes there, so the row would have no parity for good.
TEST(BadSectorBehindTheEndOfAVolume, DoesNotKeepItsLastRowFromGettingParityAgain)
{
    for (const bool is_missing : {false, true}) {
        SCOPED_TRACE(is_missing);
        rig r({.disks = 3, .data_blocks = 1024});
        filled_volume volume({.level = host::raid_level::raid5, .drives = {0, 1, 2}, .blocks = 3 * 32 + 16 + 3});
        const host::volume_info info = host::find_volume(volume.unit).value();
        const unsigned parity = info.members[parity_slot_of(info, 3)], unused = info.members[data_slot_of(info, 3, 1)];
        const u64 block = info.offset + 3 * info.strip_blocks + 5;
        r.disk(parity).damage(block);
        if (is_missing) {
            r.pull(unused);
            ASSERT_TRUE(reaches_state(volume.unit, VOL_DEGRADED));
        } else {
            r.disk(unused).damage(block);
        }
        volume.refill(2);
        if (is_missing)
            r.plug(unused, r.new_disk());
        ASSERT_TRUE(reaches_state(volume.unit, VOL_OK));

        r.pull(info.members[data_slot_of(info, 3, 0)]);
        ASSERT_TRUE(reaches_state(volume.unit, VOL_DEGRADED));
        EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
    }
}

// The new parity needs the block from the strip beside the written one, and the write starts over after each repair.
TEST(BadSectorRepair, ThatDoesNotHelpIsNotRepeatedForEver)
{
    guarded_volume v(RAID5);
    const u64 block = 50;
    const auto place = v.places_of(block).at(0);
    machine::disk &disk = v.in_bay(place.bay);
    std::atomic<unsigned> writes{0};
    disk.damage(place.block);
    v.on_data_command(disk, [&](const ata_command &command, unsigned) {
        const bool relapses = command.is_write() && command.touches(place.block) && ++writes < 20;
        return relapses ? fault{.after = [&] { disk.damage(place.block); }} : fault{};
    });

    EXPECT_TRUE(v.write(block + guarded_volume::STRIP));
    EXPECT_LE(writes, 4u);
    EXPECT_TRUE(v.reads_back());
    EXPECT_EQ(v.info().state, VOL_OK);
}

}  // namespace
}  // namespace tarvo::test
