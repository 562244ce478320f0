// The kernel: its scheduler in both modes, and how loudly it answers a module that breaks its rules.
#include <set>
#include <unistd.h>

#include "platform/kthread.h"
#include "platform/memory.h"
#include "platform/timer.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

struct plain_function : pci_function {
    plain_function() : pci_function({1, 2, 3, 4}, 0) { add_window(0, 16); }
    u32 read(unsigned, u32, unsigned) override { return 0; }
    void write(unsigned, u32, unsigned, u32) override {}
};

// A kernel on a machine with one PCI function that does nothing.
struct bare_kernel {
    explicit bare_kernel(scheduler_mode mode = scheduler_mode::simulated, u64 seed = 0) : time(mode, seed)
    {
        set_log_sink([](int, std::string_view) {});
        machine_memory_power_on();
        pci_plug(function, 0, 0);
        kernel_start();
    }
    ~bare_kernel()
    {
        kernel_stop();
        pci_unplug_all();
        set_log_sink(nullptr);
        EXPECT_EQ(take_kernel_faults(), std::vector<std::string>{});
    }

    scheduler time;
    plain_function function;
};

pci_dev *the_device()
{
    return pci_get_subsys(1, 2, 3, 4);
}

int ignore_interrupt(int, void *)
{
    return IRQ_NONE;
}

// Four threads pass tokens round a ring and note, under a spinlock, who came when.
std::string pass_tokens(scheduler_mode mode, u64 seed)
{
    constexpr int THREADS = 4, ROUNDS = 200;
    bare_kernel kernel(mode, seed);
    completion turn[THREADS];
    spinlock_t lock{};
    std::string order;

    std::vector<thread> threads;
    for (int i = 0; i < THREADS; i++) {
        threads.emplace_back("passer", [&, i] {
            for (int round = 0; round < ROUNDS; round++) {
                complete(&turn[(i + 1) % THREADS]);
                wait_for_completion(&turn[i]);
                spinlock_guard guard(lock);
                const std::string before = order;
                clock_ns();
                order = before + char('a' + i);
            }
        });
    }
    threads.clear();
    EXPECT_EQ(order.size(), size_t{THREADS * ROUNDS});
    return order;
}

TEST(Kernel, NoWakeUpIsLostAndASeedRepeatsItsRun)
{
    pass_tokens(scheduler_mode::real, 0);
    std::set<std::string> orders;
    for (u64 seed = 1; seed <= 8; seed++) {
        const std::string order = pass_tokens(scheduler_mode::simulated, seed);
        EXPECT_EQ(pass_tokens(scheduler_mode::simulated, seed), order);
        orders.insert(order);
    }
    EXPECT_EQ(orders.size(), 8u);
}

// Each waits in the midst of handling an exception, while the others throw theirs.
TEST(Kernel, AnExceptionStaysWithItsContext)
{
    for (const scheduler_mode mode : {scheduler_mode::simulated, scheduler_mode::real}) {
        bare_kernel kernel(mode);
        std::atomic<int> mixed_up = 0;
        const auto handle = [&](int mine) {
            try {
                throw mine;
            } catch (int) {
                msleep(1 + mine % 3);
                try {
                    throw;
                } catch (int caught) {
                    mixed_up += caught != mine;
                }
            }
        };

        std::vector<thread> threads;
        for (int i = 0; i < 8; i++) {
            threads.emplace_back(
                "thrower",
                [&, i] {
                    mixed_up += std::current_exception() != nullptr;
                    for (int round = 0; round < 20; round++)
                        handle(100 * i + round);
                },
                i % 2 ? thread::kernel : thread::program);
        }
        threads.clear();
        EXPECT_EQ(mixed_up, 0);
    }
}

// First the main context waits for the system, which it never announces, and then another one of the program.
TEST(Kernel, WhoeverWaitsForTheSystemHoldsUpNobody)
{
    bare_kernel kernel(scheduler_mode::real);
    static int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const auto take_byte = [] {
        char byte;
        EXPECT_EQ(read(ends[0], &byte, 1), 1);
    };
    const auto send_byte = [](void *) { EXPECT_EQ(write(ends[1], "", 1), 1); };

    timer_list timer;
    init_timer(&timer, send_byte, nullptr);
    __mod_timer(&timer, jiffies() + 2);
    take_byte();

    const thread reader("reader", take_byte);
    msleep(20);
    EXPECT_FALSE(reader.finished());
    send_byte(nullptr);
    EXPECT_TRUE(eventually([&] { return reader.finished(); }, 60));
    close(ends[0]);
    close(ends[1]);
}

TEST(Kernel, TimersFireInOrderAndADeletedOneDoesNot)
{
    bare_kernel kernel;
    static std::vector<u64> fired;
    timer_list timers[3];
    const u64 start = jiffies();
    for (int i = 0; i < 3; i++) {
        init_timer(
            &timers[i], [](void *) { fired.push_back(jiffies()); }, nullptr);
        __mod_timer(&timers[i], start + 2800 - 100 * i);
    }
    EXPECT_TRUE(del_timer_sync(&timers[1]));

    completion never;
    EXPECT_FALSE(wait_for_completion_timeout(&never, 3000));
    EXPECT_EQ(jiffies(), start + 3000);
    EXPECT_EQ(std::exchange(fired, {}), (std::vector<u64>{start + 2600, start + 2800}));
}

TEST(KernelDeathTest, ADeadlockSaysWhoWaitsForWhat)
{
    const auto deadlock = [] {
        bare_kernel kernel;
        spinlock_t lock{};
        spinlock_guard held(lock);
        thread victim("victim", [&] { spinlock_guard second(lock); });
    };
    EXPECT_DEATH(deadlock(), "victim waits for a spinlock.*nobody can ever run again");
}

TEST(Kernel, ACrashEndsThreadsWhereverTheyAreStuck)
{
    for (const scheduler_mode mode : {scheduler_mode::simulated, scheduler_mode::real}) {
        bare_kernel kernel(mode);
        spinlock_t lock{};
        completion never, locked;
        const auto witness = std::make_shared<int>();

        thread spinner("spinner", [&] {
            spin_lock(&lock);
            complete(&locked);
            for (;;)
                udelay(1000);
        });
        wait_for_completion(&locked);
        thread contender("contender", [&] { spin_lock(&lock); });
        thread sleeper("sleeper", [&] {
            const auto held = witness;
            wait_for_completion(&never);
        });
        msleep(20);

        kernel_crash();
        EXPECT_TRUE(spinner.finished() && contender.finished() && sleeper.finished());
        EXPECT_EQ(witness.use_count(), 1);
        kernel_start();
    }
}

TEST(Kernel, AModuleThatBreaksARuleIsReported)
{
    static spinlock_t lock;
    static timer_list timer;
    static const struct {
        const char *report;
        void (*misdeed)();
    } cases[] = {
        {"left behind an allocation of 40 bytes", [] { vmklnx_kmalloc(40); }},
        {"left behind a mapping", [] { ioremap(the_device()->resource[0].start, 16); }},
        {"left behind interrupt", [] { request_irq(the_device()->irq, ignore_interrupt, 0, "bad", nullptr); }},
        {"left behind the regions", [] { pci_request_regions(the_device(), "bad"); }},
        {"DMA mappings", [] { dma_map_single(the_device(), vmklnx_kmalloc(8), 8, DMA_TO_DEVICE); }},
        {"left behind the thread bad",
         [] { wake_up_process(vmklnx_kthread_create([](void *) { return msleep(60000), 0; }, nullptr, "bad")); }},
        {"left behind a timer",
         [] {
             init_timer(
                 &timer, [](void *) {}, nullptr);
             __mod_timer(&timer, jiffies() + 1000);
         }},
        {"with a spinlock held",
         [] {
             spinlock_guard guard(lock);
             msleep(1);
         }},
        {"in interrupt context",
         [] {
             init_timer(
                 &timer, [](void *) { msleep(1); }, nullptr);
             __mod_timer(&timer, 0);
             msleep(100);
         }},
        {"releases a spinlock that it does not hold",
         [] {
             spinlock_guard guard(lock);
             thread("other", [] { spin_unlock(&lock); });
         }},
        {"is freed, but is not requested",
         [] {
             request_irq(the_device()->irq, ignore_interrupt, 0, "bad", nullptr);
             free_irq(the_device()->irq, nullptr);
             free_irq(the_device()->irq, nullptr);
         }},
        {"is no block", [] { vfree(&lock); }},
        {"in no mapped window", [] { readl(reinterpret_cast<void *>(the_device()->resource[0].start)); }},
    };

    for (const auto &it : cases) {
        bare_kernel kernel;
        const module_descriptor module{.name = "bad", .init = [] { return 0; }, .exit = it.misdeed};
        ASSERT_EQ(load_module(module), "");
        static_cast<void>(unload_module());

        const std::vector<std::string> faults = take_kernel_faults();
        ASSERT_EQ(faults.size(), 1u) << it.report;
        EXPECT_NE(faults[0].find(it.report), std::string::npos) << faults[0];
        EXPECT_NE(faults[0].find(".cpp:"), std::string::npos) << "no backtrace in " << faults[0];
    }
}

TEST(Kernel, ADeviceReachesMemoryOnlyWhileItIsMapped)
{
    bare_kernel kernel;
    pci_set_master(the_device());
    void *buffer = __vmalloc(2 * PAGE_SIZE);
    const dma_addr_t address = dma_map_single(the_device(), buffer, PAGE_SIZE, DMA_FROM_DEVICE);

    EXPECT_EQ(kernel.function.dma_target(address, PAGE_SIZE), buffer);
    EXPECT_EQ(kernel.function.dma_target(address, PAGE_SIZE + 1), nullptr);
    dma_unmap_single(the_device(), address, PAGE_SIZE, DMA_FROM_DEVICE);
    EXPECT_EQ(kernel.function.dma_target(address, 1), nullptr);
    EXPECT_EQ(take_kernel_faults().size(), 2u);
    vfree(buffer);
}

TEST(Kernel, AViewShowsScatteredPagesAsOneRange)
{
    bare_kernel kernel;
    auto *memory = static_cast<u8 *>(__vmalloc(3 * PAGE_SIZE));
    const u64 pages[] = {vmk_VA2MA(memory + 2 * PAGE_SIZE), vmk_VA2MA(memory)};
    auto *view = static_cast<u8 *>(vmap(pages, 2));
    memcpy(view + PAGE_SIZE - 1, "ab", 2);

    EXPECT_EQ(memory[3 * PAGE_SIZE - 1], 'a');
    EXPECT_EQ(memory[0], 'b');
    vunmap(view);
    vfree(memory);
}

#if defined(__SANITIZE_ADDRESS__)
TEST(KernelDeathTest, TheAddressSanitizerSeesIntoMachineMemory)
{
    const auto touch = [](int offset, bool freed) {
        bare_kernel kernel;
        auto *block = static_cast<volatile u8 *>(vmklnx_kmalloc(20));
        if (freed)
            vmklnx_kfree(const_cast<u8 *>(block));
        block[offset] = 1;
    };
    EXPECT_DEATH(touch(20, false), "use-after-poison");
    EXPECT_DEATH(touch(-1, false), "use-after-poison");
    EXPECT_DEATH(touch(0, true), "use-after-poison");
}
#endif

}  // namespace
}  // namespace tarvo::test
