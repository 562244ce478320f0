// The results of the tests, which gather until the host fetches them.
#pragma once
#include <span>

#include "firmware/protocol/bmic/diagnostics.h"

namespace tarvo {

// A result that finds the table full is dropped, and so is DIAG_UNFINISHED.
void record_diag_result(const diag_result &result);

// Empties the table, and returns how many it held.
u32 take_diag_results(std::span<diag_result, MAX_DIAG_RESULTS> results);

// Prints "<name> Passed" or "<name> Failed" with the code, and records the result.
void finish_diag_test(const char *name, const diag_result &result);

}  // namespace tarvo
