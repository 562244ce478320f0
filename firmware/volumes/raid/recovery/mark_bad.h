// Makes a block unreadable on purpose, so that a read of lost data fails instead of returning what happens to be there.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

constexpr unsigned MARK_BAD_BUFFER_BLOCKS = 2;

// Task context. `buffer` is transfer memory. A `corrupt_bytes` of 0 takes the usual window and also enters the block
// in the media error list. The result is for status_failed().
[[nodiscard]] request_status mark_bad_permanently(unsigned drive, u64 block, u32 corrupt_bytes, u32 first_byte,
                                                  logical_request *lreq, u8 *buffer);

// For the console.
[[nodiscard]] request_status mark_ure(unsigned drive, u64 block);

}  // namespace tarvo
