// Commands as the server's management processor sends them, and the host's records for WRITE_WELLNESS.
#pragma once
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/bmic/wellness.h"
#include "tests/support/rig.h"

namespace tarvo::test {

using window_answer = machine::management_processor::answer;

constexpr u32 POLL_EVERY_TICK = 1;

inline machine::server_options polled_server(machine::board kind = machine::board::split_6_4)
{
    machine::server_options options{.kind = kind};
    options.firmware.sampling_control = POLL_EVERY_TICK;
    return options;
}

// The parameter goes big-endian into bytes 2 to 5 and the length into bytes 7 and 8. Only the low
// 16 bits of the length are sent: 8000 becomes 0x1F 0x40, and 65536 would become 0.
inline bytes bmic_cdb(u8 form, u8 opcode, u32 parameter, size_t length)
{
    bytes cdb = {form, 0, 0, 0, 0, 0, opcode, 0, 0, 0};
    store_be32(&cdb[2], parameter);
    store_be16(&cdb[7], u16(length));
    return cdb;
}

inline host::command obel_init(u32 control, size_t length)
{
    return {.cdb = bmic_cdb(CISS_BMIC_READ, BMIC_OBEL_INIT, control, length), .in_bytes = length};
}

// A command may move data both ways. Both directions then share one buffer, which is made as long
// as the longer of the two.
inline CommandList_struct window_command(rig &r, const host::lun_address &lun, const host::command &what)
{
    const auto direction =
        ciss_direction((what.in_bytes ? CISS_XFER_READ : 0) | (what.out.empty() ? 0 : CISS_XFER_WRITE));
    return r.server().management().command(std::bit_cast<ciss_lun>(lun), what.cdb, direction,
                                           std::max(what.in_bytes, what.out.size()));
}

inline window_answer through_window(rig &r, const CommandList_struct &command, const bytes &data = {})
{
    r.server().management().hand_over(command, data);
    const std::optional<window_answer> answer = r.server().management().await(300);
    EXPECT_TRUE(answer) << "the window has not come back";
    // A silent window fails the test but doesn't stop the caller: it gets CMD_TIMEOUT and zeros,
    // as many as the first scatter entry is long, so that it can still copy from the data.
    return answer.value_or(window_answer{{.CommandStatus = CMD_TIMEOUT}, bytes(command.SgList[0].length)});
}

inline window_answer through_window(rig &r, const host::command &what, const host::lun_address &lun = {})
{
    return through_window(r, window_command(r, lun, what), what.out);
}

// A CSMI request goes out and comes back in the same buffer.
inline bytes csmi(rig &r, u32 code, bytes request)
{
    const window_answer answer = through_window(
        r, {bmic_cdb(CISS_BMIC_WRITE, BMIC_CSMI_PASS_THRU, code, request.size()), request.size(), request});
    EXPECT_EQ(answer.error_info.CommandStatus, CMD_SUCCESS);
    return answer.data;
}

// The tag has room for the closing zero of a literal; only its two letters are sent.
struct wellness_record {
    char tag[3];
    bytes data;
};

inline bytes wellness_data(const std::vector<wellness_record> &records)
{
    bytes data = {'<', 'H', 'W', '>'};
    for (const auto &[tag, content] : records) {
        // A record is its two letters, its length with the low byte first, and its content: 300
        // bytes give 0x2C 0x01. A content over 65535 bytes would not match the length written.
        data.insert(data.end(), {u8(tag[0]), u8(tag[1]), u8(content.size()), u8(content.size() >> 8)});
        data.insert(data.end(), content.begin(), content.end());
    }
    return data;
}

inline void send_wellness(const std::vector<wellness_record> &records)
{
    EXPECT_TRUE(ok(host::bmic_write(BMIC_WRITE_WELLNESS, wellness_data(records))));
}

// Overlapping hits count, since the search goes on one character after the last: "aa" is in "aaa"
// twice.
inline size_t occurrences(std::string_view text, std::string_view part)
{
    size_t count = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
        count++;
    return count;
}

}  // namespace tarvo::test
