// The RTOS's waits, timers and heap, and the console's output, where their rules are easy to get wrong.
#include "firmware/entry_points.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/ob_ring.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/wait.h"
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
        EXPECT_EQ(OS_event_flags_get(32, OS_WAIT_FOREVER), OS_TIMED_OUT);
        EXPECT_EQ(jiffies() - start, 50u);
    });
}

TEST(Rtos, AWaitLooksEveryTickUntilItsLimitAndSleepsWithoutTheGlobalLock)
{
    in_own_process([] {
        rig machine({.disks = 0, .mode = scheduler_mode::simulated, .load = false});
        const struct {
            u32 true_after_ticks;
            bool met;
            u64 ticks_slept;
        } cases[] = {{0, true, 0}, {2, true, 2}, {5, true, 5}, {6, false, 5}};

        for (const auto &each : cases) {
            interrupts_off lock;
            const u64 start = jiffies();
            const auto done = [&] { return !OS_interrupt_status_get() && jiffies() - start >= each.true_after_ticks; };
            EXPECT_EQ(wait_until(done, 5), each.met);
            EXPECT_EQ(jiffies() - start, each.ticks_slept);
        }
    });
}

TEST(Rtos, AMutexOrASemaphoreThatIsTakenKeepsOthersWaiting)
{
    in_own_process([] {
        rig machine({.disks = 0, .mode = scheduler_mode::simulated, .load = false});
        OS_Mutex *mutex;
        ASSERT_EQ(OS_mutex_create(&mutex, "test"), OS_SUCCESS);
        EXPECT_EQ(OS_mutex_get(mutex, OS_NO_WAIT), OS_SUCCESS);
        EXPECT_EQ(OS_mutex_get(mutex, OS_NO_WAIT), OS_ERROR);
        const u64 start = jiffies();
        EXPECT_EQ(OS_mutex_get(mutex, 3), OS_TIMED_OUT);
        EXPECT_EQ(jiffies() - start, 3u);
        (void)OS_mutex_delete(mutex);

        OS_Semaphore *two;
        ASSERT_EQ(OS_semaphore_create(&two, "test", 2), OS_SUCCESS);
        for (int expected : {OS_SUCCESS, OS_SUCCESS, OS_ERROR})
            EXPECT_EQ(OS_semaphore_get(two, OS_NO_WAIT), expected);
        thread giver("giver", [&] {
            OS_sleep(7);
            (void)OS_semaphore_put(two);
        });
        EXPECT_EQ(OS_semaphore_get(two, OS_SEMAPHORE_WAIT), OS_SUCCESS);
        EXPECT_EQ(jiffies() - start, 10u);
        giver.join();
        (void)OS_semaphore_delete(two);
    });
}

TEST(Rtos, AMisusedLockIsAKernelFaultAndTheFirmwareGoesOn)
{
    static OS_SpinLock stripes = {{.rank = RANK_STRIPES}}, pool = {{.rank = RANK_POOLS}}, twin = pool, unranked;
    static constexpr auto nest = [](OS_SpinLock &first, OS_SpinLock &second) {
        spin_guard outer(first);
        spin_guard inner(second);
    };
    static const std::pair<const char *, void (*)()> misuses[] = {
        {"rank 2 is taken twice", [] { nest(stripes, stripes); }},
        {"of rank 2 while it holds one of rank 4", [] { nest(pool, stripes); }},
        {"of rank 4 while it holds one of rank 4", [] { nest(pool, twin); }},
        {"has no rank", [] { spin_guard guard(unranked); }},
        {"does not hold", [] { OS_ReleaseSpinLock(&stripes); }},
        {"does not hold", OS_int_global_enable},
        {"global lock is taken twice",
         [] {
             interrupts_off lock;
             OS_int_global_disable();
         }},
        {"of rank 1 while it holds one of rank 2",
         [] {
             spin_guard guard(stripes);
             interrupts_off lock;
         }},
    };

    in_own_process([] {
        rig machine({.disks = 0, .mode = scheduler_mode::simulated, .load = false});
        for (const auto &[report, misuse] : misuses) {
            misuse();
            const std::vector<std::string> faults = take_kernel_faults();
            ASSERT_FALSE(faults.empty()) << report;
            EXPECT_NE(faults[0].find(report), std::string::npos) << faults[0];
        }

        // Nothing is left held, and the right order is no fault.
        interrupts_off lock;
        nest(stripes, pool);
        {
            one_hold kept;
            interrupts_off inner;
        }
        EXPECT_FALSE(machine.logged("DEBUG ASSERT"));
        machine.allow_debug_assertions();
        {
            one_hold broken;
            interrupts_on gap;
        }
        EXPECT_TRUE(machine.logged("DEBUG ASSERT"));
    });
}

TEST(Rtos, ATimerFiresOnceAfterWholeTicksAndKeepsItsFirstExpiry)
{
    in_own_process([] {
        rig machine({.disks = 0, .mode = scheduler_mode::simulated});
        std::vector<u64> firings;
        OS_Timer timer;
        OS_timer_create(
            &timer, "test", [](void *list) { static_cast<std::vector<u64> *>(list)->push_back(jiffies()); }, &firings);

        for (const auto &[delay_us, ticks] : {std::pair{1000, 1}, {10999, 1}, {11000, 2}}) {
            firings.clear();
            OS_sleep(1);
            const u64 start = jiffies();
            (void)OS_RequestTimerCall(&timer, delay_us);
            (void)OS_RequestTimerCall(&timer, 50000);
            OS_sleep(10);
            EXPECT_EQ(firings, std::vector{start + ticks}) << delay_us;
        }

        // Only this timer stops: the clock goes on.
        firings.clear();
        (void)OS_RequestTimerCall(&timer, 20000);
        OS_timer_deactivate(&timer);
        const u32 before = OS_time_get();
        OS_sleep(10);
        EXPECT_TRUE(firings.empty());
        EXPECT_GE(OS_time_get() - before, 9u);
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
        EXPECT_EQ(OS_byte_allocate(&extra, 100), OS_ERROR);
        EXPECT_EQ(OS_byte_allocate(&extra, 40000), 0) << "a large block takes no chunk";

        OS_byte_free(blocks[700]);
        ASSERT_EQ(OS_byte_allocate(&extra, 32000), 0);
        EXPECT_EQ(extra, blocks[700]);
        machine.unload();
    });
}

std::string unread_console_text()
{
    std::string text;
    char piece[64];
    while (const u32 length = sob_consume_message(0, piece, sizeof(piece)))
        text.append(piece, length);
    return text;
}

TEST(ConsoleOutput, StampsEachLineOnceAndMutesOnlyTheKernelLog)
{
    in_own_process([] {
        rig machine({.disks = 0, .load = false});
        UART_Print(0, "early\n");
        set_rtc(20, 24, 2, 29, 23, 59, 58);
        UART_Print(0, "one ");
        UART_Print(0, "line\n");
        UART_Print(1, "\n\nquiet\n");
        UART_mute();
        sob_warning("muted\n");
        UART_unmute();

        const std::string stamp = "[2024-02-29 23:59:58] ";
        EXPECT_EQ(unread_console_text(),
                  "early\r\n" + stamp + "one line\r\n\r\n\r\n" + stamp + "quiet\r\n" + stamp + "WARNING: muted\r\n");
        EXPECT_TRUE(machine.logged(stamp + "one line"));
        EXPECT_FALSE(machine.logged("quiet"));
        EXPECT_FALSE(machine.logged("muted"));

        UART_Print(0, "%300s", "cut");
        EXPECT_EQ(unread_console_text().size(), 255u);
        for (int i = 0; i < 300; i++)
            sob_warning("again\n");
        EXPECT_EQ(get_sob_message_counters().warnings, 255);
    });
}

TEST(ConsoleRing, CutsNewTextRatherThanOverrunItsReaderAndJoinsALineThatWraps)
{
    char storage[16];
    ob_reader reader{.crlf = true};
    ob_ring ring{.valid = true,
                 .enabled = true,
                 .overwrite = true,
                 .size = sizeof(storage),
                 .reader_count = 1,
                 .buffer = storage,
                 .readers = &reader};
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
