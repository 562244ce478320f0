// The cache module's memory fails.
#include "tests/support/backed_volume.h"

namespace tarvo::test {
namespace {

constexpr u32 LINE_BYTES = 16 * KiB;
constexpr unsigned ERRORS_OF_A_BAD_LINE = 200;

// Posts one block, and finds it in the module.
u32 offset_of_posted_block(backed_volume &v, u64 block)
{
    bytes data(BLOCK_BYTES);
    EXPECT_TRUE(v.write(block));
    EXPECT_TRUE(ok(host::read_blocks(0, block, data)));

    const std::span<u8> memory = v.module().memory();
    for (u32 offset = block * BLOCK_BYTES % LINE_BYTES; offset < memory.size(); offset += LINE_BYTES) {
        if (memcmp(&memory[offset], data.data(), data.size()) == 0)
            return offset;
    }
    throw std::runtime_error("the block is not in the module");
}

TEST(ModuleMemory, AStuckBitFailsTheTestAndKeepsWriteBackOffUntilTheMemoryPassesAgain)
{
    backed_volume v;
    for (unsigned bit = 0; bit < 8; bit++)
        v.module().stick_bit(5 * MiB + 77, bit, bit % 2);
    v.boot();
    EXPECT_TRUE(v.logged("LFSR Check Failed at Block 0"));
    EXPECT_TRUE(cache_is_off(18));
    EXPECT_TRUE(host::status_of(host::sense_cache()).has(CACHE_STATUS_MEMORY_ERROR));
    EXPECT_FALSE(v.write_is_posted());
    host::set_cache(LAZY_FLUSHING);
    EXPECT_TRUE(cache_is_off(18));

    v.module().heal_memory();
    v.reload();
    EXPECT_TRUE(cache_is_off(18));
    host::set_cache(LAZY_FLUSHING);
    EXPECT_TRUE(v.write_is_posted());
    v.boot();
    EXPECT_TRUE(v.reads_back());
}

TEST(ModuleMemory, CorrectedErrorsAreLoggedAndTheTenthBadLineTurnsWriteBackOff)
{
    backed_volume v({}, RAID1);
    for (unsigned bad_lines = 1; bad_lines <= 10; bad_lines++) {
        ASSERT_TRUE(host::is_on(host::sense_cache())) << bad_lines;
        const u64 block = bad_lines * 64;
        const u32 offset = offset_of_posted_block(v, block);
        v.module().weaken(offset);
        for (unsigned reads = 0; reads < ERRORS_OF_A_BAD_LINE; reads++)
            ASSERT_TRUE(v.reads_back(block));

        const cache_status_reply cache = host::sense_cache();
        EXPECT_GE(cache.read_errors, bad_lines * ERRORS_OF_A_BAD_LINE);
        EXPECT_EQ(std::ranges::count_if(cache.error_log,
                                        [=](auto &entry) { return entry.length == 1 && entry.address == offset / 8; }),
                  11);

        // The bad line goes out of use once it is clean, when the next line is handed out.
        host::flush_cache();
        EXPECT_TRUE(v.write(block + 32));
        if (bad_lines < 10) {
            EXPECT_NE(offset_of_posted_block(v, block), offset);
        }
    }
    EXPECT_TRUE(eventually([&] { return v.blocks_not_on_disks() == 0; }, 2));
    EXPECT_TRUE(cache_is_off(20));
    EXPECT_TRUE(host::status_of(host::sense_cache()).has_all(CACHE_STATUS_MEMORY_ERROR | CACHE_STATUS_LINES_REMOVED));
    EXPECT_EQ(v.cache_events().size(), 1u);
    EXPECT_FALSE(v.write_is_posted());

    const u16 errors = host::sense_cache().read_errors;
    v.module().heal_memory();
    v.reload();
    EXPECT_TRUE(cache_is_off(20));
    EXPECT_EQ(host::sense_cache().read_errors, errors);
    host::set_cache(LAZY_FLUSHING);
    EXPECT_EQ(host::sense_cache().read_errors, 0);
    EXPECT_TRUE(v.write_is_posted());
    EXPECT_TRUE(v.reads_back());
}

enum class first_reader { host, flush, disk_adapter, next_start };

TEST(ModuleMemory, AnUncorrectableErrorGivesNeitherTheHostNorADiskWrongData)
{
    constexpr u64 BLOCK = 5;
    for (const layout &shape : {RAID1, RAID5}) {
        for (const first_reader reader :
             {first_reader::host, first_reader::flush, first_reader::disk_adapter, first_reader::next_start}) {
            SCOPED_TRACE(shape.name + std::to_string(int(reader)));
            backed_volume v({}, shape);
            const u32 offset = offset_of_posted_block(v, BLOCK) + BLOCK_BYTES - 1;
            bytes good(BLOCK_BYTES), seen(BLOCK_BYTES);
            ASSERT_TRUE(ok(host::read_blocks(0, BLOCK, good)));
            const bytes old = v.disk(0).peek(BLOCK);

            std::atomic<bool> destroyed{false}, answered{false};
            const auto destroy = [&] {
                if (!destroyed.exchange(true))
                    v.module().destroy(offset);
            };
            if (reader == first_reader::disk_adapter) {
                for (unsigned disk = 0; disk < shape.drives; disk++)
                    v.on_data_command(v.disk(disk), [&](auto &, unsigned) { return destroy(), machine::fault{}; });
            } else {
                destroy();
            }

            v.expect_lockup();
            v.run_until_power_cut([&] {
                const thread host("host", [&] {
                    if (reader == first_reader::host)
                        answered = !!host::read_blocks(0, BLOCK, seen);
                    else if (reader != first_reader::next_start)
                        std::ignore = host::bmic_write(BMIC_FLUSH_CACHE, bytes(32));
                });
                sleep_ns(2 * NS_PER_SECOND);
                v.cut_power();
            });
            EXPECT_FALSE(answered);
            const bytes on_disk = v.disk(0).peek(BLOCK);

            // A parity write may have copied the line before it was damaged, and then the disks have it after all.
            EXPECT_TRUE(on_disk == old ||
                        (on_disk == good && shape.has_parity() && reader == first_reader::disk_adapter));
            v.restart();
            if (on_disk == old) {
                EXPECT_TRUE(cache_is_off(17));
                EXPECT_TRUE(host::status_of(host::sense_cache()).has(CACHE_STATUS_DATA_LOST_BY_ERROR));
            }
            EXPECT_TRUE(volume_holds(0, BLOCK, on_disk));
            EXPECT_EQ(v.info().state, VOL_OK);
            for (unsigned disk = 0; disk < shape.drives; disk++)
                v.disk(disk).on_command(nullptr);
        }
    }
}

}  // namespace
}  // namespace tarvo::test
