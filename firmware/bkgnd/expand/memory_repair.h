// Backed memory has words that can't be read, and a volume is being moved through it. Its hook is in bkgnd/hooks.h.
#pragma once

namespace tarvo {

// Background task or start, with the volume's layouts known. If blocks of the chunk are lost, to such words or on the
// drives, and the old layout still has all of it, it is to be read again.
void read_damaged_chunk_again();

}  // namespace tarvo
