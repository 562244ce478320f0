// The microcode of the SATA disk, and how the disk takes it in pieces.
//
// An image begins with its revision in eight characters, then its whole length and the sum of all bytes behind this
// header, each in four bytes with the lowest first. It fills whole sectors.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "platform/types.h"

namespace tarvo::machine {

constexpr size_t MICROCODE_REVISION_BYTES = 8;

std::vector<u8> make_microcode(const std::string &revision, size_t sectors);

class microcode_download {
public:
    enum class state { refused, incomplete, whole };

    // Pieces come in order, and one at offset 0 begins anew. After a refusal nothing is left of those before it.
    state take(size_t offset, std::span<const u8> piece);

    state now() const;
    std::string revision() const;  // of a whole image
    void discard() { received_.clear(); }

private:
    std::vector<u8> received_;
};

}  // namespace tarvo::machine
