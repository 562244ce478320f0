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
    // `identity` tells this volume's blocks from those of every other, also of one that lay here before.
    volume_ledger(host::volume_info volume, u32 identity);

    const host::volume_info volume;

    // Any thread. Each does nothing when another thread is using one of the blocks, and fails the test on an error
    // or a wrong byte.
    void write(u64 block, u64 count);
    void read(u64 block, u64 count);
    void flush();

    // Any thread. Fails the test unless a read of the block could rightly return this.
    void expect_possible(u64 block, std::span<const u8> data);

    // What was going on when the power went.
    struct circumstances {
        bool drive_caches_on;   // whatever was not flushed may be there or not, and all of it was still being written
        bool all_posted;        // no write went past the cache module, so the restore mends every row that was cut
        bool restore_hampered;  // but for a lost member or block, in any row that the module may have held
    };

    // With no thread running.
    void note_power_cut(circumstances cut);
    void note_cache_drained();

    // RAID 5 has one limit: a row that was being written when the power went may have wrong parity, and what is then
    // regenerated from it is wrong too. The first forgets the rows whose parity has been put right since; the others
    // excuse those that are left, when a whole member or one block of a member is lost.
    void forget_mended_rows(const std::function<machine::disk *(unsigned drive)> &disk_of);
    void note_member_lost();
    void note_block_lost(u64 drive_block);

private:
    static constexpr u32 ANYTHING = 0;

    struct block_state {
        u32 oldest = ANYTHING;  // that a read may return
        u32 newest = 0;
        u32 flushed = ANYTHING;
        u32 excuses = 0;
        bool in_use = false;
        bool being_written = false;
        bool maybe_dirty = false;
    };

    bool claim(u64 block, u64 count);
    bytes contents(u64 block, u32 version) const;
    void check(u64 block, std::span<const u8> data, const block_state &state) const;
    u64 row_blocks() const { return u64{volume.strip_blocks} * (volume.members.size() - 1); }
    void excuse(u64 row);

    const u32 identity_;
    leaf_lock lock_;
    std::vector<block_state> blocks_;
    std::set<u64> torn_rows_;
};

}  // namespace tarvo::test
