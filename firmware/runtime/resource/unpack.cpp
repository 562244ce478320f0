// Compressed images: LZSS with adaptive Huffman codes, behind a header that may stand anywhere in the image.
#include "firmware/runtime/resource/unpack.h"

#include <algorithm>
#include <array>

#include "firmware/base/checksum.h"
#include "firmware/base/wire.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

constexpr char MAGIC[] = {'O', 'R', 'X', '_', 'L', 'Z', 'H'};

struct image_header {
    char magic[7];
    u8 unused_7[13];
    u8 xsum;  // of the unpacked bytes
    u8 unused_21[4];
    le32 unpacked_size;
};
static_assert(sizeof(image_header) == 29);

constexpr unsigned WINDOW_BYTES = 4096;
constexpr unsigned MIN_MATCH = 3;
constexpr unsigned MAX_MATCH = 60;

// A symbol is a literal byte or the length of a match.
constexpr unsigned LITERALS = 256;
constexpr unsigned SYMBOLS = LITERALS + MAX_MATCH - MIN_MATCH + 1;

const image_header *find_header(const u8 *image, size_t bytes)
{
    const u8 *end = image + bytes;
    const u8 *found = std::search(image, end, std::begin(MAGIC), std::end(MAGIC));
    return static_cast<size_t>(end - found) >= sizeof(image_header) ? reinterpret_cast<const image_header *>(found)
                                                                    : nullptr;
}

// The most significant bit of each byte comes first. Beyond the end all bits are 0.
struct bit_reader {
    const u8 *data;
    size_t bytes;
    size_t position = 0;

    unsigned bit()
    {
        const size_t at = position++;
        return at / 8 < bytes ? data[at / 8] >> (7 - at % 8) & 1 : 0;
    }

    unsigned bits(unsigned count)
    {
        unsigned value = 0;
        while (count-- > 0)
            value = value << 1 | bit();
        return value;
    }
};

// The nodes are kept in the order of their frequencies, with siblings side by side and the root last.
class huffman_tree {
public:
    void reset()
    {
        for (unsigned symbol = 0; symbol < SYMBOLS; symbol++)
            nodes_[symbol] = {1, static_cast<u16>(NODES + symbol)};
        build_inner_nodes();
    }

    unsigned decode(bit_reader &input)
    {
        unsigned at = nodes_[ROOT].child;
        while (at < NODES)
            at = nodes_[at + input.bit()].child;

        count(at);
        return at - NODES;
    }

private:
    static constexpr unsigned NODES = 2 * SYMBOLS - 1;
    static constexpr unsigned ROOT = NODES - 1;
    static constexpr u16 MAX_FREQUENCY = 0x8000;

    struct node {
        u16 frequency;
        u16 child;  // the first of two, or NODES plus the symbol of a leaf
    };

    void adopt_children(unsigned at)
    {
        const unsigned child = nodes_[at].child;
        parent_[child] = static_cast<u16>(at);
        if (child < NODES)
            parent_[child + 1] = static_cast<u16>(at);
    }

    // The leaves are the first nodes, in order.
    void build_inner_nodes()
    {
        for (unsigned pair = 0, end = SYMBOLS; end < NODES; pair += 2, end++) {
            const node inner = {static_cast<u16>(nodes_[pair].frequency + nodes_[pair + 1].frequency),
                                static_cast<u16>(pair)};
            unsigned at = end;
            for (; nodes_[at - 1].frequency > inner.frequency; at--)
                nodes_[at] = nodes_[at - 1];
            nodes_[at] = inner;
        }
        for (unsigned at = 0; at < NODES; at++)
            adopt_children(at);
    }

    void halve_frequencies()
    {
        unsigned leaves = 0;
        for (const node old : nodes_)
            if (old.child >= NODES)
                nodes_[leaves++] = {static_cast<u16>((old.frequency + 1) / 2), old.child};
        build_inner_nodes();
    }

    void count(unsigned leaf)
    {
        if (nodes_[ROOT].frequency == MAX_FREQUENCY)
            halve_frequencies();

        for (unsigned at = parent_[leaf]; at != ROOT; at = parent_[at]) {
            const u16 frequency = ++nodes_[at].frequency;
            unsigned place = at;
            while (nodes_[place + 1].frequency < frequency)
                place++;

            std::swap(nodes_[at], nodes_[place]);
            adopt_children(at);
            adopt_children(place);
            at = place;
        }
        nodes_[ROOT].frequency++;
    }

    node nodes_[NODES];
    u16 parent_[NODES + SYMBOLS];
};

// The upper six bits of a distance have a fixed prefix code, shorter for nearer matches. The lower six follow as they
// are.
unsigned decode_distance(bit_reader &input)
{
    constexpr unsigned SHORTEST_CODE = 3;
    constexpr unsigned LOW_BITS = 6;
    constexpr u8 codes_of_length[] = {1, 3, 8, 12, 24, 16};

    unsigned code = input.bits(SHORTEST_CODE);
    unsigned first_value = 0;
    for (unsigned i = 0; code >= codes_of_length[i]; i++) {
        first_value += codes_of_length[i];
        code = (code - codes_of_length[i]) << 1 | input.bit();
    }
    return (first_value + code) << LOW_BITS | input.bits(LOW_BITS);
}

// Before the first byte the window holds blanks, but for the part that the packer uses to look ahead.
u8 byte_behind(const u8 *output, size_t written, unsigned distance)
{
    if (distance <= written)
        return output[written - distance];
    return distance - written <= WINDOW_BYTES - MAX_MATCH ? ' ' : 0;
}

}  // namespace

u32 UnpackedImageSize(const u8 *image, size_t image_bytes)
{
    const image_header *header = find_header(image, image_bytes);
    return header ? header->unpacked_size.get() : 0;
}

void Unpack(const u8 *image, size_t image_bytes, u8 *output)
{
    assert_task_context();
    const image_header *header = find_header(image, image_bytes);
    if (!header || header->unpacked_size == 0)
        return;

    const auto *data = reinterpret_cast<const u8 *>(header + 1);
    bit_reader input = {data, static_cast<size_t>(image + image_bytes - data)};
    const owned_buffer work = heap_buffer(sizeof(huffman_tree));
    auto &tree = work.as<huffman_tree>();
    tree.reset();

    const size_t size = header->unpacked_size;
    for (size_t written = 0; written < size;) {
        const unsigned symbol = tree.decode(input);
        if (symbol < LITERALS) {
            output[written++] = static_cast<u8>(symbol);
            continue;
        }

        const size_t end = std::min(size, written + symbol - LITERALS + MIN_MATCH);
        for (const unsigned distance = decode_distance(input) + 1; written < end; written++)
            output[written] = byte_behind(output, written, distance);
    }

    if (calculate_byte_checksum(output, size) != header->xsum)
        LOCKUP(LU_ASSERTION_ERROR, 0, "image_checksum == hdr.xsum");
}

}  // namespace tarvo
