// Filling and checking the cache module's memory with the DMA engine, for its two tests. Task context.
#pragma once
#include "firmware/board/hal_varkel/dma_engine.h"
#include "firmware/protocol/bmic/diagnostics.h"

namespace tarvo {

// The 16 bytes that the engine repeats, or from which it starts its sequence.
struct pattern_unit_words {
    u64 low;
    u64 high;
};

constexpr pattern_unit_words LFSR_SEED = {0xAB196390BDF67899, 0x1928374699112345};

struct pattern_outcome {
    bool refused;  // the engine hasn't run
    u16 status;
    u32 offset_to_first_mismatch;
};

// Runs a fill or a check of the DMA engine.
using pattern_routine = hal_status (*)(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record);
pattern_outcome run_pattern(pattern_routine routine, pattern_unit_words pattern, u64 address, u32 bytes);

// DIAG_CACHE_ECC, with the counts in the result, when the memory has reported any error since they were last reset.
[[nodiscard]] diag_error diag_cache_check_for_previous_ecc_errors(diag_result &result);

// After an operation: `code` when it has failed, unless an error of the memory explains that, or has come with it.
[[nodiscard]] diag_error diag_cache_check_for_errors(diag_error code, const pattern_outcome &outcome,
                                                     diag_result &result);

}  // namespace tarvo
