// Boxes, bays and their LEDs, as the host and a person in front of the server see them.
#include <chrono>

#include "firmware/protocol/bmic/blink_record.h"
#include "host/boxes.h"
#include "machine/atapi_drive.h"
#include "tests/support/bay_watch.h"
#include "tests/support/drive_queries.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

using host::raid_level;

rig_options small(unsigned disks, machine::server_options server = {})
{
    return {.disks = disks, .data_blocks = 2048, .server = server};
}

bool is_served(unsigned drive)
{
    return host::identify_drive(drive).has_value();
}

void pull_and_wait(rig &r, unsigned bay)
{
    r.pull(bay);
    EXPECT_TRUE(eventually([&] { return !is_served(bay); }));
    msleep(2000);
}

backplane_inventory_reply inventory()
{
    return host::bmic_read(BMIC_GET_BP_INVENTORY, sizeof(backplane_inventory_reply)).as<backplane_inventory_reply>();
}

TEST(Bays, EveryCommandAndEventNamesTheSamePlace)
{
    machine::server_options server;
    server.backplanes[1] = {.bay_numbers = {4, 3, 2, 1}, .box_number = 7};
    rig r(small(10, server));
    const unsigned box_number[] = {1, 7, 3};

    EXPECT_EQ(controller_identity().enclosure_count, 3);
    EXPECT_EQ(inventory().length, 4 + 3 * 140);
    for (unsigned index = 0; index < 3; index++) {
        const box_reply box = host::sense_box(index);
        EXPECT_EQ(text_of(box.connector), std::to_string(index + 1) + "I");
        EXPECT_EQ(box.box_on_port, box_number[index]);
        EXPECT_EQ(box.bay_count, index < 2 ? 4 : 2);
        EXPECT_EQ(box.device_map, (0xFu << 4 * index) & 0x3FF);
        EXPECT_EQ(box.bay_map, box.device_map.get());
        EXPECT_EQ(text_of(box.pic_product), "Tully Backplane");

        const backplane_inventory_entry entry = inventory().entry[index];
        const bytes nvram = r.server().controller_function()->contents(machine::backplane_nvram_place(index));
        EXPECT_EQ(entry.box_number, box_number[index]);
        EXPECT_TRUE(std::ranges::equal(bytes_of(entry.image), std::span(nvram).first(128)));
    }
    EXPECT_EQ(host::sense_box(3).protocol, 0);
    EXPECT_THROW(host::sense_box(16), host::management_error);

    const std::string report = r.console("show devices");
    for (unsigned drive = 0; drive < 10; drive++) {
        const unsigned port = drive / 4 + 1, box = box_number[drive / 4];
        const unsigned bay = port == 2 ? 8 - drive : drive % 4 + 1;
        const host::drive_place place = host::place_of(drive);
        EXPECT_EQ(place.port, std::to_string(port) + "I");
        EXPECT_EQ(text_of(drive_identity(drive).path_connector[0]), place.port);
        EXPECT_EQ(place.box, box);
        EXPECT_EQ(place.bay, bay);

        char text[64];
        snprintf(text, sizeof text, "D%03u p0|0x1 [%02u]P%uI:%02u:%02u,", drive, drive / 4, port, box, bay);
        EXPECT_PRED2(contains, report, text);
        pull_and_wait(r, drive);
        snprintf(text, sizeof text, "Port=%uI Box=%u Bay=%u", port, box, bay);
        EXPECT_PRED2(contains, take_events(EVENT_DRIVE_REMOVED).at(0).text, text);
    }

    r.plug(9, r.disk(9));
    ASSERT_TRUE(eventually([] { return host::sense_box(2).hot_plug_counts[1] == 1; }));
    EXPECT_PRED2(contains, take_events(EVENT_DRIVE_INSERTED).at(0).text, "Port=3I Box=3 Bay=2");
}

TEST(Bays, TheLoneAdapterHasNoBoxAndTheBoardDescribesItself)
{
    rig r(small(6, {.kind = machine::board::lone_ahci6}));
    EXPECT_EQ(controller_identity().enclosure_count, 0);
    EXPECT_EQ(inventory().length, 4);
    pull_and_wait(r, 5);
    r.plug(5, r.disk(5));
    ASSERT_TRUE(eventually([] { return is_served(5); }));
    EXPECT_EQ(host::place_of(5).box, std::nullopt);
    EXPECT_EQ(host::place_of(5).bay, 6u);

    const auto board = host::bmic_read(BMIC_SENSE_SUBSYS, sizeof(subsystem_reply)).as<subsystem_reply>();
    EXPECT_EQ(board.internal_connectors, 4);
    EXPECT_EQ(text_of(board.connector[1].name), "2I");
    EXPECT_EQ(board.connector[1].phy_map, 0xF0u);
    EXPECT_EQ(board.connector_detail[1].sas_address, load_be64(board.wwid) + 4);

    const bytes options = {0, 0, 0, 0x40};
    ASSERT_TRUE(ok(host::bmic_write(BMIC_SET_DIAGS_OPTIONS, options)));
    EXPECT_EQ(host::bmic_read(BMIC_SENSE_DIAGS_OPTIONS, 4).data, options);
}

TEST(Bays, LedsFollowADiskThroughFailureReplacementAndRebuild)
{
    for (const u64 seed : seeds(4)) {
        rig r({.disks = 6, .data_blocks = 8192, .seed = seed});
        const filled_volume volume({.level = raid_level::raid5, .drives = {0, 1, 4}, .blocks = 16000});
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE, DARK, DARK, ONLINE, DARK}));

        host::fail_drive(4);
        host::fail_drive(5);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE, DARK, DARK, FAULT, FAULT}));
        pull_and_wait(r, 4);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE, DARK, DARK, DARK, FAULT}));

        machine::disk &replacement = r.new_disk();
        replacement.answer_late(50 * NS_PER_MS);
        r.plug(4, replacement);
        const std::vector<int> seen = watch_bay(r, 4, [&] { return host::sense_unit_status(0).unit_status == VOL_OK; });
        EXPECT_TRUE(std::ranges::count(seen, ONLINE | REBUILD)) << testing::PrintToString(seen);
        EXPECT_TRUE(std::ranges::none_of(seen, [](int leds) { return leds & FAULT; })) << testing::PrintToString(seen);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE, DARK, DARK, ONLINE, FAULT}));

        pull_and_wait(r, 0);
        EXPECT_TRUE(bays_come_to_show(r, {DARK, ONLINE}));
        r.restart();
        EXPECT_TRUE(bays_come_to_show(r, {DARK, ONLINE, DARK, DARK, ONLINE, DARK}));
        host::delete_volume(0);
        EXPECT_TRUE(bays_come_to_show(r, {DARK, DARK, DARK, DARK, DARK, DARK}));
    }
}

TEST(Bays, ADiskThatIsRefusedAtTheStartShowsFault)
{
    rig r({.disks = 3, .data_blocks = 2048, .load = false});
    r.disk(2).on_command([](const machine::ata_command &) { return machine::fault{machine::fault::abort}; });
    r.load();
    ASSERT_FALSE(is_served(2));
    EXPECT_TRUE(bays_come_to_show(r, {DARK, DARK, FAULT}));
}

TEST(Bays, TheDiskAfterAnOpticalDriveGetsItsLeds)
{
    for (const bool there_at_start : {true, false}) {
        machine::atapi_drive optical;
        rig r(small(2));
        const filled_volume volume({.level = raid_level::raid1, .drives = {0, 1}});
        pull_and_wait(r, 1);
        r.plug(1, optical);
        there_at_start ? r.restart() : msleep(20'000);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, DARK}));

        pull_and_wait(r, 1);
        r.plug(1, r.new_disk());
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE}));
        EXPECT_EQ(host::place_of(1).box, 1u);
        EXPECT_EQ(host::place_of(1).bay, 2u);
    }
}

blink_record blinking()
{
    return host::bmic_read(BMIC_SENSE_BLINKING, sizeof(blink_record)).as<blink_record>();
}

TEST(Bays, LocatingLightsOneBayForItsTime)
{
    rig r(small(4));
    const filled_volume volume({.level = raid_level::raid1, .drives = {0, 1}});
    host::fail_drive(3);

    // The host's pause of background work holds neither the light nor its end back.
    for (const bool paused : {false, true}) {
        if (paused) {
            ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
        }
        host::locate_drive(3, 10);
        msleep(9800);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE, DARK, FAULT | LOCATE}, 0, 0.01));
        EXPECT_EQ(blinking().duration, 100u);
        EXPECT_NEAR(blinking().elapsed, 98, 1);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE, DARK, FAULT}, 0, 0.4));
        EXPECT_EQ(blinking().drive[3], 0);
    }

    // The extended map counts only where it lies within the data and has at most 32 entries.
    const struct {
        u16 offset, count;
        u32 duration;
        std::vector<int> shown;
    } cases[] = {
        {276, 32, 600, {ONLINE, ONLINE, LOCATE}},
        {277, 32, 600, {ONLINE | LOCATE, ONLINE, DARK}},
        {276, 32, UINT32_MAX / 10 + 1, {ONLINE, ONLINE, LOCATE}},
        {200, 33, 600, {ONLINE | LOCATE, ONLINE, DARK}},
        {276, 32, 0, {ONLINE, ONLINE, DARK}},
    };
    for (const auto &it : cases) {
        blink_record request{.duration = it.duration, .extended_map_offset = it.offset, .extended_map_count = it.count};
        request.basic_map[0] = request.drive[2] = BLINK_LOCATE;
        ASSERT_TRUE(ok(host::bmic_write(BMIC_BLINK_DRIVE_LEDS, bytes_of(request))));
        msleep(2000);
        EXPECT_TRUE(bays_come_to_show(r, it.shown)) << it.offset << " " << it.count << " " << it.duration;
    }
}

// A server without backplanes writes the record as this firmware did before it knew of boxes.
TEST(Bays, VolumesMoveBetweenBoardsAlsoWithAMemberMissing)
{
    const machine::server_options boards[] = {
        without_backplanes(), {}, {.kind = machine::board::eight_port}, {.kind = machine::board::lone_ahci6}, {}};
    std::deque<machine::disk> disks;
    for (unsigned bay = 0; bay < 6; bay++)
        disks.emplace_back(machine::disk_image::in_memory(RESERVED_BLOCKS + 512, "MOVES" + std::to_string(bay)));
    const bytes data = random_blocks(1024, 1);

    for (unsigned missing = 0; missing < std::size(boards); missing++) {
        const machine::server_options &board = boards[missing];
        const bool first = missing == 0;
        rig r({.disks = 0, .server = board, .load = false});
        for (unsigned bay = 0; bay < disks.size(); bay++)
            if (first || bay != missing)
                r.plug(bay, disks[bay]);
        r.load();

        if (first) {
            host::create_volume({.level = raid_level::raid5, .drives = {0, 1, 2, 3, 4, 5}, .strip_blocks = 16});
            ASSERT_TRUE(ok(host::write_blocks(0, 0, data)));
        } else {
            EXPECT_EQ(host::sense_unit_status(0).unit_status, VOL_DEGRADED);
            EXPECT_TRUE(volume_holds(0, 0, data));
            r.plug(missing, disks[missing]);
            ASSERT_TRUE(reaches_state(0, VOL_OK));
            if (board.kind == machine::board::split_6_4) {
                EXPECT_TRUE(bays_come_to_show(r, std::vector<int>(6, ONLINE)));
            }
        }
    }
}

TEST(Bays, AnOddBackplaneIsReportedAndItsDisksServe)
{
    const struct {
        machine::backplane_options backplane;
        const char *report;
        bool has_leds;
    } cases[] = {
        {{.fitted = false}, "No Backplane NVRAM found on I2C for signal group 2", false},
        {{.alternate_address = true}, "2 bays,0xA2,type:Tully", true},
        {{.bad_checksum = true}, "group 2 backplane checksum not valid", false},
        {{.id = 0x007F}, "Invalid backplane ID. id = 0x007F", true},
        {{.id = 0xFFFF}, "group 2 backplane ID not valid", true},
        {{.bay_count = 0}, "Adjusting bay count to 4", true},
        {{.bay_count = 5}, "Bad bay count -- internal_sig_grp_index = 2 bay_count = 5", true},
        {{.box_number = 9}, "box index 2 reports an invalid box number of 9", true},
        {{.has_controller = false}, "PIC not responing for box_index = 2", false},
        {{.has_application = false}, "PIC in Bootloader for box_index = 2", false},
    };
    for (const auto &it : cases) {
        SCOPED_TRACE(it.report);
        rig_options options = small(0);
        options.server.backplanes[2] = it.backplane;
        rig r(options);
        for (const unsigned bay : {0, 8, 9})
            r.plug(bay, r.new_disk());
        r.restart();
        EXPECT_TRUE(r.logged(it.report));
        EXPECT_EQ(host::sense_box(2).bay_map, it.backplane.fitted ? 0x300u : 0u);

        const filled_volume volume({.level = raid_level::raid5, .drives = {0, 8, 9}});
        pull_and_wait(r, 9);
        r.plug(9, r.new_disk());
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(volume.is_whole());
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE}));
        EXPECT_TRUE(bays_come_to_show(r, std::vector<int>(2, it.has_leds ? ONLINE : DARK), 8));

        for (unsigned box = 0; box < (it.backplane.fitted ? 3 : 2); box++) {
            const auto nvram = machine::backplane_nvram_place(box, options.server.backplanes[box].alternate_address);
            EXPECT_EQ(r.server().controller_function()->pages_written(nvram), 0u);
        }
    }
}

enum class hang { none, data_line, clock };

// The milliseconds that it takes to make a volume, to get over a pulled disk and to get over a failed one.
std::array<u64, 3> times_with(hang how, u64 seed)
{
    rig r({.disks = 8, .data_blocks = 2048, .seed = seed});
    machine::companion &board = *r.server().controller_function();
    const auto hold = [&](bool held) {
        if (how == hang::data_line)
            board.hold_data_line(held ? machine::i2c_fault::ALWAYS : 0, machine::backplane_nvram_place(0).bus, true);
        if (how == hang::clock)
            board.misbehave(machine::backplane_controller_place(0), {.delay_ns = held ? 3600 * NS_PER_SECOND : 0});
    };

    filled_volume busy({.level = raid_level::raid1_triple, .drives = {0, 1, 4}});
    std::atomic<bool> done = false;
    thread host_at_work("load", [&] {
        for (u64 round = 2; !done; msleep(50))
            busy.refill(round++);
    });
    hold(true);

    const auto timed = [&](const std::function<void()> &change) {
        msleep(61'000);  // so that each change finds the backplane being tried again
        host::locate_drive(2, 1);
        const u64 start_ns = clock_ns();
        change();
        EXPECT_TRUE(ok(host::write_blocks(1, 0, random_blocks(1, 1))));
        return (clock_ns() - start_ns) / NS_PER_MS;
    };
    const std::array<u64, 3> times = {
        timed([] {
            host::create_volume({.level = raid_level::raid1_triple, .drives = {2, 3, 5}});
        }),
        timed([&] {
            r.pull(3);
            EXPECT_TRUE(reaches_state(1, VOL_DEGRADED));
        }),
        timed([] { host::fail_drive(1); }),
    };
    EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE}, 4));

    hold(false);
    EXPECT_TRUE(bays_come_to_show(r, {ONLINE, FAULT, ONLINE, DARK, ONLINE, ONLINE}, 0, 62));
    done = true;
    host_at_work.join();
    EXPECT_TRUE(busy.is_whole(VOL_DEGRADED));
    return times;
}

// What is left is the one attempt a minute, which ends after a tenth of a second.
TEST(Bays, ABackplaneThatHoldsItsBusHoldsNobodyUp)
{
    constexpr u64 ONE_ATTEMPT_MS = 150;
    for (const u64 seed : seeds(1)) {
        const std::array<u64, 3> usual = times_with(hang::none, seed);
        for (const hang how : {hang::data_line, hang::clock}) {
            const std::array<u64, 3> times = times_with(how, seed);
            for (unsigned change = 0; change < times.size(); change++)
                EXPECT_LE(times[change], usual[change] + ONE_ATTEMPT_MS) << int(how) << " " << change;
        }
    }
}

TEST(Bays, TheBusResetsTakeTheControllersTimeButNotAPersons)
{
    const auto seconds_since = [](auto start) {
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    rig r({.disks = 1, .data_blocks = 2048, .mode = scheduler_mode::real, .idles = true, .load = false});
    const u64 start_ns = clock_ns();
    const auto start = std::chrono::steady_clock::now();
    r.load();
    const double skipped = double(clock_ns() - start_ns) / NS_PER_SECOND - seconds_since(start);
    EXPECT_GE(clock_ns() - start_ns, 5500 * NS_PER_MS);
    EXPECT_GT(skipped, 1);

    const auto loaded = std::chrono::steady_clock::now();
    msleep(200);
    EXPECT_GE(seconds_since(loaded), 0.2);
}

}  // namespace
}  // namespace tarvo::test
