// Drive carriers as the host and the operator meet them: authentication, LEDs, tray records and the console.
#include "firmware/protocol/event_fields.h"
#include "firmware/protocol/nvram/bootstrap_layout.h"
#include "host/boxes.h"
#include "tests/support/carriers.h"
#include "tests/support/management_calls.h"
#include "tests/support/scratch_folder.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

constexpr u8 AUTHENTIC = 1, BROKE_OFF = 2, FALSE_CARRIER = 255;
constexpr u8 NEEDED = ONLINE | DO_NOT_REMOVE;

u8 verdict_on(unsigned drive)
{
    return drive_identity(drive).carrier_authentication;
}

// The reason in each drive's event.
std::map<unsigned, u8> unauthenticated_drives()
{
    std::map<unsigned, u8> reasons;
    for (const event_notify_record &event : take_events(EVENT_DRIVE_NOT_AUTHENTIC)) {
        const auto &fields = reinterpret_cast<const drive_state_fields &>(event.fields);
        reasons[fields.drive] = fields.reason;
    }
    return reasons;
}

TEST(Carriers, AreJudgedByTheValuesInTheBootstrapNvramOrElseByTheDefaults)
{
    const struct {
        const char *what;
        u8 key_index, response_xor, checksum_error, verdict;
    } tables[] = {
        {"as from the factory", 0, 0x20, 0, AUTHENTIC},    {"another key", 3, 0x23, 0, AUTHENTIC},
        {"the wrong response", 3, 0x20, 0, FALSE_CARRIER}, {"damaged", 3, 0x20, 1, AUTHENTIC},
        {"never generated", 3, 0, 0, AUTHENTIC},
    };
    for (const auto &it : tables) {
        carrier_table table = {{sizeof table / 4, PLATFORM_TABLE_CARRIER}, it.key_index};
        for (u8 i = 0; i < 16; i++)
            table.response[i] = (table.challenge[i] = 'A' + i) ^ it.response_xor;
        table.header.checksum = it.checksum_error - std::accumulate(bytes_of(table).begin(), bytes_of(table).end(), 0);

        // The second takes four seconds to answer.
        carrier_rig r({{}, {.type = 1, .version = 3}}, 0, false);
        r.buses().overwrite(machine::BOOTSTRAP_NVRAM, BOOTSTRAP_BOOTLOADER_BYTES + BOOTSTRAP_WWID_BYTES,
                            bytes_of(table));
        r.load();
        EXPECT_EQ(verdict_on(0), it.verdict) << it.what;
        EXPECT_EQ(verdict_on(1), it.verdict) << it.what;
    }
}

TEST(Carriers, WarnOfExactlyTheDisksWhoseLossWouldCostAVolume)
{
    carrier_rig r(genuine_carriers(8));
    const filled_volume mirror({.level = raid1, .drives = {0, 1, 2, 3}}), parity({.level = raid5, .drives = {4, 5, 6}});
    EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE, ONLINE, ONLINE, ONLINE, ONLINE, ONLINE, DARK}));
    const filled_volume lone({.drives = {7}});

    r.pull(0);
    host::fail_drive(5);
    EXPECT_TRUE(bays_come_to_show(r, {DARK, ONLINE, NEEDED, ONLINE, NEEDED, FAULT, NEEDED, NEEDED}, 0, 3));

    r.plug(0, r.disk_in_carrier());
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
    EXPECT_EQ(verdict_on(0), AUTHENTIC);
    EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE, ONLINE, ONLINE}));

    r.pull(5);
    r.restart();
    EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE, ONLINE, ONLINE, NEEDED, DARK, NEEDED, NEEDED}));
}

TEST(Carriers, ThatAreFalseOrSilentAreToldApartAndGetNoWriteButTheirDisksServe)
{
    const std::vector<machine::carrier_traits> odd = {
        {.genuine = false}, {.mute = true}, {.stops_when_challenged = true}};
    carrier_rig r({odd[0], odd[1], odd[2], {}});

    // At the start nothing shows that the bay of a mute carrier has one.
    EXPECT_EQ(unauthenticated_drives(), (std::map<unsigned, u8>{{0, FALSE_CARRIER}, {2, BROKE_OFF}}));
    const filled_volume volume({.level = raid5, .drives = {0, 1, 2, 3}});

    for (unsigned bay = 0; bay < odd.size(); bay++) {
        host::fail_drive(bay);
        msleep(2000);
        r.pull(bay);
        r.clear_log();
        r.plug(bay, r.disk_in_carrier(odd[bay]));
        ASSERT_TRUE(reaches_state(volume.unit, VOL_OK));
        EXPECT_EQ(unauthenticated_drives(), (std::map<unsigned, u8>{{bay, bay == 0 ? FALSE_CARRIER : BROKE_OFF}}));
        EXPECT_EQ(r.logged("error reading VC_I2C_ADDRESS_REG"), odd[bay].mute);
        EXPECT_TRUE(bays_come_to_show(r, {ONLINE}, 3)) << "though its bus may have been reset";
    }
    EXPECT_TRUE(volume.is_whole());
    for (const unsigned disk : {0, 1, 2, 4, 5, 6})
        EXPECT_EQ(r.carrier(disk).tray_writes + r.carrier(disk).register_writes, 0u) << disk;
}

TEST(Carriers, AnswerTheirChallengesTogether)
{
    // Each takes four seconds.
    carrier_rig r(std::vector<machine::carrier_traits>(8, {.type = 1, .version = 3}));
    const u64 start_ns = clock_ns();
    EXPECT_TRUE(ok(host::rescan()));
    EXPECT_LT(clock_ns() - start_ns, 8 * NS_PER_SECOND);
    for (const unsigned drive : {0, 7})
        EXPECT_EQ(verdict_on(drive), AUTHENTIC);
}

TEST(Carriers, ShowFaultEvenIfTheyMissedItAndNeverADeadDiskAsOnline)
{
    carrier_rig r(genuine_carriers(2));
    const filled_volume volume({.level = raid1, .drives = {0, 1}});
    r.buses().misbehave(machine::carrier_place(1), {.ignores = machine::i2c_fault::ALWAYS});
    host::fail_drive(1);
    msleep(2000);
    r.buses().misbehave(machine::carrier_place(1), {});
    EXPECT_TRUE(bays_come_to_show(r, {NEEDED, FAULT}, 0, 130));

    r.cut_power();
    r.pull(1);
    r.server().plug_dead_disk(1);
    r.restart();
    host::set_clock();
    EXPECT_EQ(watch_bay(r, 1, [&] { return r.server().leds(1) == FAULT; }), (std::vector<int>{DARK}));
    EXPECT_EQ(r.server().leds(1), FAULT);
}

// A light is asked for before the controller has looked at the empty bay.
TEST(Carriers, OfADeadDiskAreMissedAlsoWhenTheirLightsAreToChange)
{
    carrier_rig r(genuine_carriers(1));
    host::set_clock();
    for (int disk = 0; disk < 2; disk++) {
        r.server().plug_dead_disk(2);
        EXPECT_TRUE(eventually([] { return !take_events(EVENT_DRIVE_FAILED).empty(); }, 300)) << disk;
        r.pull(2);
        host::locate_drive(0, 5);
        msleep(60'000);
    }
}

TEST(TrayRecords, TellWhyADiskFailedAndKeepThatInAnotherBayAndOverARestart)
{
    carrier_rig r(genuine_carriers(6));
    const filled_volume other({.level = raid1, .drives = {0, 1}}), small({.level = raid5, .drives = {2, 3, 5}}),
        large({.level = raid5, .drives = {2, 3, 5}, .blocks = 768});
    ASSERT_TRUE(r.comes_to_hold(5, TRAY_SAVE_INSTALLED));
    host::fail_drive(5);
    ASSERT_TRUE(r.comes_to_hold(5, TRAY_SAVE_FAILURE));

    const VC_TRAY_DATA record = r.record(5);
    EXPECT_EQ(record.ctrl_info.drive_failure_reason_code, FAIL_HOST_REQUEST);
    EXPECT_EQ(text_of(record.target_info.serial_number), r.disk(5).serial_number());
    EXPECT_EQ(std::tuple(text_of(record.target_info.controller_port_number), record.target_info.box_number,
                         record.target_info.bay_number),
              std::tuple("2I", 2, 2));
    EXPECT_EQ(std::tuple(record.ctrl_info.logical_drive_counter, record.ctrl_info.unit_number_of_largest_ld.get(),
                         text_of(record.ctrl_info.fault_tolerance), record.ctrl_info.strip_size_of_largest_ld.get()),
              std::tuple(2, large.unit, "05", 8192));
    EXPECT_EQ(record.ctrl_info.ctrl_bit_field, TRAY_FULL_RECORD) << "it has no part in the boot volume";
    EXPECT_EQ(record.ctrl_info.total_drives_present, 6);
    EXPECT_NE(record.ctrl_info.mp_number_of_writes, 0u) << "those of the last minute";
    EXPECT_EQ(record.encl_info.backplane_id, machine::backplane_options().id);

    r.pull(5);
    r.plug(7, r.disk(5));
    ASSERT_TRUE(eventually([] { return host::identify_drive(7).has_value(); }));
    r.console("vc_test write_tray 7 7 1");
    r.restart();
    EXPECT_TRUE(contains(r.console("vc_test show_tray 7"), "ctrl_info.drive_failure_reason_code = 0x4\n"));
    EXPECT_EQ(r.carrier(5).tray_writes, 2u);
    EXPECT_EQ(r.carrier(5).write_protect, 1);
    EXPECT_EQ(r.carrier(0).tray_writes, 1u) << "an inventory that hasn't changed";

    r.carrier(0).tray[200] ^= 1;
    r.reload();
    EXPECT_TRUE(r.comes_to_hold(0, TRAY_SAVE_INSTALLED));
}

TEST(TrayRecords, GoWithTheDiskToAnotherMachine)
{
    const scratch_folder folder;
    std::array<u8, 256> tray;
    for (const bool elsewhere : {false, true}) {
        std::string error;
        machine::disk disk(*machine::disk_image::open(folder / "disk", (2048 + RESERVED_BLOCKS) * BLOCK_BYTES, error));
        if (disk.image().note("serial").empty())
            GTEST_SKIP() << "this file system keeps no extended attributes";
        rig r({.disks = 0, .server = {.kind = machine::board::eight_port}, .load = false});
        r.plug(elsewhere ? 4 : 0, disk);
        const machine::carrier &carrier = r.server().carrier_of(&disk);
        if (!elsewhere) {
            r.load();
            ASSERT_TRUE(eventually([&] { return carrier.tray_writes == 1; }));
            r.console("vc_test write_tray 0 7 1");
            tray = carrier.tray;
        }
        EXPECT_EQ(carrier.tray, tray);
        EXPECT_EQ(carrier.write_protect, 1);
    }
}

TEST(TrayRecords, ReplaceAProtectedOneOnlyWithAFailureThatSaysMore)
{
    carrier_rig r(genuine_carriers(1));
    ASSERT_TRUE(r.comes_to_hold(0, TRAY_SAVE_INSTALLED));
    r.disk(0).predict_failure(true);
    ASSERT_TRUE(r.comes_to_hold(0, TRAY_SAVE_PREDICTED_FAILURE, 4000));

    const struct {
        const char *reason_and_kind;
        bool written;
    } saves[] = {{"0 4", false}, {"0 2", false}, {"0x12 1", true}, {"0x12 1", false},
                 {"0 2", false}, {"7 1", true},  {"0x12 1", false}};
    for (const auto &save : saves) {
        const unsigned before = r.carrier(0).tray_writes;
        r.console(std::string("vc_test write_tray 0 ") + save.reason_and_kind);
        EXPECT_EQ(r.carrier(0).tray_writes - before, unsigned{save.written}) << save.reason_and_kind;
    }
    EXPECT_TRUE(r.comes_to_hold(0, TRAY_SAVE_FAILURE));
    EXPECT_EQ(r.record(0).ctrl_info.drive_failure_reason_code, FAIL_TIMEOUT);
}

TEST(TrayRecords, NeverGoToTheSuccessorOfTheDiskThatFailed)
{
    for (const bool events_held : {false, true}) {
        for (const u64 seed : seeds(3)) {
            carrier_rig r(genuine_carriers(5), seed);
            const filled_volume volume({.level = raid1, .drives = {0, 4}});
            ASSERT_TRUE(r.comes_to_hold(4, TRAY_SAVE_INSTALLED));
            if (events_held) {
                ASSERT_TRUE(ok(host::ciss({}, {{CISS_BMIC_WRITE, 0, 0, 0, 0, 1, BMIC_BKGND_DISABLE}})));
            }

            // A slow neighbour keeps the background task from the note until the successor answers.
            r.buses().misbehave(machine::carrier_place(1), {.delay_ns = 10 * NS_PER_MS});
            host::fail_drive(1);
            host::fail_drive(4);
            r.pull(4);
            r.plug(4, r.disk_in_carrier());
            msleep(15'000);
            if (events_held) {
                ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
            }

            EXPECT_TRUE(r.comes_to_hold(1, TRAY_SAVE_FAILURE));
            EXPECT_TRUE(r.comes_to_hold(5, TRAY_SAVE_INSTALLED));
            EXPECT_EQ(r.carrier(5).tray_writes, 1u);
        }
    }
}

TEST(TrayRecords, OfADiskWithoutALinkHaveItsBayAndTheTime)
{
    carrier_rig r(genuine_carriers(1));
    host::set_clock();
    r.server().plug_dead_disk(2);
    ASSERT_TRUE(bays_come_to_show(r, {DARK, DARK, FAULT}, 0, 200));
    msleep(300'000);
    EXPECT_EQ(take_events(EVENT_DRIVE_FAILED).size(), 1u);

    const machine::carrier &carrier = r.server().carrier_of(nullptr);
    const auto &record = reinterpret_cast<const VC_TRAY_DATA &>(carrier.tray);
    EXPECT_EQ(std::tuple(record.ctrl_info.drive_failure_reason_code, record.target_info.info_type,
                         record.target_info.bay_number, carrier.tray_writes),
              std::tuple(FAIL_NO_LINK, TRAY_TARGET_NOT_FOUND, 3, 1));

    wall_time now;
    do_gettimeofday(&now);
    const tray_time &at = record.target_info.time_of_failure;
    tm failed = {
        .tm_min = at.minute, .tm_hour = at.hour, .tm_mday = at.day, .tm_mon = at.month - 1, .tm_year = at.year + 100};
    EXPECT_NEAR(now.tv_sec - timegm(&failed), 330, 35);
}

TEST(Carriers, ThatHangHoldUpNeitherAFailureNorTheHostsWrites)
{
    for (const u64 seed : seeds(2)) {
        // What the host's writes take while two members in turn refuse them and are failed.
        const auto time_ms = [seed](bool hanging) {
            carrier_rig r(genuine_carriers(3), seed);
            filled_volume volume({.level = raid1_triple, .drives = {0, 1, 2}});
            msleep(5000);

            u64 busy_ns = 0;
            for (const unsigned bay : {0, 1}) {
                if (hanging)
                    r.buses().misbehave(machine::carrier_place(bay), {.delay_ns = 3600 * NS_PER_SECOND});
                r.disk(bay).on_command([](const machine::ata_command &command) {
                    return command.is_write() ? machine::fault{machine::fault::abort} : machine::fault{};
                });
                const u64 start_ns = clock_ns();
                for (unsigned round = 0; round < 5; round++)
                    volume.refill(round);
                EXPECT_EQ(host::find_volume(volume.unit)->failed_drives.size(), bay + 1);
                busy_ns += clock_ns() - start_ns;
                msleep(2000);
            }
            EXPECT_EQ(r.logged("I2C ACK timed out"), hanging);
            EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
            return busy_ns / NS_PER_MS;
        };
        EXPECT_LE(time_ms(true), time_ms(false) + 100);
    }
}

TEST(CarrierConsole, MovesBytesAndRefusesWhatIsOutOfRange)
{
    carrier_rig r(genuine_carriers(2));
    ASSERT_TRUE(r.comes_to_hold(1, TRAY_SAVE_INSTALLED));
    const bytes nvram = r.buses().contents(machine::backplane_nvram_place(0));

    const std::pair<const char *, const char *> lines[] = {
        {"vc_test readh 9 0 16", "I2C Address: 0xD2\nCarrier Type: 0x3\n"},
        {"vc_test writeh 8 128 4 2", "Done. status = 4"},
        {"vc_test readd 0 128 4", "80 81 82 83"},
        {"vc_test readh 10 0 16", "can not send page value!"},
        {"vc_test bay_count", "count is 8"},
        {"vc_test bp_info", "Box 1 Backplane Info (valid = true)"},
        {"vc_test flash 8 0 1", "NULL pointer"},
        {"vc_test writeh 0 0 8 1", "Invalid device handle!"},
        {"vc_test writeh 0x100000008 128 8 1", "Handle is invalid"},
        {"vc_test writeh 8 259 1 1", "Offset is invalid"},
        {"vc_test writeh 8 128 257 1", "Count is invalid"},
        {"vc_test writeh 8 128 2 6", "Bad pattern value!"},
        {"vc_test readh 8 0 0", "Count is invalid"},
        {"vc_test writed 2 0 8 1", "D002 is not present"},
        {"vc_test show_tray 32", "D032 is not present"},
        {"vc_test reset_bus 5 100000", "Duration is invalid"},
        {"tully_test show_regs 0", "Invaid box protocol. box protocol = 4"},
        {"tully_test reg_write 44 0 0", "register write failed"},
    };
    for (const auto &[line, answer] : lines)
        EXPECT_PRED2(contains, r.console(line), answer) << line;

    for (const std::string command : {"readh", "readd", "read_regsh", "writeh", "writed", "write_byteh", "flash",
                                      "clear_wp", "show_tray", "write_tray", "bp_info", "reset_bus"})
        for (const std::string target : {"", "0", "3", "8", "28", "31", "39", "40", "255", "0xffffffff"})
            r.console("vc_test " + command + " " + target + " 255 256 5");
    for (const std::string command : {"show_regs", "reg_write", "bp_info", "reset_bus"})
        for (const std::string target : {"", "3", "4", "43", "0xffffffff"})
            r.console("tully_test " + command + " " + target + " 255 255");
    EXPECT_EQ(r.buses().contents(machine::backplane_nvram_place(0)), nvram);
}

TEST(CarrierConsole, ShowsABackplanesMicrocontroller)
{
    rig r({.disks = 2});
    r.console("tully_test reg_write 40 41 0x08");
    const std::string answer = r.console("tully_test show_regs 0");
    EXPECT_PRED2(contains, answer, "Drive Install Bits ....... 0x3\n");
    EXPECT_PRED2(contains, answer, "Bay 1 LED\n      Locate ............. On\n");
    EXPECT_PRED2(contains, r.console("vc_test writed 0 40 4 1"), "Invalid device handle!");
}

}  // namespace
}  // namespace tarvo::test
