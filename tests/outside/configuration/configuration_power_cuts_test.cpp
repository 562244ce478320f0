// The power fails while the configuration is being saved: before, within and after each of the save's writes.
#include "tests/support/management_calls.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

constexpr unsigned DISKS = 6;
constexpr u32 TORN_IN_FIRST_COPY = 20;
constexpr u32 BETWEEN_COPIES = stored_record::SECOND_COPY - stored_record::FIRST_COPY;
constexpr u32 TORN_IN_SECOND_COPY = BETWEEN_COPIES + TORN_IN_FIRST_COPY;

// Cuts the power at one moment. Each write of the record has four: before it, in its first copy, in its second, and
// after it. The NVRAM's write has three.
class power_cut {
public:
    power_cut(rig &r, unsigned moment) : rig_(r), moments_left_(static_cast<int>(moment))
    {
        for (unsigned number = 0; number < DISKS; number++) {
            const u64 record_block = r.disk(number).blocks() - RESERVED_BLOCKS + stored_record::FIRST_COPY;
            r.disk(number).on_command([this, record_block](const machine::ata_command &command) {
                const bool of_record = command.is_write() && command.touches(record_block, 2 * BETWEEN_COPIES);
                return of_record ? at_write(command.blocks()) : machine::fault{};
            });
        }
        if (machine::companion *board = r.server().controller_function())
            board->after_page_write([this](machine::i2c_place) { at_page(); });
    }

    ~power_cut()
    {
        for (unsigned number = 0; number < DISKS; number++)
            rig_.disk(number).on_command({});
        if (machine::companion *board = rig_.server().controller_function())
            board->after_page_write({});
    }

private:
    bool is_now() { return moments_left_-- == 0; }

    machine::fault at_write(u32 length)
    {
        const auto cut = [this] { rig_.cut_power(); };
        for (u32 blocks : {0u, TORN_IN_FIRST_COPY, TORN_IN_SECOND_COPY, length})
            if (blocks <= length && is_now())
                return {.only_blocks = blocks, .after = cut};
        return {};
    }

    // Of the many pages only the first and those with the signatures, in either copy, differ in what they leave behind.
    void at_page()
    {
        if (const unsigned page = pages_++; (page == 0 || page == 8 || page == 136) && is_now())
            rig_.cut_power();
    }

    rig &rig_;
    std::atomic<int> moments_left_;
    std::atomic<unsigned> pages_{0};
};

// Has the power fail during `work` at each moment in turn, and starts the machine again for `check`. One machine lives
// through all the cuts, so that what one leaves behind meets the next. Returns how many there were.
unsigned cut_at_every_moment(rig &r, const std::function<void()> &prepare, const std::function<void()> &work,
                             const std::function<void()> &check)
{
    unsigned moment = 0;
    for (; !testing::Test::HasFailure(); moment++) {
        SCOPED_TRACE(testing::Message() << "moment " << moment);
        if (prepare)
            prepare();
        if (power_cut cut(r, moment); !r.run_until_power_cut(work))
            break;
        r.restart();
        check();
    }
    return moment;
}

struct change {
    const char *name;
    machine::board board;
    std::function<void()> prepare;  // makes unit 2, where the change needs it
    std::function<void()> make;
    bool drive_caches = false;
};

void create_on_new_drives()
{
    host::create_volume({.drives = {4, 5}, .blocks = 512});
}

void create_on_old_and_new_drives()
{
    host::create_volume({.level = raid5, .drives = {1, 2, 4}, .blocks = 512, .spares = {5}});
}

void delete_it()
{
    host::delete_volume(2);
}

void label()
{
    std::ignore = host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "label"}));
}

const change changes[] = {
    {"Save", machine::board::split_6_4, {}, label},
    {"CreateOnNewDrives", machine::board::split_6_4, {}, create_on_new_drives},
    {"CreateOnOldAndNewDrives", machine::board::split_6_4, {}, create_on_old_and_new_drives},
    {"CreateWithoutNvram", machine::board::lone_ahci6, {}, create_on_old_and_new_drives},
    {"SaveIntoDriveCaches", machine::board::split_6_4, {}, label, true},
    {"DeleteFromOwnDrives", machine::board::split_6_4, create_on_new_drives, delete_it},
    {"DeleteFromSharedDrives", machine::board::split_6_4, create_on_old_and_new_drives, delete_it},
};

class PowerCutDuring : public testing::TestWithParam<change> {};

TEST_P(PowerCutDuring, LeavesEveryOtherVolumeWhole)
{
    const change &what = GetParam();
    for (u64 seed : seeds(1)) {
        rig r({.disks = DISKS, .data_blocks = 2048, .seed = seed, .server = {.kind = what.board}});
        const filled_volume striped({.drives = {0, 1}});
        const filled_volume mirror({.level = raid1, .drives = {2, 3}, .alter = never_scan});
        if (what.drive_caches)
            turn_drive_caches_on(r, 4);

        const auto check = [&] {
            EXPECT_TRUE(striped.is_whole());
            EXPECT_TRUE(mirror.is_whole());
            if (host::find_volume(2))
                host::delete_volume(2);
            EXPECT_EQ(host::list_volumes().size(), 2u);
        };
        EXPECT_GE(cut_at_every_moment(r, what.prepare, what.make, check), 12u);
    }
}

INSTANTIATE_TEST_SUITE_P(Configuration, PowerCutDuring, testing::ValuesIn(changes),
                         [](const auto &test) { return test.param.name; });

// A disk may begin a write anywhere, so one that carried both copies of the record could leave neither.
TEST(PowerCutDuringASave, LeavesTheOnlyDiskItsRecord)
{
    constexpr u64 WRITE_NS = 10 * NS_PER_MS;
    rig r({.disks = 1, .data_blocks = 1024});
    const filled_volume volume({.drives = {0}});
    for (int round = 0; round < 40; round++) {
        SCOPED_TRACE(round);
        r.disk(0).on_command([](const machine::ata_command &command) {
            const bool of_record = command.is_write() && command.blocks() >= stored_record::BLOCKS;
            return machine::fault{.delay_ns = of_record ? WRITE_NS : 0};
        });
        ASSERT_TRUE(r.run_until_power_cut([&] {
            const thread saver("saver", label);
            sleep_ns(random_below(2 * WRITE_NS));
            r.cut_power();
        }));
        r.disk(0).on_command({});
        r.restart();
        ASSERT_TRUE(volume.is_whole());
    }
}

// Where physical sectors are large, one of them lies in the places of both copies.
TEST(PowerCutDuringASave, CostsARecordNoMoreThanTheCopyThatIsBeingWritten)
{
    rig r({.disks = 1, .data_blocks = 1024, .traits = {.physical_sector_exponent = 3}});
    const filled_volume volume({.drives = {0}});
    machine::disk &disk = r.disk(0);
    for (const u64 copy : {stored_record::FIRST_COPY, stored_record::SECOND_COPY})
        for (const bool at_end : {false, true}) {
            SCOPED_TRACE(testing::Message() << "copy at " << copy << ", at its " << (at_end ? "end" : "start"));
            disk.on_command([&](const machine::ata_command &command) {
                if (!command.is_write() || command.lba != disk.blocks() - RESERVED_BLOCKS + copy)
                    return machine::fault{};
                return machine::fault{.only_blocks = TORN_IN_FIRST_COPY, .after = [&] {
                                          disk.spoil_sector(command.lba + (at_end ? command.blocks() - 1 : 0));
                                          r.cut_power();
                                      }};
            });
            ASSERT_TRUE(r.run_until_power_cut(label));
            disk.on_command({});
            r.restart();
            ASSERT_TRUE(volume.is_whole());
        }
}

// A blank member beside a missing one looks like the wrong drive pulled, for which every volume would be held back.
TEST(PowerCutDuringACreation, LeavesADegradedVolumeInServiceWithoutAnNvram)
{
    rig r({.disks = DISKS, .data_blocks = 1024, .server = {.kind = machine::board::lone_ahci6}});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}});
    r.pull(1);
    ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
    r.reload();

    const auto check = [&] {
        EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
        if (host::find_volume(1))
            host::delete_volume(1);
    };
    EXPECT_GE(cut_at_every_moment(r, {}, create_on_new_drives, check), 12u);
}

// No other disk has a record that tells what became of the volume.
TEST(PowerCutDuringADeletion, LeavesTheOnlyVolumeWholeOrGoneForGood)
{
    rig r({.disks = DISKS, .data_blocks = 1024});
    std::optional<filled_volume> striped;
    unsigned deletions = 0;
    const auto check = [&] {
        if (host::find_volume(0)) {
            EXPECT_TRUE(striped->is_whole());
            host::delete_volume(0);
        } else {
            deletions++;
        }
        r.reload();
        EXPECT_TRUE(host::list_volumes().empty());
    };
    const auto prepare = [&] { striped.emplace(host::volume_request{.drives = {0, 1, 2}}); };
    const unsigned cuts = cut_at_every_moment(
        r, prepare, [] { host::delete_volume(0); }, check);
    EXPECT_GT(deletions, 0u);
    EXPECT_GT(cuts, deletions);
}

// The failed disk is still there with what the mirror held before it failed.
TEST(PowerCutDuringADeletion, BringsNoOldDataBackFromAMemberThatHadFailed)
{
    rig r({.disks = DISKS, .data_blocks = 1024});
    std::optional<filled_volume> mirror;
    const auto prepare = [&] {
        mirror.emplace(host::volume_request{.level = raid1, .drives = {0, 1}, .alter = never_scan});
        host::fail_drive(1);
        mirror->refill(2);
    };
    const auto check = [&] {
        if (const auto left = host::find_volume(0)) {
            EXPECT_TRUE(left->state == VOL_FAILED || volume_holds(0, 0, mirror->data)) << left->state_name();
            host::delete_volume(0);
        }
        r.reload();
        EXPECT_TRUE(host::list_volumes().empty());
    };
    EXPECT_GE(cut_at_every_moment(
                  r, prepare, [] { host::delete_volume(0); }, check),
              12u);
}

TEST(PowerCutDuringASplit, LeavesTheMirrorOrBothHalves)
{
    rig r({.disks = DISKS, .data_blocks = 1024});
    const filled_volume bystander({.drives = {0}});
    const filled_volume mirror({.level = raid1, .drives = {1, 2}});
    filled_volume parted = mirror;
    parted.unit = 2;

    unsigned splits = 0;
    const auto split = [] { std::ignore = change_mirror(1, 2, SPLIT_MIRROR, FT_RAID0, 0b010); };
    const unsigned cuts = cut_at_every_moment(r, {}, split, [&] {
        EXPECT_TRUE(bystander.is_whole());
        ASSERT_TRUE(mirror.is_whole());
        if (host::find_volume(1)->level == raid1) {
            EXPECT_FALSE(host::find_volume(2));
            return;
        }

        splits++;
        EXPECT_TRUE(parted.is_whole());
        ASSERT_TRUE(ok(change_mirror(1, 2, JOIN_MIRROR, FT_RAID1, 0b110)));
        ASSERT_TRUE(reaches_state(1, VOL_OK));
        r.reload();
    });
    EXPECT_GT(splits, 0u);
    EXPECT_GT(cuts, splits);
}

// The drive that is to be rebuilt holds another volume too, for which it is as good as before.
TEST(PowerCutDuringAJoin, LeavesBothVolumesOrAMirrorOfTheRightOne)
{
    for (machine::board board : {machine::board::split_6_4, machine::board::lone_ahci6}) {
        rig r({.disks = DISKS, .data_blocks = 1024, .server = {.kind = board}});
        filled_volume original({.drives = {1}});
        const filled_volume backup({.drives = {0}});
        const filled_volume bystander({.drives = {1}});
        filled_volume restored = backup;
        restored.unit = original.unit;

        unsigned joins = 0;
        const auto join = [] {
            std::ignore = change_mirror(1, 0, JOIN_MIRROR | JOIN_TAKES_IDENTITY | JOIN_TAKES_NUMBER, FT_RAID1, 0b11);
        };
        const unsigned cuts = cut_at_every_moment(r, {}, join, [&] {
            EXPECT_TRUE(bystander.is_whole());
            if (host::find_volume(1)) {
                EXPECT_TRUE(original.is_whole());
                EXPECT_TRUE(backup.is_whole());
                return;
            }

            EXPECT_TRUE(volume_holds(0, 0, restored.data));
            ASSERT_TRUE(reaches_state(0, VOL_OK));
            EXPECT_TRUE(same_blocks(r.disk(1).peek(0, 384), restored.data));
            ASSERT_TRUE(ok(change_mirror(0, 1, SPLIT_MIRROR, FT_RAID0, 0b10)));
            original.refill(++joins + 1);
            r.reload();
        });
        EXPECT_GT(joins, 0u);
        EXPECT_GT(cuts, joins);
    }
}

TEST(PowerCutDuringARenumbering, MovesAllVolumesOrNone)
{
    rig r({.disks = DISKS, .data_blocks = 1024});
    filled_volume volumes[] = {filled_volume({.drives = {0}}), filled_volume({.drives = {1, 2}}),
                               filled_volume({.level = raid1, .drives = {0, 2}})};

    unsigned rotations = 0;
    const auto rotate = [] { std::ignore = renumber({{1, 0}, {2, 1}, {0, 2}}); };
    const unsigned cuts = cut_at_every_moment(r, {}, rotate, [&] {
        const bool moved = host::find_volume(volumes[2].unit)->level != raid1;
        rotations += moved;
        for (filled_volume &volume : volumes) {
            volume.unit = (volume.unit + moved) % 3;
            EXPECT_TRUE(volume.is_whole());
        }
    });
    EXPECT_GT(rotations, 0u);
    EXPECT_GT(cuts, rotations);
}

TEST(PowerCutDuringTheLoad, LeavesVolumesOnMovedDrivesWhole)
{
    rig r({.disks = DISKS, .data_blocks = 2048});
    const filled_volume striped({.drives = {0, 1, 2}});

    const auto exchange_drives = [&] {
        r.unload();
        machine::sata_device *first = r.server().pull(0);
        r.plug(0, *r.server().pull(1));
        r.plug(1, *first);
    };
    const auto check = [&] { EXPECT_TRUE(striped.is_whole()); };
    EXPECT_GE(cut_at_every_moment(
                  r, exchange_drives, [&] { r.load(); }, check),
              9u);
}

// Disks 2 and 3 carry another controller's array, and are about to be seen beside this one's for the first time.
class PowerCutDuringAnImport : public testing::Test {
protected:
    PowerCutDuringAnImport()
    {
        for (unsigned disk = 0; disk < DISKS; disk++)
            r.new_disk();

        r.plug(2, r.disk(2));
        r.plug(3, r.disk(3));
        r.load();
        visitor.emplace(host::volume_request{.drives = {2, 3}}, 7);
        visitor->unit = 1;
        for (int saves = 0; saves < 10; saves++)
            label();
        r.unload();
        r.pull(2);
        r.pull(3);

        r.plug(0, r.disk(0));
        r.load();
        resident.emplace(host::volume_request{.drives = {0}});
        r.unload();
        r.plug(4, r.disk(3));
        r.plug(5, r.disk(2));
        for (unsigned disk = 0; disk < 4; disk++)
            before.emplace_back(r.disk(disk));
    }

    void undo_import()
    {
        for (unsigned disk : {0, 2, 3})
            before[disk].write_both_copies(r.disk(disk));
    }

    void expect_both_whole_and_unload()
    {
        EXPECT_TRUE(resident->is_whole());
        EXPECT_TRUE(visitor->is_whole());
        r.unload();
    }

    rig r{{.disks = 0, .data_blocks = 2048, .load = false}};
    std::optional<filled_volume> resident, visitor;
    std::vector<stored_record> before;
};

TEST_F(PowerCutDuringAnImport, LeavesBothArraysWhole)
{
    // The load may leave its save to the background task. The next save waits for that.
    const auto load_and_save = [&] {
        r.load();
        label();
    };
    EXPECT_GE(cut_at_every_moment(
                  r, [&] { undo_import(); }, load_and_save, [&] { expect_both_whole_and_unload(); }),
              12u);

    // Once the volume has been written, a drive with the copy that it came with is an old image.
    visitor->refill(8);
    r.unload();
    before[2].write_both_copies(r.disk(2));
    r.load();
    EXPECT_EQ(host::find_volume(1)->state, VOL_FAILED);
}

TEST_F(PowerCutDuringAnImport, AndAgainWhileTheDrivesCatchUpLeavesBothArraysWhole)
{
    r.load();
    r.unload();

    // The unload has saved again.
    stored_record reached(r.disk(3));
    reached.set_save_count(before[0].get(stored_record::SAVE_COUNT, 4) + 1);
    reached.seal();
    const auto first_cut = [&] {
        undo_import();
        reached.write_both_copies(r.disk(3));
    };
    EXPECT_GE(cut_at_every_moment(
                  r, first_cut, [&] { r.load(); }, [&] { expect_both_whole_and_unload(); }),
              20u);
}

// The drive took unflushed data with it, so it must not come back as good.
TEST(PowerCutAfterAFlush, FindsADriveThatWasPulledBeforeItFailed)
{
    for (u64 seed : seeds(3)) {
        rig r({.disks = 2, .data_blocks = 2048, .seed = seed});
        filled_volume mirror({.level = raid1, .drives = {0, 1}});
        turn_drive_caches_on(r, 2);
        mirror.data = random_blocks(384, seed + 10);
        ASSERT_TRUE(ok(host::write_blocks(0, 0, mirror.data)));

        r.disk(0).answer_late(5'000'000);
        r.pull(1);
        ASSERT_TRUE(ok(host::flush_volume(0)));
        r.cut_power();
        r.plug(1, r.disk(1));
        r.restart();
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(same_blocks(r.disk(1).peek(0, 384), mirror.data));
    }
}

// A rebuild skips what the record calls unwritten, so the record must be on the drives before the data is.
TEST(PowerCutAfterAFirstWrite, FindsItsZoneMarkedAlthoughAnotherSaveWasRunning)
{
    rig r({.disks = 4, .data_blocks = 2048});
    host::create_volume({.level = raid1, .drives = {0, 1}});
    host::create_volume({.level = raid1, .drives = {2, 3}});
    r.disk(2).answer_late(300'000'000);
    r.pull(3);
    ASSERT_TRUE(reaches_state(1, VOL_DEGRADED));
    msleep(100);

    ASSERT_TRUE(ok(host::write_blocks(0, 0, random_blocks(1, 1))));
    r.restart();
    EXPECT_EQ(host::sense_unit_status(0).no_write_yet_zones & 1, 0);
}

// A drive that was cut between its copies, and is then cut in the first, must not fall back two saves.
TEST(PowerCutTwice, LeavesTheVolumeWhole)
{
    rig r({.disks = DISKS, .data_blocks = 2048});
    const filled_volume striped({.drives = {0, 1}});
    const stored_record older(r.disk(1));
    label();
    r.unload();
    older.write(r.disk(1), stored_record::SECOND_COPY);

    r.load();
    const stored_record second(r.disk(1), stored_record::SECOND_COPY);
    label();
    r.unload();
    second.write_both_copies(r.disk(1));
    stored_record(r.disk(0)).write(r.disk(1), stored_record::FIRST_COPY, TORN_IN_FIRST_COPY);

    r.load();
    EXPECT_TRUE(striped.is_whole());
}

// The first spoils only a sector behind the record, but a copy is always read to its end.
TEST(PowerCutTwice, OnceInEachCopyLeavesTheRecord)
{
    rig r({.disks = 1, .data_blocks = 1024});
    const filled_volume volume({.drives = {0}});
    machine::disk &disk = r.disk(0);
    const auto cut_in = [&](u64 copy, u32 written, const std::function<void()> &work) {
        const u64 place = disk.blocks() - RESERVED_BLOCKS + copy;
        disk.on_command([=, &disk, &r](const machine::ata_command &command) {
            if (!command.is_write() || command.lba != place)
                return machine::fault{};
            return machine::fault{.only_blocks = written, .after = [=, &disk, &r] {
                                      disk.spoil_sector(place + written);
                                      r.cut_power();
                                  }};
        });
        ASSERT_TRUE(r.run_until_power_cut(work));
        disk.on_command({});
    };
    cut_in(stored_record::SECOND_COPY, stored_record::BLOCKS - 1, label);
    r.restart(false);
    cut_in(stored_record::FIRST_COPY, 0, [&] { r.load(); });
    r.restart();
    EXPECT_TRUE(volume.is_whole());
}

// The drive has missed so many saves that the load doesn't complete the one that was cut between its copies.
TEST(PowerCutTwice, LeavesARecordOnADriveThatWasAwayInBetween)
{
    for (const bool plugged_in_while_running : {false, true}) {
        SCOPED_TRACE(plugged_in_while_running);
        rig r({.disks = DISKS, .data_blocks = 1024});
        const filled_volume resident({.drives = {0}});
        const filled_volume traveller({.drives = {1}});
        r.unload();
        const stored_record before(r.disk(1));
        r.pull(1);
        r.load();
        for (int saves = 0; saves < 3; saves++)
            label();
        r.unload();
        const stored_record after(r.disk(0));
        r.plug(1, r.disk(1));

        const auto return_after_first_cut = [&] {
            after.write_both_copies(r.disk(0));
            before.write_both_copies(r.disk(1));
            after.write(r.disk(1), stored_record::SECOND_COPY, TORN_IN_FIRST_COPY);
            if (!plugged_in_while_running)
                return;
            r.pull(1);
            r.load();
            r.plug(1, r.disk(1));
            ASSERT_TRUE(eventually([] { return host::sense_unit_status(1).replaced_marked_ok_map != 0; }));
        };
        const auto start_or_accept = [&] {
            if (plugged_in_while_running)
                std::ignore = host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {1});
            else
                r.load();
        };
        const auto check = [&] {
            EXPECT_TRUE(resident.is_whole());
            EXPECT_TRUE(traveller.is_whole());
            r.unload();
        };
        EXPECT_GE(cut_at_every_moment(r, return_after_first_cut, start_or_accept, check), 9u);
    }
}

}  // namespace
}  // namespace tarvo::test
