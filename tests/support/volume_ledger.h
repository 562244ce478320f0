// What a volume may hold, block by block, under writes from many threads, flushes and power cuts.
//
// Every write gives its blocks a new version, and a block's bytes follow from its volume, its number and its version.
#pragma once
#include <optional>
#include <set>

#include "host/management.h"
#include "tests/support/rig.h"

namespace tarvo::test {

class volume_ledger {
public:
    // How a write or a read gets to the volume.
    using writer = std::function<host::outcome(unsigned unit, u64 block, std::span<const u8> data)>;
    using reader = std::function<host::outcome(unsigned unit, u64 block, std::span<u8> data)>;

    using disk_finder = std::function<machine::disk *(unsigned drive)>;

    // `identity` tells this volume's blocks from those of every other, also of one that lay here before.
    volume_ledger(host::volume_info described, u32 identity);

    // As it was last described.
    const host::volume_info &volume = described_;

    // Any thread. Each does nothing when another thread is using one of the blocks, and fails the test on an error
    // or a wrong byte.
    void write(u64 block, u64 count, const writer &way = host::write_blocks, bool to_media = false);
    void write_to_media(u64 block, u64 count);  // with forced unit access
    void read(u64 block, u64 count, const reader &way = host::read_blocks);
    void flush();

    // Any thread. Fails the test unless a read of the block could rightly return this.
    void expect_possible(u64 block, std::span<const u8> data);

    // What was going on when the power went.
    struct circumstances {
        bool drive_caches_on;   // whatever was not flushed may be there or not, and all of it was still being written
        bool all_posted;        // by the cache's settings and its memory, so the restore mends what was cut
        bool restore_hampered;  // but for a lost member or block, in any row that the module may have held
    };

    // With no thread running.
    void note_power_cut(circumstances cut);

    // When the power has met a disk in the midst of a sector, that is unreadable, and nobody else may have it. So the
    // host writes again what was cut, as a file system would.
    void write_cut_blocks_again();
    void note_cache_drained();

    // With no thread running. A volume that is being moved into another layout has both until it is described again.
    void describe(host::volume_info now);
    bool is_being_moved() const { return old_layout_.has_value(); }
    bool is_redundant() const;

    // RAID 5 has one limit: a row that was being written when the power went may have wrong parity, and what is then
    // regenerated from it is wrong too. The first forgets the rows whose parity has been put right since; the others
    // excuse what is lost with a whole member or one block of a member in those that are left.
    void forget_mended_rows(const disk_finder &disk_of);
    void note_member_lost(unsigned drive);
    void note_block_lost(unsigned drive, u64 drive_block);

    // With no thread running, nothing dirty and all members whole. Fails the test when the copies of a written block
    // differ, or its parity doesn't fit, though no power cut has torn its row.
    void expect_redundancy(const disk_finder &disk_of);

private:
    static constexpr u32 ANYTHING = 0;

    struct block_state {
        u32 oldest = ANYTHING;  // that a read may return
        u32 newest = 0;
        u32 flushed = ANYTHING;
        u32 excuses = 0;
        u32 user = 0;  // the operation that is using it
        bool being_written = false;
        bool maybe_dirty = false;
        bool torn = false;  // it may not fit its row's parity
    };

    bool claim(u64 block, u64 count);
    std::set<u32> users_of_shared_lines() const;
    host::outcome try_to_write(u64 block, u64 count, const writer &way = host::write_blocks, bool to_media = false);
    bytes contents(u64 block, u32 version) const;
    void check(u64 block, std::span<const u8> data, const block_state &state) const;
    std::vector<const host::volume_info *> layouts_on(unsigned drive) const;
    bool may_be_unreadable(u64 block);
    std::span<block_state> row_of(const host::volume_info &layout, u64 row);
    void excuse_torn_blocks(const host::volume_info &layout, unsigned drive, u64 row, u64 first, u64 count);

    const u32 identity_;
    host::volume_info described_;
    std::optional<host::volume_info> old_layout_;  // while it is being moved
    leaf_lock lock_;
    std::vector<block_state> blocks_;
    u32 last_user_ = 0;
};

}  // namespace tarvo::test
