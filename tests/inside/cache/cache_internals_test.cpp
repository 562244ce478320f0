// What no host can arrange: the tree of dirty lines by itself, empty pools, and buffers with parts to discard.
#include <map>
#include <random>

#include "firmware/cache/lines/dirty_tree.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/entry_points.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/runtime/resource/xrram.h"
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/management_calls.h"

namespace tarvo::test {
namespace {

// The black nodes on every path down from this one, which must agree. Leaves are outside `nodes`.
unsigned black_height(const dirty_node *node, std::span<const dirty_node> nodes)
{
    if (node < nodes.data() || node >= nodes.data() + nodes.size())
        return 0;
    const unsigned height = black_height(node->child[0], nodes);
    EXPECT_EQ(height, black_height(node->child[1], nodes));
    EXPECT_FALSE(node->red && (node->child[0]->red || node->child[1]->red));
    return height + !node->red;
}

TEST(DirtyTree, StaysSortedAndBalancedThroughRandomInsertionsAndDeletions)
{
    in_own_process([] {
        constexpr u32 LINES = 200;
        std::vector<cache_line_entry> table(LINES);
        std::vector<dirty_node> nodes(LINES);
        cache.cache_table = table.data();
        dirty_trees_init(nodes.data());

        std::mt19937_64 dice;
        std::map<u64, u32> sorted;
        for (int step = 0; step < 6000 && !testing::Test::HasFailure(); step++) {
            const u32 line = dice() % LINES;
            if (table[line].dq_node) {
                RBTDeleteKey(line);
                sorted.erase(table[line].tag);
            } else {
                sorted[table[line].tag = dice() >> 8] = line;
                RBTInsertKey(line);
            }

            const u64 tag = dice() % 2 ? dice() >> 8 : table[dice() % LINES].tag;
            const auto next = sorted.upper_bound(tag);
            ASSERT_EQ(next_sorted_line(0, tag),
                      sorted.empty() ? NO_LINE : (next == sorted.end() ? sorted.begin() : next)->second);
            if (table[line].dq_node) {
                const dirty_node *top = table[line].dq_node;
                while (top->parent >= nodes.data() && top->parent < nodes.data() + LINES)
                    top = top->parent;
                black_height(top, nodes);
            }
        }
    });
}

TEST(WriteBackPools, WithHardlyAnyRequestsOrBuffersLeftAFloodAndARebuildBothEnd)
{
    for (const u64 seed : seeds(2)) {
        in_own_process([&] {
            rig r({.disks = 5, .data_blocks = 8192, .seed = seed, .server = SMALL_MODULE, .traits = {}});
            volume_model model(r, {.level = host::raid_level::raid5, .drives = {0, 1, 2, 3}, .strip_blocks = 256});
            model.fill();
            host::set_cache({.cache_cfg_flags = CACHE_CFG_NO_DIRECT_PARITY_WRITES.bits,
                             .more_cache_cfg_flags = FLUSH_DESPITE_BUSY_DRIVES.bits});

            // A step of the rebuild holds four buffers of 1 MiB while it waits for a fifth, which is sure to fit
            // between them only in 9 MiB. Of requests and buffers, whichever runs out first keeps the other from
            // running out.
            const bool short_of_requests = seed % 2;
            std::vector<xrram_desc *> buffers;
            std::vector<logical_request *> lreqs;
            std::vector<preq_struct *> preqs;
            while (XRRAM_Avail() > (9 * MiB + 256 * KiB) / BLOCK_BYTES)
                XRRAM_Alloc_No_Wait(256 * KiB / BLOCK_BYTES, &buffers.emplace_back());
            while (IoPathVars.free_logicals > 60)
                lreqs.push_back(alloc_logical_request_no_wait());
            while (physical_requests_available() > (short_of_requests ? 30 : 400))
                preqs.push_back(alloc_physical_startup());

            r.pull(1);
            ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
            for (unsigned disk = 0; disk < 4; disk++)
                r.disk(disk).answer_late(2 * NS_PER_MS);
            r.plug(1, r.disk(1));
            ASSERT_TRUE(eventually([] { return host::find_volume(0)->state != VOL_DEGRADED; }));
            model.run({.seed = seed, .commands = 150, .depth = 40, .longest = 1000, .write_percent = 80});
            ASSERT_TRUE(reaches_state(0, VOL_OK));
            host::flush_cache(true);
            EXPECT_TRUE(model.disks_agree());

            std::ranges::for_each(buffers, XRRAM_Free);
            std::ranges::for_each(lreqs, free_logical_request);
            std::ranges::for_each(preqs, free_physical_request);
        });
    }
}

// Every second piece of each read.
void discard_and_submit(CommandList_struct *list)
{
    for (u32 i = 0; list->Cdb[0] == SCSI_READ_10 && i < list->SgInList; i += 2)
        list->SgList[i].address = BIT_BUCKET_ADDRESS;
    CISS_NewCommand(list);
}

TEST(ReadCacheBuffers, DiscardedPartsAndOddPiecesGetTheSameFromTheDisksAFillAndAHit)
{
    in_own_process([] {
        constexpr u64 BLOCKS = 37;
        constexpr size_t CUTS[] = {0, 6, 700, 16390, 16400, 17000, BLOCKS * BLOCK_BYTES};
        rig r({.disks = 2, .data_blocks = 1024});
        const filled_volume volume({.drives = {0, 1}, .blocks = 2048});
        host::set_cache();

        const disk_traffic traffic(r, 2);
        const host::dma_buffer memory(BLOCKS * BLOCK_BYTES);
        host::block_queue queue(volume.unit);
        const auto submit = std::exchange(raidstack.new_command, discard_and_submit);
        for (u64 block = 0; block < 40 * BLOCKS; block += BLOCKS) {
            std::ranges::fill(memory.span(), 0xEE);
            const auto data = blocks_of(volume.data, block, BLOCKS);
            bytes expected(data.begin(), data.end());
            std::vector<std::span<u8>> pieces;
            for (size_t i = 0; i + 1 < std::size(CUTS); i++) {
                pieces.push_back(memory.span().subspan(CUTS[i], CUTS[i + 1] - CUTS[i]));
                if (i % 2 == 0)
                    std::fill(&expected[CUTS[i]], &expected[CUTS[i + 1]], 0xEE);
            }
            queue.submit(queue.reading, block, pieces, 0);
            ASSERT_TRUE(ok(queue.wait()));
            ASSERT_TRUE(same_blocks(memory.span(), expected)) << "the read of block " << block;
        }
        raidstack.new_command = submit;
        EXPECT_LT(traffic.reads.commands, 50u);
    });
}

}  // namespace
}  // namespace tarvo::test
