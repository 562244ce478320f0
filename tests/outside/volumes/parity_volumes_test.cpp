// RAID 5 against a plain model, with the parity checked on the disks.
#include "tests/support/parity_scan.h"
#include "tests/support/volume_model.h"

#include <random>

namespace tarvo::test {
namespace {

using host::raid_level;

constexpr unsigned LARGEST_STRIPE_BLOCKS = 8192;

host::volume_request raid5(unsigned drives, unsigned strip, u64 blocks, u64 variant = 0)
{
    return {.level = raid_level::raid5,
            .drives = first_drives(drives),
            .strip_blocks = strip,
            .blocks = blocks,
            .parity_distribution_mode = u8(variant % 4),
            .parity_shift_factor = u8(variant % 3)};
}

class ParityVolume : public testing::TestWithParam<unsigned> {};

TEST_P(ParityVolume, KeepsEveryRowRightUnderOverlappingWritesAtEveryStripSize)
{
    const unsigned drives = GetParam();
    for (const u64 seed : seeds(2)) {
        rig machine({.disks = drives, .seed = seed, .traits = {}});
        for (unsigned shift = seed % 2; shift <= 10 && drives << shift <= LARGEST_STRIPE_BLOCKS; shift += 2) {
            const unsigned strip = 1u << shift;
            const unsigned row = strip * (drives - 1);
            SCOPED_TRACE("strip " + std::to_string(strip));

            // The size ends inside a row.
            const u64 rows = std::clamp(2048 / row, 1u, 4 * drives);
            volume_model volume(machine, raid5(drives, strip, rows * row + row / 2 + 1, seed + drives + shift / 2));
            const workload load{.seed = seed + shift, .commands = 8, .threads = 4, .depth = 4, .write_percent = 70};

            volume.run(load);
            ASSERT_TRUE(volume.disks_agree());
            ASSERT_TRUE(parity_gets_initialised(volume.unit()));
            volume.run(load);
            ASSERT_TRUE(volume.disks_agree());
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Drives, ParityVolume, testing::Range(3u, 11u), testing::PrintToStringParamName());

TEST(DegradedParityVolume, ReadsAndWritesRightWhicheverMemberGoesInTheMiddleOfTheTraffic)
{
    for (const u64 seed : seeds(12)) {
        const unsigned drives = 3 + seed % 3;
        const unsigned lost = seed / 3 % drives;
        rig machine({.disks = drives, .seed = seed, .traits = {}});
        volume_model volume(machine, raid5(drives, 16, 16 * (drives - 1) * drives * 4, seed));
        volume.fill();
        if (seed % 2) {
            ASSERT_TRUE(parity_gets_initialised(volume.unit()));
        }

        machine.disk(lost).on_command([&machine, lost, left = 5 * seed % 60](const machine::ata_command &) mutable {
            if (left-- == 0)
                machine.pull(lost);
            return machine::fault{};
        });
        volume.run({.seed = seed, .commands = 60, .threads = 3, .longest = 200});
        ASSERT_EQ(host::find_volume(volume.unit())->state, VOL_DEGRADED);
        ASSERT_TRUE(volume.disks_agree(lost));

        volume.run({.seed = seed + 100, .commands = 60, .threads = 3, .longest = 200});
        ASSERT_TRUE(volume.disks_agree(lost));
    }
}

TEST(DegradedParityVolume, GivesErrorsAndNeverWrongDataOnceASecondMemberGoes)
{
    for (const u64 seed : seeds(4)) {
        rig machine({.disks = 4, .seed = seed, .traits = {}});
        volume_model volume(machine, raid5(4, 16, 768, seed));
        volume.fill();
        const bytes contents = volume.read_all();
        machine.pull(seed % 4);
        ASSERT_TRUE(eventually([&] { return host::find_volume(volume.unit())->state == VOL_DEGRADED; }));

        // The second goes under a read that needs it, before the controller knows.
        const unsigned second = (seed + 1) % 4;
        machine.disk(second).on_command([&machine, second](const machine::ata_command &command) {
            if (command.is_read() && command.lba < 256)
                machine.pull(second);
            return machine::fault{};
        });
        bytes data(contents.size());
        EXPECT_FALSE(host::read_blocks(volume.unit(), 0, data));

        ASSERT_TRUE(eventually([&] { return host::find_volume(volume.unit())->state == VOL_FAILED; }));
        for (u64 block = 0; block < 192; block += 16) {
            EXPECT_FALSE(host::read_blocks(volume.unit(), block, std::span(data).first(BLOCK_BYTES)));
            EXPECT_FALSE(host::write_blocks(volume.unit(), block, std::span(data).first(BLOCK_BYTES)));
        }
    }
}

TEST(ParityOverBadBlocks, TrafficStaysRightWhileOneMemberKeepsLosingBlocksAndAbortingCommands)
{
    for (const u64 seed : seeds(4)) {
        rig machine({.disks = 5, .seed = seed, .traits = {}});
        volume_model volume(machine, raid5(5, 16, 64 * 20, seed));
        volume.fill();
        if (seed % 2) {
            ASSERT_TRUE(parity_gets_initialised(volume.unit()));
        }

        machine::disk &flaky = machine.disk(seed % 5);
        flaky.on_command([&flaky, random = std::mt19937_64(seed)](const machine::ata_command &command) mutable {
            if (command.lba >= 320 || !(command.is_read() || command.is_write()))
                return machine::fault{};
            if (random() % 16 == 0)
                flaky.damage(random() % 320);
            return machine::fault{.kind = random() % 64 == 0 ? machine::fault::abort : machine::fault::none};
        });
        volume.run({.seed = seed, .commands = 100, .longest = 100});
        flaky.on_command(nullptr);

        // Too many errors in a row may have cost the drive its place.
        const bool failed = host::find_volume(volume.unit())->state != VOL_OK;
        EXPECT_TRUE(volume.disks_agree(failed ? std::optional(seed % 5) : std::nullopt));
    }
}

TEST(ParityOverBadBlocks, AWriteMendsTheRowWhicheverOfItsOldBlocksCannotBeRead)
{
    for (const bool initialised : {false, true}) {
        rig machine({.disks = 5, .traits = {}});
        host::volume_request request = raid5(5, 16, 64 * 5);
        request.alter = [=](config_buffer &it) {
            it.surface_analysis_control = initialised ? surface_control_bits{} : SURFACE_NEVER_SCAN;
        };
        volume_model volume(machine, request);
        volume.fill();
        if (initialised) {
            ASSERT_TRUE(parity_gets_initialised(volume.unit()));
        }

        // In row 0 the old data is bad, in row 1 a neighbour, in row 2 the parity; in row 3 the old data and the
        // parity.
        const auto damage = [&](u64 row, unsigned slot) { machine.disk(slot).damage(row * 16 + 5); };
        damage(0, volume.data_slot(0, 1));
        damage(1, volume.data_slot(1, 2));
        damage(2, volume.parity_slot(2));
        damage(3, volume.data_slot(3, 1));
        damage(3, volume.parity_slot(3));
        for (u64 row = 0; row < 4; row++)
            volume.write(row * 64 + 16 + 2, 8);

        EXPECT_TRUE(volume.disks_agree());
        for (unsigned drive = 0; drive < 5; drive++)
            EXPECT_FALSE(machine.disk(drive).is_damaged(0, 80)) << drive;
    }
}

// A power cut has left new data in one block, whose parity has not followed.
TEST(ParityOverBadBlocks, InATornRowTheyCostTheirReadableNeighboursNothing)
{
    for (const u8 physical_sector_exponent : {0, 3}) {
        SCOPED_TRACE(int{physical_sector_exponent});
        rig machine({.disks = 4, .traits = {.physical_sector_exponent = physical_sector_exponent}});
        volume_model volume(machine, raid5(4, 16, 48 * 4));
        volume.fill();
        bytes strip = volume.read_all();
        strip.resize(16 * BLOCK_BYTES);
        const unsigned slot = volume.data_slot(0, 0);
        for (const u64 block : {3, 4, 9})
            machine.disk(slot).damage(block);
        for (const u64 block : {0, 5, 15})
            machine.disk(volume.data_slot(0, 1)).poke(block, random_blocks(1, 1 + block));

        EXPECT_TRUE(volume_holds(volume.unit(), 0, strip));
        EXPECT_FALSE(machine.disk(slot).is_damaged(0, 16));
        EXPECT_TRUE(volume_holds(volume.unit(), 0, strip));
    }
}

}  // namespace
}  // namespace tarvo::test
