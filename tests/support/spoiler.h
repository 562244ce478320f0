// Wrong numbers where they hurt most: at the ends of their ranges, and just beyond. Repeatable from the seed.
#pragma once
#include <random>
#include <span>

#include "platform/types.h"

namespace tarvo::test {

class spoiler {
public:
    explicit spoiler(u64 seed) : dice_(seed) {}

    u64 pick(u64 count) { return dice_() % count; }
    bool chance(unsigned one_in) { return pick(one_in) == 0; }

    u64 odd_value()
    {
        constexpr u64 EXTREMES[] = {0, 1, 2, 0x7F, 0x80, 0xFF, 0x7FFF, 0x8000, 0xFFFF, 0x7FFFFFFF, 0x80000000, ~u64{0}};
        return chance(3) ? dice_() : EXTREMES[pick(std::size(EXTREMES))] - pick(3);
    }

    // Puts an odd number of 1, 2, 4 or 8 bytes, in either byte order, somewhere into the data.
    void spoil_number(std::span<u8> data)
    {
        if (data.empty())
            return;
        const size_t width = std::min<size_t>(size_t{1} << pick(4), data.size());
        const size_t at = pick(data.size() - width + 1);
        const u64 value = odd_value();
        const bool big_endian = chance(2);
        for (size_t i = 0; i < width; i++)
            data[at + (big_endian ? width - 1 - i : i)] = static_cast<u8>(value >> 8 * i);
    }

    std::mt19937_64 &dice() { return dice_; }

private:
    std::mt19937_64 dice_;
};

}  // namespace tarvo::test
