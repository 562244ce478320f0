// How tests choose their seeds and their scheduler, and how a long run or a repeat overrides that.
#pragma once
#include <functional>
#include <vector>

#include "platform/kernel.h"

namespace tarvo::test {

// Seeds 1 to `count`. TARVO_SEEDS=10 runs ten times as many; TARVO_SEED=7 runs that one alone.
std::vector<u64> seeds(unsigned count);

// As many for each of some tests, so that a test runner can spread them over its processors.
std::vector<u64> share_of_seeds(unsigned size, unsigned share, unsigned shares);

// Simulated, unless TARVO_REAL is set.
scheduler_mode default_mode();

// The command that runs the current test again with this seed alone.
std::string command_to_repeat(u64 seed);

// Runs `body` in a child process, whose failures are the test's. A module that is linked in can start only once in a
// process, and routines that are called directly leave their globals behind: every such test, and every seed of it,
// goes inside this.
void in_own_process(const std::function<void()> &body);

}  // namespace tarvo::test
