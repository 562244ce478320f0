// The memory that the server's management processor shares with the controller, and how it says how often to look
// there.
#pragma once
#include "firmware/protocol/ciss.h"

namespace tarvo {

// The start of the window. The management processor writes a command, and then the controller's PCI slot into the low
// half of the ownership word, with its own number in the high half. It has the command's ErrorInfo sent to `reply`,
// whose bytes 8 to 11 are that same word with its halves exchanged: answering is what gives the window back.
constexpr u32 WINDOW_COMMAND_OFFSET = 32;
constexpr u32 WINDOW_COMMAND_BYTES = offsetof(CommandList_struct, SgList) + sizeof(sg_element);
constexpr u32 WINDOW_REPLY_OFFSET = WINDOW_COMMAND_OFFSET + WINDOW_COMMAND_BYTES;
constexpr u32 WINDOW_OWNERSHIP_OFFSET = WINDOW_REPLY_OFFSET + offsetof(ErrorInfo, MoreErrorInfo);
constexpr u32 WINDOW_SHORT_REPLY_BYTES = offsetof(ErrorInfo, SenseData);
constexpr u32 WINDOW_LEAST_BYTES = WINDOW_REPLY_OFFSET + WINDOW_SHORT_REPLY_BYTES;
static_assert(WINDOW_COMMAND_BYTES == 68 && WINDOW_OWNERSHIP_OFFSET == 108 && WINDOW_LEAST_BYTES == 116);

constexpr u16 window_owner(u32 ownership)
{
    return static_cast<u16>(ownership);
}

// The sampling control word: from the option ROM, or as the parameter of OBEL_INIT.
constexpr u32 SAMPLING_INTERVAL_MASK = 0xFFFF;  // in 1/256 s; 0 is off, and 1 as often as possible
constexpr u32 SAMPLING_ONCE_A_SECOND = 0x0100;
constexpr u32 SAMPLE_CONTROLLER = 1u << 16;
constexpr u32 SAMPLE_VOLUMES = 1u << 17;
constexpr u32 SAMPLE_INTERNAL_BOXES = 1u << 18;
constexpr u32 SAMPLE_EXTERNAL_BOXES = 1u << 19;
constexpr u32 SAMPLE_INTERNAL_DRIVES = 1u << 20;
constexpr u32 SAMPLE_EXTERNAL_DRIVES = 1u << 21;
constexpr u32 SAMPLE_HEALTH_STREAM = 1u << 22;
constexpr u32 SAMPLING_KNOWN_BITS = 0x017FFFFF;

// The configuration table's `sampling_state` has the known bits' upper half, and this once commands can be fetched.
constexpr u32 SAMPLING_STATE_STOPPED = SAMPLING_KNOWN_BITS & ~SAMPLING_INTERVAL_MASK;
constexpr u32 SAMPLING_STATE_READY = SAMPLING_STATE_STOPPED | 1;

}  // namespace tarvo
