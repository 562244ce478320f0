// What the performance statistics cost while they run.
#pragma once

namespace tarvo::bench {

void statistics_rows();

}  // namespace tarvo::bench
