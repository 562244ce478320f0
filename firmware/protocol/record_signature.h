// By this the firmware and the host's tools know a copy of the configuration record on a drive.
#pragma once

namespace tarvo {

inline constexpr char ris_signature[] = "QVVX_RIS";
constexpr unsigned RIS_SIGNATURE_OFFSET = 8;

}  // namespace tarvo
