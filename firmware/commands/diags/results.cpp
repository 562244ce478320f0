/*
 * Gathers test results in a fixed table, where the index is both the next free row and the count.
 * Taking them copies that many and resets the index under one lock, so no result is lost between
 * the two.
 */
#include "firmware/commands/diags/results.h"

#include <algorithm>
#include <utility>

#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Under the global lock.
diag_result result_diag[MAX_DIAG_RESULTS];
u32 diag_result_index;

}  // namespace

void record_diag_result(const diag_result &result)
{
    interrupts_off lock;
    if (result.error != DIAG_UNFINISHED && diag_result_index < MAX_DIAG_RESULTS)
        result_diag[diag_result_index++] = result;
}

// Entries behind the returned count stay as the caller had them.
u32 take_diag_results(std::span<diag_result, MAX_DIAG_RESULTS> results)
{
    interrupts_off lock;
    std::copy_n(result_diag, diag_result_index, results.begin());
    return std::exchange(diag_result_index, 0);
}

void finish_diag_test(const char *name, const diag_result &result)
{
    if (result.error == DIAG_PASSED)
        UART_Print(0, "%s Passed\n", name);
    else if (result.error != DIAG_UNFINISHED)
        UART_Print(0, "%s Failed:  error code = 0x%02X\n", name, result.error);
    record_diag_result(result);
}

}  // namespace tarvo
