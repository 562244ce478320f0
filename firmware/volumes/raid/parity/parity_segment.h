// Where the parity mapper stands in a request, and the drive requests that reads and writes both build there.
#pragma once
#include "firmware/volumes/raid/common/mapping.h"

namespace tarvo {

// A segment runs from the next block to be mapped to the end of its strip or of the request.
struct parity_segment {
    logical_request *lreq;
    const logical_data *ld;
    lock_policy locks;

    u64 block;
    u32 remaining;    // blocks of the request from here on
    u32 host_offset;  // in blocks

    // Where `block` lies.
    u32 group;
    u64 group_row;
    u32 parity_index;
    u32 row_offset;
    u32 position;
    u32 strip_offset;

    u64 row_start() const { return block - row_offset; }
    u32 blocks() const;
    u8 parity_member() const;
    u8 data_member(u32 data_position) const;
};

// Fills in where the segment's `block` lies.
void locate_segment(parity_segment *segment);

// A chain that is ready to be scheduled.
struct parity_chain {
    preq_struct *first;
    u32 requests;  // with those that wait in its sequence
    u32 holders;   // of its stripe lock, if it takes one
    u32 blocks;    // of the logical request that it carries
    lock_policy locks;
};

// Schedules a chain and moves the segment on past it. Once nothing remains the logical request may be gone.
void issue_chain(parity_segment *segment, const parity_chain &chain);

// Stands for the parity strip where a data position is asked for.
constexpr u32 PARITY_POSITION = MAX_DRIVES;

// Makes a request read or write part of one strip in the segment's row, with the whole row as its lock range.
// `command` is BMIC_READ or BMIC_WRITE.
void aim_at_strip(preq_struct *preq, const parity_segment &segment, u8 command, u32 position, u32 strip_offset,
                  u32 blocks);

// A read into a buffer of its own, whose data is XORed into `target` when it arrives.
preq_struct *new_xor_read(const parity_segment &segment, u32 position, u32 strip_offset, u32 blocks, u8 *target);

// Clears a buffer that a chain's reads are XORed into. The chain waits for it.
void zero_xor_target(preq_struct *first, u8 *target, u32 blocks);

// Makes `preq` carry the segment straight between the host and its member.
parity_chain build_plain_transfer(preq_struct *preq, const parity_segment &segment);

// Whether the mapper has to reckon with missing members.
bool maps_as_degraded(const logical_data *ld);

}  // namespace tarvo
