// The result of an operation on the card's hardware. The start prints these numbers.
#pragma once

namespace tarvo {

enum [[nodiscard]] hal_status : int;
enum hal_status : int {
    HAL_OK = 0,
    HAL_FAILED = 1,
    HAL_UNAVAILABLE = -1,  // this board has no such thing, or no usable description of it
};

}  // namespace tarvo
