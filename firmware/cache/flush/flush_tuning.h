// How long a volume's flushes are and how many it may have in flight, from its layout and its drives.
#pragma once

namespace tarvo {

// Global lock held, with the ranges of the lines set. Starts the volume's trends afresh.
void tune_flushes(unsigned unit);

}  // namespace tarvo
