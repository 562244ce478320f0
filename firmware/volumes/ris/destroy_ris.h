// Taking the configuration record off a drive that no volume uses.
#pragma once

namespace tarvo {

// Task context. Zeroes the start of every place where a record may lie, also on a drive that the host runs itself.
// False when one of them may still hold it.
[[nodiscard]] bool corrupt_ris(unsigned drive);

}  // namespace tarvo
