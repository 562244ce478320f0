// What the bays of a rig show.
#pragma once
#include "tests/support/rig.h"

namespace tarvo::test {

// As the microcontroller's registers have them.
constexpr u8 DARK = 0x00, FAULT = 0x03, FAILING = 0x02, LOCATE = 0x08, ONLINE = 0x10, REBUILD = 0x40;

// The bays from `first` on.
inline testing::AssertionResult bays_come_to_show(rig &r, const std::vector<int> &expected, unsigned first = 0,
                                                  double seconds = 1)
{
    std::vector<int> shown;
    const auto matches = [&] {
        shown.clear();
        while (shown.size() < expected.size())
            shown.push_back(r.server().leds(first + shown.size()).value_or(DARK));
        return shown == expected;
    };
    if (eventually(matches, seconds))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "the bays show " << testing::PrintToString(shown);
}

// All that the bay shows until `done`, a change at a time.
inline std::vector<int> watch_bay(rig &r, unsigned bay, const std::function<bool()> &done)
{
    std::vector<int> seen;
    for (const u64 limit_ns = clock_ns() + 300 * NS_PER_SECOND; !done() && clock_ns() < limit_ns; msleep(5))
        if (const int leds = r.server().leds(bay).value_or(DARK); seen.empty() || seen.back() != leds)
            seen.push_back(leds);
    return seen;
}

template <typename Use>
auto with_backplane(rig &r, unsigned backplane, Use use)
{
    return r.server().controller_function()->with<machine::backplane_controller>(
        machine::backplane_controller_place(backplane), use);
}

}  // namespace tarvo::test
