#include "tests/support/volume_ledger.h"

#include <cstring>
#include <mutex>

namespace tarvo::test {
namespace {

using machine::SECTOR_BYTES;

struct stamp {
    u32 identity;
    u32 version;
    u64 block;
};

}  // namespace

volume_ledger::volume_ledger(host::volume_info described, u32 identity)
    : volume(std::move(described)), identity_(identity), blocks_(volume.blocks)
{}

bytes volume_ledger::contents(u64 block, u32 version) const
{
    bytes data = random_blocks(1, (u64{identity_} << 24 | version) << 24 ^ block);
    const stamp head{identity_, version, block};
    memcpy(data.data(), &head, sizeof(head));
    return data;
}

bool volume_ledger::claim(u64 block, u64 count)
{
    std::lock_guard guard(lock_);
    const std::span<block_state> range(&blocks_[block], count);
    if (std::ranges::any_of(range, &block_state::in_use))
        return false;
    for (block_state &state : range)
        state.in_use = true;
    return true;
}

void volume_ledger::write(u64 block, u64 count)
{
    if (!claim(block, count))
        return;

    bytes data(count * SECTOR_BYTES);
    std::unique_lock guard(lock_);
    const std::vector<block_state> before(&blocks_[block], &blocks_[block] + count);
    for (u64 i = 0; i < count; i++) {
        blocks_[block + i].newest++;
        blocks_[block + i].being_written = blocks_[block + i].maybe_dirty = true;
    }
    guard.unlock();
    for (u64 i = 0; i < count; i++)
        memcpy(&data[i * SECTOR_BYTES], contents(block + i, before[i].newest + 1).data(), SECTOR_BYTES);

    const host::outcome written = host::write_blocks(volume.unit, block, data);
    EXPECT_TRUE(ok(written)) << "writing U" << volume.unit;

    // A block that was excused meanwhile may have been written before the loss.
    guard.lock();
    for (u64 i = 0; i < count; i++) {
        block_state &state = blocks_[block + i];
        if (written && state.excuses == before[i].excuses)
            state.oldest = state.newest;
        state.in_use = state.being_written = false;
    }
}

void volume_ledger::read(u64 block, u64 count)
{
    if (!claim(block, count))
        return;

    bytes data(count * SECTOR_BYTES);
    const host::outcome read = host::read_blocks(volume.unit, block, data);
    EXPECT_TRUE(ok(read)) << "reading U" << volume.unit;

    std::unique_lock guard(lock_);
    const std::vector<block_state> states(&blocks_[block], &blocks_[block] + count);
    for (u64 i = 0; i < count; i++)
        blocks_[block + i].in_use = false;
    guard.unlock();
    for (u64 i = 0; read && i < count && !testing::Test::HasFailure(); i++)
        check(block + i, {&data[i * SECTOR_BYTES], SECTOR_BYTES}, states[i]);
}

void volume_ledger::check(u64 block, std::span<const u8> data, const block_state &state) const
{
    stamp found;
    memcpy(&found, data.data(), sizeof(found));
    if (state.oldest == ANYTHING || (found.version >= state.oldest && found.version <= state.newest &&
                                     same_blocks(data, contents(block, found.version))))
        return;

    ADD_FAILURE() << "block " << block << " of U" << volume.unit << " (RAID " << level_name(volume.level)
                  << ", strips of " << volume.strip_blocks << ") should be version " << state.oldest << " to "
                  << state.newest << " of volume " << identity_ << ", but calls itself version " << found.version
                  << " of block " << found.block << " of volume " << found.identity;
}

void volume_ledger::expect_possible(u64 block, std::span<const u8> data)
{
    std::unique_lock guard(lock_);
    const block_state state = blocks_.at(block);
    guard.unlock();
    check(block, data, state);
}

void volume_ledger::flush()
{
    std::unique_lock guard(lock_);
    const std::vector<block_state> before = blocks_;
    guard.unlock();

    ASSERT_TRUE(ok(host::flush_volume(volume.unit))) << "flushing U" << volume.unit;

    guard.lock();
    for (size_t i = 0; i < blocks_.size(); i++) {
        if (blocks_[i].excuses == before[i].excuses)
            blocks_[i].flushed = std::max(blocks_[i].flushed, before[i].oldest);
    }
}

void volume_ledger::note_power_cut(circumstances cut)
{
    for (size_t block = 0; block < blocks_.size(); block++) {
        block_state &state = blocks_[block];
        const bool torn = (state.being_written && !cut.all_posted) || (state.maybe_dirty && cut.restore_hampered) ||
                          (cut.drive_caches_on && (state.being_written || state.oldest != state.flushed));
        if (volume.level == host::raid_level::raid5 && torn)
            torn_rows_.insert(block / row_blocks());
        if (cut.drive_caches_on)
            state.oldest = state.flushed;
        state.in_use = state.being_written = false;
    }
}

void volume_ledger::note_cache_drained()
{
    for (block_state &state : blocks_)
        state.maybe_dirty = false;
}

void volume_ledger::forget_mended_rows(const std::function<machine::disk *(unsigned)> &disk_of)
{
    std::erase_if(torn_rows_, [&](u64 row) {
        bytes sum(volume.strip_blocks * SECTOR_BYTES);
        for (const unsigned member : volume.members) {
            const bytes strip = disk_of(member)->peek(volume.offset + row * volume.strip_blocks, volume.strip_blocks);
            std::ranges::transform(sum, strip, sum.begin(), std::bit_xor{});
        }
        return sum == bytes(sum.size());
    });
}

// Needs lock_ held.
void volume_ledger::excuse(u64 row)
{
    for (u64 block = row * row_blocks(); block < std::min<u64>((row + 1) * row_blocks(), blocks_.size()); block++) {
        blocks_[block].oldest = blocks_[block].flushed = ANYTHING;
        blocks_[block].excuses++;
    }
}

void volume_ledger::note_member_lost()
{
    std::lock_guard guard(lock_);
    for (const u64 row : torn_rows_)
        excuse(row);
}

void volume_ledger::note_block_lost(u64 drive_block)
{
    std::lock_guard guard(lock_);
    const u64 row = (drive_block - volume.offset) / volume.strip_blocks;
    if (drive_block >= volume.offset && torn_rows_.contains(row))
        excuse(row);
}

}  // namespace tarvo::test
