// A volume's device identifier, which the host reads from inquiry page 0x83, and other numbers that nobody else makes
// up.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Makes up 16 bytes in the NAA 6 form. `value` is a configuration signature.
void generate_page83_data(u8 *identifier, u32 value);

// Another number at each call, on this controller and on any other, as far as 16 bits can tell. `value` may be
// anything.
u16 unique_number(u32 value);

bool has_page83_data(const logical_data *layout);

// The two records speak of one volume, in whatever configuration.
bool same_volume(const logical_data &a, const logical_data &b);

}  // namespace tarvo
