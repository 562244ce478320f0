// The host's data under every way of cutting it into a list: copies, a drive's share, and the engine beneath them.
#include <cstring>
#include <numeric>
#include <random>
#include <thread>

#include "firmware/board/hal_varkel/xor.h"
#include "firmware/board/halapi/dma.h"
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/drives/core/sg.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/sampling_state.h"
#include "firmware/runtime/resource/shram.h"
#include "firmware/runtime/resource/xrram.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

// Marks bytes that a copy must leave alone. In the small range checks it cannot be mistaken for
// data, which runs from 1 upwards in the list and from 0x80 in the local buffer.
constexpr u8 UNTOUCHED = 0xEE;

// Data in separate allocations, so that a step beyond any element is noticed. A piece of length 0 stands for a bit
// bucket of `BUCKET_BYTES`.
struct scattered_data {
    static constexpr u32 BUCKET_BYTES = 3;

    std::vector<bytes> pieces;
    std::vector<sg_element> list;
    // Maps each offset in the list to the byte behind it, so that expected results can be worked
    // out without walking the elements.
    std::vector<u8 *> byte_at;  // null in a bit bucket
    logical_request request{};

    explicit scattered_data(const std::vector<u32> &lengths)
    {
        pieces.reserve(lengths.size());
        for (const u32 length : lengths) {
            bytes &piece = pieces.emplace_back(length);
            // The values run on across the pieces. With lengths {2, 0, 3} the first piece holds 1
            // and 2, the bucket covers offsets 2 to 4, and the last piece starts at offset 5 with
            // the value 6.
            std::iota(piece.begin(), piece.end(), u8(byte_at.size() + 1));
            list.push_back(length ? sg_element{address_of(piece.data()), length}
                                  : sg_element{BIT_BUCKET_ADDRESS, BUCKET_BYTES});
            for (u32 i = 0; i < list.back().length; i++)
                byte_at.push_back(length ? &piece[i] : nullptr);
        }
        // The request points into this object's own list. A copy of the object would still refer
        // to the list and bytes of the original, so it is built in place and not copied.
        request.sg = list.data();
        request.sg_count = u32(list.size());
    }

    // The list as one flat run of bytes. Buckets have no content and read as UNTOUCHED, which is
    // also what a copy from them leaves in the receiving buffer.
    bytes contents() const
    {
        bytes all;
        for (const u8 *byte : byte_at)
            all.push_back(byte ? *byte : UNTOUCHED);
        return all;
    }
};

// Bit n of `cuts` ends an element after byte n.
std::vector<u32> lengths_of(u32 total, u32 cuts)
{
    // With a total of 6 and cuts 0b101, elements end after bytes 0 and 2, which gives {1, 2, 3}. A
    // cut after the last byte is ignored, since the empty element it would add stands for a
    // bucket.
    std::vector<u32> lengths{0};
    for (u32 i = 0; i < total; i++) {
        lengths.back()++;
        if (cuts >> i & 1 && i + 1 < total)
            lengths.push_back(0);
    }
    return lengths;
}

// Copies each range in both directions and compares it with a result worked out byte by byte.
// Ranges may start or end one byte behind the list, and counts of 0 are included. The copy has to
// stop at the end of the list and leave the rest of the local buffer as it was.
void check_every_range(const std::vector<u32> &lengths, u8 way)
{
    const u32 total = u32(scattered_data(lengths).byte_at.size());
    for (u32 offset = 0; offset <= total + 1; offset++) {
        for (u32 count = 0; offset + count <= total + 1; count++) {
            // Built anew for each range, because the copy towards the host changes the pieces.
            scattered_data host(lengths);
            const bytes before = host.contents();
            bytes expected_in(count, UNTOUCHED), expected_out = before;
            for (u32 i = 0; i < count && offset + i < total; i++) {
                expected_in[i] = before[offset + i];
                expected_out[offset + i] = host.byte_at[offset + i] ? u8(0x80 + i) : UNTOUCHED;
            }

            bytes local(count, UNTOUCHED);
            MEM_SGHostCopy(&host.request, local.data(), count, offset, way | SGCOPY_FROM_HOST);
            ASSERT_EQ(local, expected_in) << "offset " << offset;

            // The same buffer now serves as the source, with values that differ from those in the
            // pieces.
            std::iota(local.begin(), local.end(), u8(0x80));
            MEM_SGHostCopy(&host.request, local.data(), count, offset, way | SGCOPY_TO_HOST);
            ASSERT_EQ(host.contents(), expected_out) << "offset " << offset << ", count " << count;
        }
    }
}

TEST(HostCopies, AreRightAtEverySplitOffsetAndLength)
{
    in_own_process([] {
        constexpr u32 TOTAL = 6;
        rig r({.load = false});
        for (const u8 way : {u8{0}, SGCOPY_DIRECT}) {
            // Six bytes have five inner boundaries, so 32 values of the mask give each possible
            // split once.
            for (u32 cuts = 0; cuts < 1 << (TOTAL - 1); cuts++)
                check_every_range(lengths_of(TOTAL, cuts), way);
            // A bucket between two pieces. The copy has to count its three bytes without moving
            // any data.
            check_every_range({2, 0, 3}, way);
        }
    });
}

TEST(HostCopies, XorAndMulticastLeaveTheCallersCountAsItWas)
{
    in_own_process([] {
        rig r({.load = false});
        // The copies below take bytes 256 to 1279, which begin inside the first element and end
        // inside the second.
        scattered_data host({512, 1024, 512});
        const bytes data = host.contents();
        const bytes old_parity = random_blocks(2, 1);
        bytes expected = old_parity;
        for (size_t i = 0; i < expected.size(); i++)
            expected[i] ^= data[256 + i];

        // The caller holds one count of its own. Whatever the copies add for their parts they must
        // take off again, so the count stays at 1 and the callback does not run.
        dma_status record = {.sequence_count = 1, .callback = [](dma_status *) { ADD_FAILURE() << "called early"; }};
        bytes parity = old_parity;
        MEM_SGHostCopy(&host.request, parity.data(), 1024, 256, SGCOPY_ASYNC | SGCOPY_XOR, &record);
        EXPECT_EQ(parity, expected);

        bytes copy(1024);
        // The data goes into the copy and is also XORed into the parity. As the parity already
        // contains the same data from the call before, the second XOR cancels it and the old
        // parity is back.
        MEM_SGHostMulticast(&host.request, copy.data(), parity.data(), 1024, 256, true, SGCOPY_ASYNC, &record);
        EXPECT_EQ(copy, bytes(data.begin() + 256, data.begin() + 1280));
        EXPECT_EQ(parity, old_parity);
        EXPECT_EQ(record.sequence_count, 1u);
    });
}

// Strips of one length in a row, and behind them their parity.
bytes with_parity(bytes strips, size_t strip_bytes)
{
    bytes parity(strip_bytes);
    // The remainder folds each strip onto the same parity bytes. The input length has to be a
    // multiple of the strip length for the strips to line up.
    for (size_t i = 0; i < strips.size(); i++)
        parity[i % strip_bytes] ^= strips[i];
    strips.insert(strips.end(), parity.begin(), parity.end());
    return strips;
}

TEST(HostCopies, OfAFullStripeAddUpToTheirParityWhereverTheListIsCutOrHasNoData)
{
    in_own_process([] {
        // The row has room for MAX_DRIVES + 1 strips. At most MAX_DRIVES - 1 are copied, with one
        // of parity behind them, so there is always some space left in which a write too far would
        // show.
        constexpr u32 STRIP_BYTES = 2 * BLOCK_BYTES, BLOCKS = 2 * (MAX_DRIVES + 1);
        rig r({.disks = 0});
        xrram_desc *host_block, *row_block;
        u8 *host = XRRAM_Alloc(2 * BLOCKS, &host_block), *row = XRRAM_Alloc(BLOCKS, &row_block);
        std::ranges::copy(random_blocks(2 * BLOCKS, 1), host);

        // The list of a command that the controller has fetched itself may name the controller's memory.
        listbuff command{};
        ps.obel_cmd_parent = &command;

        std::mt19937 random(1);
        for (u32 round = 0; round < 200; round++) {
            // The offset is where the strips begin within the host's list. It can be any byte of
            // the first strip length, so element and strip boundaries rarely meet.
            const u32 strips = 1 + round % (MAX_DRIVES - 1), offset = random() % STRIP_BYTES;
            const bytes before = random_blocks(BLOCKS, round + 2);
            std::ranges::copy(before, row);

            bytes expected(before.begin(), before.begin() + strips * STRIP_BYTES);
            std::vector<sg_element> list;
            // In every fourth round the list may end up to one byte short of a strip early. The
            // strip bytes that then have no source must keep their old content.
            const u32 end = offset + expected.size() - (round % 4 ? 0 : random() % STRIP_BYTES);
            for (u32 at = 0; at < end; at += list.back().length) {
                const u32 length = std::min<u32>(1 + random() % (strips * 300), end - at);
                // One element in eight is a bit bucket. The others start anywhere in the first
                // half of the host area, so they may overlap, and even the longest one stays
                // inside the area.
                const u8 *data = random() % 8 ? host + random() % (BLOCKS * BLOCK_BYTES) : nullptr;
                list.push_back({data ? address_of(data) : BIT_BUCKET_ADDRESS, length});
                // Elements, or parts of them, that lie before the offset are skipped. For a bucket
                // nothing is written, so the old bytes of the row remain in the expected strips.
                for (u32 i = std::max(at, offset); data && i < at + length; i++)
                    expected[i - offset] = data[i - at];
            }
            // The parity has to cover what the strips hold after the copy, including the old bytes
            // where the host supplied nothing.
            expected = with_parity(expected, STRIP_BYTES);
            expected.insert(expected.end(), before.begin() + expected.size(), before.end());

            logical_request request{};
            request.host.parent = &command;
            request.sg = list.data();
            request.sg_count = u32(list.size());
            std::vector<u8 *> buffers;
            for (u32 strip = 0; strip < strips; strip++)
                buffers.push_back(row + strip * STRIP_BYTES);
            copy_host_strips(&request, offset, STRIP_BYTES, buffers, row + strips * STRIP_BYTES);
            ASSERT_TRUE(same_blocks({row, before.size()}, expected)) << "round " << round;
        }

        // The command is a local variable, so the global pointer to it must be cleared before it
        // goes out of scope.
        ps.obel_cmd_parent = nullptr;
        XRRAM_Free(host_block);
        XRRAM_Free(row_block);
    });
}

TEST(HostCopies, ADrivesShareNamesExactlyItsStrips)
{
    in_own_process([] {
        rig r({.disks = 0});
        // The amount that is free again at the end proves that no overflow list has leaked.
        const u32 shram_before = SHRAM_Avail();
        std::mt19937 random(1);
        bool overflowed = false;

        for (int round = 0; round < 200; round++) {
            std::vector<u32> lengths(1 + random() % 160);
            for (u32 &length : lengths)
                length = random() % 20 ? 1 + random() % 700 : 0;
            scattered_data host(lengths);

            // The drive's share starts with a strip that may be shorter than the others, and then
            // alternates between skipping and taking. Skips of 0, 1 and 2 blocks occur.
            const u32 strip = 1 + random() % 3, first_strip = 1 + random() % strip, skip = random() % 3 * BLOCK_BYTES;
            const u32 offset = random() % host.byte_at.size();
            std::vector<u8 *> expected;
            // Lists the bytes that belong to the drive. With a first strip of one block, a skip of
            // 512 and offset 0, byte 511 ends the strip, the skip moves to 1023, and the loop's
            // own step goes on at 1024.
            for (size_t at = offset, left = first_strip * BLOCK_BYTES; at < host.byte_at.size(); at++) {
                expected.push_back(host.byte_at[at]);
                if (--left == 0)
                    at += skip, left = strip * BLOCK_BYTES;
            }

            preq_struct request = {.logical = &host.request};
            transfer_description &transfer = request.physical_transfer;
            transfer.sg_offset = offset;
            transfer.bytes_to_transfer = u32(expected.size());
            build_sg(&request, first_strip, strip, skip);

            // Addresses are compared, not contents, so two places with equal bytes cannot be
            // confused. An element that begins at bit_bucket counts as having no data.
            std::vector<u8 *> named;
            for (u32 i = 0; i < transfer.sg_count; i++)
                for (u32 j = 0; j < transfer.element(i).length; j++)
                    named.push_back(transfer.element(i).address == address_of(bit_bucket)
                                        ? nullptr
                                        : bytes_at(transfer.element(i).address + j));
            ASSERT_TRUE(named == expected) << "round " << round;

            // A copy keeps the overflow list alive after the original has let go of it.
            preq_struct copy{};
            copy_physical_request(&copy, &request);
            share_physical_sg(&copy);
            // Noted before the original is freed, since its element may live in the overflow list.
            const sg_element last = transfer.element(transfer.sg_count - 1);
            overflowed |= transfer.sg_ptr != nullptr;
            free_physical_sg(&request);
            EXPECT_EQ(u64{copy.physical_transfer.element(copy.physical_transfer.sg_count - 1).address},
                      u64{last.address});
            free_physical_sg(&copy);
        }
        // Makes sure that some list was long enough to need the overflow list. Otherwise the
        // sharing and freeing would not have been tested.
        EXPECT_TRUE(overflowed);
        EXPECT_EQ(SHRAM_Avail(), shram_before);
    });
}

TEST(HostCopies, ASubsetOfAListReadsLikeThatRangeOfTheWhole)
{
    in_own_process([] {
        rig r({.disks = 0});
        scattered_data host(std::vector<u32>(70, 3));
        const bytes whole = host.contents();
        // From offset 4 the subset starts with two bytes of the second element. 191 bytes take
        // these and 63 whole elements, 64 in all. One byte more needs a 65th element, and that is
        // where the call returns true.
        for (const u32 count : {1, 191, 192}) {
            logical_request *subset = alloc_logical_request();
            EXPECT_EQ(sg_copy_subset(subset, &host.request, 4, count), count == 192);
            bytes read(count + 1, UNTOUCHED), expected(whole.begin() + 4, whole.begin() + 4 + count);
            expected.push_back(UNTOUCHED);
            // Asks for one byte more than the subset has. That byte must stay untouched, which
            // shows that the subset ends where it should.
            MEM_SGHostCopy(subset, read.data(), count + 1, 0, SGCOPY_FROM_HOST);
            EXPECT_EQ(read, expected);
            free_logical_request(subset);
        }
    });
}

TEST(Engine, XorsAtEveryAlignmentAndLength)
{
    const bytes source = random_blocks(1, 1), before = random_blocks(1, 2);
    for (const size_t from : {0, 1, 17}) {
        for (const size_t to : {0, 3, 32}) {
            // Comparing the whole block catches writes before or behind the range. A length of 0
            // must change nothing.
            for (size_t length = 0; length < 300; length++) {
                bytes actual = before, expected = before;
                for (size_t i = 0; i < length; i++)
                    expected[to + i] ^= source[from + i];
                xor_into(&actual[to], &source[from], length);
                ASSERT_EQ(actual, expected) << from << " " << to << " " << length;
            }
        }
    }
}

TEST(Engine, ParityFitsTheCopiesWhileAnotherProcessorChangesTheirSource)
{
    // A length that leaves single bytes beside the whole cache lines.
    constexpr size_t STRIP_BYTES = 256, LENGTH = 200;
    bytes source(2 * STRIP_BYTES), row(3 * STRIP_BYTES);
    std::atomic<u64> changes = 0;
    // Declared after the source and the counter, so that it is stopped and joined before they are
    // destroyed.
    const std::jthread host([&](std::stop_token stop) {
        while (!stop.stop_requested())
            memset(source.data(), u8(++changes), source.size());
    });

    const strip_copy strips[] = {{&row[0], &source[0]}, {&row[STRIP_BYTES], &source[STRIP_BYTES]}};
    // Without this wait the rounds could begin before the source has changed even once.
    while (changes == 0)
        std::this_thread::yield();
    for (int round = 0; round < 20000; round++) {
        // The parity must come from the bytes that reached the row. If the source were read a
        // second time for it, the values could have changed in between.
        copy_with_parity(strips, &row[2 * STRIP_BYTES], LENGTH);
        // Bytes 200 to 255 of the strips are never copied and stay zero, so the parity of the
        // whole strips has zeros there too.
        ASSERT_EQ(row, with_parity({&row[0], &row[2 * STRIP_BYTES]}, STRIP_BYTES));
    }
}

TEST(Engine, LosesNoXorWhenSeveralProcessorsShareADestination)
{
    in_own_process([] {
        constexpr u32 BLOCKS = 300;
        constexpr unsigned THREADS = 3;
        rig r({.mode = scheduler_mode::real, .load = false});
        // Thread t works on the 300 blocks from block t on, so blocks 2 to 299 are changed by all
        // three at the same time.
        bytes parity((BLOCKS + THREADS) * BLOCK_BYTES), expected = parity;
        {
            std::vector<thread> threads;
            for (unsigned t = 0; t < THREADS; t++) {
                const bytes data = random_blocks(BLOCKS, t);
                xor_into(&expected[t * BLOCK_BYTES], data.data(), data.size());
                threads.emplace_back("xor", [&parity, t, data] {
                    // An odd number of XORs with the same data equals a single one, which is what
                    // the expected parity contains. A lost update would leave a difference.
                    for (int odd_times = 0; odd_times < 201; odd_times++)
                        DMA_SimpleMove(DMA_XOR | DMA_LEAVE_RECORD, address_of(data.data()),
                                       address_of(&parity[t * BLOCK_BYTES]), u32(data.size()), nullptr);
                });
            }
        }
        EXPECT_TRUE(same_blocks(parity, expected));
    });
}

TEST(Engine, ChecksFindTheFirstDifferenceFromWhatTheFillsWrote)
{
    in_own_process([] {
        using operation = hal_status (*)(u32, u64, u64, u64, u32, dma_status *);
        const struct {
            operation fill, check;
            u64 high, low;
        } patterns[] = {
            {HAL_API_DMA_PatternFill, HAL_API_DMA_PatternCheck, 0, 0},
            {HAL_API_DMA_PatternFill, HAL_API_DMA_PatternCheck, 1, 2},
            {HAL_API_DMA_LFSRFill, HAL_API_DMA_LFSRCheck, 1, 2},
            {HAL_API_DMA_LFSRFillInv, HAL_API_DMA_LFSRCheckInv, 1, 2},
        };

        rig r({.load = false});
        bytes memory = random_blocks(2, 1);
        const u64 at = address_of(memory.data());
        for (const auto &pattern : patterns) {
            // The count of 3 covers the fill and the two checks that share this record. The
            // callback raises host_tag, which must therefore be 0 after the first two operations
            // and 1 after the third.
            dma_status record = {.sequence_count = 3, .callback = [](dma_status *done) { done->host_tag++; }};
            (void)pattern.fill(0, pattern.high, pattern.low, at, 1024, &record);
            (void)pattern.check(0, pattern.high, pattern.low, at, 1024, &record);
            EXPECT_EQ(record.status, 0);
            EXPECT_EQ(record.host_tag, 0u);

            // Changes the last byte, and the mismatch is reported at 1008, the start of the 16
            // bytes that contain byte 1023. The next pattern's fill overwrites the damage.
            memory[1023] ^= 0x80;
            (void)pattern.check(0, pattern.high, pattern.low, at, 1024, &record);
            EXPECT_EQ(record.status, DMA_PATTERN_MISMATCH);
            EXPECT_EQ(record.offset_to_first_mismatch, 1008u);
            EXPECT_EQ(record.host_tag, 1u);
        }
    });
}

}  // namespace
}  // namespace tarvo::test
