// The surface scan builds a volume's parity, and only from then on do small writes build on the old one.
#pragma once
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {

// Instead of in a quiet time.
inline void scan_at_once()
{
    const surface_delay_request at_once{.delay = 1, .scan_limit = 0};
    EXPECT_TRUE(ok(host::bmic_write(BMIC_SET_SURFACE_DELAY, bytes_of(at_once))));
}

[[nodiscard]] inline bool parity_gets_initialised(unsigned unit)
{
    scan_at_once();
    return eventually([=] {
        const host::reply reply = host::bmic_read(BMIC_SENSE_SURFACE, sizeof(surface_status_reply));
        return reply.as<surface_status_reply>().status[unit] & SURFACE_INIT_COMPLETE.bits;
    });
}

}  // namespace tarvo::test
