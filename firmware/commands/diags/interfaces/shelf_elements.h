// The elements of one type in a shelf, whatever the type is. They are those of its first two type descriptors, in that
// order. A device that is no shelf's enclosure processor has none. Task context, without the global lock.
#pragma once
#include <span>

#include "firmware/protocol/devices/ses.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// The host counts them in a byte, and doesn't get to see any more.
constexpr unsigned MAX_ELEMENTS_OF_TYPE = 255;
using element_values = std::span<be32, MAX_ELEMENTS_OF_TYPE>;

u8 GetTotalNumberOfElements(u32 sep, u8 type);

// Asks the shelf, and returns the number of elements. Those that it doesn't report are zero.
u8 diag_ses_get_status_page(u32 sep, u8 type, element_values status);

// Changes the bits of `mask` in the shelf's control page, and sends that.
[[nodiscard]] request_status SetSelectedEnclosureControl(u32 sep, u8 type, element_values values, ses_bits mask);

}  // namespace tarvo
