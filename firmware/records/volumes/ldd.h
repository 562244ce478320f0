// What the firmware keeps about each volume while it runs, beside the stored configuration.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/list.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/physical_request.h"

namespace tarvo {

using stripe_wait_queue = list_queue<&preq_struct::next_stripe>;

struct logical_drive_data {
    shared<u32> pending_unit_attentions;

    // Chains that wait for a stripe lock. Guarded by `ST_Lock`.
    stripe_wait_queue stripe_waiters;

    // The group row that the parity mapper handled last.
    shared<u64> last_parity_row;

    // Performance statistics.
    shared<u32> read_latency_wraps;
    shared<u32> write_latency_wraps;
    shared<u64> next_read_block;
    shared<u64> next_write_block;
};

inline logical_drive_data ldd[MAX_UNITS];

}  // namespace tarvo
