// RAID 0, mirrors and directly mapped volumes against a plain model, and what they leave on the disks.
#include "firmware/protocol/bmic/layout_map_format.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "tests/support/management_calls.h"
#include "tests/support/volume_model.h"

#include <atomic>
#include <set>

namespace tarvo::test {
namespace {

using host::raid_level;

struct layout {
    const char *name;
    raid_level level;
    unsigned drives;
    bool direct = false;
};

void PrintTo(const layout &it, std::ostream *out)
{
    *out << it.name;
}

class StripedVolume : public testing::TestWithParam<layout> {};

TEST_P(StripedVolume, ReadsBackOverlappingWritesAndKeepsThemWhereTheLayoutSays)
{
    // Each seed takes three of these. With the small ones a command has more strips than a drive takes pieces.
    constexpr unsigned strips[] = {1, 16, 512, 2, 32, 1024, 4, 64, 2048, 8, 128, 256};

    for (const u64 seed : seeds(4)) {
        rig machine({.disks = GetParam().drives, .data_blocks = 32768, .seed = seed, .traits = {}});
        for (unsigned turn = 0; turn < 3; turn++) {
            const unsigned strip = strips[(seed * 3 + turn) % std::size(strips)];
            SCOPED_TRACE("strip " + std::to_string(strip));

            // The size ends inside a strip.
            volume_model volume(machine, {.level = GetParam().level,
                                          .drives = first_drives(GetParam().drives),
                                          .strip_blocks = strip,
                                          .blocks = 4099 + strip,
                                          .direct = GetParam().direct});
            volume.run({.seed = seed + turn, .commands = 20});
            ASSERT_TRUE(volume.disks_agree());
        }
    }
}

INSTANTIATE_TEST_SUITE_P(
    Levels, StripedVolume,
    testing::Values(layout{"OneDrive", raid_level::raid0, 1}, layout{"TwoStripes", raid_level::raid0, 2},
                    layout{"FiveStripes", raid_level::raid0, 5}, layout{"Mirror", raid_level::raid1, 2},
                    layout{"StripedMirror", raid_level::raid1, 6}, layout{"TripleMirror", raid_level::raid1_triple, 3},
                    layout{"StripedTripleMirror", raid_level::raid1_triple, 6},
                    layout{"Direct", raid_level::raid0, 1, true}, layout{"DirectMirror", raid_level::raid1, 2, true}),
    testing::PrintToStringParamName());

TEST(Mirror, ServesAllOfItsDataFromTheCopiesThatAreLeft)
{
    for (const u64 seed : seeds(3)) {
        rig machine({.disks = 6, .seed = seed, .traits = {}});
        volume_model volume(
            machine,
            {.level = raid_level::raid1_triple, .drives = first_drives(6), .strip_blocks = 16, .blocks = 1024});
        volume.fill();

        // Two copies of one position go, each in the middle of the traffic.
        for (const u64 copy : {seed % 3, (seed + 1) % 3}) {
            const unsigned drive = volume.info().members[copy * 2];
            machine.disk(drive).on_command([&machine, drive, left = 20](const machine::ata_command &) mutable {
                if (--left == 0)
                    machine.pull(drive);
                return machine::fault{};
            });
            volume.run({.seed = seed + copy, .commands = 100, .longest = 128});
            ASSERT_EQ(machine.server().device(drive), nullptr);
        }
        volume.read_all();
    }
}

TEST(Mirror, SpreadsReadsOverItsCopiesButKeepsAStreamOnOneRotatingDisk)
{
    for (const bool solid_state : {false, true}) {
        rig machine({.disks = 2, .traits = {.rotation_rate = u16(solid_state ? 1 : 7200)}});
        volume_model volume(machine,
                            {.level = raid_level::raid1, .drives = {0, 1}, .blocks = 4096, .alter = never_scan});
        std::atomic<int> reads[2] = {};
        for (const unsigned drive : {0u, 1u})
            machine.disk(drive).on_command([&reads, drive](const machine::ata_command &command) {
                reads[drive] += command.is_read() && command.lba < 4096;
                return machine::fault{};
            });

        bytes data(8 * BLOCK_BYTES);
        for (u64 block = 0; block < 80; block += 8)
            ASSERT_TRUE(ok(host::read_blocks(volume.unit(), block, data)));
        EXPECT_EQ(std::min(reads[0].exchange(0), reads[1].exchange(0)), solid_state ? 5 : 0);

        volume.run({.commands = 100, .longest = 8, .write_percent = 0});
        EXPECT_EQ(reads[0] + reads[1], 200);
        EXPECT_GT(std::min<int>(reads[0], reads[1]), 50);
    }
}

TEST(LayoutMap, NamesTheDriveOfEveryStripInOneRotation)
{
    rig machine({.disks = 4, .traits = {}});
    const auto map_of = [](unsigned unit) {
        return host::bmic_read(BMIC_GET_RAID_LAYOUT_MAP, 1024, {.unit = u8(unit)});
    };
    const auto handle_at = [](const host::reply &map, size_t entry) {
        return load_le32(&map.data.at(sizeof(raid_layout_map) + entry * sizeof(raid_layout_entry)));
    };

    // A mirror lists its members in order, which tells the drives' handles.
    const volume_model mirror(machine, {.level = raid_level::raid1, .drives = first_drives(4), .blocks = 1024});
    const host::reply mirror_map = map_of(mirror.unit());
    EXPECT_EQ(mirror_map.as<raid_layout_map>().structure_size, 96u);
    EXPECT_EQ(mirror_map.as<raid_layout_map>().map_count, 2);
    std::vector<u32> handles;
    for (size_t slot = 0; slot < 4; slot++)
        handles.push_back(handle_at(mirror_map, slot));
    EXPECT_EQ(std::set(handles.begin(), handles.end()).size(), 4u);

    const volume_model parity(machine, {.level = raid_level::raid5,
                                        .drives = first_drives(4),
                                        .strip_blocks = 16,
                                        .blocks = 960,
                                        .parity_distribution_mode = 2,
                                        .parity_shift_factor = 1});
    const host::reply map = map_of(parity.unit());
    const auto header = map.as<raid_layout_map>();
    EXPECT_EQ(header.structure_size, 192u);
    EXPECT_EQ(header.disk_starting_block, parity.info().offset);
    ASSERT_EQ(header.row_count, 4);
    for (unsigned row = 0; row < 4; row++) {
        for (unsigned strip = 0; strip < 3; strip++)
            EXPECT_EQ(handle_at(map, row * 4 + strip), handles[parity.data_slot(row * 2, strip)]);
        EXPECT_EQ(handle_at(map, row * 4 + 3), handles[parity.parity_slot(row * 2)]);
    }

    EXPECT_EQ(map_of(9).as<raid_layout_map>().structure_size, 0u);
}

}  // namespace
}  // namespace tarvo::test
