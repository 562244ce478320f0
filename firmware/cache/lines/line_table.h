// The cache's lines: what each holds, who is using it, and how it is found. All of it needs the global lock.
//
// A line holds 32 blocks of one volume. A write line lies in backed memory and may be dirty. A read line lies in plain
// memory. A virtual line has no memory: it only remembers that its blocks were read, so that streams can be noticed.
#pragma once
#include "firmware/records/cache_state.h"

namespace tarvo {

constexpr u32 LINE_BLOCKS = 32;
constexpr u32 LINE_BYTES = LINE_BLOCKS * BLOCK_BYTES;
constexpr u32 LINES_PER_MiB = MiB / LINE_BYTES;
constexpr u32 VIRTUAL_LINES = 128;
constexpr u32 CACHE_SETS = 32768;  // in each hash table

constexpr u32 NO_LINE = ~u32{0};
constexpr u64 NO_TAG = ~u64{0};
constexpr u16 NO_SET = 0xFFFF;
constexpr u8 NO_LINE_UNIT = MAX_UNITS;

// In a map of a line's blocks the highest bit is the first block.
constexpr u32 ALL_BLOCKS = ~u32{0};

constexpr u32 block_mask(u32 first, u32 count)
{
    return static_cast<u32>(((u64{1} << count) - 1) << (LINE_BLOCKS - first - count));
}

// `cache_usage`: a line can be given another tag only while it has none of these.
constexpr line_usage Locked{0x01};  // the request that the Parse task is looking at has it, or it is reserved
constexpr line_usage R_Lock{0x02};  // it is being filled
constexpr line_usage F_Lock{0x04};  // it is being flushed
constexpr line_usage Dirty_{0x08};
constexpr line_usage Stuck_{0x10};  // its flush has failed: it keeps its dirty blocks, but is in no queue
constexpr line_usage ECCErr{0x20};
constexpr line_usage DMA_Wr{0x40};  // the host's data is being copied into it
constexpr line_usage DMA_Rd{0x80};
constexpr line_usage TOO_BUSY_TO_FLUSH = Locked | R_Lock | F_Lock | DMA_Wr;

using line_flags = flag_set<struct line_flags_tag, u8>;
constexpr line_flags FSkipped{0x01};    // its flush has been put off once
constexpr line_flags Priority{0x02};    // a request waits for its flush
constexpr line_flags NoNewWrt{0x04};    // it must not change until its flush has ended
constexpr line_flags FRd_Pend{0x08};    // the gaps between its dirty blocks are being read
constexpr line_flags F_Rd_Err{0x10};    // they couldn't be
constexpr line_flags RowInDoubt{0x40};  // a flush of it has failed or was cut off, so its row's parity may be wrong

struct cache_line_entry {
    u64 tag;  // its first block / LINE_BLOCKS
    u8 unit;
    line_flags flags;
    u8 ecc_count;
    bool sequential_write;
    u16 set;
    u8 ra_hits;      // how often read-ahead has looked at it
    u8 limit_count;  // the depth of the stream that has reached it

    u32 V_bits;   // valid
    u32 D_bits;   // dirty
    u32 ND_bits;  // written since its flush or fill began
    u32 I_bits;   // changed on the drives since then: the flush or fill must not leave them valid

    u32 run_prev;  // hints at the write lines with the tags before and after; exact between the lines of one flush
    u32 run_next;
    u32 set_prev;
    u32 set_next;
    u32 lru_prev;
    u32 lru_next;
    u32 write_time;  // on the fine timer
    u16 dma_rd_count;
    u16 dma_wr_count;

    u32 dq_prev;  // its own index while it is not queued in arrival order
    u32 dq_next;
    dirty_node *dq_node;
    u16 waiters[CACHE_WAIT_KINDS];
    u32 refused_bits;  // dirty blocks whose flush has failed: the others are tried first
};

inline cache_line_entry &line_entry(u32 line)
{
    return cache.cache_table[line];
}

inline line_usage &usage_of(u32 line)
{
    return cache.cache_usage[line];
}

inline cache_volume_record &volume_of_line(u32 line)
{
    return cache.cache_volume[line_entry(line).unit];
}

// These three take NO_LINE too.
inline bool is_real_line(u32 line)
{
    return line < cache.first_virtual_line;
}

inline bool is_write_line(u32 line)
{
    return line < cache.num_write_cache_lines;
}

inline bool line_holds(u32 line, u64 tag, unsigned unit)
{
    return line != NO_LINE && line_entry(line).tag == tag && line_entry(line).unit == unit;
}

inline bool reserved_region(u32 line)
{
    return line >= cache.reserved_first_line && line <= cache.reserved_last_line;
}

// The memory of a real line. This alone needs no lock, as long as the line is in use.
u8 *cache_line_to_address(u32 line);

// ---- The sets. A line is in one exactly while it has a tag.

constexpr u16 set_of(u64 tag, unsigned unit)
{
    return static_cast<u16>((unit * 1024 + tag) % CACHE_SETS);
}

constexpr u32 hash_table_of(u64 tag)
{
    return tag / CACHE_SETS % CACHE_HASH_TABLES;
}

// NO_LINE when there is none.
u32 find_line_in_set(u64 tag, unsigned unit);

// The line is no longer found under its old tag, and has no valid blocks. With NO_TAG it holds nothing.
void move_line_to_new_set(u32 line, u64 tag, unsigned unit);

inline void forget_line(u32 line)
{
    move_line_to_new_set(line, NO_TAG, NO_LINE_UNIT);
}

// ---- The order in which read lines and virtual lines are used again. Write lines have none.

void make_most_recent(u32 line);
void make_least_recent(u32 line);

// ---- Memory errors. Takes the lock.

// Counts one. A line with too many gets ECCErr.
void track_ecc_errors(u32 line);

}  // namespace tarvo
