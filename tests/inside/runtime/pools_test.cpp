// The request pools, SHRAM and XRRAM when they run empty.
#include <map>
#include <random>

#include "firmware/commands/parse/parse_task.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/mem_pool.h"
#include "firmware/runtime/resource/shram.h"
#include "firmware/runtime/resource/xrram.h"
#include "host/management.h"
#include "tests/inside/in_task.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

struct pool {
    const char *name;
    u32 (*available)();
    void *(*take)();  // waits when there is nothing
    void (*give)(void *);
    shared<u32> *stalls;
};

constexpr u32 XRRAM_PIECE = 64;
constexpr u32 SHRAM_PIECE = 64 * KiB;

const pool logicals = {
    "logical", [] { return IoPathVars.free_logicals.get(); }, []() -> void * { return alloc_logical_request(); },
    [](void *it) { free_logical_request(static_cast<logical_request *>(it)); }, &alloc_logical_stall_count_2};
const pool physicals = {"physical", physical_requests_available, []() -> void * { return alloc_physical_request(); },
                        [](void *it) { free_physical_request(static_cast<preq_struct *>(it)); },
                        &alloc_physical_stall_count};
const pool xrram = {"XRRAM", [] { return XRRAM_Largest() / XRRAM_PIECE; },
                    []() -> void * {
                        xrram_desc *descriptor;
                        XRRAM_Alloc(XRRAM_PIECE, &descriptor);
                        return descriptor;
                    },
                    [](void *it) { XRRAM_Free(static_cast<xrram_desc *>(it)); }, &alloc_xrram_stall_count};
const pool shram = {"SHRAM", [] { return SHRAM_Avail() / SHRAM_PIECE; }, [] { return SHRAM_Alloc(SHRAM_PIECE - 8); },
                    SHRAM_Free};

// Keeps all of a pool but `left` pieces.
class hoard {
public:
    hoard(const pool &from, u32 left) : pool_(from)
    {
        for (u32 count = from.available(); count > left; count--)
            pieces_.push_back(from.take());
    }
    ~hoard()
    {
        while (!pieces_.empty())
            give_one();
    }

    void give_one()
    {
        pool_.give(pieces_.back());
        pieces_.pop_back();
    }

private:
    const pool &pool_;
    std::vector<void *> pieces_;
};

TEST(Pools, TasksWaitUntilSomethingIsFreedAndAreServedOldestFirst)
{
    for (const u64 seed : seeds(3)) {
        in_own_process([seed] {
            rig r({.disks = 0, .seed = seed});
            msleep(FIRST_CHORES_MS);
            for (const pool *from : {&logicals, &physicals, &xrram, &shram}) {
                SCOPED_TRACE(from->name);
                std::atomic<void *> got[2] = {};
                complete_task_errand older([&] { got[0] = from->take(); });
                hoard rest(*from, 0);

                older.start();
                msleep(100);
                run_in_background_task([&] { got[1] = from->take(); });
                msleep(100);
                EXPECT_TRUE(!got[0] && !got[1]);

                rest.give_one();
                msleep(100);
                ASSERT_TRUE(got[0] && !got[1]);

                rest.give_one();
                ASSERT_TRUE(eventually([&] { return got[0] && got[1]; }, 1));
                from->give(got[0]);
                from->give(got[1]);
            }
        });
    }
}

TEST(Pools, AWaiterForLittleIsNotHeldUpByAnOlderOneForMuch)
{
    in_own_process([] {
        rig r({.disks = 1});
        std::atomic<bool> got_much{false}, got_little{false};
        complete_task_errand much([&] {
            xrram_desc *descriptor;
            XRRAM_Alloc(10 * XRRAM_PIECE, &descriptor);
            XRRAM_Free(descriptor);
            got_much = true;
        });
        {
            hoard rest(xrram, 0);
            much.start();
            run_in_background_task([&] {
                xrram.give(xrram.take());
                got_little = true;
            });
            msleep(100);

            rest.give_one();
            EXPECT_TRUE(eventually([&] { return got_little.load(); }, 1));
            EXPECT_FALSE(got_much);
        }
        EXPECT_TRUE(eventually([&] { return got_much.load(); }, 1));
    });
}

TEST(Pools, OneLargeFreeServesAllTheWaitersThatItHasRoomFor)
{
    in_own_process([] {
        rig r({.disks = 0});
        msleep(FIRST_CHORES_MS);
        std::atomic<void *> got[2] = {};
        complete_task_errand older([&] { got[0] = xrram.take(); });
        xrram_desc *large;
        XRRAM_Alloc(2 * XRRAM_PIECE, &large);
        const hoard rest(xrram, 0);

        older.start();
        run_in_background_task([&] { got[1] = xrram.take(); });
        msleep(100);
        XRRAM_Free(large);
        ASSERT_TRUE(eventually([&] { return got[0] && got[1]; }, 1));
        xrram.give(got[0]);
        xrram.give(got[1]);
    });
}

// Each thread writes and reads back a stretch of its own; neighbours share the rows at their ends.
void write_and_read_back(unsigned unit, u64 seed)
{
    constexpr unsigned THREADS = 6;
    constexpr u64 STRETCH = 150;

    std::vector<thread> threads;
    for (unsigned t = 0; t < THREADS; t++) {
        threads.emplace_back("load", [=] {
            for (unsigned round = 0; round < 4; round++) {
                const bytes data = random_blocks(STRETCH - round * 37, seed * 100 + t * 10 + round);
                ASSERT_TRUE(ok(host::write_blocks(unit, t * STRETCH, data)));
                ASSERT_TRUE(volume_holds(unit, t * STRETCH, data));
            }
        });
    }
}

TEST(Pools, ReadsAndWritesGetThroughWithAlmostNothingLeftAndLeakNothing)
{
    // The Parse task takes no command while five logical requests or fewer are free.
    const std::pair<const pool *, u32> shortages[] = {{&logicals, 6}, {&physicals, 10}, {&xrram, 3}};

    for (const u64 seed : seeds(6)) {
        in_own_process([&] {
            rig r({.disks = 4, .data_blocks = 2048, .seed = seed});
            IoPathVars.diags_options = DIAGS_NO_SURFACE_ANALYSIS;
            const unsigned unit =
                host::create_volume({.level = host::raid_level::raid5, .drives = {0, 1, 2, 3}, .strip_blocks = 16});
            ASSERT_TRUE(ok(host::rescan()));
            ASSERT_TRUE(ok(host::write_blocks(unit, 0, bytes(960 * BLOCK_BYTES))));
            msleep(FIRST_CHORES_MS);

            for (const auto &[from, left] : shortages) {
                SCOPED_TRACE(from->name);
                const u32 before = from->available();
                const u32 stalls_before = *from->stalls;
                {
                    hoard rest(*from, left);
                    write_and_read_back(unit, seed);
                }
                // For the other two a request waits in its volume's queue, and no task does.
                EXPECT_EQ(*from->stalls != stalls_before, from == &logicals);
                EXPECT_TRUE(eventually([&] { return from->available() == before; }, 5));
            }
        });
    }
}

TEST(Pools, NoTaskWaitsForBuffersOfAWriteThatFitIntoNoGap)
{
    in_own_process([] {
        rig r({.disks = 4, .data_blocks = 2048});
        const unsigned unit = host::create_volume(
            {.level = host::raid_level::raid5, .drives = {0, 1, 2, 3}, .strip_blocks = 2 * XRRAM_PIECE});
        constexpr u64 ROW = 6 * XRRAM_PIECE;
        const bytes data = random_blocks(ROW, 1);
        for (const u64 block : {ROW, u64{0}})
            ASSERT_TRUE(ok(host::write_blocks(unit, block, data)));

        // So a whole row takes the most that it can: eight buffers of a strip.
        unit_cfg(unit)->backed_out_write_drives = 3;
        unit_cfg(unit)->surface.flags |= SURFACE_INIT_COMPLETE;

        std::vector<xrram_desc *> pieces;
        while (XRRAM_Largest() >= XRRAM_PIECE)
            XRRAM_Alloc_No_Wait(XRRAM_PIECE, &pieces.emplace_back());
        for (size_t i = 0; i < pieces.size(); i += 2)
            XRRAM_Free(std::exchange(pieces[i], nullptr));
        for (size_t i = 1; i < 4 * 7; i += 4)  // leaves gaps for seven
            XRRAM_Free(std::exchange(pieces[i], nullptr));

        std::atomic<bool> written{false};
        const thread writer("writer", [&] { written = ok(host::write_blocks(unit, ROW, data)); });
        msleep(100);
        EXPECT_FALSE(written);
        EXPECT_EQ(alloc_xrram_stall_count, 0u);
        for (xrram_desc *piece : pieces)
            if (piece)
                XRRAM_Free(piece);
        EXPECT_TRUE(eventually([&] { return written.load(); }, 1));
    });
}

TEST(Pools, AnElementPoolHandsOutEachElementOnceAtATime)
{
    in_own_process([] {
        rig r({.disks = 0});
        mem_pool *pool = mem_pool_create("test", POOL_IN_HEAP, 24, 2);
        u8 *first = static_cast<u8 *>(mem_pool_alloc(pool, false));
        EXPECT_EQ(mem_pool_alloc(pool, false), first + 24);
        EXPECT_EQ(mem_pool_alloc(pool, false), nullptr);

        mem_pool_free(pool, first);
        mem_pool_free(pool, first);
        EXPECT_TRUE(r.logged("Memory pool is corrupt"));
        EXPECT_EQ(mem_pool_alloc(pool, false), first);
        EXPECT_EQ(mem_pool_alloc(pool, false), nullptr);
        mem_pool_destroy(pool);
    });
}

TEST(Pools, AHeapNeverHandsOutAByteTwiceAndBecomesOnePieceAgain)
{
    in_own_process([] {
        constexpr u32 BYTES = 4096;
        rig r({.disks = 0});
        u8 range[BYTES];
        std::mt19937 random(1);

        // With few descriptors, blocks are handed out whole.
        for (const u32 descriptors : {8, 200}) {
            mem_heap *heap = mem_heap_init("test", range, BYTES, descriptors, 0, nullptr);
            std::multimap<u8 *, xrram_desc *> references;
            const auto drop = [&](auto reference) {
                const u32 size = reference->second->size;
                EXPECT_EQ(mem_heap_free(heap, reference->second), references.count(reference->first) == 1 ? size : 0);
                references.erase(reference);
            };

            for (int step = 0; step < 3000; step++) {
                const u32 wanted = 1 + random() % 300, users = 1 + random() % 2, largest = mem_heap_largest(heap);
                ASSERT_EQ(mem_heap_fits(heap, 1, wanted), wanted <= largest);
                xrram_desc *block = mem_heap_alloc(heap, wanted, users, false);
                ASSERT_EQ(block != nullptr, wanted <= largest);
                if (block) {
                    ASSERT_TRUE(block->size >= wanted && block->start >= range && block->end <= range + BYTES);
                    for (const auto &[start, other] : references)
                        ASSERT_FALSE(overlapping_xfer_buffer(block, other));
                    for (u32 i = 0; i < users; i++)
                        references.emplace(block->start, block);
                }
                for (u32 frees = random() % 3; frees > 0 && !references.empty(); frees--)
                    drop(std::next(references.begin(), random() % references.size()));
            }

            while (!references.empty())
                drop(references.begin());
            EXPECT_EQ(mem_heap_largest(heap), BYTES);
            mem_heap_destroy(heap);
        }
    });
}

}  // namespace
}  // namespace tarvo::test
