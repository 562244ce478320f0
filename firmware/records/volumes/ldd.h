// What the firmware keeps about each volume while it runs, beside the stored configuration.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

struct logical_drive_data {
    shared<u32> pending_unit_attentions;

    // Chains that wait for a stripe lock, linked through `next_stripe`. Guarded by `ST_Lock`.
    preq_struct *stripe_wait_head;
    preq_struct *stripe_wait_tail;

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
