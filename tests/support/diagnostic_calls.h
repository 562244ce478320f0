// The host's side of DIAGS_PASS_THRU.
#pragma once
#include "firmware/protocol/bmic/diagnostics.h"
#include "firmware/protocol/ciss.h"
#include "tests/support/management_calls.h"

namespace tarvo::test {

struct diag_call {
    u16 sub_code;
    u8 function = 0;
    u16 target = 0;
    u16 parameter = 0;
    u16 extra = 0;

    host::reply read(size_t length) const { return host::ciss(host::CONTROLLER_LUN, {cdb(CISS_BMIC_READ), length}); }
    host::reply write(bytes data = {}) const
    {
        return host::ciss(host::CONTROLLER_LUN, {cdb(CISS_BMIC_WRITE), 0, std::move(data)});
    }

    // An empty reply for a failure.
    template <typename Layout>
    Layout get() const
    {
        const host::reply answer = read(sizeof(Layout));
        EXPECT_TRUE(ok(answer));
        return answer.as<Layout>();
    }

    bytes cdb(u8 opcode) const
    {
        bytes made = {opcode, 0, 0, 0, 0, 0, BMIC_DIAGS_PASS_THRU, 0, 0, function, 0, 0};
        store_le16(&made[2], target);
        store_le16(&made[4], parameter);
        store_be16(&made[7], sub_code);
        store_le16(&made[10], extra);
        return made;
    }
};

// The error that the carrier, cable or backplane interface has kept.
inline u8 interface_error(diag_sub_code api)
{
    return diag_call{api, static_cast<u8>(api == DIAG_CABLE_API ? 0xFE : 0xEF), DIAG_ALL}.get<u8>();
}

struct self_test {
    unsigned test;
    u16 subtest;
    u32 iterations = 1;
};

// Returns when the batch has ended.
inline host::reply run_batch(const std::vector<self_test> &tests)
{
    bytes data(8 * tests.size());
    for (size_t i = 0; i < tests.size(); i++) {
        data[8 * i] = static_cast<u8>(tests[i].test);
        store_le16(&data[8 * i + 2], tests[i].subtest);
        store_le32(&data[8 * i + 4], tests[i].iterations);
    }
    return diag_call{DIAG_QUEUE_TESTS, static_cast<u8>(tests.size())}.write(data);
}

inline std::vector<diag_result> fetch_results()
{
    const auto table = diag_call{DIAG_RESULTS}.get<std::array<diag_result, 2 * MAX_DIAG_RESULTS>>();
    return {table.begin(), std::ranges::find(table, 0, &diag_result::test)};
}

inline diag_result result_of(self_test test)
{
    EXPECT_TRUE(ok(run_batch({test})));
    const std::vector<diag_result> results = fetch_results();
    EXPECT_EQ(results.size(), 1u);
    return results.empty() ? diag_result{.error = DIAG_UNFINISHED} : results[0];
}

inline std::vector<int> errors_of(const std::vector<self_test> &tests)
{
    EXPECT_TRUE(ok(run_batch(tests)));
    std::vector<int> errors;
    for (const diag_result &result : fetch_results())
        errors.push_back(result.error);
    return errors;
}

// The hexadecimal number behind the last such text in the log.
inline u64 number_logged_after(const rig &r, const std::string &text)
{
    const std::string log = r.log();
    return std::stoull(log.substr(log.rfind(text) + text.size(), 20), nullptr, 16);
}

}  // namespace tarvo::test
