// Writes that keep a row's parity right.
//
// A reconstruct write reads the data that it leaves alone and makes the parity anew; a full-stripe write is the one
// that has nothing to read. A backed-out write reads the old parity and the data that it replaces, and XORs both with
// the new data.
#pragma once
#include "firmware/volumes/raid/parity/parity_segment.h"

namespace tarvo {

// What is decided once for a whole request.
struct write_policy {
    bool trusts_old_parity;
    bool backing_out_saves_reads;  // with no strip missing
    bool degraded;
    u32 back_out_limit;  // longer writes are cheaper to reconstruct
    u64 first_block;
};

write_policy choose_write_policy(const parity_segment &first_segment);

// Issues the chain for the segment, or for all that the request has in the segment's row.
void issue_parity_write(parity_segment *segment, const write_policy &policy);

}  // namespace tarvo
