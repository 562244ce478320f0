// The RTOS's waits and heap, and the console ring, where their rules are easy to get wrong.
#include "firmware/resource/ob_ring.h"
#include "firmware/rtos_lin/rtos.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

TEST(Rtos, EventsCountAndWaitTenTicksForEachUnit)
{
    in_own_process([] {
        rig machine({.disks = 0, .mode = scheduler_mode::simulated, .load = false});
        OS_event_flags_set(EVENT_FLUSH);
        OS_event_flags_set(EVENT_FLUSH);

        const u64 start = jiffies();
        EXPECT_EQ(OS_event_flags_get(EVENT_FLUSH, 5), OS_SUCCESS);
        EXPECT_EQ(OS_event_flags_get(EVENT_FLUSH, 5), OS_SUCCESS);
        EXPECT_EQ(OS_event_flags_get(EVENT_FLUSH, 5), OS_TIMED_OUT);
        EXPECT_EQ(OS_event_flags_get(32), OS_TIMED_OUT);
        EXPECT_EQ(jiffies() - start, 50u);
    });
}

TEST(Rtos, TheHeapRefusesTheChunkItDoesNotHaveAndTheUnloadFreesTheRest)
{
    in_own_process([] {
        rig machine({.disks = 0, .load = false});
        const module_descriptor module{.name = "heap", .init = [] { return 0; }, .exit = free_os_resources};
        ASSERT_EQ(load_module(module), "");

        std::vector<void *> blocks(1200);
        void *extra;
        for (void *&block : blocks)
            ASSERT_EQ(OS_byte_allocate(&block, 100), 0);
        EXPECT_EQ(OS_byte_allocate(&extra, 100), 1);
        EXPECT_EQ(OS_byte_allocate(&extra, 40000), 0) << "a large block takes no chunk";

        OS_byte_free(blocks[700]);
        ASSERT_EQ(OS_byte_allocate(&extra, 32000), 0);
        EXPECT_EQ(extra, blocks[700]);
        machine.unload();
    });
}

TEST(ConsoleRing, CutsNewTextRatherThanOverrunItsReaderAndJoinsALineThatWraps)
{
    char storage[16];
    ob_reader reader{.crlf = true};
    ob_ring ring{.valid = true, .enabled = true, .overwrite = true, .size = sizeof(storage), .reader_count = 1, .buffer = storage, .readers = &reader};
    const auto next = [&](u32 room) {
        std::string text(room, '\0');
        text.resize(ob_consume_message(&ring, 0, text.data(), room));
        return text;
    };

    ob_put_data(&ring, 12, "eleven char\n");
    ob_put_data(&ring, 6, "abcdef");
    EXPECT_EQ(next(10), "eleven cha");
    EXPECT_EQ(next(2), "r") << "the line end waits until both its bytes fit";
    EXPECT_EQ(next(10), "\r\n");

    ob_put_data(&ring, 7, "XYZ\nend");
    EXPECT_EQ(next(20), "abcdXYZ\r\n");
    EXPECT_EQ(next(20), "end");
    EXPECT_EQ(next(20), "");
}

}  // namespace
}  // namespace tarvo::test
