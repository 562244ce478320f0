// Finding the controller's reserved memory in system tables that may be anything, and the console's number parser.
#include <cstring>

#include "driver/raid_resources.h"
#include "driver/smbios.h"
#include "firmware/base/numbers.h"
#include "host/dma_buffer.h"
#include "platform/memory.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

bytes operator+(bytes front, const bytes &back)
{
    front.insert(front.end(), back.begin(), back.end());
    return front;
}

bytes resource(const char *name, u64 address, u32 size)
{
    bytes entry(16);
    memcpy(entry.data(), name, 4);
    store_le64(&entry[4], address);
    store_le32(&entry[12], size);
    return entry;
}

bytes resources_head(u8 length)
{
    return bytes{229, length} + bytes(18);
}

// What lies behind the table is poisoned, so the sanitizer sees a walk that leaves it.
template <typename LookUp>
auto with_table(const bytes &table, u8 checksum_error, LookUp look_up)
{
    auto *copy = reinterpret_cast<u8 *>(machine::SMBIOS_TABLE_ADDRESS);
    std::ranges::copy(table, copy);
    poison_memory(copy + table.size(), PAGE_SIZE - table.size());

    u8 *area = static_cast<u8 *>(memset(reinterpret_cast<void *>(machine::SMBIOS_ENTRY_ADDRESS), 0, 4096));
    u8 *entry = area + 48;
    memcpy(entry, "_SM_\0\x1F", 6);
    memcpy(entry + 16, "_DMI_", 5);
    store_le16(entry + 22, table.size());
    store_le32(entry + 24, reinterpret_cast<u64>(copy));
    for (int i = 0; i < 0x1F; i++)
        checksum_error -= entry[i];
    entry[4] = checksum_error;

    const auto found = look_up();
    unpoison_memory(copy, PAGE_SIZE);
    return found;
}

reserved_range look_up_in(const bytes &table, u8 checksum_error = 0)
{
    return with_table(table, checksum_error, [] { return tarvo_smbios_get_raid_resources("$RAC"); });
}

TEST(ReservedMemory, IsFoundInASoundTableAndNeverReadFromBeyondABrokenOne)
{
    const bytes other = {1, 5, 0, 0, 229, 'a', 0, 'b', 0, 0}, end = {0, 0};
    const bytes cache = resource("$RAC", 0x123456789, 0x80100000), buffer = resource("$XFB", 1, 1);
    const struct {
        bytes table;
        u32 bytes_found;
    } cases[] = {
        {other + resources_head(52) + buffer + cache + end, 1 * GiB},
        {resources_head(36) + resource("$RAC", 0x123456789, 4096), 4096},
        {resources_head(51) + buffer + cache + end, 0},
        {resources_head(20) + end + resources_head(36) + cache + end, 0},
        {resources_head(52) + cache, 0},
        {bytes{1, 3, 0} + end + resources_head(36) + cache + end, 0},
        {bytes{1, 0, 0, 0} + resources_head(36) + cache + end, 0},
        {bytes{1, 4, 0, 0, 'a', 0}, 0},
        {other + bytes{229}, 0},
    };
    in_own_process([&] {
        rig r({.disks = 0, .load = false});
        for (const auto &it : cases) {
            const reserved_range range = look_up_in(it.table);
            EXPECT_EQ(range.bytes, it.bytes_found) << &it - cases;
            EXPECT_EQ(range.address, it.bytes_found ? 0x123456789u : 0u) << &it - cases;
        }
        EXPECT_EQ(look_up_in(cases[0].table, 1).address, 0u);
    });
}

TEST(ReservedMemory, ACacheModuleIsSupportedOnlyWhereAWholeRecordSaysSo)
{
    const std::pair<bytes, bool> cases[] = {
        {bytes{219, 20} + bytes(14) + bytes{0x08, 0, 0, 0}, true},
        {bytes{219, 20} + bytes(14) + bytes{0xF7, 0xFF, 0, 0}, false},
        {bytes{219, 17} + bytes(14) + bytes{0x08, 0, 0, 0}, false},
        {resources_head(20), false},
    };
    in_own_process([&] {
        rig r({.disks = 0, .load = false});
        for (const auto &[table, supported] : cases)
            EXPECT_EQ(with_table(table, 0, tarvo_smbios_check_cache_module_support), supported);
    });
}

TEST(ReservedMemory, FallsBackToTheFixedWindowWhenTheTablesOfferTooLittle)
{
    for (const u32 offered : {0u, u32{64 * MiB - KiB}, u32{64 * MiB}}) {
        in_own_process([&] {
            rig r({.disks = 0, .server = {.firmware = {.transfer_buffer_bytes = offered, .cache_memory_bytes = 0}}});
            const memory_segment &buffer = drvr_raid_resource_inf.segments[0];
            EXPECT_EQ(buffer.phys, offered == 64 * MiB ? machine::TRANSFER_BUFFER_ADDRESS : 1 * GiB);
            EXPECT_EQ(buffer.size, 64 * MiB);
            EXPECT_EQ(drvr_raid_resource_inf.flags, RESOURCE_NO_CACHE_RAM);
            EXPECT_TRUE(r.logged("Start Up Complete"));
        });
    }
}

TEST(ReservedMemory, AReadCacheViewFillsItsWholePagesAndNothingBehindThem)
{
    in_own_process([] {
        rig r({.disks = 0, .load = false});
        const host::dma_buffer memory(3 * PAGE_SIZE);
        std::ranges::fill(memory.span(), 0);

        void *view = tarvo_map_read_cache(reinterpret_cast<u64>(memory.data()), 3 * PAGE_SIZE - 1);
        ASSERT_NE(view, nullptr);
        vunmap(view);
        EXPECT_TRUE(same_blocks(memory.span(), bytes(2 * PAGE_SIZE, 0x41) + bytes(PAGE_SIZE)));
    });
}

TEST(TypedNumbers, TakeTheirBaseFromSignSuffixOrPrefix)
{
    const std::pair<const char *, u64> cases[] = {
        {"", 0},      {"  42 blocks", 42},       {"-012", 12}, {"1Fh", 31}, {"010H", 16},
        {"0178", 15}, {"0x100000000", 1ul << 32}};
    for (const auto &[text, value] : cases)
        EXPECT_EQ(tarvo::atol(text), value) << text;
}

}  // namespace
}  // namespace tarvo::test
