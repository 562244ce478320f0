// The clock, the unpacker, record dumps, the lock-up log and memory errors.
#include <algorithm>
#include <cstring>
#include <random>

#include "firmware/base/checksum.h"
#include "firmware/board/halapi/ecc.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/lockup_log.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/resource/unpack.h"
#include "tests/support/drive_queries.h"

namespace tarvo::test {
namespace {

TEST(Clock, KnowsTheDayAfter)
{
    in_own_process([] {
        const struct {
            u8 century, year, month, day;
            const char *next;
        } days[] = {
            {20, 15, 2, 28, "2015-03-01"}, {20, 16, 2, 28, "2016-02-29"},  {20, 16, 2, 29, "2016-03-01"},
            {21, 0, 2, 28, "2100-03-01"},  {20, 0, 2, 28, "2000-02-29"},   {20, 15, 4, 30, "2015-05-01"},
            {20, 15, 7, 30, "2015-07-31"}, {20, 15, 12, 31, "2016-01-01"},
        };

        rig r({.load = false});
        set_rtc(20, 15, 13, 1, 0, 0, 0);
        EXPECT_FALSE(rtc_initialized());

        for (const auto &day : days) {
            set_rtc(day.century, day.year, day.month, day.day, 23, 59, 58);
            rtc_tick();
            rtc_tick();
            char text[20];
            rtc_print_time_date(text, sizeof text);
            EXPECT_EQ(text, std::string(day.next) + " 00:00:00");
        }
    });
}

// Packs whatever literals and matches it is given, and keeps what they stand for.
class packer {
public:
    packer()
    {
        for (int symbol = 0; symbol < SYMBOLS; symbol++)
            nodes_.push_back({1, symbol, -1});
        grow();
    }

    void literal(u8 value)
    {
        put_symbol(value);
        text_.push_back(value);
    }

    void match(unsigned length, unsigned distance)
    {
        put_symbol(253 + length);

        // The codes are handed out in order, each taking its share of the 256 values of a byte.
        const auto code_bits = [](unsigned v) {
            return v < 1 ? 3 : v < 4 ? 4 : v < 12 ? 5 : v < 24 ? 6 : v < 48 ? 7 : 8;
        };
        const unsigned upper = (distance - 1) >> 6;
        unsigned code = 0;
        for (unsigned v = 0; v < upper; v++)
            code += 256 >> code_bits(v);
        put_bits(code >> (8 - code_bits(upper)), code_bits(upper));
        put_bits(distance - 1, 6);

        while (length--)
            text_.push_back(distance <= text_.size() ? text_[text_.size() - distance] : ' ');
    }

    const bytes &text() const { return text_; }

    bytes image() const
    {
        bytes image(5 + 29 + div_round_up(bits_.size(), 8));
        memcpy(&image[5], "ORX_LZH", 7);
        image[5 + 20] = calculate_byte_checksum(text_.data(), text_.size());
        store_le32(&image[5 + 25], u32(text_.size()));
        for (size_t i = 0; i < bits_.size(); i++)
            image[5 + 29 + i / 8] |= bits_[i] << (7 - i % 8);
        return image;
    }

private:
    static constexpr int SYMBOLS = 314;

    struct node {
        unsigned weight;
        int symbol, children;  // one of them is -1
    };

    void grow()
    {
        for (int pair = 0; nodes_.size() < 2 * SYMBOLS - 1; pair += 2) {
            const unsigned weight = nodes_[pair].weight + nodes_[pair + 1].weight;
            nodes_.insert(std::ranges::upper_bound(nodes_, weight, {}, &node::weight), {weight, -1, pair});
        }
    }

    int where(int node::*field, int value) const
    {
        return int(std::ranges::find(nodes_, value, field) - nodes_.begin());
    }
    int parent(int at) const { return where(&node::children, at & ~1); }

    void put_bits(unsigned value, int count)
    {
        while (count--)
            bits_.push_back(value >> count & 1);
    }

    void put_symbol(int symbol)
    {
        const int root = 2 * SYMBOLS - 2;
        const size_t start = bits_.size();
        for (int at = where(&node::symbol, symbol); at != root; at = parent(at))
            bits_.insert(bits_.begin() + start, at & 1);

        if (nodes_[root].weight == 0x8000) {
            std::erase_if(nodes_, [](const node &n) { return n.symbol < 0; });
            for (node &leaf : nodes_)
                leaf.weight = (leaf.weight + 1) / 2;
            grow();
        }
        for (int at = where(&node::symbol, symbol); at != root; at = parent(at)) {
            const int last_alike =
                int(std::ranges::upper_bound(nodes_, nodes_[at].weight, {}, &node::weight) - nodes_.begin()) - 1;
            std::swap(nodes_[at], nodes_[last_alike]);
            nodes_[at = last_alike].weight++;
        }
        nodes_[root].weight++;
    }

    std::vector<node> nodes_;
    bytes bits_, text_;
};

TEST(Unpacker, GivesBackWhatWasPackedAlsoAfterItsTreeHasBeenRebuilt)
{
    in_own_process([] {
        packer packed;
        std::mt19937 random(1);
        packed.match(60, 4036);
        for (int symbol = 0; symbol < 34000; symbol++) {
            if (random() % 40 == 0)
                packed.match(3 + random() % 58, 1 + random() % 4036);
            else
                packed.literal(u8(random() % 40 ? random() % 2 : random()));
        }

        rig r({.disks = 0});
        const bytes image = packed.image();
        bytes output(UnpackedImageSize(image.data(), image.size()));
        Unpack(image.data(), image.size(), output.data());
        EXPECT_TRUE(same_blocks(output, packed.text()));
        EXPECT_EQ(UnpackedImageSize(image.data(), 20), 0u);
    });
}

TEST(Dumps, ShowARecordByItsTableAndStayInsideIt)
{
    struct inner {
        u8 flag;
    };
    struct outer {
        u32 number;
        u16 counts[3];
        inner parts[2];
        char name[3];
        u64 cut_off;
    };
    static constexpr field_description inner_fields[] = {FIELD(inner, flag), {}};
    static constexpr field_description outer_fields[] = {
        FIELD(outer, cut_off),      FIELD(outer, number),
        FIELD_ARRAY(outer, counts), FIELD_ARRAY(outer, parts, inner_fields),
        FIELD(outer, name),         {}};

    in_own_process([] {
        rig r({.load = false});
        const outer record = {0x01000000, {0, 0, 0x0200}, {{0}, {3}}, {'a', 'b', 0}, 1};
        r.clear_log();
        dump_data_struct(&record, sizeof record - 1, outer_fields, 0, true);
        EXPECT_EQ(r.log(),
                  "**End of buffer**\n"
                  "  number                           = 0x00000001 = 1\n"
                  "  counts                     [  2] = 0x0002     = 2\n"
                  "  parts index 0x1 (1):\n"
                  "    flag                             = 0x03       = 3\n"
                  "  name                             = 61 62 00                                         ab.\n");
    });
}

TEST(LockUpLog, IsARingWithAGapAfterTheNewestEntry)
{
    in_own_process([] {
        rig r({.disks = 0});
        for (u32 code = 1; code <= 17; code++)
            log_in_local_nvram(code, 0, 0);
        log_in_local_nvram(DLU_MEMORY_CORR_ERR, 0, 0);
        log_in_local_nvram(DLU_MEMORY_CORR_ERR, 0, 0);

        std::vector<u32> codes;
        for (const nvram_error_log_entry &entry : local_nvram_contents.error_log)
            codes.push_back(entry.log_code);
        EXPECT_EQ(codes, (std::vector<u32>{17, DLU_MEMORY_CORR_ERR, 0, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}));

        clear_last_lockup();
        EXPECT_EQ(local_nvram_contents.last_lockup_context.code, 0);
        EXPECT_EQ(get_last_lockup(), DLU_MEMORY_CORR_ERR);
    });
}

TEST(MemoryErrors, CorrectedOnesAreReportedEverMoreRarelyAndAnUncorrectableOneStopsTheController)
{
    in_own_process([] {
        constexpr u32 CORRECTED = 1, UNCORRECTABLE = 2;
        rig r({.disks = 0});
        for (const u32 errors : {255, 1, 255, 1}) {
            r.clear_log();
            for (u32 i = 0; i < errors; i++)
                HAL_CO_RAM_ECC_Error(CORRECTED, 0x1000, 0);
            EXPECT_EQ(r.logged("Corrected ECC Error"), corrected_ecc_messages == 255);
            msleep(6000);
            EXPECT_EQ(take_events(EVENT_ECC_LIMIT).size(), errors == 1);
        }

        r.expect_lockup();
        EXPECT_TRUE(r.run_until_power_cut([&] {
            const thread interrupt("ecc", [] { HAL_CO_RAM_ECC_Error(UNCORRECTABLE, 0x1000, 0x5A); });
            EXPECT_TRUE(r.wait_for_log("LOCKUP: code=0x11 detail=0x0000005A", 1));
            r.cut_power();
        }));
    });
}

}  // namespace
}  // namespace tarvo::test
