// What a command would cost, and the question whether that is meant.
#pragma once
#include <string>
#include <vector>

namespace tarvo::host {

// One 'force' gives all of it up, so all is told at once. Without any cost there is no question.
void require_consent(const std::vector<std::string> &costs);

// Of writing over these disks: what the controller found on them and could not take may be all that tells where
// somebody's data lies.
std::vector<std::string> untaken_configurations(const std::vector<unsigned> &drives);

// Of saving a configuration that has these disks. One that is configured isn't erased any further.
std::vector<std::string> costs_of_configuring(const std::vector<unsigned> &drives);

}  // namespace tarvo::host
