// The health stream, as a reader sees it that knows only its framing.
#include "tests/support/health_queries.h"
#include "tests/support/health_reader.h"

namespace tarvo::test {
namespace {

using machine::board;

// Each leaves two events.
void create_and_delete(unsigned unit, unsigned drive)
{
    host::delete_volume(host::create_volume({.drives = {drive}, .blocks = 256, .unit = unit}));
}

std::vector<std::string> messages_with_code(const health_reader &reader, u64 code)
{
    std::vector<std::string> messages;
    for (const health_record &event : reader.events())
        if (event.number("Extended Code") == code)
            messages.push_back(event.text("Event Message"));
    return messages;
}

TEST(HealthStream, TheManagementProcessorHearsOfADeadDiskWithoutTheHost)
{
    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        guarded_volume v(RAID5, {.spares = 1, .server = polled_server(kind)});
        v.server().management().set_controller_slot(controller_identity().pci_slot);
        send_wellness({{"TD", {0x13, 0x45, 0, 0, 0x07, 0x04, 0x20, 0x15}}, {"DW", {}}});
        v.start_load();

        health_reader reader;
        const auto listen = [&](unsigned replies) {
            while (replies-- != 0)
                reader.take(
                    through_window(v, obel_init(POLL_EVERY_TICK | SAMPLE_VOLUMES | SAMPLE_HEALTH_STREAM, 8000)).data);
        };
        listen(40);
        v.pull(2);
        ASSERT_TRUE(v.reaches_state_with_spare());
        listen(10);
        v.stop_load();

        for (const char *once : {"Controller Information", "Cache Module Information",
                                 "Cache Configuration Information", "Logical Drive Information"})
            ASSERT_EQ(reader.named(once).size(), 1u) << once;
        const health_record controller = reader.named("Controller Information")[0];
        EXPECT_EQ(controller.text("Product ID"), text_of(controller_identity().product_id));
        EXPECT_EQ(controller.number("Number of Physical Drives"), 5u);
        EXPECT_EQ(controller.number("Number of Enclosures"), reader.named("Drive Enclosure Information").size());
        EXPECT_EQ(controller.number("Board ID") >> 16, controller_identity().subsystem_id);

        const health_record volume = reader.named("Logical Drive Information")[0];
        EXPECT_EQ(volume.text("RAID Level"), "5");
        EXPECT_EQ(volume.text("Logical Unit State"), "OK");
        EXPECT_EQ(volume.number("Drive Map"), 0x0Fu);
        EXPECT_EQ(volume.number("Spare Map"), 0x10u);
        EXPECT_EQ(volume.number("Blocks on Volume"), v.blocks());

        const std::vector<health_record> drives = reader.named("Physical Drive Information");
        ASSERT_EQ(drives.size(), 5u);
        for (const health_record &drive : drives) {
            const machine::disk &disk = v.disk(drive.number("Drive Handle"));
            EXPECT_EQ(drive.text("Drive Serial Number"), disk.serial_number());
            EXPECT_EQ(drive.number("Drive Size"), disk.blocks() * 512);
        }

        EXPECT_EQ(messages_with_code(reader, 133), std::vector<std::string>{"U00 created using RAID 5"});
        const std::vector<std::string> removed = messages_with_code(reader, 2);
        ASSERT_EQ(removed.size(), 1u);
        EXPECT_TRUE(removed[0].starts_with("[2015-07-04 13:4")) << removed[0];
        EXPECT_EQ(messages_with_code(reader, 44).size(), v.count_events(EVENT_VOLUME_STATE_CHANGED));
        EXPECT_TRUE(reader.named("Last Lockup Stack").empty());
        EXPECT_EQ(occurrences(reader.console_text(), "Start Up Complete"), 1u);
    }
}

TEST(HealthStream, AShortBufferLosesNoRecord)
{
    std::map<std::string, size_t> expected;
    for (const auto &[shortest, longest] : {std::pair<size_t, size_t>{4200, 4200}, {8, 500}, {8, 200}}) {
        rig r;
        host::create_volume({.drives = {0, 1}});
        for (unsigned unit = 1; unit < 4; unit++)
            create_and_delete(unit, 2);

        // The inventory waits for a roomy buffer.
        health_reader reader;
        for (unsigned reply = 0; reply < 600; reply++) {
            r.clear_log();
            reader.read(longest - reply * 37 % (longest - shortest + 1));
            if (r.logged("Not enough bytes_available"))
                reader.read();
        }
        reader.catch_up();

        std::map<std::string, size_t> counts;
        for (const health_record &record : reader.records)
            counts[record.name]++;
        counts.erase("Serial Output Buffer Data");
        expected = expected.empty() ? counts : expected;
        EXPECT_EQ(counts, expected) << longest;
        EXPECT_EQ(reader.announced.size(), 6u);
        EXPECT_EQ(messages_with_code(reader, 133),
                  (std::vector<std::string>{"U00 created using RAID 0", "U01 created using RAID 0", "U01 was deleted",
                                            "U02 created using RAID 0", "U02 was deleted", "U03 created using RAID 0",
                                            "U03 was deleted"}));
    }
}

TEST(HealthStream, TheConsolesTextArrivesWholeInPiecesOfAnyLength)
{
    rig r({.disks = 0});
    health_reader reader;
    reader.catch_up();
    reader.records.clear();

    std::string text;
    for (unsigned line = 0; line < 12; line++)
        text += std::string(line * 27, 'a' + line) + "\n";
    bytes data(sizeof(wellness_buffer));
    std::ranges::copy(text, data.begin() + offsetof(wellness_buffer, post_log));
    ASSERT_TRUE(ok(host::bmic_write(BMIC_WRITE_WELLNESS, data)));

    for (size_t buffer = 100; buffer < 260; buffer++)
        reader.read(buffer);
    EXPECT_TRUE(contains(reader.console_text(), "Log =====\n" + text + "===== End")) << reader.console_text();
}

TEST(HealthStream, AFullRingSaysSoOnceAndTakesEventsAgainWhenItHasBeenRead)
{
    rig r({.disks = 1});
    health_reader reader;
    for (unsigned round = 1; round <= 2; round++) {
        reader.catch_up();
        reader.records.clear();
        for (unsigned i = 0; i < 160; i++) {
            create_and_delete(0, 0);
            take_events(EVENT_NONE);  // the host's own queue would say the same when it overflows
        }
        reader.catch_up();

        const std::vector<health_record> events = reader.events();
        ASSERT_EQ(events.size(), 300u);
        EXPECT_EQ(messages_with_code(reader, 1).size(), 1u);
        EXPECT_EQ(events.back().name, "Critical System Event");
        EXPECT_EQ(events.back().text("Event Message"), "Event queue overflow.");
    }
}

TEST(HealthStream, TheLastLockupComesOnceBeforeTheInventory)
{
    rig r({.disks = 0});
    r.unload();
    r.server().controller_function()->with<machine::eeprom>(machine::LOCAL_NVRAM, [](machine::eeprom &nvram) {
        constexpr unsigned CODE = 1464, CHECKSUM = 4094;
        nvram.store(CODE, bytes{0xEF});
        nvram.store(CHECKSUM, bytes{u8(nvram.contents()[CHECKSUM] - 0xEF)});
    });
    r.load();

    // The host's first words take it out of the NVRAM.
    send_wellness({{"DW", {}}});
    health_reader reader;
    reader.catch_up();
    ASSERT_EQ(reader.named("Last Lockup Stack").size(), 1u);
    EXPECT_TRUE(reader.records[0].text("Last Lockup Stack").starts_with("Last Lockup Code = 0xEF\n"));
    EXPECT_EQ(occurrences(reader.records[0].text("Last Lockup Stack"), std::string(1, 0)), 21u);

    r.reload();
    EXPECT_EQ(controller_identity().last_lockup, 0);
}

TEST(HealthStream, SamplesComeAtTheirIntervals)
{
    rig r({.disks = 3});
    set_simulated_time_limit(4000 * NS_PER_SECOND);
    host::create_volume({.drives = {0, 1}});
    health_reader reader;
    for (unsigned minute = 0; minute <= 61; minute++, msleep(60'000))
        reader.catch_up();

    const struct {
        const char *name;
        size_t records;
        double span_s;
    } sources[] = {
        {"Drive Information", 2 * 3, 3600},  {"Logical Unit Information", 2, 3600}, {"Cache Information", 2, 3600},
        {"Controller Temperature", 2, 3600}, {"Memory ECC Errors", 2, 3600},        {"CPU Information", 13, 3600},
    };
    for (const auto &[name, count, span_s] : sources) {
        const std::vector<health_record> found = reader.named(name);
        ASSERT_EQ(found.size(), count) << name;
        EXPECT_NEAR(found.back().time_s - found.front().time_s, span_s, 61) << name;
        EXPECT_EQ(std::ranges::count(reader.announced, name), 1) << name;
    }
}

TEST(HealthStream, EveryEightHoursItTellsWhatTheDisksHaveNewlyLogged)
{
    constexpr u64 CYCLE_S = 8 * 60 * 60;
    guarded_volume v(RAID5);
    set_simulated_time_limit(3 * CYCLE_S * NS_PER_SECOND);

    std::vector<u64> bad_blocks;
    const auto cause_errors = [&](unsigned count) {
        for (bad_blocks.clear(); bad_blocks.size() < count; let_seconds_pass(120))
            bad_blocks.push_back(cause_read_error(v, 1, 3 + bad_blocks.size()));
    };

    // Of a healthy disk there is one record, without an error.
    health_reader reader;
    const auto tells_them = [&] {
        std::vector<u64> blocks;
        for (const health_record &error : reader.named("Drive Error Log"))
            if (error.number("SCSI Operation") == SCSI_READ_10)
                blocks.push_back(error.number("Block"));
        EXPECT_EQ(blocks, bad_blocks);
        EXPECT_EQ(reader.named("Drive Error Log").size(), 3 + bad_blocks.size());
        reader.records.clear();
    };

    let_seconds_pass(120);
    cause_errors(3);
    reader.catch_up();
    EXPECT_TRUE(reader.named("Drive Error Log").empty());

    // Each of these replies has room for one record.
    let_seconds_pass(CYCLE_S);
    while (reader.read(200) > 4) {
    }
    tells_them();

    cause_errors(1);
    let_seconds_pass(CYCLE_S);
    reader.catch_up();
    tells_them();
}

}  // namespace
}  // namespace tarvo::test
