// Data that puts a test pattern on a drive's link.
//
// The link layer XORs each frame with a fixed sequence, so a pattern sent as it is would arrive as noise. Here it is
// XORed with that sequence beforehand, and the link's scrambler takes it out again. What is to look random on the wire
// is simply left constant.
#include "firmware/commands/diags/self_tests/link_patterns.h"

#include <array>

namespace tarvo {
namespace {

constexpr u32 D10_2 = 0x4A4A4A4A;

// The jitter tolerance pattern of the SAS standard, once for each running disparity.
constexpr auto jtpat = [] {
    constexpr struct {
        u32 dword;
        unsigned times;
    } runs[] = {{0x7E7E7E7E, 41}, {0x7E7E7E74, 1}, {0x7EABB5B5, 1}, {0xB5B5B5B5, 12}, {0xB55E4A7E, 1},
                {0x7E7E7E7E, 41}, {0x7E7E7E6B, 1}, {0x7E544A4A, 1}, {D10_2, 12},      {0x4ABEB57E, 1}};

    std::array<u32, 112> table{};
    size_t filled = 0;
    for (const auto &run : runs)
        for (unsigned i = 0; i < run.times; i++)
            table[filled++] = run.dword;
    return table;
}();

// x^16 + x^15 + x^13 + x^4 + 1, started anew for each frame.
struct scrambler {
    static constexpr u16 TAPS = 0xA011;
    u16 state = 0xFFFF;

    u32 next()
    {
        u32 dword = 0;
        for (unsigned bit = 0; bit < 32; bit++) {
            const u32 out = state >> 15;
            dword |= out << bit;
            state = static_cast<u16>(state << 1 ^ (out ? TAPS : 0));
        }
        return dword;
    }
};

struct frame_layout {
    unsigned header_dwords;
    unsigned data_dwords;
};
constexpr frame_layout SAS_FRAME = {6, 256};
constexpr frame_layout SATA_FRAME = {1, 2048};

u32 payload_dword(link_pattern pattern, unsigned index, u32 scrambling, u32 previous)
{
    if (pattern == PATTERN_RANDOM)
        return 0;
    if (pattern == PATTERN_D10_2)
        return D10_2 ^ scrambling;
    if (pattern == PATTERN_JTPAT || index < jtpat.size())
        return jtpat[index % jtpat.size()] ^ scrambling;
    return pattern == PATTERN_JTPAT_THEN_D10_2 ? D10_2 ^ scrambling : previous;
}

template <typename Dword>
void fill_frames(link_pattern pattern, frame_layout frame, std::span<u8> buffer)
{
    auto *dwords = reinterpret_cast<Dword *>(buffer.data());
    scrambler sequence;
    for (unsigned i = 0; i < frame.header_dwords; i++)
        sequence.next();

    u32 previous = 0;
    for (unsigned i = 0; i < frame.data_dwords; i++)
        dwords[i] = previous = payload_dword(pattern, i, sequence.next(), previous);
    for (size_t i = frame.data_dwords; i < buffer.size() / sizeof(Dword); i++)
        dwords[i] = dwords[i - frame.data_dwords];
}

}  // namespace

void build_link_pattern(link_pattern pattern, link_kind link, std::span<u8, LINK_PATTERN_BYTES> buffer)
{
    if (link == link_kind::sata)
        fill_frames<le32>(pattern, SATA_FRAME, buffer);
    else
        fill_frames<be32>(pattern, SAS_FRAME, buffer);
}

}  // namespace tarvo
