#include "tests/support/volume_ledger.h"

#include <cstring>
#include <map>
#include <mutex>

#include "firmware/protocol/devices/scsi.h"
#include "host/cache.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {
namespace {

using host::raid_level;
using machine::SECTOR_BYTES;

struct stamp {
    u32 identity;
    u32 version;
    u64 block;
};

host::outcome write_with_fua(unsigned unit, u64 block, std::span<const u8> data)
{
    constexpr u8 FUA = 0x08;
    host::command write{{SCSI_WRITE_10, FUA, 0, 0, 0, 0, 0, 0, 0, 0}, 0, {data.begin(), data.end()}};
    store_be32(&write.cdb[2], u32(block));
    store_be16(&write.cdb[7], u16(data.size() / SECTOR_BYTES));
    return host::scsi(unit, write);
}

// What the disks hold of a volume.
class member_images {
public:
    member_images(const host::volume_info &layout, const volume_ledger::disk_finder &disk_of,
                  decltype(&machine::disk::peek) peek)
        : layout_(layout)
    {
        for (const unsigned member : layout.members)
            images_.push_back((disk_of(member)->*peek)(layout.offset, layout.blocks_per_drive));
    }

    // Whether all copies of a block are the same, or the parity beside it fits.
    bool agree_on(u64 row, u64 in_row) const
    {
        const u64 in_strip = in_row % layout_.strip_blocks;
        if (layout_.level == raid_level::raid5)
            return agree(row, in_strip, 1);
        const u64 at = (row * layout_.strip_blocks + in_strip) * SECTOR_BYTES;
        const size_t first = in_row / layout_.strip_blocks;
        for (size_t slot = first; slot < images_.size(); slot += data_strips_of(layout_))
            if (memcmp(&images_[slot][at], &images_[first][at], SECTOR_BYTES) != 0)
                return false;
        return true;
    }

    // Whether any one disk could be made from the others, in that part of the row's strips.
    bool agree(u64 row, u64 first, u64 count) const
    {
        const u64 begin = std::min(row * layout_.strip_blocks + first, layout_.blocks_per_drive) * SECTOR_BYTES;
        const u64 end = std::min(begin + count * SECTOR_BYTES, images_[0].size());
        for (u64 at = begin; at < end; at += sizeof(u64)) {
            u64 sum = 0;
            for (size_t slot = 0; slot < images_.size(); slot++) {
                const u64 word = load_le64(&images_[slot][at]);
                sum ^= word;
                if (layout_.level != raid_level::raid5 &&
                    word != load_le64(&images_[slot % data_strips_of(layout_)][at]))
                    return false;
            }
            if (layout_.level == raid_level::raid5 && sum != 0)
                return false;
        }
        return true;
    }

private:
    const host::volume_info &layout_;
    std::vector<bytes> images_;
};

}  // namespace

volume_ledger::volume_ledger(host::volume_info described, u32 identity)
    : identity_(identity), described_(std::move(described)), blocks_(volume.blocks)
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
    if (std::ranges::any_of(range, &block_state::user))
        return false;
    last_user_++;
    for (block_state &state : range)
        state.user = last_user_;
    return true;
}

void volume_ledger::write(u64 block, u64 count, const writer &way, bool to_media)
{
    EXPECT_TRUE(ok(try_to_write(block, count, way, to_media))) << "writing U" << volume.unit;
}

host::outcome volume_ledger::try_to_write(u64 block, u64 count, const writer &way, bool to_media)
{
    if (!claim(block, count))
        return {};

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

    const host::outcome written = way(volume.unit, block, data);

    // A block that was excused meanwhile may have been written before the loss.
    guard.lock();
    for (u64 i = 0; i < count; i++) {
        block_state &state = blocks_[block + i];
        if (written && state.excuses == before[i].excuses) {
            state.oldest = state.newest;
            if (to_media)
                state.flushed = state.newest;
        }
        state.user = 0;
        state.being_written = false;
    }
    return written;
}

void volume_ledger::write_to_media(u64 block, u64 count)
{
    write(block, count, write_with_fua, true);
}

void volume_ledger::read(u64 block, u64 count, const reader &way)
{
    if (!claim(block, count))
        return;

    bytes data(count * SECTOR_BYTES);
    const host::outcome read = way(volume.unit, block, data);
    EXPECT_TRUE(ok(read)) << "reading U" << volume.unit;

    std::unique_lock guard(lock_);
    const std::vector<block_state> states(&blocks_[block], &blocks_[block] + count);
    for (u64 i = 0; i < count; i++)
        blocks_[block + i].user = 0;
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

// A request that waits for its lines to be clean sends the others' writes into them past the cache module.
std::set<u32> volume_ledger::users_of_shared_lines() const
{
    std::map<u64, std::set<u32>> users;
    for (u64 block = 0; block < blocks_.size(); block++)
        if (const u32 user = blocks_[block].user)
            users[block / host::CACHE_LINE_BLOCKS].insert(user);
    std::set<u32> sharing;
    for (const auto &[line, its_users] : users)
        if (its_users.size() > 1)
            sharing.insert(its_users.begin(), its_users.end());
    return sharing;
}

void volume_ledger::note_power_cut(circumstances cut)
{
    const std::set<u32> sharing = users_of_shared_lines();
    for (block_state &state : blocks_) {
        state.torn |= (state.being_written && (!cut.all_posted || sharing.contains(state.user))) ||
                      (state.maybe_dirty && cut.restore_hampered) ||
                      (cut.drive_caches_on && (state.being_written || state.oldest != state.flushed));
        if (cut.drive_caches_on)
            state.oldest = state.flushed;
        state.user = 0;
        state.being_written = false;
    }
}

// A row that was cut may have lost its parity, and with it the data of a member that is missing.
bool volume_ledger::may_be_unreadable(u64 block)
{
    if (is_being_moved() || volume.level != raid_level::raid5)
        return is_being_moved() || blocks_[block].torn;
    const u64 row = block / (u64{volume.strip_blocks} * data_strips_of(volume));
    return std::ranges::any_of(row_of(volume, row), &block_state::torn);
}

// Where a RAID 5 lacks a member, only the parity keeps what is written to that one. There is none while the block of
// another member can't be read, and the write is refused until that block has been written.
void volume_ledger::write_cut_blocks_again()
{
    const bool may_refuse = volume.level == raid_level::raid5 && volume.state != VOL_OK;
    std::vector<u64> refused;
    bytes data(volume.blocks * SECTOR_BYTES);
    const bool all_readable = bool(host::read_blocks(volume.unit, 0, data));
    const auto is_readable = [&](u64 block) {
        return all_readable || host::read_blocks(volume.unit, block, std::span(data).first(SECTOR_BYTES));
    };
    for (u64 block = 0; block < volume.blocks; block++) {
        if (!blocks_[block].torn && is_readable(block))
            continue;
        EXPECT_TRUE(may_be_unreadable(block)) << "block " << block << " of U" << volume.unit;

        // What has been regenerated there from a torn row is back if the power goes again before the next flush.
        blocks_[block].flushed = ANYTHING;
        if (!may_refuse)
            write(block, 1);
        else if (!try_to_write(block, 1))
            refused.push_back(block);
    }
    for (const u64 block : refused)
        write(block, 1);
}

void volume_ledger::note_cache_drained()
{
    for (block_state &state : blocks_)
        state.maybe_dirty = false;
}

// ---- Layouts.

void volume_ledger::describe(host::volume_info now)
{
    if (now.state != VOL_NEEDS_EXPAND && now.state != VOL_EXPANDING)
        old_layout_.reset();
    else if (!old_layout_)
        old_layout_ = described_;
    described_ = std::move(now);
    blocks_.resize(volume.blocks);
}

bool volume_ledger::is_redundant() const
{
    return volume.level != raid_level::raid0 && (!old_layout_ || old_layout_->level != raid_level::raid0);
}

// The volume's layouts, old or new, that have parity and the drive as a member.
std::vector<const host::volume_info *> volume_ledger::layouts_on(unsigned drive) const
{
    std::vector<const host::volume_info *> found;
    for (const host::volume_info *layout : {&described_, old_layout_ ? &*old_layout_ : nullptr})
        if (layout && layout->level == raid_level::raid5 && std::ranges::count(layout->members, drive))
            found.push_back(layout);
    return found;
}

// Empty behind the last.
std::span<volume_ledger::block_state> volume_ledger::row_of(const host::volume_info &layout, u64 row)
{
    const u64 length = u64{layout.strip_blocks} * data_strips_of(layout);
    const u64 first = std::min<u64>(row * length, blocks_.size());
    return std::span(blocks_).subspan(first, std::min<u64>(length, blocks_.size() - first));
}

void volume_ledger::forget_mended_rows(const disk_finder &disk_of)
{
    if (is_being_moved() || std::ranges::none_of(blocks_, &block_state::torn))
        return;

    // The cut may have spoiled a sector of the parity, also beside the blocks that were being written.
    const auto is_readable = [&](u64 row) {
        return std::ranges::none_of(volume.members, [&](unsigned member) {
            return disk_of(member)->is_damaged(volume.offset + row * volume.strip_blocks, volume.strip_blocks);
        });
    };

    // A repair that a disk has only in its cache can be lost once more.
    const member_images now(volume, disk_of, &machine::disk::peek);
    const member_images flushed(volume, disk_of, &machine::disk::peek_what_is_flushed);
    for (u64 row = 0; !row_of(volume, row).empty(); row++)
        if (is_readable(row) && now.agree(row, 0, volume.strip_blocks) && flushed.agree(row, 0, volume.strip_blocks))
            for (block_state &state : row_of(volume, row))
                state.torn = false;
}

// Rows count only where something has been written, since the rest is put right in the controller's own time.
void volume_ledger::expect_redundancy(const disk_finder &disk_of)
{
    if (is_being_moved() || !is_redundant())
        return;
    const member_images images(volume, disk_of, &machine::disk::peek);
    for (u64 row = 0; !row_of(volume, row).empty(); row++) {
        const std::span<block_state> blocks = row_of(volume, row);
        if (std::ranges::any_of(blocks, &block_state::torn))
            continue;
        for (u64 i = 0; i < blocks.size(); i++)
            ASSERT_TRUE(blocks[i].oldest == ANYTHING || images.agree_on(row, i))
                << "nobody could stand in for the drive of block " << &blocks[i] - &blocks_[0] << " of U" << volume.unit
                << " (RAID " << level_name(volume.level) << ", strips of " << volume.strip_blocks << ")";
    }
}

// Needs lock_ held. Of what the drive has in one row, from that place in its strip on.
void volume_ledger::excuse_torn_blocks(const host::volume_info &layout, unsigned drive, u64 row, u64 first, u64 count)
{
    const std::span<block_state> blocks = row_of(layout, row);
    const auto is_torn = [&](u64 place) {
        for (; place < blocks.size(); place += layout.strip_blocks)
            if (blocks[place].torn)
                return true;
        return false;
    };
    for (unsigned strip = 0; strip < data_strips_of(layout); strip++) {
        if (layout.members[data_slot_of(layout, row, strip)] != drive)
            continue;
        for (u64 place = first; place < first + count; place++) {
            const u64 block = u64{strip} * layout.strip_blocks + place;
            if (block >= blocks.size() || !is_torn(place))
                continue;
            blocks[block].oldest = blocks[block].flushed = ANYTHING;
            blocks[block].excuses++;
        }
    }
}

void volume_ledger::note_member_lost(unsigned drive)
{
    std::lock_guard guard(lock_);
    for (const host::volume_info *layout : layouts_on(drive))
        for (u64 row = 0; !row_of(*layout, row).empty(); row++)
            excuse_torn_blocks(*layout, drive, row, 0, layout->strip_blocks);
}

void volume_ledger::note_block_lost(unsigned drive, u64 drive_block)
{
    std::lock_guard guard(lock_);
    for (const host::volume_info *layout : layouts_on(drive)) {
        const u64 block = drive_block - layout->offset;
        if (drive_block >= layout->offset)
            excuse_torn_blocks(*layout, drive, block / layout->strip_blocks, block % layout->strip_blocks, 1);
    }
}

}  // namespace tarvo::test
