// Two small routines on which what is stored depends.
#include <gtest/gtest.h>

#include "firmware/base/crc32.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/records/requests/physical_request.h"

namespace tarvo::test {
namespace {

// These tests pin the checksum to its published check value and the choice between 10-byte and
// 16-byte CDBs to exact bytes.
TEST(RequestCore, TheCrcIsThatOfIeee8023)
{
    EXPECT_EQ(crc32("123456789", 9), 0xCBF43926);
}

TEST(RequestCore, ATransferGetsTheLongCdbWhenTheShortOneCannotHoldIt)
{
    // The end counts, not just the start: 0xFFFFFFF0 fits in 32 bits, but 0x20 blocks from there
    // pass 2^32. A count of 0x10000 doesn't fit in 16 bits either.
    const struct {
        u8 command;
        u64 block;
        u32 count;
        std::vector<u8> cdb;
    } cases[] = {
        {BMIC_READ, 0xFFFFFF00, 0x10, {0x28, 0, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0x10, 0}},
        {BMIC_READ, 0xFFFFFFF0, 0x20, {0x88, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xF0, 0, 0, 0, 0x20, 0, 0}},
        {BMIC_WRITE_TO_MEDIA, 1, 0x10000, {0x8A, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0}},
    };
    for (const auto &it : cases) {
        preq_struct request = {};
        build_cdb(it.command, &request, it.block, it.count, {});
        EXPECT_EQ(std::vector(request.cdb, request.cdb + request.cdb_length), it.cdb);
    }
}

}  // namespace
}  // namespace tarvo::test
