// The fields of the management commands' data that are worth showing and setting from the console.
#pragma once
#include "firmware/runtime/console/dump.h"

namespace tarvo {

struct bmic_info {
    u8 opcode;
    const field_description *fields;  // or null
    u32 parameter;                    // with which the command gives the data that they describe
};

bmic_info bmic_info_of(u8 opcode);

}  // namespace tarvo
