// A SAS disk sanitizes itself, and the controller follows it.
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/records/volumes/ris.h"
#include "host/erase.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/health_queries.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum erase_state;
using host::sense_erase;

// Serves both as the phy that a disk is attached to and as the drive number that the host and the
// firmware know it by.
constexpr unsigned DRIVE = 2;

// Builds the erase word that asks for a sanitize. It carries no state or progress; the test that
// plants a record adds those to it.
erase_word by(sanitize_method method)
{
    return erase_word{}.with_pattern(ERASE_PATTERN_SANITIZE).with(method);
}

// A disk that offers all three sanitize actions, which are overwrite, block erase and crypto erase
// in SCSI's numbering. Block 7 holds a pattern as a marker: a finished sanitize empties the
// written blocks, so the marker tells whether the disk was erased.
struct sanitizable_disk : sas_disk {
    sanitizable_disk()
    {
        sanitize_actions = {1, 2, 3};
        written[7] = bytes(512, 0x5A);
    }
};

// Polls the state that the host is told. The default of 200 seconds is longer than the longest
// sanitize here, which takes 150.
[[nodiscard]] bool reaches(erase_state state, double seconds = 200)
{
    return eventually([=] { return sense_erase(DRIVE).state() == state; }, seconds);
}

// Waits until the drive is present and no sanitize is noted for it, and only then looks at the
// offline flag, once and without waiting. The drive is back in the controller's tables but still
// withheld from use.
bool is_back_but_offline()
{
    return eventually([] { return drive_params[DRIVE].drive_present && drive_params[DRIVE].sanitize_type == 0; }) &&
           (drive_identity(DRIVE).extra_flags & IDP_OFFLINE_FOR_ERASE);
}

TEST(Sanitize, RunsToItsEndWithAndWithoutVolumesAndWritesToNoOtherDisk)
{
    for (const sanitize_method method :
         {sanitize_method::crypto_erase, sanitize_method::block_erase, sanitize_method::overwrite}) {
        in_own_process([=] {
            // Only block erase is tried on a solid-state disk. A rotation rate of 1 is how SCSI
            // says that a medium does not rotate.
            const bool solid_state = method == sanitize_method::block_erase;
            sanitizable_disk disk;
            disk.set_rotation_rate(solid_state ? 1 : 10000);
            disk.sanitize_ns = (method == sanitize_method::overwrite ? 150 : 10) * NS_PER_SECOND;
            sas_port port;
            port.attach(disk, DRIVE);
            rig r({.disks = 1});
            // Two of the methods run beside a volume on drive 0 and block erase runs without one,
            // which covers both halves of the test's name.
            if (method != sanitize_method::block_erase)
                host::create_volume({.drives = {0}});
            let_seconds_pass(2);
            // The disk offers all three methods, but what is reported depends on its medium: 6 is
            // 4 + 2 and 5 is 4 + 1, so one method is missing from each. The refused start below
            // asks for the missing one, overwrite on solid state and block erase on a rotating
            // disk.
            EXPECT_EQ(drive_identity(DRIVE).sanitize_support_flags, solid_state ? 6 : 5);
            EXPECT_TRUE(is_refused(
                host::start_erase(DRIVE, by(solid_state ? sanitize_method::overwrite : sanitize_method::block_erase))));

            ASSERT_TRUE(ok(host::start_erase(DRIVE, by(method))));
            // Counting starts once the erase has been accepted, so writes made while starting it
            // are left out. The count is checked before the sanitize completes.
            std::atomic<unsigned> writes{0};
            r.disk(0).on_command([&](const machine::ata_command &command) {
                writes += command.is_write();
                return machine::fault{};
            });
            // While the sanitize runs, the drive takes neither a second erase nor a stop, and it
            // can't be put into a volume.
            EXPECT_TRUE(is_refused(host::start_erase(DRIVE)));
            EXPECT_TRUE(is_refused(host::stop_or_clear_erase(DRIVE)));
            EXPECT_THROW(host::create_volume({.drives = {DRIVE}}), host::management_error);
            // 9/20 is 45 percent of the time: 67.5 of 150 seconds, or 4.5 of 10. The check accepts
            // 39 to 45 percent, so the reported progress may lag a little but hardly run ahead.
            sleep_ns(disk.sanitize_ns * 9 / 20);
            EXPECT_EQ(sense_erase(DRIVE).state(), running);
            EXPECT_NEAR(sense_erase(DRIVE).percent(), 42, 3);
            EXPECT_EQ(writes, 0u);

            ASSERT_TRUE(reaches(complete));
            EXPECT_TRUE(locked([&] { return disk.written.empty(); }));
            EXPECT_TRUE(is_back_but_offline());
            // Clearing the finished erase is what makes the drive usable again, as the volume
            // created next shows.
            EXPECT_TRUE(ok(host::stop_or_clear_erase(DRIVE)));
            EXPECT_TRUE(filled_volume({.drives = {DRIVE}}).is_whole());
            // The callback refers to the counter, which is destroyed before the rig, so it has to
            // be taken off first.
            r.disk(0).on_command(nullptr);
        });
    }
}

TEST(Sanitize, IsFoundAgainAtTheStartAndOnADiskThatIsPluggedIn)
{
    for (const bool plugged : {false, true}) {
        for (const bool fails : {false, true}) {
            in_own_process([=] {
                sanitizable_disk disk;
                // The disk is sanitizing before the controller knows of it, and no record of an
                // erase has been made. The controller can learn of it only from the disk.
                disk.sanitize_state = sas_disk::sanitizing::running;
                disk.sanitize_ns = 100 * NS_PER_SECOND;
                disk.sanitize_fails = fails;
                sas_port port;
                if (!plugged)
                    port.attach(disk, DRIVE);
                rig r({.disks = 0, .load = false});
                // The start time is set after the rig is made but before it loads, so the firmware
                // meets the sanitize close to its beginning.
                disk.sanitize_start_ns = clock_ns();
                r.load();
                if (plugged)
                    port.attach(disk, DRIVE);

                ASSERT_TRUE(r.wait_for_log("Sanitize resumed on D002"));
                EXPECT_EQ(sense_erase(DRIVE).state(), running);
                EXPECT_TRUE(reaches(fails ? failed : complete));
                EXPECT_TRUE(is_back_but_offline());
                // The log must speak of completion only if the sanitize succeeded. The state is
                // then read once more, to see that it did not change when the drive came back.
                EXPECT_EQ(r.wait_for_log("Sanitize complete", 2), !fails);
                EXPECT_EQ(sense_erase(DRIVE).state(), fails ? failed : complete);
            });
        }
    }
}

// The module that is linked in starts once in a process. The disk with the record is in memory that both starts share,
// and the second is told how far the SAS disk has come.
TEST(Sanitize, GoesOnAcrossARestartAndIsNotCompleteUnlessItSucceeded)
{
    using enum sas_disk::sanitizing;
    constexpr u64 BEFORE_NS = 30 * NS_PER_SECOND, LENGTH_NS = 100 * NS_PER_SECOND;
    for (const bool cut : {false, true}) {
        // Inside this test the bare names running and no are states of the disk. They hide the
        // erase states of the same name, so the erase state failed is written out in full below.
        for (const auto at_second_start : {running, no, sas_disk::sanitizing::failed}) {
            SCOPED_TRACE(testing::Message() << cut << " " << int(at_second_start));
            machine::disk system(machine::disk_image::in_memory(RESERVED_BLOCKS + 1000, "SYSTEM"),
                                 {.volatile_write_cache = true});
            sanitizable_disk disk;
            disk.sanitize_ns = LENGTH_NS;
            // Each start is a process of its own, with a fresh port and rig around the same two
            // disks. The system disk is plugged in before loading, so the second start can read
            // the record that the first one left.
            const auto start = [&](const std::function<void(rig &)> &work) {
                in_own_process([&] {
                    sas_port port;
                    port.attach(disk, DRIVE);
                    rig r({.disks = 0, .load = false});
                    r.plug(0, system);
                    r.load();
                    work(r);
                });
            };
            start([&](rig &r) {
                const filled_volume volume({.drives = {0}});
                ASSERT_TRUE(ok(host::start_erase(DRIVE, by(sanitize_method::overwrite))));
                sleep_ns(BEFORE_NS);
                // Both ways of stopping have to leave a usable record, 30 seconds into a sanitize
                // of 100.
                cut ? r.cut_power() : r.unload();
            });

            // What the first process did to its SAS disk is not seen here, so the state for the
            // second is set by hand.
            disk.sanitize_state = at_second_start;
            // The second process counts time from its own start, so a negative value puts the
            // beginning of the sanitize 30 seconds before it.
            disk.sanitize_start_ns = -BEFORE_NS;
            start([&](rig &) {
                const bool fails = at_second_start == sas_disk::sanitizing::failed;
                EXPECT_TRUE(reaches(fails ? erase_state::failed : complete));
                // If the disk was still sanitizing, completion may not be reported before its time
                // is up: with 30 of 100 seconds gone, not before this clock shows 70.
                EXPECT_TRUE(at_second_start != running || clock_ns() + BEFORE_NS >= LENGTH_NS);
                EXPECT_TRUE(is_back_but_offline());
                // A long wait, to see that the result is final and no later poll changes it.
                let_seconds_pass(100);
                EXPECT_EQ(sense_erase(DRIVE).state(), fails ? erase_state::failed : complete);
            });
        }
    }
}

TEST(Sanitize, ThatEndedWhileThePowerWasOffCountsOnlyForTheRecordedDisk)
{
    for (const bool same_disk : {true, false}) {
        in_own_process([=] {
            sanitizable_disk disk;
            sas_port port;
            port.attach(disk, DRIVE);
            rig r({.disks = 1});
            host::create_volume({.drives = {0}});
            in_task([=] {
                // Plants a record of an overwrite that is half done, though the disk itself has
                // not been sanitizing. To the firmware this looks like a sanitize that ended while
                // the power was off.
                global_ris->disk.erase[DRIVE] = by(sanitize_method::overwrite).with(running).with_percent(50).bits |
                                                erase_word::FAIL_DRIVE_AFTERWARDS;
                // Flips the lowest bit of the recorded identity when the disk is to count as
                // another one, and changes nothing otherwise. It must happen before erase_restart
                // compares the two.
                global_ris->disk.device[DRIVE].identity[0] ^= !same_disk;
                erase_restart();
            });
            let_seconds_pass(3);
            EXPECT_EQ(sense_erase(DRIVE).state(), same_disk ? complete : failed);
            EXPECT_EQ(r.wait_for_log("Sanitize complete", 2), same_disk);
            // The planted record asks for the drive to be failed afterwards. That is done only for
            // the disk that the record names.
            EXPECT_EQ(drive_identity(DRIVE).last_failure_reason == 131, same_disk);
            // In neither case may the firmware start overwriting the disk with writes of its own.
            EXPECT_TRUE(locked([&] { return disk.received(SCSI_WRITE_10).empty(); }));
        });
    }
}

// Somebody else has begun it. The record is slow to be saved, and the power could fail before it is.
TEST(Sanitize, OfAMemberIsOnRecordBeforeTheHostsWriteIsDone)
{
    in_own_process([] {
        sanitizable_disk member, other;
        sas_port port;
        port.attach(member, DRIVE);
        port.attach(other, DRIVE + 1);
        rig r({.disks = 0});
        const filled_volume mirror({.level = host::raid_level::raid1, .drives = {DRIVE, DRIVE + 1}});
        locked([&] {
            other.script = answering(SCSI_TEST_UNIT_READY, {.delay_ns = NS_PER_SECOND});
            // The state changes in the disk alone, and nothing tells the controller. The host's
            // write below is what runs into it.
            member.sanitize_state = sas_disk::sanitizing::running;
            member.sanitize_start_ns = clock_ns();
        });

        // The write must succeed, because the other half of the mirror can take it.
        EXPECT_TRUE(ok(host::write_blocks(0, 0, random_blocks(1, 1))));
        constexpr size_t STATE = stored_record::cfg(0) + offsetof(logical_data, drive_state) + DRIVE;
        // The record lies in the reserved blocks at the end of the disk. The byte offset of the
        // member's state is split into a block and a place in it: with blocks of 512 bytes, offset
        // 1000 is byte 488 of block 1. The disk is read without waiting, since the state has to be
        // there by the time the write returns.
        const u64 block = other.blocks - RESERVED_BLOCKS + stored_record::FIRST_COPY + STATE / BLOCK_BYTES;
        EXPECT_EQ(locked([&] { return other.written.at(block).at(STATE % BLOCK_BYTES); }), code_of(MEMBER_FAILED));
    });
}

// Before the sanitize begins, the record has to say that the spare is gone, and one of the disks is slow to take it.
TEST(Sanitize, SparesADiskThatIsPluggedInBeforeItBegins)
{
    in_own_process([] {
        sanitizable_disk spare, member, partner, other;
        sas_port port;
        port.attach(spare, DRIVE);
        port.attach(member, DRIVE + 1);
        port.attach(partner, DRIVE + 2);
        rig r({.disks = 0});
        host::create_volume({.level = host::raid_level::raid1, .drives = {DRIVE + 1, DRIVE + 2}, .spares = {DRIVE}});
        // Each write to this member takes 8 seconds, which holds up the saving of the record and
        // leaves a gap in which to exchange the spare.
        locked([&] { member.script = answering(SCSI_WRITE_10, {.delay_ns = 8 * NS_PER_SECOND}); });
        // The request waits for the record, so it runs in a thread of its own while the disks are
        // exchanged. It must end in a refusal, since the drive it was meant for has gone.
        thread eraser("eraser",
                      [] { EXPECT_TRUE(is_refused(host::start_erase(DRIVE, by(sanitize_method::crypto_erase)))); });
        let_seconds_pass(1);
        port.detach(spare);
        port.attach(other, DRIVE);
        eraser.join();
        let_seconds_pass(5);
        // The marker in block 7 is still there, so the sanitize did not reach the newcomer that
        // took over the drive number.
        EXPECT_EQ(locked([&] { return other.written[7]; }), bytes(512, 0x5A));
    });
}

TEST(Sanitize, IsNotCompleteWhenItsDiskStopsAnsweringOrIsExchanged)
{
    in_own_process([] {
        sanitizable_disk disk, other;
        sas_port port;
        port.attach(disk, DRIVE);
        rig r({.disks = 0});
        ASSERT_TRUE(ok(host::start_erase(DRIVE, by(sanitize_method::crypto_erase))));
        // First the disk answers with an error, then not at all. Neither may be taken for
        // completion. A lost command ends only by a timeout, so that case is watched for 100
        // seconds rather than 12.
        for (const sas_answer &answer : {sas_answer::check(INTERNAL_FAILURE), sas_answer{.lost = true}}) {
            locked([&] { disk.script = answering(SCSI_TEST_UNIT_READY, answer); });
            EXPECT_FALSE(reaches(complete, answer.lost ? 100 : 12));
        }

        port.detach(disk);
        // Removing the disk turns the erase into a failure, and a different disk in its place
        // clears that, because the result belonged to the old one.
        EXPECT_TRUE(reaches(failed));
        port.attach(other, DRIVE);
        EXPECT_TRUE(reaches(none));
        EXPECT_FALSE(r.logged("Sanitize complete"));
    });
}

}  // namespace
}  // namespace tarvo::test
