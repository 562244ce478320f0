// Reporting what a shelf says of itself and can't be true.
#pragma once
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

enum enclosure_error : u8 {
    ENCL_NO_ACTIVE_MODULE = 0,
    ENCL_INVALID_BAY = 1,
    ENCL_INVALID_PAGE_LENGTH = 2,
    ENCL_INVALID_ELEMENT = 3,

    ENCL_ONCE = 0x80,  // with one of those: only the first time for each box
};

// Any context.
PRINTF_LIKE(5, 6) void SetEnclError(const char *file, u32 line, u32 box, u32 type, const char *format, ...);
#define ENCLOSURE_ERROR(...) SetEnclError(__FILE__, __LINE__, __VA_ARGS__)

}  // namespace tarvo
