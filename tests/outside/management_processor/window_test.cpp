// The management processor's window: a second door into the controller, while the host goes on using the first.
#include "firmware/protocol/bmic/flush_cache_buffer.h"
#include "firmware/protocol/management_processor/sample.h"
#include "tests/support/drive_queries.h"
#include "tests/support/filled_volume.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/window_calls.h"

namespace tarvo::test {
namespace {

using machine::board;

const host::command TEST_UNIT_READY = {.cdb = {SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}};

// A command that leaves its number in the log each time that it runs.
host::command numbered(u32 number)
{
    return {.cdb = bmic_cdb(CISS_BMIC_READ, BMIC_CSMI_PASS_THRU, 1000 + number, 28), .in_bytes = 28};
}

size_t times_run(const rig &r, u32 number)
{
    char line[64];
    snprintf(line, sizeof(line), "Unknown CSMI command: 0x%x\n", 1000 + number);
    return occurrences(r.log(), line);
}

u8 tell_slot(rig &r)
{
    const u8 slot = controller_identity().pci_slot;
    r.server().management().set_controller_slot(slot);
    return slot;
}

TEST(Window, ACommandGetsTheAnswerThatTheHostGets)
{
    const struct {
        host::lun_address lun;
        host::command command;
        u16 status;
    } cases[] = {
        {{}, {{SCSI_INQUIRY, 0, 0, 0, 36, 0}, 36}, CMD_SUCCESS},
        {{}, {bmic_cdb(CISS_BMIC_READ, BMIC_SENSE_CONFIG, 0, 372), 372}, CMD_SUCCESS},
        {{}, {bmic_cdb(CISS_BMIC_READ, BMIC_ID_PHYS_DRIVE, 0x63000000, 16), 16}, CMD_INVALID},
        {host::volume_lun(1), {{SCSI_READ_10, 0, 0, 0, 0, 5, 0, 0, 30, 0}, 30 * 512}, CMD_SUCCESS},
        {host::volume_lun(1), {{SCSI_READ_10, 0, 0, 1, 0, 0, 0, 0, 1, 0}, 512}, CMD_TARGET_STATUS},
        {host::drive_lun(1), {{SCSI_INQUIRY, 0, 0, 0, 36, 0}, 36}, CMD_SUCCESS},
        {host::drive_lun(1), {{SCSI_READ_10, 0, 0x7F, 0, 0, 0, 0, 0, 1, 0}, 512}, CMD_TARGET_STATUS},
    };

    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        guarded_volume v(RAID1, {.server = polled_server(kind)});
        for (unsigned bay = 2; bay < 5; bay++)
            v.plug(bay, v.new_disk());
        v.reload();
        filled_volume other({.level = host::raid_level::raid5, .drives = {2, 3, 4}});
        tell_slot(v);
        v.start_load();

        // A whole row, and part of the next.
        const bytes written = random_blocks(31, 7);
        const host::command write = {{SCSI_WRITE_10, 0, 0, 0, 0, 16, 0, 0, 31, 0}, 0, written};
        EXPECT_EQ(through_window(v, write, host::volume_lun(1)).error_info.CommandStatus, CMD_SUCCESS);
        std::ranges::copy(written, other.data.begin() + 16 * 512);

        for (const auto &[lun, command, status] : cases) {
            const auto [info, data] = through_window(v, command, lun);
            const host::reply expected = host::ciss(lun, command);
            EXPECT_EQ(expected.command_status, status);
            EXPECT_EQ(info.CommandStatus, expected.command_status);
            EXPECT_EQ(info.ScsiStatus, expected.status);
            EXPECT_EQ(bytes(info.SenseData, info.SenseData + expected.sense.size()), expected.sense);
            EXPECT_TRUE(!expected || data == expected.data);
        }
        v.stop_load();
        EXPECT_TRUE(other.is_whole());
    }
}

TEST(Window, PollingIsOffUntilObelInitAsksForItAndKeepsToTheInterval)
{
    rig r({.disks = 0});
    machine::management_processor &processor = r.server().management();
    processor.hand_over(window_command(r, {}, numbered(0)));
    EXPECT_FALSE(processor.await(10));

    EXPECT_TRUE(ok(host::ciss({}, obel_init(5 * SAMPLING_ONCE_A_SECOND, 32))));
    EXPECT_TRUE(r.logged("Obel command polling interval=5.000 seconds"));
    EXPECT_FALSE(processor.await(4.5));
    EXPECT_TRUE(processor.await(1));
    EXPECT_EQ(times_run(r, 0), 1u);

    // The last of them turns the polling off, and is still answered.
    for (const u32 control : {0x100, 0x100, 2, 0x80, 0})
        EXPECT_EQ(load_le32(&through_window(r, obel_init(control, 32)).data[4]), control);
    processor.hand_over(window_command(r, {}, numbered(1)));
    EXPECT_FALSE(processor.await(10));
}

TEST(Window, ACommandRunsOnceWhateverTheHostDoesMeanwhile)
{
    for (const u64 seed : seeds(6)) {
        guarded_volume v(RAID5, {.seed = seed, .server = polled_server(board(seed % 3))});
        tell_slot(v);
        v.start_load();

        std::atomic<bool> stop{false};
        std::atomic<u32> sent{0};
        thread processor("management", [&] {
            for (; !stop; sent++) {
                through_window(v, numbered(sent));
                through_window(v, obel_init(POLL_EVERY_TICK | SAMPLE_INTERNAL_DRIVES | SAMPLE_HEALTH_STREAM, 8000));
            }
        });

        for (unsigned round = 0; round < 15; round++) {
            msleep(v.pick(400));
            sleep_ns(v.pick(10 * NS_PER_MS));
            switch (round % 5) {
            case 0:
                EXPECT_TRUE(ok(host::bmic_write(BMIC_FLUSH_CACHE, bytes_of(flush_cache_buffer{}))));
                break;
            case 1:
                EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
                EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
                break;
            case 2:
                send_wellness({{"PS", {u8(round)}}, {"DW", {}}});
                EXPECT_EQ(tell_slot(v), round);
                break;
            case 3:
                EXPECT_TRUE(ok(host::ciss({}, obel_init(POLL_EVERY_TICK | SAMPLE_HEALTH_STREAM, 8000))));
                break;
            case 4:
                v.stop_load();
                v.reload();
                tell_slot(v);
                v.start_load();
            }
        }

        stop = true;
        processor.join();
        v.stop_load();
        EXPECT_GT(sent, 10u);
        for (u32 number = 0; number < sent; number++)
            ASSERT_EQ(times_run(v, number), 1u) << number;
        EXPECT_TRUE(v.reads_back());
    }
}

TEST(Window, ACommandWhoseReplyDoesNotGiveItBackRunsOnceForEachTimeThatItIsHandedOver)
{
    rig r({.disks = 0, .server = polled_server()});
    machine::management_processor &processor = r.server().management();
    CommandList_struct unanswered = window_command(r, {}, numbered(0));
    unanswered.ErrorInfoLength = 0;
    CommandList_struct answered_elsewhere = window_command(r, {}, numbered(1));
    answered_elsewhere.ErrorInfoAddress = answered_elsewhere.ErrorInfoAddress + 64;
    for (unsigned times = 1; times < 3; times++) {
        for (const u32 number : {0, 1}) {
            processor.take_back();
            msleep(100);
            processor.hand_over(number == 0 ? unanswered : answered_elsewhere);
            EXPECT_FALSE(processor.await(2));
            EXPECT_EQ(times_run(r, number), times);
        }
    }

    // Another may follow at once.
    through_window(r, numbered(2));
    EXPECT_EQ(times_run(r, 1), 2u);
    EXPECT_EQ(times_run(r, 2), 1u);
}

TEST(Window, ACommandThatWasGivenUpLeavesItsAnswerToNoOther)
{
    guarded_volume v(RAID1, {.server = polled_server()});
    machine::management_processor &processor = v.server().management();
    const host::command read = {{SCSI_READ_10, 0, 0, 0, 0, 16, 0, 0, 1, 0}, 512};
    for (const unsigned rest_ms : {0, 100, 5000}) {
        v.disk(0).answer_late(2 * NS_PER_SECOND);
        v.disk(1).answer_late(2 * NS_PER_SECOND);
        processor.hand_over(window_command(v, host::volume_lun(0), read));
        EXPECT_FALSE(processor.await(1));
        v.disk(0).answer_late(0);
        v.disk(1).answer_late(0);
        processor.take_back();
        msleep(rest_ms);
        through_window(v, numbered(rest_ms));
        EXPECT_EQ(times_run(v, rest_ms), 1u);
    }
}

TEST(Window, NothingOutsideTheWindowIsTouched)
{
    constexpr u32 BYTES = 2048, MARGIN = 1024;
    constexpr u64 START = machine::MANAGEMENT_WINDOW_ADDRESS, END = START + BYTES;
    using list = CommandList_struct;
    const struct {
        bool answered;
        void (*spoil)(list &);
    } cases[] = {
        {true, [](list &it) { it.SgList[0].address = END - 511; }},
        {true, [](list &it) { it.SgList[0].address = START - 1; }},
        {true, [](list &it) { it.SgList[0].address = machine::TRANSFER_BUFFER_ADDRESS; }},
        {true, [](list &it) { it.SgList[0].address = ~u64{0} - 100; }},
        {true, [](list &it) { it.SgList[0].length = 0xFFFFFE00; }},
        {true, [](list &it) { it.SgList[0].flags = CISS_SG_CHAIN; }},
        {true,
         [](list &it) {
             it.SgList[0] = {END, 16, CISS_SG_CHAIN}, it.sg_total = 2;
         }},
        {true, [](list &it) { it.SgInList = 2, it.sg_total = 2; }},
        {true, [](list &it) { it.SgInList = 200, it.sg_total = 200; }},
        {false, [](list &it) { it.ErrorInfoAddress = END - 15; }},
        {false, [](list &it) { it.ErrorInfoAddress = START - 8; }},
        {false, [](list &it) { it.ErrorInfoAddress = END - 16, it.Cdb[2] = 0x7F; }},  // its sense data would not fit
        {false, [](list &it) { it.ErrorInfoLength = 0; }},
        {false, [](list &it) { it.ErrorInfoLength = 4, it.Cdb[2] = 0x7F; }},  // nor here
    };

    machine::server_options server = polled_server();
    server.firmware.management_window_bytes = BYTES;
    guarded_volume v(RAID1, {.server = server});
    machine::management_processor &processor = v.server().management();
    const std::span<u8> before(processor.window().data() - MARGIN, MARGIN),
        behind(before.data() + MARGIN + BYTES, MARGIN);
    std::ranges::fill(before, 0xA5);
    std::ranges::fill(behind, 0xA5);
    v.start_load();

    const host::command read = {{SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, 512};
    for (const auto &[answered, spoil] : cases) {
        list command = window_command(v, host::volume_lun(0), read);
        spoil(command);
        processor.hand_over(command);
        const std::optional<window_answer> answer = processor.await(1);
        ASSERT_EQ(answer.has_value(), answered);
        if (answered) {
            EXPECT_EQ(answer->error_info.CommandStatus, CMD_INVALID);
        } else {
            processor.take_back();
            msleep(100);
        }
        EXPECT_EQ(through_window(v, TEST_UNIT_READY).error_info.CommandStatus, CMD_SUCCESS);
    }
    EXPECT_EQ(occurrences(v.log(), "Problem returning shared memory ownership"), 4u);
    EXPECT_EQ(occurrences(v.log(), "Returning ownership of shared memory to Obel after"), 4u);

    // The last bytes of the window are as good as any, also for a disk that would like an even count.
    list command = window_command(v, host::volume_lun(0), read);
    command.SgList[0].address = END - 512;
    EXPECT_EQ(through_window(v, command).error_info.CommandStatus, CMD_SUCCESS);
    command = window_command(v, host::drive_lun(0), read);
    command.SgList[0] = {END - 511, 511, 0};
    through_window(v, command);

    v.stop_load();
    EXPECT_EQ(std::ranges::count(before, 0xA5) + std::ranges::count(behind, 0xA5), 2 * MARGIN);
}

TEST(Window, OneThatIsTooSmallForAReplyIsNeverPolled)
{
    for (const u32 window_bytes : {WINDOW_LEAST_BYTES - 1, WINDOW_LEAST_BYTES}) {
        machine::server_options server = polled_server();
        server.firmware.management_window_bytes = window_bytes;
        rig r({.disks = 0, .server = server});
        EXPECT_TRUE(ok(host::ciss({}, obel_init(POLL_EVERY_TICK, 32))));

        r.server().management().hand_over(window_command(r, {}, TEST_UNIT_READY));
        EXPECT_EQ(r.server().management().await(2).has_value(), window_bytes == WINDOW_LEAST_BYTES);
        EXPECT_EQ(r.logged("PSC: Invalid host address"), window_bytes < WINDOW_LEAST_BYTES);
    }
}

TEST(Window, AnOwnerThatKeepsItIsReportedOnce)
{
    machine::server_options server;
    server.firmware.sampling_control = SAMPLING_ONCE_A_SECOND;
    rig r({.disks = 0, .server = server});
    msleep(250'000);
    through_window(r, TEST_UNIT_READY);
    EXPECT_EQ(occurrences(r.log(), "has been held for 120 sec by owner 0x100"), 1u);
    EXPECT_EQ(occurrences(r.log(), "has finally been released"), 1u);
}

// ---- The sample

template <typename Record>
std::vector<Record> take_list(std::span<const u8> &rest)
{
    const auto &list = *reinterpret_cast<const sample_list *>(rest.data());
    const auto *first = reinterpret_cast<const Record *>(&list + 1);
    rest = rest.subspan(list.section_bytes);
    if (list.section_bytes == sizeof(le32))
        return {};
    EXPECT_EQ(list.record_bytes, sizeof(Record));
    return {first, first + list.count};
}

TEST(Sample, ItShowsWhatTheOtherCommandsShowAndIsCutToTheBuffer)
{
    constexpr u32 EVERYTHING = SAMPLE_CONTROLLER | SAMPLE_VOLUMES | SAMPLE_INTERNAL_BOXES | SAMPLE_INTERNAL_DRIVES;

    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        guarded_volume v(RAID5, {.spares = 1, .server = {.kind = kind}});
        v.start_load();
        v.pull(1);
        ASSERT_TRUE(v.reaches_state_with_spare());

        const host::reply answer = host::ciss({}, obel_init(EVERYTHING, 13000));
        const auto header = answer.as<sample_header>();
        EXPECT_EQ(header.flags, 0);
        const auto &controller = *reinterpret_cast<const sample_controller *>(&answer.data[16]);
        const identify_controller_reply identity = controller_identity();
        EXPECT_EQ(controller.pci[0], identity.pci_slot);
        EXPECT_EQ(controller.subsystem_id >> 16, identity.subsystem_id);
        EXPECT_EQ(text_of(controller.product_id), text_of(identity.product_id));

        std::span<const u8> rest(&answer.data[80], header.used_bytes - 80);
        const auto volumes = take_list<sample_volume>(rest);
        const auto boxes = take_list<sample_box>(rest);
        const auto drives = take_list<sample_drive>(rest);
        EXPECT_TRUE(rest.empty());
        EXPECT_EQ(boxes.size(), identity.enclosure_count);
        ASSERT_EQ(volumes.size(), 1u);
        EXPECT_EQ(volumes[0].blocks, v.blocks());
        EXPECT_EQ(volumes[0].state, v.info().state);
        EXPECT_EQ(volumes[0].fault_tolerance_mode, FT_RAID5);

        ASSERT_GE(drives.size(), 5u);
        for (const sample_drive &drive : std::span(drives).first(5)) {
            const identify_physical_drive_reply expected = drive_identity(drive.drive);
            EXPECT_EQ(text_of(drive.serial_number), text_of(expected.serial_number));
            EXPECT_EQ(drive.blocks, expected.total_blocks);
            EXPECT_EQ(drive.box, expected.box_index);
            EXPECT_EQ(drive.temperature, expected.temperature_current);
            EXPECT_EQ(drive.failure_reason, expected.last_failure_reason);
        }
        EXPECT_EQ(drives[0].status, SAMPLED_DRIVE_PRESENT | SAMPLED_DRIVE_CONFIGURED);
        EXPECT_EQ(drives[1].status, SAMPLED_DRIVE_NOT_SPINNING | SAMPLED_DRIVE_CONFIGURED);
        EXPECT_NE(drives[1].failure_reason, 0);
        EXPECT_EQ(drives[4].status, SAMPLED_DRIVE_PRESENT | SAMPLED_DRIVE_CONFIGURED | SAMPLED_DRIVE_SPARE);

        const host::reply cut = host::ciss({}, obel_init(EVERYTHING, 64));
        EXPECT_EQ(cut.as<sample_header>().flags, SAMPLE_WAS_CUT);
        EXPECT_EQ(cut.as<sample_header>().used_bytes, header.used_bytes);
        EXPECT_TRUE(std::equal(cut.data.begin() + 4, cut.data.end(), answer.data.begin() + 4));
        EXPECT_EQ(host::ciss({}, obel_init(SAMPLE_EXTERNAL_DRIVES, 64)).as<sample_header>().used_bytes, 32u);
        v.stop_load();
    }
}

}  // namespace
}  // namespace tarvo::test
