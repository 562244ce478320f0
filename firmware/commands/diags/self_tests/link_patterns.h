// Data that puts a test pattern on a drive's link.
#pragma once
#include <span>

#include "firmware/protocol/bmic/diagnostics.h"

namespace tarvo {

constexpr u32 LINK_PATTERN_BYTES = 8192;

enum class link_kind { sas, sata };

void build_link_pattern(link_pattern pattern, link_kind link, std::span<u8, LINK_PATTERN_BYTES> buffer);

}  // namespace tarvo
