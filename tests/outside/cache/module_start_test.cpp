// What the start makes of a cache module, before any data is involved.
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

using machine::board;

TEST(ModuleStart, ItIsFoundOnEveryBoardAndIdentifiedWhereThereIsI2c)
{
    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        rig r({.disks = 1, .server = {.kind = kind, .cache_module = {{.bytes = 8 * MiB}}}});
        EXPECT_TRUE(logged_in_order(r, {"Found 8 MiB of cache memory", "PASSED: HAL_API_RAM_Init"}));
        EXPECT_EQ(
            !!logged_in_order(r, {"DDR3 SPD: 64 MiB", "= Micron rev K", "= Not applicable, U-DIMM rev 00", "= Tripod",
                                  "Grade   = Industrial", "Super-cap is charged", "firmware version 20"}),
            kind != board::lone_ahci6);
        r.reload();
    }
}

TEST(ModuleStart, AModuleThatTheOptionRomHasNotSeenIsNotUsed)
{
    rig r({.disks = 1, .server = {.firmware = {.option_rom = false}, .cache_module = {{.bytes = 8 * MiB}}}});
    EXPECT_TRUE(r.logged("HAL RAM Not Found"));
    EXPECT_FALSE(r.logged("Cache module detected"));
}

}  // namespace
}  // namespace tarvo::test
