// The diagnostics in a shelf: the LED test, and the host's way to its elements, buffers, carriers and backplane.
#include <set>

#include "firmware/drives/encl/drive_leds.h"
#include "firmware/protocol/devices/carrier.h"
#include "tests/inside/enclosures/shelf_rig.h"
#include "tests/support/diagnostic_calls.h"

namespace tarvo::test {
namespace {

// The device number is cut to sixteen bits by a cast, since braces do not narrow a variable by
// themselves.
diag_call device_call(u8 function, u32 device, u16 parameter = 0, u16 offset = 0)
{
    return {DIAG_DEVICE_API, function, static_cast<u16>(device), parameter, offset};
}

// Reads the words as one run of memory, which needs be32 to be just its four bytes. {0, 0x1234}
// becomes 00 00 00 00 00 00 12 34.
bytes as_bytes(const std::vector<be32> &words)
{
    return {words.data()->bytes, words.data()->bytes + 4 * words.size()};
}

TEST(ShelfDiagnostics, TheLedTestShowsEachStateOnEverySlotAndPutsItOutAgain)
{
    in_own_process([] {
        test_shelf first, second;
        shelf_rig r(arrival::plugged, [&](sas_port &port) {
            first.plug_into(port, 0, 0b0011);
            second.plug_behind(port, first, 0);
        });
        // The mirror is there to give the slots different ordinary states: one disk good, one
        // failed, and two slots empty.
        const filled_volume volume(
            {.level = host::raid_level::raid1, .drives = {r.index_of(first.disks[0]), r.index_of(first.disks[1])}});
        host::fail_drive(r.index_of(first.disks[1]));
        const std::vector<u32> ordinary = {SHOWS_OK, SHOWS_FAULT, SHOWS_NOTHING, SHOWS_NOTHING};
        ASSERT_TRUE(first.comes_to_show(ordinary));

        // A failure asks for the LEDs more than once, and each ordinary update ends what the test shows.
        ASSERT_TRUE(eventually([] { return !led_update_needed; }));

        constexpr u32 PREDICTED = 0x40000000, FAULT = 0x20;
        // What each code the test returns has to light. A code that is not in this table makes the
        // lookup below throw.
        const std::map<u32, u32> shown_by_code = {{0, SHOWS_OK}, {128, SHOWS_REBUILD}, {1, SHOWS_IDENT},
                                                  {2, FAULT},    {130, PREDICTED},     {129, PREDICTED | SHOWS_IDENT}};
        std::set<u32> codes;
        // Odd runs pass 1 and even runs 32, and either goes on to another code. The set grows by
        // one in each of the first six runs, and the seventh must bring back a code already seen,
        // so its size stays 6.
        for (unsigned run = 1; run <= 7; run++) {
            const u32 code = result_of({15, static_cast<u16>(run % 2 ? 1 : 32)}).data_1;
            codes.insert(code);
            EXPECT_EQ(codes.size(), std::min(run, 6u));
            // The state is looked at only after two seconds, so one that an ordinary update soon
            // replaces does not pass.
            msleep(2000);
            const u32 shown = shown_by_code.at(code);
            // Empty slots show the state too, in both shelves. Slot 1, with the failed drive, has
            // SHOWS_IDLE on top of it.
            EXPECT_TRUE(first.comes_to_show({shown, shown | SHOWS_IDLE, shown, shown}));
            EXPECT_TRUE(second.comes_to_show(std::vector(4, shown)));
        }

        // Parameter 16 ends the test: the first shelf goes back to its volume's states and the
        // second, which has no disks, goes dark.
        EXPECT_EQ(result_of({15, 16}).error, 0);
        EXPECT_TRUE(first.comes_to_show(ordinary));
        EXPECT_TRUE(second.comes_to_show(std::vector(4, SHOWS_NOTHING)));
    });
}

TEST(ShelfDiagnostics, TheHostReadsAndSetsTheElementsOfAType)
{
    in_own_process([] {
        test_shelf shelf;
        // Two more groups of the same type, to see how elements are numbered across groups. The
        // 0x33 comes right after the shelf's own two, and the 0x44 is neither counted nor
        // returned.
        shelf.parts.types.push_back({COOLING, {ELEMENT_OK | 0x33}});
        shelf.parts.types.push_back({COOLING, {ELEMENT_OK | 0x44}});
        shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0); });
        const u32 sep = r.index_of(shelf.processor);
        // Looks up what the processor holds at the moment of each call, under the lock because the
        // firmware's commands change it.
        const auto second_fan = [&] { return locked([&] { return shelf.processor.control[{COOLING, 1}]; }); };

        EXPECT_EQ(device_call(0, 0xFFFF, 0x1000).get<le16>(), sep);
        EXPECT_EQ(device_call(0x11, sep, COOLING).get<u8>(), 3);
        // Changed while the firmware is running, so a status kept from the start would not satisfy
        // the next read. The fourth word has no element and stays zero.
        shelf.set_status(COOLING, 1, ELEMENT_OK | 0x22);
        EXPECT_EQ(device_call(0x12, sep, COOLING).read(16).data,
                  as_bytes({ELEMENT_OK, ELEMENT_OK | 0x22, ELEMENT_OK | 0x33, 0}));

        // One word for each of the three elements. The top bit of 0x80001234 is not part of what
        // the element ends up with.
        EXPECT_TRUE(ok(device_call(0x13, sep, COOLING).write(as_bytes({0, 0x80001234, 0}))));
        EXPECT_EQ(second_fan(), 0x1234u);
        // A fourth word is a mask of the bits to change. With 0x00F0, 0x1234 keeps 0x1204 and
        // takes 0xF0 from 0xFFFF, which makes 0x12F4.
        EXPECT_TRUE(ok(device_call(0x13, sep, COOLING).write(as_bytes({0, 0xFFFF, 0, 0x00F0}))));
        EXPECT_EQ(second_fan(), 0x12F4u);
        // Two words are too few for three elements, and the write is refused.
        EXPECT_FALSE(device_call(0x13, sep, COOLING).write(as_bytes({0, 0})));

        locked([&] {
            // A status page that announces eight bytes after its header but brings four, and no
            // element. The host then gets zeros, not leftovers.
            shelf.processor.script = answering(SCSI_RECEIVE_DIAGNOSTIC_RESULTS, {{2, 0, 0, 8, 9, 9, 9, 9}});
        });
        EXPECT_EQ(device_call(0x12, sep, COOLING).read(12).data, bytes(12));
        locked([&] { shelf.processor.script = nullptr; });

        // With the shelf gone, the old index still gives zeros for a status read, but writes and
        // buffer reads fail.
        r.detach(shelf.expander);
        wait_for_hot_plug();
        EXPECT_EQ(device_call(0x12, sep, COOLING).read(12).data, bytes(12));
        EXPECT_FALSE(device_call(0x13, sep, COOLING).write(bytes(12)));
        EXPECT_FALSE(device_call(0x10, sep).read(12));
    });
}

TEST(ShelfDiagnostics, ABufferGoesInPiecesAndStopsAtTheFirstThatFails)
{
    in_own_process([] {
        test_shelf shelf;
        shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0, 0); });
        bytes stored(30000);
        // No piece starts at the end of the store, so at first nothing fails.
        size_t failing_offset = stored.size();
        locked([&] {
            shelf.processor.script = [&](const sas_command &command) -> std::optional<sas_answer> {
                if ((command.opcode() != SCSI_READ_BUFFER && command.opcode() != SCSI_WRITE_BUFFER) ||
                    command.cdb[1] != 1 || command.cdb[2] != 7)
                    return std::nullopt;
                // Offset and length are 24-bit fields of the CDB. A piece of more than 8192 bytes
                // is refused, which forces the firmware to split.
                const u32 offset = load_be24(&command.cdb[3]), length = load_be24(&command.cdb[6]);
                if (offset == failing_offset || length > 8192)
                    return sas_answer::check(BAD_CDB_FIELD);
                // Both opcodes share these lines: what came with the command is stored, then
                // command.room bytes from the same offset go back.
                std::ranges::copy(command.data, &stored[offset]);
                return sas_answer{bytes(&stored[offset], &stored[offset + command.room])};
            };
        });

        const diag_call buffer = device_call(0x10, r.index_of(shelf.processor), 7, 100);
        // 39 blocks are 19968 bytes, so the pieces are 8192, 8192 and 3584 bytes at offsets 100,
        // 8292 and 16484.
        const bytes data = random_blocks(39, 1);
        EXPECT_TRUE(ok(buffer.write(data)));
        EXPECT_TRUE(std::equal(data.begin(), data.end(), &stored[100]));
        EXPECT_EQ(buffer.read(data.size()).data, data);

        // Now the second piece fails. The zeros of the write may replace the first 8192 bytes, but
        // all from offset 8292 on must still be the old data, which also shows that the third
        // piece was not sent.
        failing_offset = 100 + 8192;
        EXPECT_FALSE(buffer.read(data.size()));
        EXPECT_FALSE(buffer.write(bytes(data.size())));
        EXPECT_TRUE(std::equal(data.begin() + 8192, data.end(), &stored[failing_offset]));
        // The script refers to stored and failing_offset, which are destroyed before the rig and
        // the shelf.
        locked([&] { shelf.processor.script = nullptr; });
    });
}

TEST(ShelfDiagnostics, TheHostSeesItsExpandersAndTheirPhys)
{
    in_own_process([] {
        test_shelf shelf;
        second_module second(shelf);
        shelf.disks[2].link_rate = 9;
        shelf_rig r(arrival::plugged, [&](sas_port &port) {
            shelf.plug_into(port, 0, 0b0101);
            port.attach(second.expander, 4);
            shelf.populate(port, second, 0);
        });
        const u32 sep = r.index_of(shelf.processor), expander = r.index_of(shelf.expander);

        // The count comes first, then the indices. They are compared as a set because their order
        // does not matter.
        const auto expanders = device_call(0x15, sep).get<std::array<le16, 3>>();
        EXPECT_EQ(expanders[0], 2);
        EXPECT_EQ((std::set<u32>{expanders[1], expanders[2]}), (std::set{expander, r.index_of(second.expander)}));
        EXPECT_EQ(device_call(0x20, sep).read(6).data, (bytes{2, 0b11, '1', 'I', '1', 'I'}));
        EXPECT_EQ(device_call(0x02, sep).get<be64>(), shelf.processor.address);

        // Disks 0 and 2 answer to bits 1 and 3 here, and function 0x17 adds bit 0. Function 0x18
        // filters by its parameter: 1 leaves bit 3 alone, and 0xF7 lets through the same three as
        // 0x17.
        EXPECT_EQ(device_call(0x16, expander).get<le64>(), 0b1010u);
        EXPECT_EQ(device_call(0x17, expander).get<le64>(), 0b1011u);
        EXPECT_EQ(device_call(0x18, expander, 1).get<le64>(), 0b1000u);
        EXPECT_EQ(device_call(0x18, expander, 0xF7).get<le64>(), 0b1011u);
    });
}

TEST(ShelfDiagnostics, ItsCarriersAndItsBackplaneAreReachedThroughItsProcessor)
{
    in_own_process([] {
        machine::carrier carrier({.version = 0x31});
        test_shelf shelf;
        // The tail begins at byte 36 of the inquiry data, so this is its byte 54.
        shelf.processor.inquiry_tail[54 - 36] = 0x24;
        shelf_rig r(arrival::plugged, [&](sas_port &port) {
            // Carrier and backplane get a second to themselves before the shelf is plugged in, so
            // they are there when the firmware finds it.
            shelf.parts.carriers[2] = std::make_unique<machine::seated_carrier>(0, 0, carrier, 1);
            shelf.parts.backplane = std::make_unique<machine::backplane_controller>(0, 0, 1);
            msleep(1000);
            shelf.plug_into(port, 0, 0b0010);
        });
        const u16 drive = r.index_of(shelf.disks[1]), box = r.box_of(shelf);

        EXPECT_EQ((diag_call{DIAG_CARRIER_API, 0, drive}.get<carrier_registers>().application_version), 0x31);
        // The 7 goes to register 254 and the 8 to 255. The next call reads them back by box and
        // bay, where bay 2 is the one of disks[1].
        EXPECT_TRUE(ok(diag_call{DIAG_CARRIER_API, 1, drive, 254, 2}.write({7, 8})));
        EXPECT_EQ((diag_call{DIAG_CARRIER_API, 7, box, 2, 256}.read(256).data.at(255)), 8);

        // A bit is set first, or the zero after function 3 would prove nothing.
        locked([&] { shelf.parts.backplane->activity = 0b10; });
        EXPECT_TRUE(ok(diag_call{DIAG_BACKPLANE_API, 3, box}.write()));
        const auto registers = diag_call{DIAG_BACKPLANE_API, 0, box}.get<tully_pic_registers>();
        EXPECT_STREQ(registers.id_string, "Tully Backplane");
        EXPECT_EQ(registers.activity_one_shot_bits, 0);

        // From here the processor refuses the command that carrier reads go through. The read's
        // own result is dropped, and the interface's error after it is what counts.
        locked([&] { shelf.processor.script = answering(SCSI_BMIC_DATA_IN, sas_answer::check(BAD_CDB_FIELD)); });
        (void)diag_call{DIAG_CARRIER_API, 0, drive}.read(16);
        EXPECT_EQ(interface_error(DIAG_CARRIER_API), 6);
        const auto verdict = diag_call{DIAG_CARRIER_API, 5, DIAG_ALL}.get<diag_verification_reply>();
        // Needed before the next line, where a count of zero would wrap in count - 1.
        ASSERT_NE(verdict.count, 0u);
        EXPECT_EQ(verdict.failures[verdict.count - 1], r.index_of(shelf.processor));
    });
}

}  // namespace
}  // namespace tarvo::test
