// The module's life: probes, what a failed one gives back, the final flush, and the order of the unload.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "tests/support/driver_calls.h"

namespace tarvo::test {
namespace {

using machine::board;

TEST(ModuleLife, ClaimsTheFunctionsStartsTheFirmwareAndTakesItAllDownInOrder)
{
    rig r({.disks = 1});
    EXPECT_TRUE(logged_in_order(r, {"Initialized ahci 4 port", "Initialized ahci 6 port", "board_id = 0x3381f1a7",
                                    "Adapter[0]: SSID=0x9cf1a8", "Adapter[1]: SSID=0x9df1a8", "Start Up Complete",
                                    "Created character device tarvo0", "Controller found", "raidstack version:"}));
    EXPECT_EQ(scsi_hosts().at(0)->max_sectors, 2016u);

    r.clear_log();
    const u64 start = clock_ns();
    r.unload();
    EXPECT_LT(clock_ns() - start, 10 * NS_PER_SECOND) << "somebody has waited for a time-out";
    EXPECT_TRUE(logged_in_order(r, {"flushing cache", "spa=0x04, df=0x01", "stop_all_threads",
                                    "Controller cache flushed", "Freeing dynamic memory", "Shutting down 0x3381f1a7"}));
    EXPECT_TRUE(scsi_hosts().empty() && character_devices().empty());
}

TEST(ModuleLife, ServesAVolumeOnEveryBoardWithEveryKindOfInterrupt)
{
    const struct {
        machine::server_options server;
        const char *refused_call;
        const char *expected;
    } cases[] = {
        {{.msix = true}, "", "tarvo: using MSIX"},
        {{.msix = true}, "pci_enable_msix: one vector left", "tarvo: using MSIX"},
        {{.msix = true}, "pci_enable_msix", "tarvo: Using MSI"},
        {{.kind = board::eight_port}, "pci_enable_msi", "tarvo3 using IOAPIC"},
        {{.kind = board::lone_ahci6}, "", "Created character device tarvo2"},
        {{.kind = board::lone_ahci6, .msi = false}, "", "tarvo2 using IOAPIC"},
    };
    for (const auto &it : cases) {
        SCOPED_TRACE(it.expected);
        rig r({.disks = 2, .server = it.server, .load = false});
        set_failure_hook([&](std::string_view call) { return call == it.refused_call; });
        r.load();
        EXPECT_TRUE(r.logged(it.expected));

        const unsigned unit = visible_volume({.drives = {0, 1}});
        const bytes data = random_blocks(3000, 1);
        EXPECT_TRUE(ok(host::write_blocks(unit, 7, data)));
        EXPECT_GE(scsi_poll(*scsi_hosts().at(0)), 0);
        EXPECT_TRUE(volume_holds(unit, 7, data));
    }
}

TEST(ModuleLife, ClaimsNothingWithoutAnEfiBoot)
{
    rig r({.disks = 1, .server = {.firmware = {.efi = false}}});
    EXPECT_TRUE(r.logged("EFI is not enabled"));
    EXPECT_TRUE(scsi_hosts().empty());
}

// A PCI function that has a window and nothing behind it.
struct idle_function : pci_function {
    explicit idle_function(pci_device_id id) : pci_function(id, 0) { add_window(5, 4096); }
    u32 read(unsigned, u32, unsigned) override { return 0; }
    void write(unsigned, u32, unsigned, u32) override {}
};

TEST(ModuleLife, FunctionsThatItCannotUseAreRefusedAndLeaveTheRunningFirmwareAlone)
{
    idle_function cache_module({0xF1A8, 0x005F, 0xF1A8, 0x005F}), four_ports({0x8086, 0x8D66, 0xF1A8, 0x009D}),
        six_ports({0x8086, 0x8D06, 0xF1A8, 0x009C}), eight_ports({0x8086, 0xA106, 0xF1A8, 0x00C0});
    rig r({.disks = 1, .server = {.kind = board::lone_ahci6}, .load = false});
    u8 bus = 100;
    for (idle_function *function : {&cache_module, &four_ports, &six_ports, &eight_ports})
        pci_plug(*function, bus++, 0);
    r.restart();

    EXPECT_TRUE(logged_in_order(r, {"Unidentified controller board_id", "Created character device tarvo2",
                                    "Need a AHCI6 or AHCI8", "already claimed", "raidstack did not load"}));
    EXPECT_TRUE(ok(host::write_blocks(visible_volume({.drives = {0}}), 0, random_blocks(8, 1))));
}

// The rig fails the test when an unload finds anything left. The firmware's own start is left alone: it answers a
// shortage with a lock-up.
TEST(ModuleLife, AProbeThatFailsAtAnyStepGivesBackWhatItTook)
{
    const std::pair<board, const char *> boards[] = {{board::split_6_4, "====>Done with setting up"},
                                                     {board::lone_ahci6, "Initialized ahci 6 port"}};
    for (const auto &[kind, last_before_firmware] : boards) {
        rig r({.disks = 1, .server = {.kind = kind}, .load = false});
        const task_struct *prober = current_context();
        unsigned step = 0, without_host = 0;
        for (bool failed = true; failed; step++) {
            std::string failed_call;
            unsigned calls = 0;
            r.clear_log();
            set_failure_hook([&](std::string_view call) {
                if (current_context() != prober || (r.logged(last_before_firmware) && !r.logged("wait_for_vx_start")) ||
                    calls++ != step)
                    return false;
                failed_call = call;
                return true;
            });
            const std::string error = load_module_under_test({});
            failed = !failed_call.empty();
            SCOPED_TRACE("step " + std::to_string(step) + ", " + failed_call);
            calls = step + 1;

            EXPECT_EQ(error.empty(), failed_call != "pci_register_driver") << error;
            EXPECT_EQ(scsi_hosts().size(), character_devices().size());
            without_host += scsi_hosts().empty();
            if (!scsi_hosts().empty()) {
                EXPECT_TRUE(ok(host::bmic_read(BMIC_ID_CTLR, 512)));
            }
            if (module_loaded())
                r.unload();
            set_failure_hook(nullptr);
            ASSERT_EQ(take_kernel_faults(), std::vector<std::string>{});
        }
        EXPECT_GE(without_host, 10u);
    }
}

TEST(ModuleLife, TheUnloadWaitsForWritesInFlight)
{
    for (const u64 seed : seeds(3)) {
        rig r({.disks = 3, .seed = seed});
        const unsigned unit =
            visible_volume({.level = host::raid_level::raid5, .drives = {0, 1, 2}, .strip_blocks = 256});
        constexpr unsigned WRITES = 100, BLOCKS = 2;
        const bytes data = random_blocks(WRITES * BLOCKS, seed);
        const host::dma_buffer buffer(data.size());
        std::ranges::copy(data, buffer.data());

        host::block_queue queue(unit);
        // The writes share a stripe and take turns, for longer than the shutdown pauses of its own accord.
        r.disk(0).answer_late(40 * NS_PER_MS);
        for (unsigned i = 0; i < WRITES; i++)
            queue.submit(queue.writing, i * BLOCKS, buffer.span().subspan(i * BLOCKS * 512, BLOCKS * 512), i);
        thread tool("tool", [&] {
            EXPECT_TRUE(ok(host::ciss(host::volume_lun(unit), {cdb_10(SCSI_WRITE_10, 0, WRITES * BLOCKS), 0, data})));
        });
        msleep(100);
        r.unload();
        tool.join();
        for (unsigned i = 0; i < WRITES; i++)
            EXPECT_TRUE(ok(queue.wait()));

        r.disk(0).answer_late(0);
        r.restart();
        EXPECT_TRUE(volume_holds(unit, 0, data));
    }
}

TEST(ModuleLife, AnUnloadWithoutMemoryStillDrainsTheCacheAndStopsTheFirmware)
{
    rig r({.disks = 1, .mode = scheduler_mode::simulated});
    set_failure_hook([](std::string_view call) { return call.ends_with("malloc"); });
    r.unload();
    EXPECT_TRUE(logged_in_order(r, {"Controller flush failed", "cache flush succeeded", "free_os_resources: exiting"}));
}

bool reset_controller()
{
    return bool(host::ciss(host::CONTROLLER_LUN, {{CISS_BMIC_WRITE, 0, 0, 0, 0, 0, BMIC_RESET_CONTROLLER}}));
}

TEST(ModuleLife, AStopLetsAHotPlugOrARecoveryComeToItsEnd)
{
    for (const u64 seed : seeds(16)) {
        rig r({.disks = 2, .seed = seed});
        const unsigned unit = visible_volume({.level = host::raid_level::raid1, .drives = {0, 1}});
        const bytes data = random_blocks(64, seed);
        EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));

        r.disk(0).damage(host::find_volume(unit)->offset, 32);
        r.disk(1).damage(host::find_volume(unit)->offset + 32, 32);
        r.disk(0).answer_late(20 * NS_PER_MS);
        const bool resets_first = seed % 4 < 2;  // which would wait for the read
        thread reader("reader", [&] {
            if (!resets_first)
                (void)host::ciss(host::volume_lun(unit), {cdb_10(SCSI_READ_10, 0, 64), 64 * 512});
        });
        machine::disk &arriving = r.new_disk();
        arriving.answer_late(20 * NS_PER_MS);
        r.plug(2, arriving);
        msleep(random_below(seed % 2 ? 100 : 1500));
        EXPECT_TRUE(!resets_first || reset_controller());
        r.unload();

        reader.join();
        r.disk(0).answer_late(0);
        r.load();
        EXPECT_TRUE(volume_holds(unit, 0, data));
        EXPECT_EQ(host::find_volume(unit)->state, VOL_OK);
    }
}

TEST(ModuleLife, TheUnloadWaitsForADiskThatTakesMinutesToArrive)
{
    rig r({.disks = 1, .mode = scheduler_mode::simulated});
    machine::disk &arriving = r.new_disk();
    arriving.answer_late(5 * NS_PER_SECOND);
    r.plug(1, arriving);
    msleep(1000);
    const u64 start = clock_ns();
    r.unload();
    EXPECT_GT(clock_ns() - start, 100 * NS_PER_SECOND) << "it has arrived too soon to show anything";
}

TEST(ModuleLife, CallersThatRaceWithTheUnloadGetAnAnswerOrAnError)
{
    for (const u64 seed : seeds(6)) {
        rig r({.disks = 1, .seed = seed});
        const unsigned unit = visible_volume({.drives = {0}});
        const scsi_host_ref scsi_host = scsi_hosts().at(0);
        const std::function<void()> calls[] = {
            [&] {
                (void)host::scsi(unit, {cdb_10(SCSI_READ_10, 0, 8), 4096});
            },
            [&] {
                (void)host::ciss(host::volume_lun(unit), {cdb_10(SCSI_READ_10, 0, 8), 4096});
            },
            [&] { (void)host::rescan(); },
            [&] { scsi_rescan(*scsi_host), scsi_poll(*scsi_host); },
            [&] { (void)host::write_proc_file("\n\n"); },
            [&] {
                std::string text;
                (void)host::read_proc_file(text);
            },
        };
        std::atomic<bool> unloaded{false};
        std::vector<thread> callers;
        for (const auto &call : calls) {
            callers.emplace_back("caller", [&] {
                for (; !unloaded; msleep(random_below(40)))
                    call();
            });
        }

        // The firmware holds this caller's command until there is an event.
        host::reply held;
        callers.emplace_back("listener", [&] {
            do
                held = host::bmic_read(BMIC_NOTIFY_ON_EVENT, 512);
            while (held);
        });
        msleep(100 + random_below(100));
        r.unload();
        unloaded = true;
        callers.clear();
        EXPECT_FALSE(held);
    }
}

TEST(ModuleLife, ASystemShutdownFlushesAndLeavesTheHostToRefuseCommands)
{
    for (const board kind : {board::split_6_4, board::lone_ahci6}) {
        rig r({.disks = 1, .server = {.kind = kind}});
        const unsigned unit = visible_volume({.drives = {0}});
        const bytes data = random_blocks(64, 1);
        EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));

        kernel_shutdown_devices();
        EXPECT_TRUE(r.logged("Controller cache flushed"));
        EXPECT_EQ(host::scsi(unit, {cdb_10(SCSI_READ_10, 0, 1), 512}).host_byte, DID_NO_CONNECT);
        std::string text;
        EXPECT_EQ(proc_read(PROC_FILE, text), 0);
        EXPECT_EQ(proc_write(PROC_FILE, "help\n"), -ENODEV);
        EXPECT_EQ(scsi_ioctl(*scsi_devices().at(0), CISS_REVALIDATE_VOLUMES, {}, 0), -ENODEV);

        r.restart();
        EXPECT_TRUE(volume_holds(unit, 0, data));
    }
}

TEST(ModuleLife, RefusesCommandsAndUnloadsCleanlyAfterAToolHasStoppedTheController)
{
    constexpr u8 STOP_DRIVES_ONLY = 2, POWER_OFF = 6;
    const std::function<bool()> ways[] = {
        reset_controller,
        [] {
            return send_message(host::CONTROLLER_LUN, {CISS_MSG_RESET, CISS_RESET_CONTROLLER}).CommandStatus == 0;
        },
        [] {
            return bool(host::bmic_write(BMIC_FLUSH_CACHE, bytes{0, POWER_OFF}));
        },
        [] {
            return bool(host::bmic_write(BMIC_FLUSH_CACHE, bytes{0, STOP_DRIVES_ONLY}));
        },
    };
    for (const board kind : {board::split_6_4, board::lone_ahci6}) {
        rig r({.disks = 1, .server = {.kind = kind}});
        const unsigned unit = visible_volume({.drives = {0}});
        const host::command read = {cdb_10(SCSI_READ_10, 0, 1), 512};
        for (const auto &stop : ways) {
            // The reader and the tool have a command waiting behind the one that stops the controller, and must get it
            // back.
            thread reader("reader", [&] {
                while (host::scsi(unit, read))
                    msleep(1);
            });
            thread tool("tool", [&] {
                while (host::ciss(host::volume_lun(unit), read))
                    msleep(1);
            });
            thread listener("listener", [] {
                while (host::bmic_read(BMIC_NOTIFY_ON_EVENT, 512))
                    continue;
            });
            const u64 start = clock_ns();
            EXPECT_TRUE(stop());
            reader.join();
            tool.join();
            EXPECT_LT(clock_ns() - start, 20 * NS_PER_SECOND) << "it was a time-out that ended them";
            EXPECT_TRUE(eventually([&] { return listener.finished(); }, 5));

            EXPECT_EQ(host::scsi(unit, read).host_byte, DID_NO_CONNECT);
            EXPECT_EQ(host::bmic_read(BMIC_ID_CTLR, 512).call_error, -ENODEV);
            r.reload();
            EXPECT_TRUE(ok(host::scsi(unit, read)));
        }
    }
}

}  // namespace
}  // namespace tarvo::test
