// Drive requests that wait for each other, and the XOR work between them.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Counts a finished request out of its sequence, or gives up its hold on the stripe lock. The last member starts the
// head's chain, or fails it. False when the request's own completion has been put off until a move ends.
[[nodiscard]] bool check_for_sequence(preq_struct *preq);

// XORs element 0 of a finished request into the xor_multiply_count elements after it.
// True when to_completion_task will be called again once that is done.
[[nodiscard]] bool send_dma_xor_sequence(preq_struct *preq);

// XORs the data of a finished read into its parity_buffer_address. True when to_completion_task will be called again
// once that is done.
[[nodiscard]] bool send_dma_rxor_sequence(preq_struct *preq);

}  // namespace tarvo
