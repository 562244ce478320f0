// The reply to the tape tools' special inquiry.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

struct tape_inquiry_reply {
    le32 part_count;
    u8 part[3][266];
};
static_assert(sizeof(tape_inquiry_reply) == 802);

}  // namespace tarvo
