// What the tests of the drives' health share.
#pragma once
#include "firmware/protocol/ciss.h"
#include "host/health.h"
#include "tests/support/drive_queries.h"
#include "tests/support/filled_volume.h"
#include "tests/support/guarded_volume.h"

namespace tarvo::test {

constexpr machine::board ALL_BOARDS[] = {machine::board::split_6_4, machine::board::eight_port,
                                         machine::board::lone_ahci6};

inline void let_seconds_pass(u64 seconds)
{
    sleep_ns(seconds * NS_PER_SECOND);
}

inline unsigned times_logged(const rig &r, std::string_view text)
{
    const std::string log = r.log();
    unsigned count = 0;
    for (size_t at = log.find(text); at != log.npos; at = log.find(text, at + 1))
        count++;
    return count;
}

inline testing::AssertionResult is_refused(const host::reply &answer)
{
    if (answer.command_status == CMD_INVALID)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "the command status is " << answer.command_status;
}

// The drive's disk can't read one block, at this place of a strip, and the volume mends it. Returns the block on the
// disk.
inline u64 cause_read_error(guarded_volume &v, unsigned drive, u64 block = 5)
{
    while (v.places_of(block).at(0).bay != drive)
        block += v.STRIP;
    const u64 on_disk = v.places_of(block)[0].block;
    v.in_bay(drive).damage(on_disk);
    EXPECT_TRUE(v.reads_back(block));
    return on_disk;
}

// Where a block of the metadata area lies on the disk.
inline u64 metadata_block(const machine::disk &disk, u64 offset)
{
    return disk.blocks() - RESERVED_BLOCKS + offset;
}

}  // namespace tarvo::test
