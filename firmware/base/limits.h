// The sizes that the whole firmware is built around.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr unsigned MAX_DRIVES = 32;
constexpr unsigned MAX_UNITS = 64;
constexpr unsigned BLOCK_BYTES = 512;

// The end of every drive belongs to the controller.
constexpr unsigned METADATA_BLOCKS = 65536;

}  // namespace tarvo
