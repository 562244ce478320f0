// Every block that is written carries the number of its write and its own address, and is noise made from the two.
#include "tests/support/volume_model.h"

#include "host/block_queue.h"
#include "host/dma_buffer.h"

#include <cstring>
#include <numeric>
#include <random>

#define UNCHECKED __attribute__((no_sanitize("address", "undefined", "thread")))

namespace tarvo::test {

namespace {

using host::block_queue;
using host::raid_level;

constexpr u64 STILL_RUNNING = ~u64{0};
constexpr unsigned MOST_PIECES = 32;
constexpr size_t PIECE_GAP = 64;
constexpr size_t WORDS = BLOCK_BYTES / sizeof(u64);

UNCHECKED void make_block(u8 *data, u64 write, u64 block)
{
    u64 words[WORDS] = {};
    if (write != 0) {
        words[0] = write;
        words[1] = block;
        u64 state = (write << 32 ^ block) * 0xD1B54A32D192ED03;
        for (size_t i = 2; i < WORDS; i++) {
            state = state * 6364136223846793005 + 1442695040888963407;
            words[i] = state ^ state >> 29;
        }
    }
    memcpy(data, words, BLOCK_BYTES);
}

UNCHECKED void xor_into(u8 *target, const u8 *source, size_t length)
{
    for (size_t i = 0; i < length; i += sizeof(u64))
        *reinterpret_cast<u64 *>(target + i) ^= *reinterpret_cast<const u64 *>(source + i);
}

// Lengths near a block, a strip and a row are all likely, and so are starts and ends on their boundaries.
std::pair<u64, u32> random_range(std::mt19937_64 &random, u64 volume_blocks, u32 strip, u32 row, u32 longest)
{
    const u32 scales[] = {8, strip, row, 3 * row, longest};
    const u32 grains[] = {1, 1, strip, row};
    const u32 grain = grains[random() % std::size(grains)];
    const u64 block = random() % volume_blocks / grain * grain;

    u64 count = 1 + random() % scales[random() % std::size(scales)];
    if (random() % 3 == 0)
        count = round_up(block + count, u64{grains[random() % std::size(grains)]}) - block;
    return {block, u32(std::min({count, u64{longest}, volume_blocks - block}))};
}

// Half of the commands get a list of pieces, which need not be whole blocks.
std::vector<std::span<u8>> scatter(std::mt19937_64 &random, u8 *memory, size_t length)
{
    std::vector<size_t> cuts{0, length};
    const size_t grain = random() % 2 ? BLOCK_BYTES : 4;
    for (size_t more = random() % 2 ? 0 : random() % MOST_PIECES; more != 0; more--)
        cuts.push_back(random() % length / grain * grain);
    std::ranges::sort(cuts);

    std::vector<std::span<u8>> pieces;
    for (size_t i = 0; i + 1 < cuts.size(); i++)
        if (cuts[i] != cuts[i + 1])
            pieces.emplace_back(memory + cuts[i] + i * PIECE_GAP, cuts[i + 1] - cuts[i]);
    return pieces;
}

}  // namespace

struct volume_model::command {
    u64 block;
    u32 count;
    bool writing;
    bytes data;

    u64 write;                  // its number
    std::vector<u64> at_begin;  // of a read: latest_begin_ of its blocks

    host::dma_buffer memory;
    std::vector<std::span<u8>> pieces;
};

unsigned data_strips_of(const host::volume_info &volume)
{
    const unsigned members = unsigned(volume.members.size());
    switch (volume.level) {
    case raid_level::raid1:
        return members / 2;
    case raid_level::raid1_triple:
        return members / 3;
    case raid_level::raid5:
        return members - 1;
    default:
        return members;
    }
}

unsigned parity_slot_of(const host::volume_info &volume, u64 row, const host::volume_request &request)
{
    const unsigned members = unsigned(volume.members.size());
    const unsigned turn = (row >> request.parity_shift_factor) % members;
    const bool right_rotating = request.parity_distribution_mode & 1;
    return right_rotating ? turn : members - 1 - turn;
}

unsigned data_slot_of(const host::volume_info &volume, u64 row, unsigned strip, const host::volume_request &request)
{
    if (volume.level != raid_level::raid5)
        return strip;
    const unsigned parity = parity_slot_of(volume, row, request);
    const bool symmetric = request.parity_distribution_mode & 2;
    return symmetric ? (parity + 1 + strip) % unsigned(volume.members.size()) : strip + (strip >= parity);
}

volume_model::volume_model(rig &machine, const host::volume_request &request)
    : machine_(machine), request_(request), volume_(host::find_volume(host::create_volume(request)).value()),
      latest_begin_(volume_.blocks)
{}

void volume_model::begin(command &it)
{
    it.data.resize(size_t{it.count} * BLOCK_BYTES);
    std::lock_guard guard(lock_);
    if (!it.writing) {
        it.at_begin.assign(&latest_begin_[it.block], &latest_begin_[it.block] + it.count);
        return;
    }
    it.write = writes_.size();
    writes_.push_back({++clock_, STILL_RUNNING});
    for (u32 i = 0; i < it.count; i++)
        make_block(&it.data[size_t{i} * BLOCK_BYTES], it.write, it.block + i);
}

void volume_model::end(command &it)
{
    std::lock_guard guard(lock_);
    if (it.writing)
        writes_[it.write].ended = ++clock_;
    for (u32 i = 0; i < it.count && !failed_; i++) {
        if (it.writing)
            latest_begin_[it.block + i] = std::max(latest_begin_[it.block + i], writes_[it.write].began);
        else
            check_block(&it.data[size_t{i} * BLOCK_BYTES], it.block + i, it.at_begin[i]);
    }
}

void volume_model::check_block(const u8 *data, u64 block, u64 not_ended_before)
{
    const u64 write = load_le64(data);
    u8 expected[BLOCK_BYTES];
    make_block(expected, write, block);

    const bool whole = write < writes_.size() && memcmp(data, expected, BLOCK_BYTES) == 0;
    if (whole && writes_[write].ended >= not_ended_before)
        return;

    failed_ = true;
    ADD_FAILURE() << "block " << block << (whole ? " is stale: it holds write " : " is damaged: it claims write ")
                  << write << " of block " << load_le64(data + sizeof(u64));
}

void volume_model::run_thread(const workload &load, unsigned number)
{
    std::mt19937_64 random(load.seed * 1000 + number);
    block_queue queue(unit());
    ASSERT_TRUE(queue);
    const u32 longest = load.longest ? load.longest : queue.largest_command_blocks();
    const u32 strip = volume_.strip_blocks;
    std::vector<command> commands(load.depth);

    const auto finish_one = [&] {
        const block_queue::finished result = queue.wait();
        command &it = commands[result.tag];
        EXPECT_TRUE(ok(result)) << (it.writing ? "writing " : "reading ") << it.count << " at " << it.block;
        for (u8 *to = it.data.data(); const std::span<u8> piece : it.pieces)
            to = std::ranges::copy(piece, to).out;
        if (result)
            end(it);
        return result.tag;
    };

    for (unsigned sent = 0; sent < load.commands; sent++) {
        const size_t tag = sent < load.depth ? sent : finish_one();
        command &it = commands[tag];
        std::tie(it.block, it.count) = random_range(random, volume_.blocks, strip, strip * data_strips(), longest);
        it.writing = random() % 100 < load.write_percent;
        begin(it);

        it.memory = host::dma_buffer(it.data.size() + MOST_PIECES * PIECE_GAP);
        it.pieces = scatter(random, it.memory.data(), it.data.size());
        for (const u8 *from = it.data.data(); const std::span<u8> piece : it.pieces) {
            if (it.writing)
                memcpy(piece.data(), from, piece.size());
            else
                memset(piece.data(), 0xEE, piece.size());
            from += piece.size();
        }
        queue.submit(it.writing ? block_queue::writing : block_queue::reading, it.block, it.pieces, tag);
    }
    while (queue.outstanding() != 0)
        finish_one();
}

void volume_model::run(const workload &load)
{
    std::vector<thread> threads;
    for (unsigned number = 0; number < load.threads; number++)
        threads.emplace_back("workload", [this, &load, number] { run_thread(load, number); });
}

void volume_model::write(u64 block, u32 count)
{
    command it{};
    it.block = block;
    it.count = count;
    it.writing = true;
    begin(it);
    EXPECT_TRUE(ok(host::write_blocks(unit(), block, it.data)));
    end(it);
}

bytes volume_model::read_all()
{
    command it{};
    it.count = u32(volume_.blocks);
    begin(it);
    EXPECT_TRUE(ok(host::read_blocks(unit(), 0, it.data)));
    end(it);
    return std::move(it.data);
}

bytes volume_model::expected_image(unsigned slot, const bytes &contents) const
{
    const bool has_parity = volume_.level == raid_level::raid5;
    const size_t strip_bytes = size_t{volume_.strip_blocks} * BLOCK_BYTES;
    bytes image(volume_.blocks_per_drive * BLOCK_BYTES);

    for (size_t at = 0, index = 0; at < contents.size(); at += strip_bytes, index++) {
        const u64 row = index / data_strips();
        const unsigned holder = data_slot(row, index % data_strips());
        if (has_parity ? slot == holder || slot == parity_slot(row) : slot % data_strips() == holder)
            xor_into(&image.at(row * strip_bytes), &contents[at], std::min(strip_bytes, contents.size() - at));
    }
    return image;
}

testing::AssertionResult volume_model::disks_agree(std::optional<unsigned> missing)
{
    const bytes contents = read_all();
    for (unsigned slot = 0; slot < volume_.members.size(); slot++) {
        const unsigned drive = volume_.members[slot];
        if (drive == missing)
            continue;
        const bytes image = machine_.disk(drive).peek(volume_.offset, volume_.blocks_per_drive);
        if (auto result = same_blocks(image, expected_image(slot, contents)); !result)
            return result << ", on drive " << drive;
    }
    return testing::AssertionSuccess();
}

std::vector<unsigned> first_drives(unsigned count)
{
    std::vector<unsigned> drives(count);
    std::iota(drives.begin(), drives.end(), 0u);
    return drives;
}

}  // namespace tarvo::test
