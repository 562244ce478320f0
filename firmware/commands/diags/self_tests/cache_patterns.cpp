/*
 * Runs one routine of the DMA engine to completion, and judges its outcome together with the ECC
 * message counters. An error of the memory goes into the result with its count, while other
 * failures keep the caller's code. The counters are read here but not reset.
 */
#include "firmware/commands/diags/self_tests/cache_patterns.h"

#include "firmware/board/halapi/ecc.h"

namespace tarvo {

pattern_outcome run_pattern(pattern_routine routine, pattern_unit_words pattern, u64 address, u32 bytes)
{
    dma_status record = {.sequence_count = 1};
    const hal_status status = routine(DMA_RUN_TO_COMPLETION, pattern.high, pattern.low, address, bytes, &record);
    return {status != HAL_OK, record.status, record.offset_to_first_mismatch};
}

diag_error diag_cache_check_for_previous_ecc_errors(diag_result &result)
{
    if (corrected_ecc_messages == 0 && uncorrectable_ecc_messages == 0)
        return DIAG_PASSED;
    result.data_1 = corrected_ecc_messages.get();
    result.data_2 = uncorrectable_ecc_messages.get();
    return DIAG_CACHE_ECC;
}

diag_error diag_cache_check_for_errors(diag_error code, const pattern_outcome &outcome, diag_result &result)
{
    if (outcome.refused)
        return code;
    // Only an uncorrectable error can explain a failed operation. Corrected ones leave `code`
    // standing.
    if (outcome.status != 0) {
        if (uncorrectable_ecc_messages == 0)
            return code;
        result.data_2 = uncorrectable_ecc_messages.get();
        return DIAG_CACHE_ECC;
    }
    // A run that went well still fails the test when the memory had to correct something.
    if (corrected_ecc_messages == 0)
        return DIAG_PASSED;
    result.data_1 = corrected_ecc_messages.get();
    return DIAG_CACHE_ECC;
}

}  // namespace tarvo
