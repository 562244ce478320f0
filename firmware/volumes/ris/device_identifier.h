// A volume's device identifier, which the host reads from inquiry page 0x83.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Makes up 16 bytes in the NAA 6 form. `value` is a configuration signature.
void generate_page83_data(u8 *identifier, u32 value);
bool has_page83_data(const logical_data *layout);

}  // namespace tarvo
