#include "machine/microcode.h"

#include <algorithm>
#include <numeric>

#include "firmware/base/wire.h"
#include "machine/sata_device.h"

namespace tarvo::machine {
namespace {

struct microcode_header {
    char revision[MICROCODE_REVISION_BYTES];
    le32 length;
    le32 sum;
};

u32 sum_of_body(const std::vector<u8> &image)
{
    return std::accumulate(image.begin() + sizeof(microcode_header), image.end(), u32{0});
}

}  // namespace

std::vector<u8> make_microcode(const std::string &revision, size_t sectors)
{
    std::vector<u8> image(sectors * SECTOR_BYTES);
    std::iota(image.begin(), image.end(), u8{0});
    auto &header = *reinterpret_cast<microcode_header *>(image.data());
    std::ranges::fill(header.revision, ' ');
    revision.copy(header.revision, sizeof(header.revision));
    header.length = image.size();
    header.sum = sum_of_body(image);
    return image;
}

microcode_download::state microcode_download::take(size_t offset, std::span<const u8> piece)
{
    if (offset == 0)
        discard();
    const bool in_order = offset == received_.size() && !piece.empty();
    received_.insert(received_.end(), piece.begin(), piece.end());
    const state result = in_order ? now() : state::refused;
    if (result == state::refused)
        discard();
    return result;
}

microcode_download::state microcode_download::now() const
{
    if (received_.size() < sizeof(microcode_header))
        return state::refused;
    const auto &header = *reinterpret_cast<const microcode_header *>(received_.data());
    if (received_.size() < header.length)
        return state::incomplete;
    return received_.size() == header.length && sum_of_body(received_) == header.sum ? state::whole : state::refused;
}

std::string microcode_download::revision() const
{
    return {received_.begin(), received_.begin() + MICROCODE_REVISION_BYTES};
}

}  // namespace tarvo::machine
