// A small volume full of known data, for tests of what must not harm it.
#pragma once
#include "host/management.h"
#include "tests/support/rig.h"

namespace tarvo::test {

struct filled_volume {
    unsigned unit;
    bytes data;

    // Unless the request says otherwise it gets 384 blocks in strips of 16.
    explicit filled_volume(host::volume_request request, u64 seed = 1)
    {
        request.strip_blocks = 16;
        request.blocks = request.blocks ? request.blocks : 384;
        unit = host::create_volume(request);
        data.resize(request.blocks * machine::SECTOR_BYTES);
        refill(seed);
    }

    void refill(u64 seed)
    {
        data = random_blocks(data.size() / machine::SECTOR_BYTES, seed * 100 + unit);
        EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));
        EXPECT_TRUE(ok(host::flush_volume(unit)));
    }

    testing::AssertionResult is_whole(volume_state_code state = VOL_OK) const
    {
        const auto volume = host::find_volume(unit);
        if (!volume || volume->state != state)
            return testing::AssertionFailure() << "unit " << unit << " is " << (volume ? volume->state_name() : "gone");
        return volume_holds(unit, 0, data);
    }
};

inline volume_state_code state_of(unsigned unit)
{
    return host::sense_unit_status(unit).unit_status;
}

[[nodiscard]] inline bool reaches_state(unsigned unit, volume_state_code state)
{
    return eventually([=] { return state_of(unit) == state; });
}

template <typename Layout>
std::span<const u8> bytes_of(const Layout &layout)
{
    return {reinterpret_cast<const u8 *>(&layout), sizeof layout};
}

}  // namespace tarvo::test
