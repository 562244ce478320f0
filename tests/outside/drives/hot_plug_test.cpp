// Disks that are pulled, exchanged and put back while the controller runs.
#include "tests/support/drive_queries.h"
#include "tests/support/driver_calls.h"
#include "tests/support/filled_volume.h"
#include "tests/support/stored_record.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using machine::ata_command;
using machine::fault;

bool holds(unsigned drive, const machine::disk &disk)
{
    const identify_physical_drive_reply identity = drive_identity(drive);
    return (identity.physical_drive_flags & IDP_PRESENT) && text_of(identity.serial_number) == disk.serial_number() &&
           identity.total_blocks == disk.blocks();
}

[[nodiscard]] bool comes_up(unsigned drive, const machine::disk &disk)
{
    return eventually([&] { return holds(drive, disk); });
}

[[nodiscard]] bool fails_with(unsigned drive, u8 reason)
{
    return eventually([&] {
        const identify_physical_drive_reply identity = drive_identity(drive);
        return identity.physical_drive_flags == 0 && identity.last_failure_reason == reason;
    });
}

// Keeps a volume busy for as long as it lives. Any failed command or wrong block fails the test.
class bystander {
public:
    bystander(volume_model &volume, u64 seed)
        : worker_("bystander", [this, &volume, seed] {
              for (u64 round = 0; !done_; round++) {
                  volume.run({.seed = seed * 1000 + round, .commands = 4, .threads = 1, .depth = 4, .longest = 16});
                  msleep(150);
              }
          })
    {}

    ~bystander()
    {
        done_ = true;
        worker_.join();
    }

private:
    std::atomic<bool> done_{false};
    thread worker_;
};

TEST(HotPlug, ExchangedDisksTakeTheIndexOfTheirBayAndOtherDrivesDoNotNotice)
{
    for (const u64 seed : seeds(2)) {
        rig r({.disks = 3, .data_blocks = 1024, .seed = seed});
        volume_model volume(r, {.level = raid5, .drives = {0, 1, 2}, .strip_blocks = 16, .blocks = 512});
        machine::disk &first = r.new_disk(2000);
        machine::disk &second = r.new_disk(3000, {.model = "ANOTHER MAKE", .rotation_rate = 1});
        {
            const bystander traffic(volume, seed);

            // Bays 3 and 4 are on different adapters.
            r.plug(3, first);
            r.plug(4, second);
            ASSERT_TRUE(comes_up(3, first) && comes_up(4, second));
            EXPECT_FALSE(first.write_cache_enabled());
            EXPECT_EQ(take_events(EVENT_DRIVE_INSERTED).size(), 2u);

            r.pull(3);
            r.pull(4);
            msleep(seed % 2 ? 5 : 5000);
            r.plug(3, second);
            r.plug(4, first);
            ASSERT_TRUE(comes_up(3, second) && comes_up(4, first));
        }

        EXPECT_EQ(take_events(EVENT_DRIVE_REMOVED).size(), 2u);
        EXPECT_EQ(controller_identity().drive_present_map, 0b11111u);
        const std::string report = r.console("show devices");
        EXPECT_PRED2(contains, report, "D003 p0|0x1 [00]P1I:01:04,SSD  ATA     ,ANOTHER MAKE ");
        EXPECT_PRED2(contains, report, "D004 p0|0x1 [01]P2I:02:01,HDD  ATA     ,TARVO IMAGE DISK");
        EXPECT_EQ(host::find_volume(0)->state, VOL_OK);
        for (unsigned member = 0; member < 3; member++)
            EXPECT_EQ(drive_identity(member).last_failure_reason, 0);
        volume.read_all();
    }
}

TEST(HotPlug, AMemberThatIsPutBackIsNotTrustedUntilItIsRebuilt)
{
    for (const u64 seed : seeds(2)) {
        rig r({.disks = 2, .data_blocks = 1024, .seed = seed});
        volume_model volume(r, {.level = raid1, .drives = {0, 1}, .strip_blocks = 16, .blocks = 512});
        {
            const bystander traffic(volume, seed);
            msleep(500);
            r.pull(1);
            ASSERT_TRUE(eventually([] { return !host::identify_drive(1); }));
            ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
            r.plug(1, r.disk(1));
            ASSERT_TRUE(comes_up(1, r.disk(1)));
        }
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(volume.disks_agree());
    }
}

TEST(HotPlug, ADiskMayArriveWhileItsVolumeIsDeleted)
{
    rig r({.disks = 2, .data_blocks = 1024});
    for (const u64 late_ns : {u64{0}, NS_PER_SECOND}) {
        volume_model volume(r, {.level = raid1, .drives = {0, 1}, .strip_blocks = 16, .blocks = 512});
        r.pull(1);
        ASSERT_TRUE(fails_with(1, 20));
        r.plug(1, r.disk(1));
        sleep_ns(late_ns);
        host::delete_volume(0);
        EXPECT_TRUE(comes_up(1, r.disk(1)));
    }
}

TEST(HotPlug, ANewVolumeGetsAReplacementOnlyOnceThatHasBeenTakenIn)
{
    rig r({.disks = 3, .data_blocks = 1024});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}});
    r.pull(0);
    ASSERT_TRUE(fails_with(0, 20));
    machine::disk &replacement = r.new_disk();
    replacement.answer_late(100 * NS_PER_MS);
    r.plug(0, replacement);
    ASSERT_TRUE(eventually([] {
        try {
            return host::create_volume({.drives = {0, 2}, .blocks = 384}) == 1;
        } catch (const host::configuration_refused &) {
            return false;
        }
    }));
    EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
    EXPECT_EQ(host::find_volume(1)->state, VOL_OK);
}

TEST(HotPlug, ADiskMayLeaveAndReturnWhileASickOneComesUp)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume volume({.level = raid1, .drives = {0, 1}});
    machine::disk &sick = r.new_disk();
    sick.answer_late(5 * NS_PER_SECOND);
    r.plug(2, sick);
    msleep(15'000);

    r.pull(1);
    const u64 start = clock_ns();
    EXPECT_TRUE(ok(host::write_blocks(0, 0, std::span(volume.data).first(8 * BLOCK_BYTES))));
    EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
    EXPECT_LT(clock_ns() - start, NS_PER_SECOND);

    r.plug(1, r.disk(1));
    EXPECT_TRUE(comes_up(2, sick) && reaches_state(0, VOL_OK));
}

TEST(HotPlug, ARecordIsSavedForANewDiskWhileThatOfALostMemberIsRead)
{
    rig r({.disks = 5, .data_blocks = 1024});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}}), lost({.drives = {2, 3}});
    const unsigned unwritten = host::create_volume({.drives = {4}});
    r.pull(1);
    ASSERT_TRUE(fails_with(1, 20));
    host::fail_drive(3);
    r.disk(3).answer_late(2 * NS_PER_SECOND);

    // The new disk is up after ten seconds. By then the deletion reads the lost member's record, and the first write to
    // another volume has the live one saved.
    r.plug(1, r.disk(1));
    msleep(8000);
    thread deletion("deletion", [&] { host::delete_volume(lost.unit); });
    msleep(3000);
    EXPECT_TRUE(ok(host::write_blocks(unwritten, 0, random_blocks(8, 1))));
    deletion.join();
    EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
}

TEST(HotPlug, AReplacementThatDoesNotFitIsFailedAndAFittingOneFollowsIt)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume volume({.level = raid1, .drives = {0, 1}, .blocks = 1024});

    machine::disk &mute = r.new_disk();
    mute.on_command([](const ata_command &) { return fault{fault::abort}; });
    const std::pair<machine::disk *, u8> misfits[] = {
        {&r.new_disk(1023), 18},
        {&r.new_disk(1024, {.rotation_rate = 1}), 37},
        {&mute, 23},
    };
    for (const auto &[disk, reason] : misfits) {
        r.pull(1);
        r.plug(1, *disk);
        EXPECT_TRUE(fails_with(1, reason)) << int(reason) << " " << int(drive_identity(1).last_failure_reason);
        EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
    }

    r.pull(1);
    r.plug(1, r.new_disk(1024));
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->state == VOL_OK; }));
    r.pull(0);
    ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
    EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
}

void hold_hot_plug_events()
{
    constexpr u8 HOT_PLUG_TOO = 1;
    EXPECT_TRUE(ok(host::ciss(host::CONTROLLER_LUN,
                              {.cdb = {SCSI_BMIC_DATA_OUT, 0, 0, 0, 0, HOT_PLUG_TOO, BMIC_BKGND_DISABLE, 0, 0, 0}})));
}

void release_hot_plug_events()
{
    EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
}

void ask_for_scan()
{
    EXPECT_EQ(send_message({}, {CISS_MSG_SCAN, CISS_SCAN_ALL}).CommandStatus, CMD_SUCCESS);
}

// A disk full of somebody else's data, which counts each use of it. Only a look at its metadata is in order: it is too
// small to replace a member.
machine::disk &new_stranger(rig &r, std::atomic<unsigned> &uses)
{
    constexpr u64 DATA_BLOCKS = 128;
    machine::disk &disk = r.new_disk(DATA_BLOCKS);
    disk.poke(0, random_blocks(DATA_BLOCKS, 77));
    disk.on_command([&uses](const ata_command &command) {
        uses += command.is_write() || (command.is_read() && command.lba < DATA_BLOCKS);
        return fault{};
    });
    return disk;
}

TEST(HotPlug, IoThatWaitsWhileEventsAreHeldGoesOnlyToTheDiskThatWasThere)
{
    enum change { put_back, pulled, exchanged };
    const struct {
        const char *story;
        change what;
        void (*before_the_change)();
        void (*after_the_change)();
    } cases[] = {
        {"put back", put_back, nullptr, nullptr},
        {"pulled", pulled, nullptr, nullptr},
        {"exchanged", exchanged, nullptr, nullptr},
        {"exchanged, and events held once more", exchanged, nullptr, hold_hot_plug_events},
        {"exchanged before a scan message", exchanged, nullptr, ask_for_scan},
        {"exchanged after a scan message", exchanged, ask_for_scan, nullptr},
    };
    for (const u64 seed : seeds(2)) {
        for (const auto &[story, what, before_the_change, after_the_change] : cases) {
            SCOPED_TRACE(story);
            std::atomic<unsigned> uses_of_stranger{0};
            rig r({.disks = 3, .data_blocks = 1024, .seed = seed});
            volume_model volume(r, {.level = raid5, .drives = {0, 1, 2}, .strip_blocks = 16, .blocks = 512});
            volume.fill();  // so that no write to a new zone saves the record, which fails an absent member
            machine::disk &successor = what == put_back ? r.disk(1) : new_stranger(r, uses_of_stranger);
            {
                const bystander traffic(volume, seed);
                hold_hot_plug_events();
                machine::disk &late = r.new_disk();  // so that the scan takes long
                late.answer_late(NS_PER_SECOND);
                r.plug(3, late);
                msleep(1000);
                if (before_the_change)
                    before_the_change();
                r.pull(1);
                msleep(1000);
                if (what != pulled)
                    r.plug(1, successor);
                msleep(1000);
                if (after_the_change)
                    after_the_change();
                release_hot_plug_events();
            }
            EXPECT_EQ(uses_of_stranger, 0u);
            EXPECT_EQ(host::find_volume(0)->state, what == put_back ? VOL_OK : VOL_DEGRADED);
            r.restart();
            volume.read_all();
        }
    }
}

TEST(HotPlug, AMemberThatLeftWhileEventsWereHeldStaysOneOnlyIfItIsBack)
{
    enum { put_back, pulled, exchanged };
    for (const auto what : {put_back, pulled, exchanged}) {
        SCOPED_TRACE(what);
        rig r({.disks = 2, .data_blocks = 1024});
        filled_volume volume({.level = raid1, .drives = {0, 1}});
        machine::disk &successor = what == put_back ? r.disk(0) : r.new_disk();

        hold_hot_plug_events();
        r.pull(0);
        msleep(5000);
        if (what != pulled)
            r.plug(0, successor);
        msleep(5000);
        release_hot_plug_events();
        ASSERT_TRUE(volume.is_whole(what == put_back ? VOL_OK : VOL_DEGRADED));
        volume.refill(2);

        if (what != exchanged) {
            r.pull(0);
            r.plug(0, successor);
        }
        ASSERT_TRUE(comes_up(0, successor) && reaches_state(0, VOL_OK));
        EXPECT_TRUE(eventually([&] { return successor.peek(0, 384) == volume.data; }));
    }
}

TEST(HotPlug, AFloodOfWritesWaitsOnlySoLongForAMemberThatLeftWhileEventsAreHeld)
{
    rig r({.disks = 3, .data_blocks = 131072});
    volume_model volume(r, {.level = raid5, .drives = {0, 1, 2}, .strip_blocks = 512, .blocks = 262144});

    // The first write to a zone saves the record, and that would fail the absent member at once.
    for (u64 block = 0; block < volume.info().blocks; block += 4096)
        volume.write(block, 1);
    hold_hot_plug_events();
    r.pull(1);
    msleep(25000);
    EXPECT_EQ(host::find_volume(0)->state, VOL_OK);

    // These writes take all of the transfer buffer, and then no further command gets in.
    volume.run({.commands = 240, .threads = 1, .depth = 240, .longest = 1024, .write_percent = 100});
    EXPECT_EQ(host::find_volume(0)->state, VOL_DEGRADED);
    release_hot_plug_events();
}

TEST(HotPlug, MembersThatChangePlacesWhileEventsAreHeldAreNotWrittenTo)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume first({.drives = {0}}), second({.drives = {1}});

    hold_hot_plug_events();
    r.pull(0);
    r.pull(1);
    msleep(1000);
    thread writer("writer", [] { EXPECT_FALSE(ok(host::write_blocks(0, 0, random_blocks(16, 5)))); });
    r.plug(0, r.disk(1));
    r.plug(1, r.disk(0));
    msleep(1000);
    release_hot_plug_events();
    writer.join();

    r.restart();
    EXPECT_TRUE(first.is_whole());
    EXPECT_TRUE(second.is_whole());
}

TEST(HotPlug, MembersOfAFailedVolumeThatChangePlacesKeepTheirOrder)
{
    const struct {
        std::vector<host::volume_request> volumes;
        unsigned first, second;  // the volumes can't run without both
    } cases[] = {
        {{{.drives = {0, 1}}}, 0, 1},
        {{{.drives = {0}, .direct = true}, {.drives = {1}, .direct = true}}, 0, 1},
        {{{.level = raid1, .drives = {0, 1, 2, 3}}}, 0, 2},
        {{{.level = raid5, .drives = {0, 1, 2}}}, 2, 1},
    };
    enum { EXCHANGED_WHILE_UNLOADED, RESTARTED, PUT_BACK };
    for (const auto &it : cases) {
        for (const auto story : {EXCHANGED_WHILE_UNLOADED, RESTARTED, PUT_BACK}) {
            SCOPED_TRACE(testing::Message() << "case " << &it - cases << ", story " << story);
            rig r({.disks = 4, .data_blocks = 1024});
            std::deque<filled_volume> volumes;
            for (const host::volume_request &request : it.volumes)
                volumes.emplace_back(request);

            const bool running = story != EXCHANGED_WHILE_UNLOADED;
            const auto fill_bays = [&](unsigned first, unsigned second) {
                for (const unsigned bay : {it.first, it.second}) {
                    r.pull(bay);
                    EXPECT_TRUE(!running || fails_with(bay, 20));
                }
                r.plug(it.first, r.disk(first));
                r.plug(it.second, r.disk(second));
                EXPECT_TRUE(!running || (comes_up(it.first, r.disk(first)) && comes_up(it.second, r.disk(second))));
                msleep(5000);
            };
            const auto accept = [&] {
                for (const filled_volume &volume : volumes)
                    if (host::sense_unit_status(volume.unit).media_exchanged)
                        std::ignore = host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {static_cast<u8>(volume.unit)});
                std::ignore = host::rescan();
            };

            if (!running)
                r.unload();
            fill_bays(it.second, it.first);
            if (running) {
                accept();
                for (const filled_volume &volume : volumes)
                    EXPECT_EQ(host::sense_unit_status(volume.unit).unit_status, VOL_FAILED);
            }

            if (story == PUT_BACK)
                fill_bays(it.first, it.second);
            else
                r.restart();
            accept();
            for (const filled_volume &volume : volumes) {
                EXPECT_TRUE(reaches_state(volume.unit, VOL_OK));
                EXPECT_TRUE(volume.is_whole());
            }
        }
    }
}

TEST(HotPlug, WhileEventsAreHeldAMemberHasNothingInItsCacheToLose)
{
    rig r({.disks = 1, .data_blocks = 1024});
    const filled_volume volume({.drives = {0}});
    turn_drive_caches_on(r, 1);

    const bytes before = random_blocks(64, 2), during = random_blocks(64, 3);
    ASSERT_TRUE(ok(host::write_blocks(0, 0, before)));
    hold_hot_plug_events();
    ASSERT_TRUE(ok(host::write_blocks(0, 64, during)));
    r.pull(0);
    msleep(1000);
    r.plug(0, r.disk(0));
    msleep(1000);
    release_hot_plug_events();

    EXPECT_TRUE(volume_holds(0, 0, before));
    EXPECT_TRUE(volume_holds(0, 64, during));
    EXPECT_TRUE(r.disk(0).write_cache_enabled());
}

TEST(HotPlug, AVolumeInUseSurvivesTheScanForADiskThatCameWhileEventsWereHeld)
{
    for (const u64 seed : seeds(3)) {
        rig r({.disks = 3, .data_blocks = 1024, .seed = seed});
        volume_model volume(r, {.level = raid5, .drives = {0, 1, 2}, .strip_blocks = 16, .blocks = 512});
        machine::disk &added = r.new_disk();
        for (unsigned member = 0; member < 3; member++)
            r.disk(member).answer_late(40 * NS_PER_MS);
        {
            const bystander traffic(volume, seed);
            hold_hot_plug_events();
            r.plug(3, added);
            msleep(3000 + 37 * seed % 200);
            EXPECT_FALSE(holds(3, added));
            release_hot_plug_events();
            EXPECT_TRUE(holds(3, added));
        }
        EXPECT_EQ(host::find_volume(0)->state, VOL_OK);
        volume.read_all();
    }
}

TEST(HotPlug, ADiskMayLeaveAtAnyCommandOfItsBringUp)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume volume({.level = raid1, .drives = {0, 1}});
    machine::disk &member = r.disk(1);
    r.pull(1);
    member.poke(0, random_blocks(384, 9));

    // The rebuild begins with the first write below the metadata, and ends this loop.
    std::atomic<bool> rebuilding{false};
    unsigned rounds = 0;
    for (; !rebuilding; rounds++) {
        std::atomic<bool> pulled{false};
        member.on_command([&, seen = 0u](const ata_command &command) mutable {
            rebuilding = rebuilding || (command.is_write() && command.lba < 1024);
            if (seen++ == rounds) {
                r.pull(1);
                pulled = true;
            }
            return fault{};
        });
        r.plug(1, member);
        ASSERT_TRUE(eventually([&] { return pulled.load(); })) << rounds;
        member.on_command(nullptr);
        ASSERT_TRUE(eventually([] { return drive_identity(1).path_present_map == 0; })) << rounds;
        ASSERT_EQ(drive_identity(1).physical_drive_flags, 0) << rounds;
        ASSERT_TRUE(volume.is_whole(VOL_DEGRADED)) << rounds;
    }
    EXPECT_GT(rounds, 15u);

    r.plug(1, member);
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(same_blocks(member.peek(0, 384), volume.data));
}

}  // namespace
}  // namespace tarvo::test
