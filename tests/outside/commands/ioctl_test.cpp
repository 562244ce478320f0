// The character device: pass-through in its four forms, callers who lie, and the small ioctls.
#include <cstring>

#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "tests/support/driver_calls.h"

namespace tarvo::test {
namespace {

struct form {
    u32 code;
    caller_width width;
    bool big;
};
constexpr form FORMS[] = {{CISS_PASSTHRU, caller_width::bits64, false},
                          {CISS_BIG_PASSTHRU, caller_width::bits64, true},
                          {CISS_PASSTHRU32, caller_width::bits32, false},
                          {CISS_BIG_PASSTHRU32, caller_width::bits32, true}};

// One call, laid out by offset as a tool that has only the interface's description would.
struct call {
    passthru_command command;
    bytes data;
    u32 chunk_bytes = 4000;

    // Lies.
    std::optional<u32> claimed_bytes;
    std::optional<u64> claimed_address;
    bool data_read_only = false;
    bool request_read_only = false;
    size_t request_cut_by = 0;

    int run(const form &as)
    {
        user_space space;
        const u64 address = claimed_address.value_or(data_read_only ? space.map_read_only(data.data(), data.size())
                                                                    : space.map(data.data(), data.size()));
        const u32 size = claimed_bytes.value_or(data.size());
        const bool wide = as.width == caller_width::bits64;

        bytes request(as.code >> 16 & 0x3FFF, 0xEE);
        memcpy(request.data(), &command, sizeof(command));
        as.big ? (store_le32(&request[76], chunk_bytes), store_le32(&request[80], size))
               : store_le16(&request[76], size);
        wide ? store_le64(&*(request.end() - 8), address) : store_le32(&*(request.end() - 4), address);

        const size_t mapped = request.size() - request_cut_by;
        const u64 at =
            request_read_only ? space.map_read_only(request.data(), mapped) : space.map(request.data(), mapped);
        const int result = controller_ioctl(as.code, space, at, as.width);
        memcpy(static_cast<void *>(&command), request.data(), sizeof(command));
        return result;
    }
};

call read_call(unsigned unit, u32 block, u16 count)
{
    return {command_for(host::volume_lun(unit), cdb_10(SCSI_READ_10, block, count), CISS_XFER_READ),
            bytes(count * 512, 0xAA)};
}

call write_call(unsigned unit, u32 block, const bytes &data)
{
    return {command_for(host::volume_lun(unit), cdb_10(SCSI_WRITE_10, block, data.size() / 512), CISS_XFER_WRITE),
            data};
}

TEST(Ioctl, EveryFormOfPassThroughCarriesDataBothWaysAndBringsTheErrorBack)
{
    rig r({.disks = 2});
    const unsigned unit = visible_volume({.drives = {0, 1}});
    for (const form &as : FORMS) {
        SCOPED_TRACE(as.code);
        const u16 blocks = as.big ? 8000 : 127;
        const bytes data = random_blocks(blocks, as.code);

        call write = write_call(unit, 5, data), read = read_call(unit, 5, blocks);
        write.chunk_bytes = read.chunk_bytes = BIG_PASSTHRU_MAX_CHUNK_BYTES;
        EXPECT_EQ(write.run(as), 0);
        EXPECT_EQ(write.command.error_info.CommandStatus, CMD_SUCCESS);
        EXPECT_TRUE(volume_holds(unit, 5, data));
        EXPECT_EQ(read.run(as), 0);
        EXPECT_TRUE(same_blocks(read.data, data));

        // In pieces that end in the middle of blocks.
        call ragged = read_call(unit, 5, 100);
        ragged.chunk_bytes = 1602;
        EXPECT_EQ(ragged.run(as), 0);
        EXPECT_TRUE(same_blocks(ragged.data, std::span(data).first(100 * 512)));

        call beyond = read_call(unit, 1 << 30, 1);
        EXPECT_EQ(beyond.run(as), 0);
        const passthru_error_info &info = beyond.command.error_info;
        EXPECT_EQ(info.CommandStatus, CMD_TARGET_STATUS);
        EXPECT_EQ(info.ScsiStatus, SCSI_STATUS_CHECK_CONDITION);
        EXPECT_EQ(info.SenseLength, 18);
        EXPECT_EQ(info.SenseData[12], ASC_LBA_OUT_OF_RANGE);
        EXPECT_EQ(beyond.data, bytes(512, 0)) << "kernel memory has reached the caller";
    }
}

TEST(Ioctl, ACallerWhoLiesGetsAnErrorNumberAndChangesNothing)
{
    rig r({.disks = 1});
    const unsigned unit = visible_volume({.drives = {0}});
    const bytes kept = random_blocks(16, 1), other = random_blocks(16, 2);
    ASSERT_TRUE(ok(host::write_blocks(unit, 0, kept)));

    const struct {
        const char *lie;
        bool writes;
        bool big_only;
        int error;
        void (*tell)(call &);
    } lies[] = {
        {"a null buffer", true, false, -EFAULT, [](call &c) { c.claimed_address = 0; }},
        {"a kernel address", true, false, -EFAULT,
         [](call &c) { c.claimed_address = machine::TRANSFER_BUFFER_ADDRESS; }},
        {"a kernel address", false, false, -EFAULT,
         [](call &c) { c.claimed_address = machine::TRANSFER_BUFFER_ADDRESS; }},
        {"an address that wraps", true, false, -EFAULT, [](call &c) { c.claimed_address = ~u64{0} - 100; }},
        {"more data than it has", true, false, -EFAULT, [](call &c) { c.claimed_bytes = 8193; }},
        {"more room than it has", false, false, -EFAULT, [](call &c) { c.claimed_bytes = 8193; }},
        {"a read-only buffer", false, false, -EFAULT, [](call &c) { c.data_read_only = true; }},
        {"a read-only request", false, false, -EFAULT, [](call &c) { c.request_read_only = true; }},
        {"a short request", true, false, -EFAULT, [](call &c) { c.request_cut_by = 1; }},
        {"a direction without data", true, false, -EINVAL, [](call &c) { c.claimed_bytes = 0; }},
        {"a direction without data", false, false, -EINVAL, [](call &c) { c.claimed_bytes = 0; }},
        {"a long CDB", true, false, -EINVAL, [](call &c) { c.command.CdbLength = 17; }},
        {"no chunk size", true, true, -EINVAL, [](call &c) { c.chunk_bytes = 0; }},
        {"a large chunk", true, true, -EINVAL, [](call &c) { c.chunk_bytes = 128001; }},
        {"a chunk size that overflows", true, true, -EINVAL, [](call &c) { c.chunk_bytes = (1u << 27) + 4096; }},
        {"33 chunks", true, true, -EINVAL, [](call &c) { c.chunk_bytes = 255; }},
    };
    for (const form &as : FORMS) {
        for (const auto &it : lies) {
            if (it.big_only && !as.big)
                continue;
            call attempt = it.writes ? write_call(unit, 0, other) : read_call(unit, 0, 16);
            it.tell(attempt);
            const bool data_not_taken = it.writes && it.error == -EFAULT && attempt.request_cut_by == 0;
            EXPECT_EQ(attempt.run(as), as.big && data_not_taken ? -ENOMEM : it.error)
                << it.lie << ", ioctl " << std::hex << as.code;
        }
        EXPECT_EQ(controller_ioctl(as.code, {}, 0, as.width), -EINVAL);
    }
    EXPECT_TRUE(volume_holds(unit, 0, kept));
    EXPECT_EQ(attribute_of_host("commands_outstanding"), "0\n");
}

TEST(Ioctl, APassThroughWithoutMemoryFailsAndKeepsNothing)
{
    rig r({.disks = 1, .mode = scheduler_mode::simulated});
    const unsigned unit = visible_volume({.drives = {0}});
    const task_struct *caller = current_context();

    // The record, three pieces and their mapping.
    for (unsigned step = 0; step <= 5; step++) {
        unsigned calls = 0;
        set_failure_hook([&](std::string_view) { return current_context() == caller && calls++ == step; });
        EXPECT_EQ(read_call(unit, 0, 16).run(FORMS[1]), step < 5 ? -ENOMEM : 0) << step;
    }
    set_failure_hook(nullptr);
}

TEST(Ioctl, SixPassThroughsRunAtOnceAndTheSeventhIsRefused)
{
    rig r({.disks = 1});
    const unsigned unit = visible_volume({.drives = {0}});
    r.disk(0).answer_late(500 * NS_PER_MS);

    std::vector<thread> callers;
    for (unsigned i = 0; i < MAX_CONCURRENT_PASSTHRUS; i++)
        callers.emplace_back("caller", [=] { EXPECT_EQ(read_call(unit, i * 1000, 1).run(FORMS[i % 4]), 0); });
    ASSERT_TRUE(eventually([] { return attribute_of_host("commands_outstanding") == "6\n"; }));
    for (const form &as : FORMS)
        EXPECT_EQ(read_call(unit, 0, 1).run(as), -EAGAIN);

    callers.clear();
    r.disk(0).answer_late(0);
    EXPECT_EQ(read_call(unit, 0, 1).run(FORMS[0]), 0);
}

TEST(Ioctl, TheSmallCallsAnswerAlikeForBothWidthsAndOnAScsiDevice)
{
    rig r({.disks = 1});
    visible_volume({.drives = {0}});
    const bytes inquiry = host::ciss(host::CONTROLLER_LUN, {{SCSI_INQUIRY, 0, 0, 0, 36, 0}, 36}).data;
    const pci_dev *function = pci_get_subsys(0xF1A7, 0x193F, 0xF1A7, 0x3381);

    const struct {
        u32 code;
        bytes before, after;
        int result = 0;
    } calls[] = {
        {0x80084201, bytes(8, 9), {function->bus_number, function->devfn, 0, 0, 0xA7, 0xF1, 0x81, 0x33}},
        {0x80084202, bytes(8, 9), bytes(8, 0)},
        {0x40084203, {0, 0, 0, 0, 1, 0, 0, 0}, {0, 0, 0, 0, 1, 0, 0, 0}},
        {0x40084203, bytes(8, 0), bytes(8, 0), -EINVAL},
        {0x80104204, bytes(16, 9), bytes(16, 0)},
        {0x40104205, bytes(16, 9), bytes(16, 9)},
        {0x80044206, bytes(4, 9), bytes(4, 0)},
        {0x80044207, bytes(4, 9), bytes(4, 0)},
        {0x80044208, bytes(4, 9), bytes(inquiry.begin() + 32, inquiry.end())},
        {0x80044209, bytes(4, 9), {5, 0, 0, 0}},
        {0x800C4211, bytes(12, 9), {0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0}},
    };
    for (const caller_width width : {caller_width::bits64, caller_width::bits32}) {
        for (const auto &it : calls) {
            SCOPED_TRACE(testing::Message() << std::hex << it.code);
            user_space space;
            bytes argument = it.before;
            EXPECT_EQ(controller_ioctl(it.code, space, space.map(argument.data(), argument.size() - 1), width),
                      -EFAULT);
            EXPECT_EQ(controller_ioctl(it.code, space, 0, width), it.code == CISS_GET_LUN_INFO ? -EFAULT : -EINVAL);
            const u64 address = space.map(argument.data(), argument.size());
            EXPECT_EQ(scsi_ioctl(*scsi_devices().at(0), it.code, space, address, width), it.result);
            EXPECT_EQ(argument, it.after);
        }
        EXPECT_EQ(controller_ioctl(CISS_RESCAN_DISK, {}, 0, width), -ENOTTY);
    }
    EXPECT_EQ(controller_ioctl(CISS_PASSTHRU32, {}, 0, caller_width::bits64), -ENOTTY);
    EXPECT_EQ(controller_ioctl(CISS_PASSTHRU, {}, 0, caller_width::bits32), -515);
}

}  // namespace
}  // namespace tarvo::test
