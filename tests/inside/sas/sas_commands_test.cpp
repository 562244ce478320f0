// Generated commands to SAS disks and to a shelf, and odd answers from both, beside a volume whose every byte is known.
#include "host/cache.h"
#include "tests/inside/enclosures/shelf_rig.h"
#include "tests/support/siege.h"
#include "tests/support/window_calls.h"

namespace tarvo::test {
namespace {

// Reads blocks straight from the scripted disk, past the controller. The disk stores only what was
// written, so the buffer starts as zeroes and the stored blocks are laid over it. With first = 100
// and count = 4, a stored block 102 lands two blocks into the result. The lock keeps commands from
// changing the map meanwhile.
bytes contents_of(const sas_disk &disk, u64 first, u64 count)
{
    return locked([&] {
        bytes data(count * disk.block_bytes);
        for (auto it = disk.written.lower_bound(first); it != disk.written.end() && it->first < first + count; ++it)
            std::ranges::copy(it->second, &data[(it->first - first) * disk.block_bytes]);
        return data;
    });
}

// Drives 0 to 2 are the kept volume's, 3 and 4 another's, and 5 is free.
struct sas_machine {
    sas_machine()
    {
        for (unsigned phy = 0; phy < std::size(disks); phy++) {
            // Leaves 512 blocks outside the reserved area, enough for the second volume's 400.
            disks[phy].blocks = RESERVED_BLOCKS + 512;
            port.attach(disks[phy], phy);
        }
    }

    // Runs 25 bursts of generated commands against the machine and then checks the kept volume. An
    // odd seed makes that volume RAID 5 and an even one a triple mirror. The result must be false,
    // meaning that no power cut ended the run.
    void besiege(rig &r, u64 seed, const std::function<void()> &before_each_burst)
    {
        EXPECT_FALSE(r.run_until_power_cut([&] {
            known_volume kept(seed % 2 ? host::raid_level::raid5 : host::raid_level::raid1_triple, seed);
            const unsigned other =
                host::create_volume({.level = host::raid_level::raid1, .drives = {3, 4}, .blocks = 400});
            command_generator source(seed, kept.protection(), other);
            source.add_shelf({port.index_of(shelf.processor), shelf.expander.address, *shelf.processor.page(2)});
            siege(r, &kept, source).send_bursts(25, before_each_burst);
            // Redundancy is judged from what the disks hold, so data still in the controller's
            // cache has to be written out first.
            host::flush_cache();
            EXPECT_TRUE(kept.is_redundant(
                [&](unsigned drive, u64 first, u64 count) { return contents_of(disks[drive], first, count); }));
        }));
    }

    sas_disk disks[6];
    test_shelf shelf;
    sas_port port;
};

TEST(GeneratedSasCommands, HarmNoVolumeThatTheyAreNotMeantFor)
{
    for (const u64 seed : seeds(3)) {
        in_own_process([seed] {
            SCOPED_TRACE(command_to_repeat(seed));
            sas_machine machine;
            rig r({.disks = 0, .seed = seed, .server = polled_server()});
            machine.shelf.plug_into(machine.port, 8);
            wait_for_hot_plug();
            machine.besiege(r, seed, [] {});
        });
        // Stops at the first seed that fails, so the command to repeat it is the last thing
        // reported.
        if (HasFailure())
            return;
    }
}

// A further disk and everything in the shelf send wrong numbers, and more or less than they should.
TEST(OddSasAnswers, NeitherStopTheControllerNorHarmAnotherVolume)
{
    for (const u64 seed : seeds(3)) {
        in_own_process([seed] {
            SCOPED_TRACE(command_to_repeat(seed));
            sas_disk odd_disk;
            sas_machine machine;
            spoiler odd(seed);
            // How often answers are garbled is drawn once for each seed, so some runs are odder
            // than others. The spoiler is held by reference: the devices that get a copy of this
            // function all draw from one sequence, which depends on the seed.
            const auto garble = [&odd, one_in = 1 + static_cast<unsigned>(odd.pick(20))](sas_answer &answer) {
                if (!odd.chance(one_in))
                    return;
                // One in four of the chosen answers changes its length, to anything from nothing
                // to about twice its size. The + 2 leaves a choice even for an empty answer.
                // Numbers are spoiled after that, in the answer as it will be sent.
                if (odd.chance(4))
                    answer.data.resize(odd.pick(2 * answer.data.size() + 2));
                for (u64 left = odd.pick(4); left > 0; left--)
                    odd.spoil_number(answer.data);
            };
            test_shelf &shelf = machine.shelf;
            machine.port.attach(odd_disk, 6);
            // The disks of the two volumes are not among these: they answer properly, so harm to
            // the kept volume would be the controller's doing.
            odd_disk.garble = shelf.expander.garble = shelf.processor.garble = garble;
            for (sas_disk &disk : shelf.disks)
                disk.garble = garble;

            rig r({.disks = 0, .seed = seed, .server = polled_server()});
            machine.besiege(r, seed, [&] {
                // Unplugging the shelf before each burst makes the controller discover it anew, so
                // garbled answers also reach the code that identifies devices. The wait lets the
                // removal be noticed before the shelf returns.
                machine.port.detach(shelf.expander);
                wait_for_hot_plug();
                shelf.plug_into(machine.port, 8);
            });
        });
        if (HasFailure())
            return;
    }
}

}  // namespace
}  // namespace tarvo::test
