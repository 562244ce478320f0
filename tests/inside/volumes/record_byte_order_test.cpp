// Every byte of the configuration record on its way to the drives, against a list by plain offsets.
#include <algorithm>
#include <memory>

#include "firmware/volumes/ris/ris_format.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using record = stored_record;

struct big_endian_run {
    size_t offset;
    size_t width;
    size_t count;
};

std::vector<big_endian_run> big_endian_runs()
{
    std::vector<big_endian_run> runs;
    const auto add = [&](size_t base, size_t stride, size_t times, std::initializer_list<big_endian_run> each) {
        for (size_t i = 0; i < times; i++)
            for (const big_endian_run &run : each)
                runs.push_back({base + i * stride + run.offset, run.width, run.count});
    };

    for (size_t section : {4, 4096, 8192, 16384, 24576})
        add(section, 0, 1, {{0, 4, 1}, {12, 2, 2}, {16, 4, 2}});
    add(0, 0, 1, {{4212, 2, 4}, {4228, 4, 3}, {4240, 2, 2}, {4608, 2, 6}, {4624, 4, 24}, {4724, 4, 2}, {4756, 4, 2}});
    add(0, 0, 1, {{8224, 2, 2}, {23584, 2, 256}, {24608, 4, 3}, {25528, 4, 2}, {26688, 4, 2}});
    add(0, 0, 1, {{25656, 2, 256}, {26176, 8, 8}, {26240, 8, 8}, {26304, 2, 1}});
    add(8228, 44, 128, {{0, 2, 3}, {8, 4, 9}});
    add(24160, 24, 16, {{10, 2, 1}});
    add(26696, 64, 4, {{10, 2, 1}, {12, 4, 3}, {28, 4, 3}, {48, 8, 2}});

    add(28680, 2080, 64, {{64, 4, 1}, {72, 4, 1}});
    for (size_t layout : {28680 + 128, 28680 + 1104}) {
        add(layout, 2080, 64, {{144, 2, 16}, {432, 2, 6}, {464, 2, 6}, {480, 8, 1}, {488, 4, 1}, {496, 8, 2}});
        add(layout, 2080, 64, {{512, 4, 1}, {544, 8, 1}, {552, 4, 4}, {568, 4, 1}, {604, 2, 1}, {608, 4, 1}});
        add(layout, 2080, 64, {{912, 4, 1}});
    }
    add(28680 + 1104, 2080, 64, {{516, 2, 1}, {521, 2, 1}, {525, 2, 1}, {528, 2, 1}});
    return runs;
}

TEST(RecordByteOrder, OnlyTheListedFieldsAreReversedAndOnlyLayoutsThatCountAreRearranged)
{
    constexpr unsigned UNUSED_UNIT = 3;
    constexpr unsigned EXPANDING_UNIT = 5;
    bytes expected = random_blocks(record::BLOCKS, 1);
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        expected[record::cfg(unit) + 4] = code_of(unit == UNUSED_UNIT ? VOL_UNUSED : VOL_OK);
    expected[record::EXPANSION_COUNT] = 1;
    expected[record::EXPANSION_QUEUE] = EXPANDING_UNIT;
    store_le32(&expected[record::VALID_LENGTH], record::unit(MAX_UNITS));

    const auto image = std::make_unique<ris>();
    u8 *const stored = reinterpret_cast<u8 *>(image.get());
    std::ranges::copy(expected, stored);
    ris_to_stored_form(image.get());

    const auto rearrange = [&](size_t cfg) {
        std::swap_ranges(&expected[cfg + 304], &expected[cfg + 432], &expected[cfg + 612]);
    };
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (unit != UNUSED_UNIT)
            rearrange(record::cfg(unit));
    rearrange(record::cfg(EXPANDING_UNIT) + record::CFG_BYTES);
    for (const auto [offset, width, count] : big_endian_runs())
        for (size_t i = 0; i < count; i++)
            std::reverse(&expected[offset + i * width], &expected[offset + (i + 1) * width]);

    std::copy_n(stored + record::CRC, 4, &expected[record::CRC]);
    const size_t first_difference = std::mismatch(expected.begin(), expected.end(), stored).first - expected.begin();
    EXPECT_EQ(first_difference, expected.size());
}

}  // namespace
}  // namespace tarvo::test
