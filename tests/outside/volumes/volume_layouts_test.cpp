// Where each strip stands on the disks, against pictures drawn by hand, also where block numbers need over 32 bits.
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "tests/support/management_calls.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {
namespace {

using host::raid_level;

constexpr u64 BEYOND_32_BITS = u64{1} << 32;
constexpr unsigned STRIP = 4;

// A row has a letter for each member: the number of its data strip, or P for the parity. The rows repeat.
struct picture {
    raid_level level;
    std::vector<std::string_view> rows;
    u8 distribution = 0;
    u8 shift = 0;

    unsigned members() const { return unsigned(rows[0].size()); }

    // Every picture's first row has its data strips in order.
    unsigned data_strips() const { return unsigned(rows[0][rows[0].find_last_not_of('P')] - '0') + 1; }
};

const picture PICTURES[] = {
    {raid_level::raid0, {"012"}},
    {raid_level::raid1, {"00"}},
    {raid_level::raid1, {"012012"}},
    {raid_level::raid1_triple, {"010101"}},
    {raid_level::raid5, {"012P", "01P2", "0P12", "P012"}, 0},
    {raid_level::raid5, {"P012", "0P12", "01P2", "012P"}, 1},
    {raid_level::raid5, {"012P", "12P0", "2P01", "P012"}, 2},
    {raid_level::raid5, {"P012", "2P01", "12P0", "012P"}, 3},
    {raid_level::raid5, {"01P", "01P", "0P1", "0P1", "P01", "P01"}, 0, 1},
    {raid_level::raid5, {"P01", "P01", "P01", "P01", "1P0", "1P0", "1P0", "1P0", "01P", "01P", "01P", "01P"}, 3, 2},
    {raid_level::raid5, {"012P"}, 2, 64},
};

bytes strip_for(char letter, const bytes &row)
{
    bytes strip(STRIP * BLOCK_BYTES);
    for (size_t at = 0; at < row.size(); at++)
        if (letter == 'P' || at / strip.size() == size_t(letter - '0'))
            strip[at % strip.size()] ^= row[at];
    return strip;
}

TEST(VolumeLayout, PutsEveryStripWhereItsPictureShowsIt)
{
    constexpr u64 ROWS = BEYOND_32_BITS + 12;
    constexpr u64 OFFSET = 1001;

    for (const picture &it : PICTURES) {
        rig machine({.disks = it.members(), .data_blocks = OFFSET + ROWS * STRIP, .traits = {}});

        // The members' order is the volume's, not that of the bays.
        std::vector<unsigned> drives = first_drives(it.members());
        std::ranges::reverse(drives);
        const unsigned unit = host::create_volume({.level = it.level,
                                                   .drives = drives,
                                                   .strip_blocks = STRIP,
                                                   .offset = OFFSET,
                                                   .parity_distribution_mode = it.distribution,
                                                   .parity_shift_factor = it.shift,
                                                   .alter = never_scan});

        // At the start, and where first the drives' blocks and then the rows outgrow 32 bits.
        const u32 row_blocks = it.data_strips() * STRIP;
        for (const u64 first : {u64{0}, (BEYOND_32_BITS - OFFSET) / STRIP - 6, BEYOND_32_BITS - 6}) {
            for (u64 row = first; row < first + 12; row++) {
                const std::string_view letters = it.rows[row % it.rows.size()];
                const bytes data = random_blocks(row_blocks, row);
                ASSERT_TRUE(ok(host::write_blocks(unit, row * row_blocks, data)));
                ASSERT_TRUE(volume_holds(unit, row * row_blocks, data));
                for (unsigned slot = 0; slot < it.members(); slot++)
                    ASSERT_TRUE(same_blocks(machine.disk(drives[slot]).peek(OFFSET + row * STRIP, STRIP),
                                            strip_for(letters[slot], data)))
                        << "slot " << slot << " of row " << row << ", " << letters;
            }
        }
    }
}

TEST(VolumeLayout, HoldsThroughRepairAndRegenerationWhereDriveBlocksOutgrow32Bits)
{
    constexpr u64 OFFSET = BEYOND_32_BITS - 50;
    for (const raid_level level : {raid_level::raid1, raid_level::raid5}) {
        rig machine({.data_blocks = BEYOND_32_BITS + 1000, .traits = {}});
        volume_model volume(machine, {.level = level,
                                      .drives = first_drives(4),
                                      .strip_blocks = 16,
                                      .blocks = 288,
                                      .offset = OFFSET,
                                      .alter = never_scan});
        volume.fill();

        for (const u64 block : {BEYOND_32_BITS - 1, BEYOND_32_BITS, BEYOND_32_BITS + 20})
            machine.disk(1).damage(block);
        volume.run({.commands = 40});
        ASSERT_TRUE(volume.disks_agree());

        volume.fill();
        host::fail_drive(2);
        volume.run({.seed = 2, .commands = 40});
        EXPECT_TRUE(volume.disks_agree(2));
    }
}

TEST(HostList, ThatSplitsAWordIsRefusedAndCostsNoDrive)
{
    const struct {
        size_t start;
        size_t cut;
    } lists[] = {{1, 1025}, {0, 1023}};

    rig machine({.traits = {}});
    host::dma_buffer memory(10 * BLOCK_BYTES);
    for (const raid_level level : {raid_level::raid0, raid_level::raid1, raid_level::raid5}) {
        volume_model volume(machine, {.level = level, .drives = first_drives(4), .strip_blocks = 16, .blocks = 192});
        volume.fill();
        host::block_queue queue(volume.unit());
        for (const auto &[start, cut] : lists) {
            const std::span<u8> pieces[] = {memory.span().subspan(start, cut - start),
                                            memory.span().subspan(1026, 8 * BLOCK_BYTES - (cut - start))};
            for (const auto way : {host::block_queue::reading, host::block_queue::writing}) {
                queue.submit(way, 0, pieces, 0);
                EXPECT_FALSE(queue.wait());
            }
        }
        ASSERT_EQ(host::find_volume(volume.unit())->state, VOL_OK);
        EXPECT_TRUE(volume.disks_agree());
    }
}

}  // namespace
}  // namespace tarvo::test
