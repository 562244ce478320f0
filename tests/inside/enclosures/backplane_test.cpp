// The backplane's microcontroller: what it sees in the bays, the resets of its bus, and new firmware for it.
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/commands/cli/drives/box_console.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/i2c_backplane/tully_flash.h"
#include "firmware/drives/hooks.h"
#include "firmware/runtime/resource/rtc.h"
#include "host/boxes.h"
#include "machine/atapi_drive.h"
#include "tests/support/bay_watch.h"
#include "tests/support/drive_queries.h"
#include "tests/support/filled_volume.h"
#include "tests/support/hex_images.h"

namespace tarvo::test {
namespace {

using host::raid_level;

// The tests change what is in the bays, reset the bus or send new firmware to a simulated
// backplane controller, then compare LEDs, events and the host's view of the box. Waits are long
// because disks and boxes are looked at periodically. The update tests build a hex image around an
// application whose contents depend on its version, hand it to tully_backplane_pic_flash, and read
// the controller's state both through the host and from the simulated boot loader. This constant
// is a second longer than a minute, so a wait of several lasts longer than that many minutes.
constexpr unsigned MINUTE_MS = 61'000;
constexpr u8 FIRST_CONTROLLER = tully_signal_group_to_handle_map[0];

TEST(Backplane, ADiskWithoutALinkIsReportedOnceAndShowsFaultUntilItIsPulled)
{
    in_own_process([] {
        machine::atapi_drive optical;
        rig r({.disks = 2, .data_blocks = 2048});
        const filled_volume volume({.level = raid_level::raid1, .drives = {0, 1}});
        r.pull(1);
        r.server().plug_dead_disk(1);
        r.plug(2, optical);
        set_rtc(20, 26, 1, 1, 0, 0, 0);
        msleep(20'000);
        // The events of the pull itself are taken away here, so that what is counted later can
        // only come from the disk without a link.
        take_events(EVENT_DRIVE_FAILED);

        // Neither the optical drive nor the bay that it leaves is a disk without a link.
        msleep(3 * MINUTE_MS);
        r.pull(2);
        msleep(3 * MINUTE_MS);
        const std::vector<event_notify_record> reports = take_events(EVENT_DRIVE_FAILED);
        ASSERT_EQ(reports.size(), 1u);
        // Bays are counted from 1 in the text, so Bay=2 is index 1.
        EXPECT_PRED2(contains, reports[0].text, "Port=1I Box=1 Bay=2 reason=0x43");
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, FAULT, DARK, DARK}));

        // The LEDs go out with a reset of their bus, and come back without a second report.
        HAL_API_I2C_Reset_Bus(I2C_BUS_CARRIER_0, 500);
        EXPECT_TRUE(bays_come_to_show(r, {DARK, DARK}, 0, 0.01));
        msleep(3 * MINUTE_MS);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, FAULT}));
        EXPECT_EQ(take_events(EVENT_DRIVE_FAILED).size(), 0u);

        r.pull(1);
        r.server().plug_dead_disk(2);
        // The fault belongs to the disk in the bay: bay 1 goes dark when it is emptied, and bay 2
        // gets a fault and one report of its own.
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, DARK, FAULT}, 0, 130));
        EXPECT_EQ(take_events(EVENT_DRIVE_FAILED).size(), 1u);

        // A good disk that takes its place before the next look doesn't inherit the fault.
        r.pull(2);
        r.plug(2, r.new_disk());
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, DARK, DARK}, 0, 2));
        // The bay is watched until the host can identify the new disk. A list with nothing but
        // DARK means that the old fault didn't show even briefly.
        EXPECT_EQ(watch_bay(r, 2, [] { return host::identify_drive(2).has_value(); }), std::vector<int>{DARK});
    });
}

TEST(Backplane, WarnsOfAFailureOnlyWhereTheDiskMayBePulledAndRaisesTheAlarmForAHotOne)
{
    in_own_process([] {
        rig r({.disks = 4, .data_blocks = 2048});
        const filled_volume mirror({.level = raid_level::raid1, .drives = {0, 1}});
        const filled_volume striped({.drives = {2, 3}});
        r.disk(1).predict_failure(true);
        r.disk(3).predict_failure(true);
        msleep(7 * MINUTE_MS);
        // Both disk 1 and disk 3 predict a failure. Only disk 1 is marked, as its mirror still has
        // the data, whereas pulling a member of the striped volume would lose them.
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE | FAILING, ONLINE, ONLINE}));

        // The hot round must come first, since the second checks that the alarm ends. At 75
        // degrees the event has detail 0 and the alarm status is 2; at 30 the detail is 2 and the
        // status 0.
        for (const bool hot : {true, false}) {
            r.disk(2).set_health({.temperature_c = s8(hot ? 75 : 30)});
            msleep(5 * MINUTE_MS);
            EXPECT_EQ(take_events(EVENT_BOX_TEMPERATURE.with_detail(hot ? 0 : 2)).size(), 1u);
            EXPECT_EQ(host::sense_box(0).alarm_status, hot ? 2 : 0);
            // The count stays 1 in both rounds, so it counts alarms raised and not their ends.
            EXPECT_EQ(host::sense_box(0).alarm_count, 1);
        }
    });
}

TEST(Backplane, BuildingTheBoxesAgainLeavesThemAsTheyWere)
{
    in_own_process([] {
        rig r({.disks = 2, .data_blocks = 2048});
        const filled_volume volume({.level = raid_level::raid1, .drives = {0, 1}});
        const box_reply before = host::sense_box(0);
        for (int round = 0; round < 3; round++)
            initialize_sas_enclosures();
        // The whole reply is compared byte by byte, so a box or bay counted twice by one of the
        // three rounds would show.
        EXPECT_TRUE(std::ranges::equal(bytes_of(host::sense_box(0)), bytes_of(before)));
        i2c_reset_all_da_devices();
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE}));

        // The log is emptied so that the lines searched for can only come from the listing. Its
        // last box is E002, and an E003 would mean that building again had added one.
        r.clear_log();
        show_box_info_all();
        EXPECT_TRUE(logged_in_order(r, {"E000:", "bay_hotplug_cnt[3]:0", "connector_name: P1I", "E002:"}));
        EXPECT_FALSE(r.logged("E003:"));
    });
}

// ---- New firmware

const std::string HEADER = "Tully Backplane Type=1 Rev=";

// Builds 100 bytes that depend on the version: the version seeds the random block, which is then
// cut, and also replaces byte 0. Two versions therefore differ in their contents too, and
// comparing an application with what was flashed shows which image is in place.
bytes application(u8 version)
{
    bytes code = random_blocks(1, version);
    code.resize(100);
    code[0] = version;
    return code;
}

// Reads the application straight from the simulated microcontroller, without going through the
// firmware, so it shows what was really stored.
bytes application_in(rig &r)
{
    return with_backplane(r, 0, [](auto &it) { return it.loader.application(); });
}

TEST(BackplaneFirmware, ABadImageIsRefusedBeforeTheMicrocontrollerIsTouched)
{
    in_own_process([] {
        rig r({.disks = 0});
        const std::string good = hex_image(HEADER, application(0x21));
        // Each call changes one character in a copy, and the good image stays good for the next
        // case.
        const auto changed = [&](size_t at, char to) { return std::string(good).replace(at, 1, 1, to); };
        // This finds the record with 0x10 data bytes for address 0x1810. Its data start 9
        // characters in, after the colon, length, address and type, so offset 12 is the second
        // digit of the second data byte. A G there is no hex digit, and another digit breaks the
        // checksum.
        const size_t record = good.find(":101810");

        std::vector<std::string> images = {
            hex_image("Tully 5 Bay Type=2 Rev=", application(0x21)),
            changed(HEADER.size() + 2, 'x'),
            changed(record, ';'),
            changed(record + 12, 'G'),
            changed(record + 12, good[record + 12] == '0' ? '1' : '0'),
            std::string(good).insert(record, hex_line(0x1900, 0, bytes(28))),
            std::string(good).insert(41, hex_line(0, 1)),
        };
        // Every shorter beginning of the image is tried, from the empty one up to three characters
        // short of the whole.
        for (size_t length = 0; length < good.size() - 2; length++)
            images.push_back(good.substr(0, length));
        for (const std::string &image : images) {
            // On the heap and no longer than it is, for the sanitizer.
            const std::vector<char> exact(image.begin(), image.end());
            // The update is forced, so a refusal here is due to the image and not to its version.
            EXPECT_FALSE(tully_backplane_pic_flash(FIRST_CONTROLLER, {exact.data(), exact.size()}, true)) << image;
        }
        // A good image is refused as well when the handle is that of the NVRAM and not of a
        // controller.
        EXPECT_FALSE(tully_backplane_pic_flash(i2c_backplane_primary_nvram_handle[0], good, true));

        // Nor is one sent unforced that is no newer.
        EXPECT_TRUE(tully_backplane_pic_flash(FIRST_CONTROLLER, hex_image(HEADER, application(0x10)), false));
        // Not one byte of the key was taken in all the attempts above, so none of them got as far
        // as the boot loader.
        EXPECT_EQ(with_backplane(r, 0, [](auto &it) { return it.loader.key_bytes_taken; }), 0u);
    });
}

TEST(BackplaneFirmware, AnUpdateBringsItsVersionAndTheLedsBack)
{
    in_own_process([] {
        rig r({.disks = 2, .data_blocks = 2048});
        const filled_volume volume({.level = raid_level::raid1, .drives = {0, 1}});

        // A record is sent three times at most.
        with_backplane(r, 0, [](auto &it) { it.loader.refuses = 3; });
        EXPECT_FALSE(tully_backplane_pic_flash(FIRST_CONTROLLER, hex_image(HEADER, application(0x21)), true));
        // Three refusals use up the attempts for a record. The update stops halfway and leaves the
        // microcontroller in its boot loader, from where the next one must succeed.
        EXPECT_EQ(host::sense_box(0).pic_in_bootloader, 1);

        // With two refusals the third attempt gets through.
        with_backplane(r, 0, [](auto &it) { it.loader.refuses = 2; });
        EXPECT_TRUE(tully_backplane_pic_flash(FIRST_CONTROLLER, hex_image(HEADER, application(0x21)), true));
        EXPECT_EQ(application_in(r), application(0x21));
        EXPECT_EQ(host::sense_box(0).pic_application_version, 0x21);
        EXPECT_EQ(host::sense_box(0).pic_in_bootloader, 0);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE}));
    });
}

TEST(BackplaneFirmware, OneThatDoesNotSayWhetherItTookTheKeyIsTakenForBeingInItsBootLoader)
{
    in_own_process([] {
        rig r({.disks = 2, .data_blocks = 2048});
        machine::companion &board = *r.server().controller_function();
        const filled_volume volume({.level = raid_level::raid1, .drives = {0, 1}});
        const std::string image = hex_image(HEADER, application(0x21));
        const machine::i2c_place place = machine::backplane_controller_place(0);

        // The thread has to run beside the update, which doesn't return before it is over. It
        // looks every 10 ms until nine bytes of the key have been taken, and half a second later
        // makes the controller ignore its bus for good.
        thread breaker("breaker", [&] {
            while (with_backplane(r, 0, [](auto &it) { return it.loader.key_bytes_taken; }) < 9)
                msleep(10);
            msleep(500);
            board.misbehave(place, {.ignores = machine::i2c_fault::ALWAYS});
        });
        EXPECT_FALSE(tully_backplane_pic_flash(FIRST_CONTROLLER, image, true));
        // The thread is joined before the fault is lifted below, otherwise it could set the fault
        // again.
        breaker.join();
        EXPECT_EQ(host::sense_box(0).pic_in_bootloader, 1);

        board.misbehave(place, {});
        EXPECT_TRUE(tully_backplane_pic_flash(FIRST_CONTROLLER, image, true));
        EXPECT_EQ(host::sense_box(0).pic_in_bootloader, 0);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE}));
    });
}

TEST(BackplaneFirmware, AfterALossOfPowerAtAnyRecordTheNextUpdateSucceeds)
{
    in_own_process([] {
        rig r({.disks = 2, .data_blocks = 2048});
        machine::companion &board = *r.server().controller_function();
        const filled_volume volume({.level = raid_level::raid1, .drives = {0, 1}});

        // Each round cuts the power after a different record and uses a version of its own, from
        // 0x22 to 0x27, so an application left from the round before can't pass for the new one.
        for (u8 cut_after = 2; cut_after <= 7; cut_after++) {
            const std::string image = hex_image(HEADER, application(0x20 + cut_after));
            unsigned records = 0;
            board.after_page_write([&](machine::i2c_place place) {
                // Writes on bus 0 aren't counted. The equality makes the power fail just once, at
                // the chosen record.
                if (place.bus != 0 && ++records == cut_after)
                    with_backplane(r, 0, [](auto &it) { it.lose_power(); });
            });
            EXPECT_FALSE(tully_backplane_pic_flash(FIRST_CONTROLLER, image, true));
            // The hook refers to the counter of this round, so it is taken off before the round
            // ends.
            board.after_page_write({});

            // The next start finds it in its boot loader.
            initialize_sas_enclosures();
            EXPECT_EQ(host::sense_box(0).pic_in_bootloader, 1);
            // This update isn't forced: a microcontroller waiting in its boot loader takes the
            // image all the same.
            EXPECT_TRUE(tully_backplane_pic_flash(FIRST_CONTROLLER, image, false));
            EXPECT_EQ(application_in(r), application(0x20 + cut_after));
            EXPECT_EQ(host::place_of(0).box, 1u);
            EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE}));
        }
    });
}

}  // namespace
}  // namespace tarvo::test
