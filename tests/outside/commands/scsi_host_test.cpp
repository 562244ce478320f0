// The SCSI host as the kernel sees it: its devices, its queue, its attributes and its proc file.
#include <numeric>
#include <optional>
#include <set>

#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "machine/atapi_drive.h"
#include "tests/support/driver_calls.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

using host::raid_level;

std::string attribute_of(scsi_device &device, std::string_view name)
{
    std::string text;
    const int error = scsi_device_attribute(device, name, text);
    return error ? std::to_string(error) : text;
}

// "id:lun level" for each, in order of address.
std::string device_list()
{
    std::set<std::string> lines;
    for (const scsi_device_ref &it : scsi_devices())
        lines.insert(std::to_string(it->id) + ":" + std::to_string(it->lun) + " " + attribute_of(*it, "raid_level"));
    return std::accumulate(lines.begin(), lines.end(), std::string());
}

std::string proc_text(size_t buffer_bytes = PROC_BUFFER_BYTES)
{
    std::string text;
    EXPECT_EQ(proc_read(PROC_FILE, text, buffer_bytes), 0);
    return text;
}

bool contains(const std::string &text, const std::string &part)
{
    return text.find(part) != text.npos;
}

TEST(ScsiHost, ItsDevicesFollowTheConfigurationAndEachStaysBoundToItsVolume)
{
    rig r({.disks = 6});
    EXPECT_EQ(device_list(), "");
    host::create_volume({.drives = {0}});
    host::create_volume({.level = raid_level::raid1, .drives = {1, 2}});
    visible_volume({.level = raid_level::raid5, .drives = {3, 4, 5}});
    EXPECT_EQ(device_list(), "0:0 RAID 0\n0:1 RAID 1(1+0)\n0:2 RAID 5\n");
    const bytes data = random_blocks(8, 1);
    EXPECT_TRUE(ok(host::write_blocks(2, 0, data)));

    const scsi_device_ref first = scsi_find_device(0, 0, 0), last = scsi_find_device(0, 0, 2);
    const bytes page = host::scsi(2, {{SCSI_INQUIRY, INQUIRY_EVPD, VPD_DEVICE_IDENTIFICATION, 0, 24, 0}, 24}).data;
    char id[34];
    snprintf(id, sizeof(id), "%016lX%016lX\n", load_be64(&page.at(8)), load_be64(&page.at(16)));

    host::delete_volume(0);
    EXPECT_EQ(scsi_rescan(*scsi_hosts().at(0)), 0);
    EXPECT_EQ(device_list(), "0:1 RAID 1(1+0)\n0:2 RAID 5\n");
    EXPECT_EQ(attribute_of(*first, "lunid"), std::to_string(-ENODEV));
    EXPECT_EQ(attribute_of(*last, "lunid"), "0x0200004000000000\n");
    EXPECT_EQ(attribute_of(*last, "unique_id"), id);
    EXPECT_TRUE(volume_holds(2, 0, data));

    // Replaced between two updates: a tool that has deleted a volume need not ask for one.
    const std::string old_id = attribute_of(*scsi_find_device(0, 0, 1), "unique_id");
    config_buffer nothing{.configuration_signature = 1};
    nothing.describe_layout();
    EXPECT_TRUE(ok(host::bmic_write(BMIC_SET_CONFIG, bytes_of(nothing), {1})));
    visible_volume({.drives = {1, 2}, .unit = 1});
    EXPECT_NE(attribute_of(*scsi_find_device(0, 0, 1), "unique_id"), old_id);
    EXPECT_EQ(device_list(), "0:1 RAID 0\n0:2 RAID 5\n");

    r.reload();
    EXPECT_EQ(device_list(), "0:1 RAID 0\n0:2 RAID 5\n");
}

TEST(ScsiHost, AVolumeIsShownWhenItsUpdateEndsWhoeverElseIsUpdating)
{
    for (const u64 seed : seeds(4)) {
        rig r({.disks = 1, .seed = seed});
        std::atomic<bool> done{false};
        const thread another_tool("another tool", [&] {
            while (!done)
                EXPECT_TRUE(ok(host::rescan()));
        });
        host::create_volume({.drives = {0}});
        EXPECT_TRUE(ok(host::rescan()));
        EXPECT_EQ(device_list(), "0:0 RAID 0\n") << seed;
        done = true;
    }
}

// A reset of a volume waits for its commands, and the firmware takes no other meanwhile.
TEST(ScsiHost, AVolumeStaysWhenTheFirmwareIsTooBusyToDescribeIt)
{
    rig r({.disks = 3, .mode = scheduler_mode::simulated});
    const unsigned hung = visible_volume({.drives = {0}});
    visible_volume({.level = raid_level::raid1, .drives = {1, 2}});
    const std::string devices = device_list();

    const host::dma_buffer buffer(512);
    host::block_queue queue(hung);
    r.disk(0).go_silent(machine::disk::silence::for_good);
    queue.submit(queue.reading, 0, buffer.span(), 0);

    std::optional<thread> reset;
    unsigned commands = 0;
    set_failure_hook([&](std::string_view call) {
        constexpr unsigned FIRST_INQUIRY = 3;  // behind the two lists
        if (call == "dma_map_sg" && ++commands == FIRST_INQUIRY) {
            reset.emplace("reset", [&] { send_message(host::volume_lun(hung), {CISS_MSG_RESET, CISS_RESET_LUN}); });
            msleep(10);
        }
        return false;
    });
    EXPECT_TRUE(ok(host::rescan()));
    set_failure_hook(nullptr);
    EXPECT_TRUE(r.logged("The command timed out"));
    EXPECT_EQ(device_list(), devices);
    EXPECT_FALSE(queue.wait());
}

TEST(ScsiHost, ADeviceThatTheKernelRefusesIsOfferedAgainByTheNextUpdate)
{
    rig r({.disks = 1, .mode = scheduler_mode::simulated});
    set_failure_hook([](std::string_view call) { return call == "scsi_add_device"; });
    visible_volume({.drives = {0}});
    EXPECT_TRUE(contains(proc_text(), "Logical drives: 0\n"));

    set_failure_hook(nullptr);
    EXPECT_TRUE(ok(host::rescan()));
    EXPECT_EQ(device_list(), "0:0 RAID 0\n");
}

TEST(ScsiHost, ItsProcTextIsCutToTheBufferOfTheReader)
{
    rig r({.disks = 1, .data_blocks = 65536});
    for (unsigned i = 0; i < 10; i++)
        host::create_volume({.drives = {0}, .blocks = 2048});
    EXPECT_TRUE(ok(host::rescan()));
    EXPECT_TRUE(contains(proc_text(), "Logical drives: 10\n"));
    EXPECT_TRUE(proc_text(700).ends_with("RAID 0\nOutput truncated to avoid buffer overflow.\n"));
    for (const size_t bytes : {1, 30, 300, 340})
        EXPECT_LT(proc_text(bytes).size(), bytes);
}

TEST(ScsiHost, OpticalDrivesGetATargetEachAndOneCommandAtATime)
{
    machine::atapi_drive drives[2];
    rig r({.disks = 1, .load = false});
    r.plug(1, drives[0]);
    r.plug(2, drives[1]);
    r.load();
    visible_volume({.drives = {0}});
    ASSERT_EQ(device_list(), "0:0 RAID 0\n1:0 N/A\n2:0 N/A\n");

    const scsi_device_ref optical = scsi_find_device(0, 1, 0);
    EXPECT_EQ(optical->type, SCSI_TYPE_OPTICAL);
    EXPECT_EQ(scsi_queue_depth(*optical), 1u);
    EXPECT_NE(attribute_of(*optical, "lunid"), attribute_of(*scsi_find_device(0, 2, 0), "lunid"));

    const host::dma_buffer buffer(35);
    std::ranges::fill(buffer.span(), 0xEE);
    const scatterlist list{buffer.data(), 35};
    scsi_cmnd inquiry{optical.get(), {SCSI_INQUIRY, 0, 0, 0, 35}, 6, DMA_FROM_DEVICE, &list, 1};
    scsi_execute(&inquiry);
    EXPECT_EQ(inquiry.result, 0u);
    EXPECT_TRUE(buffer.data()[2] & 2);
    EXPECT_NE(buffer.data()[33], 0xEE);
    EXPECT_EQ(buffer.data()[34], 0xEE);
}

TEST(ScsiHost, Has252CommandsOutstandingAndNoMore)
{
    rig r({.disks = 1});
    const unsigned unit = visible_volume({.drives = {0}});
    constexpr unsigned COMMANDS = 600;
    const bytes data = random_blocks(COMMANDS, 1);
    EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));

    // With this the mid-layer offers more than the driver has slots for.
    scsi_hosts().at(0)->can_queue = 300;
    scsi_adjust_queue_depth(scsi_devices().at(0).get(), 300);

    const host::dma_buffer buffer(data.size());
    host::block_queue queue(unit);
    r.disk(0).answer_late(200 * NS_PER_MS);
    for (unsigned i = 0; i < COMMANDS; i++)
        queue.submit(queue.reading, i, buffer.span().subspan(i * 512, 512), i);
    EXPECT_EQ(attribute_of_host("commands_outstanding"), "252\n");
    EXPECT_TRUE(r.logged("tarvo0: FIFO_FULL"));
    r.disk(0).answer_late(0);

    for (unsigned i = 0; i < COMMANDS; i++)
        EXPECT_TRUE(ok(queue.wait()));
    EXPECT_TRUE(same_blocks(buffer.span(), data));
    EXPECT_TRUE(contains(proc_text(), "on controller: 0\nMax # commands on controller since init: 252\n"));
}

TEST(ScsiHost, ACommandWhoseDataCannotBeMappedComesAgain)
{
    rig r({.disks = 1, .mode = scheduler_mode::simulated});
    const unsigned unit = visible_volume({.drives = {0}});
    const bytes data = random_blocks(8, 1);
    unsigned refusals = 300;
    set_failure_hook([&](std::string_view call) { return call == "dma_map_sg" && refusals > 0 && refusals--; });
    EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));
    EXPECT_EQ(refusals, 0u);
    EXPECT_TRUE(volume_holds(unit, 0, data));
}

TEST(ScsiHost, DescribesItselfAlsoDuringUpdatesAndAfterALockUp)
{
    rig r({.disks = 2});
    visible_volume({.level = raid_level::raid1, .drives = {0, 1}});
    const bytes inquiry = host::ciss(host::CONTROLLER_LUN, {{SCSI_INQUIRY, 0, 0, 0, 64, 0}, 64}).data;
    const bytes volume = host::scsi(0, {{SCSI_INQUIRY, 0, 0, 0, 36, 0}, 36}).data;
    const std::string revision(inquiry.begin() + 32, inquiry.begin() + 36), model(&volume.at(16), &volume.at(32));

    const auto check = [&] {
        const std::string text = proc_text();
        EXPECT_TRUE(text.starts_with(
            "tarvo0: QV Vessra T48ax Controller\nBoard ID: 0x3381f1a7\nFirmware Version: " + revision +
            "\nIRQ: " + std::to_string(scsi_hosts().at(0)->irq) +
            "\nVMkernel device name: vmhba0\nDriver Version: QV TARVO Driver (v5.5.0.46-1OEM)\nDriver Build: 0\n"
            "Logical drives: 1\n"))
            << text;
        EXPECT_TRUE(
            text.ends_with("tarvo0/C0:B0:T0:L0\tvmhba0:C0:T0:L0\tDirect-Access    \t" + model + "\tRAID 1(1+0)\n"))
            << text;

        std::string info;
        EXPECT_EQ(scsi_proc_info(*scsi_hosts().at(0), info), 0);
        EXPECT_EQ(info, "QV TARVO Driver (v5.5.0.46-1OEM) (v 5.5.0.46 - 1OEM)\ntarvo0: SCSI host: 0 nr_cmds: 252\n"
                        "c0b0t0l0 00 0x0000004000000000\n");
        EXPECT_TRUE(attribute_of_host("firmware_revision").starts_with(revision));
        EXPECT_EQ(attribute_of_host("transport_mode") + attribute_of_host("resettable"), "performant\n0\n");
        EXPECT_EQ(device_list(), "0:0 RAID 1(1+0)\n");
    };
    {
        thread by_ioctl("update", [] {
            for (int i = 0; i < 10; i++)
                EXPECT_TRUE(ok(host::rescan()));
        });
        thread by_scan("scan", [] {
            for (int i = 0; i < 10; i++)
                scsi_rescan(*scsi_hosts().at(0));
        });
        while (!by_ioctl.finished() || !by_scan.finished()) {
            check();
            sleep_ns(100 * NS_PER_US);
        }
    }

    r.expect_lockup();
    EXPECT_EQ(host::ciss(host::CONTROLLER_LUN, {{SCSI_DROP_DEAD, 0, 0, 0, 0, 0}}).call_error, -ENODEV);
    EXPECT_TRUE(eventually([&] { return r.logged("LOCKUP"); }));
    check();
}

TEST(ScsiHost, ItsProcFileSwitchesTheLogAndTakesOneConsoleLineAtATime)
{
    rig r({.disks = 0, .mode = scheduler_mode::simulated});
    const auto alert_reaches_the_log = [&] {
        r.clear_log();
        EXPECT_FALSE(host::bmic_read(0x0F, 512));
        return r.logged("Invalid command");
    };
    EXPECT_EQ(proc_write(PROC_FILE, "disable serial output buffer\n"), 29);
    EXPECT_FALSE(alert_reaches_the_log());
    EXPECT_EQ(proc_write(PROC_FILE, ""), 0);
    EXPECT_FALSE(alert_reaches_the_log());
    EXPECT_EQ(proc_write(PROC_FILE, "enable"), 6);
    EXPECT_TRUE(alert_reaches_the_log());

    EXPECT_EQ(proc_write(PROC_FILE, std::string(256, 'x')), -EFAULT);
    EXPECT_EQ(proc_write(PROC_FILE, "help\n"), 5);
    EXPECT_EQ(proc_write(PROC_FILE, "help\n"), -EFAULT);
    EXPECT_TRUE(eventually([] { return proc_write(PROC_FILE, "help\n") == 5; }));

    // The console can mute the log as well, and still says there that it has.
    const auto type = [](const std::string &line) {
        return eventually([&] { return proc_write(PROC_FILE, line) == int(line.size()); });
    };
    ASSERT_TRUE(type("uart mute\n") && type("uart status\n"));
    EXPECT_TRUE(r.wait_for_log("The uart is currently muted"));
    EXPECT_FALSE(alert_reaches_the_log());
    ASSERT_TRUE(type("uart unmute\n") && type("uart status\n"));
    EXPECT_TRUE(r.wait_for_log("The uart is not currently muted"));
    EXPECT_TRUE(alert_reaches_the_log());
}

}  // namespace
}  // namespace tarvo::test
