// Transfers on the I2C buses, with devices that behave and devices that don't.
#include "firmware/board/hal_varkel/i2c.h"

#include "firmware/board/hal_varkel/companion.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/project_varkel/start.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "tests/inside/started_board.h"

namespace tarvo::test {
namespace {

using machine::i2c_fault;

constexpr machine::eeprom_shape SMALL_EEPROM = {.bytes = 256, .offset_bytes = 1, .page_bytes = 8};
constexpr machine::i2c_place SPARE = {I2C_ADDRESS_VREF_ASIC};

nv_device record_of(machine::i2c_place place)
{
    return {.kind = NV_KIND_MEMORY, .bus = place.bus, .address = place.address, .size = 256, .page_size = 8};
}

bytes some_bytes(size_t length, u64 seed)
{
    return part_of(random_blocks(1, seed), 0, length);
}

// As much as was reported read.
bytes read(machine::i2c_place place, u32 offset, u32 length)
{
    const nv_device device = record_of(place);
    bytes data(length, 0xEE);
    data.resize(HAL_API_I2C_Direct_Read(&device, offset, length, data.data()));
    return data;
}

u32 write(machine::i2c_place place, u32 offset, const bytes &data)
{
    const nv_device device = record_of(place);
    return HAL_API_I2C_Direct_Write(&device, offset, data.size(), data.data());
}

void add_spare(machine::companion &board)
{
    board.add_eeprom(SPARE, SMALL_EEPROM, some_bytes(256, 0));
}

TEST(I2c, WritesAreSplitAtPagesAndReachOnlyTheirOwnBus)
{
    const auto add_backplanes = [](machine::companion &board) {
        for (u8 bus : {5, 6, 7})
            board.add_eeprom({I2C_ADDRESS_BACKPLANE_NVRAM, bus}, SMALL_EEPROM);
    };
    with_started_board(
        [](rig &r, machine::companion &board) {
            for (u8 bus : {5, 6, 7})
                EXPECT_EQ(write({I2C_ADDRESS_BACKPLANE_NVRAM, bus}, 5, some_bytes(20, bus)), 20u);
            for (u8 bus : {5, 6, 7}) {
                const machine::i2c_place place = {I2C_ADDRESS_BACKPLANE_NVRAM, bus};
                EXPECT_EQ(board.pages_written(place), 4u);
                EXPECT_EQ(part_of(board.contents(place), 5, 20), some_bytes(20, bus));
                EXPECT_EQ(read(place, 5, 20), some_bytes(20, bus));
            }

            HAL_API_I2C_ReDiscover();
            EXPECT_TRUE(r.logged("KzR:   Bus=7 Addr=a0"));
            EXPECT_TRUE(r.logged("6 total i2c devices were discovered on i2c bus"));
            HAL_API_I2C_Scan();
            EXPECT_TRUE(r.logged("3 total i2c devices were discovered on this i2c bus"));

            // Without a multiplexer in use, the buses behind it are out of reach.
            EXPECT_TRUE(set_mpi_base_table(1));
            hal_i2c_update_topology();
            EXPECT_EQ(read({I2C_ADDRESS_BACKPLANE_NVRAM, 6}, 0, 1), bytes{});
        },
        add_backplanes);
}

TEST(I2c, AMisbehavingDeviceCostsAtMostItsOwnTransfer)
{
    static const struct {
        const char *name;
        i2c_fault fault;
        bool reads;
        bool writes;
        const char *report;
    } cases[] = {
        {"misses its address twice", {.ignores = 2}, true, true, ""},
        {"is gone", {.ignores = i2c_fault::ALWAYS}, false, false, ""},
        {"is slow", {.delay_ns = 30 * NS_PER_MS}, true, true, ""},
        {"is slow to store", {.write_cycle_ns = NS_PER_MS}, true, true, ""},
        {"is too slow to store", {.write_cycle_ns = 100 * NS_PER_SECOND}, true, false, "exited after 200 iterations"},
        {"holds the clock too long", {.delay_ns = 6 * NS_PER_SECOND}, false, false, "I2C ACK timed out!"},
        {"misses the offset once", {.drops = 1, .bytes_before_drop = 0}, true, true, ""},
        {"never takes the offset", {.drops = i2c_fault::ALWAYS}, false, false, "I2C not working!"},
        {"stops in the middle once", {.drops = 1, .bytes_before_drop = 4}, true, true, ""},
        {"always stops in the middle",
         {.drops = i2c_fault::ALWAYS, .bytes_before_drop = 4},
         false,
         false,
         "RetLength=3"},
        {"always loses the last byte",
         {.drops = i2c_fault::ALWAYS, .bytes_before_drop = 12},
         false,
         true,
         "at final read"},
    };
    with_started_board(
        [](rig &r, machine::companion &board) {
            r.allow_debug_assertions();
            u64 seed = 0;
            for (const auto &it : cases) {
                SCOPED_TRACE(it.name);
                if (!is_simulated() && it.fault.delay_ns > NS_PER_SECOND)
                    continue;
                r.clear_log();
                board.misbehave(SPARE, it.fault);
                const bytes data = read(SPARE, 20, 12);
                EXPECT_EQ(data.size() == 12, it.reads);
                EXPECT_EQ(data, part_of(board.contents(SPARE), 20, data.size()));

                board.misbehave(SPARE, it.fault);
                const bytes fresh = some_bytes(12, ++seed);
                EXPECT_EQ(write(SPARE, 20, fresh) == 12, it.writes);
                EXPECT_EQ(part_of(board.contents(SPARE), 20, 12) == fresh, it.writes);
                EXPECT_TRUE(r.logged(it.report));

                board.misbehave(SPARE, {});
                EXPECT_EQ(read(SPARE, 0, 256), board.contents(SPARE));
                EXPECT_TRUE(sw_raid_feature_flags & FEATURE_I2C_WORKING);
            }
        },
        add_spare);
}

TEST(I2c, AHeldLineIsFreedByTheMildestMeasureThatWorks)
{
    with_started_board([](rig &r, machine::companion &board) {
        const bytes stored = part_of(board.contents(machine::BOOTSTRAP_NVRAM), 256, 8);
        bytes data(8);
        board.hold_data_line(3);
        EXPECT_EQ(HAL_API_I2C_Read(I2C_DEV_BOOTSTRAP, data.data(), 256, 8), 8u);
        EXPECT_EQ(data, stored);
        EXPECT_TRUE(r.logged("I2C recovered.  whatFixedIt?=4. tryMap=0xf"));

        board.hold_data_line(i2c_fault::ALWAYS);
        EXPECT_EQ(HAL_API_I2C_Read(I2C_DEV_BOOTSTRAP, data.data(), 256, 8), 0u);
        EXPECT_TRUE(r.logged("Unable to resolve I2C issue"));
        EXPECT_TRUE(r.logged("tryMap=0x3f"));
        EXPECT_FALSE(sw_raid_feature_flags & FEATURE_I2C_WORKING);

        board.hold_data_line(0);
        EXPECT_EQ(HAL_API_I2C_Read(I2C_DEV_BOOTSTRAP, data.data(), 256, 8), 8u);
        EXPECT_TRUE(r.logged("Re-enabling i2c_working feature"));
    });
}

// A device on a drive-carrier bus takes the main bus with it for as long as the multiplexer joins the two.
TEST(I2c, ACarrierBusThatHangsIsResetAndLeavesTheMainBusUsable)
{
    with_started_board([](rig &r, machine::companion &board) {
        const machine::i2c_place place = {I2C_ADDRESS_BACKPLANE_NVRAM, 6};
        board.add_eeprom(place, SMALL_EEPROM, some_bytes(8, 1));
        board.hold_data_line(i2c_fault::ALWAYS, 6);
        EXPECT_EQ(read(place, 0, 8), bytes{});

        u8 byte;
        EXPECT_EQ(HAL_API_I2C_Read(I2C_DEV_BOOTSTRAP, &byte, 256, 1), 1u);
        EXPECT_FALSE(r.logged("Enter i2c_reset_engine"));
        EXPECT_EQ(read(place, 0, 8), some_bytes(8, 1));
    });
}

TEST(I2c, ALeftOverEventOrALateInterruptDoesNotEndTheNextCommand)
{
    with_started_board(
        [](rig &r, machine::companion &board) {
            board.misbehave(SPARE, {.delay_ns = NS_PER_MS});
            OS_event_flags_set(EVENT_I2C_TRANSFER);
            gen_hal_reg.isr_msix(&gen_hal_reg, 0);
            EXPECT_EQ(read(SPARE, 0, 8), some_bytes(8, 0));
            EXPECT_FALSE(r.logged("i2c"));
        },
        add_spare);
}

TEST(I2c, TheBlockEngineServesTheCacheSensor)
{
    with_started_board([](rig &r, machine::companion &board) {
        const machine::i2c_place sensor = {I2C_ADDRESS_CACHE_SENSOR};
        board.add_eeprom(sensor, SMALL_EEPROM);
        EXPECT_EQ(write(sensor, 7, {0x5A}), 1u);
        EXPECT_EQ(board.contents(sensor)[7], 0x5A);
        EXPECT_EQ(read(sensor, 7, 1), bytes{0x5A});
        EXPECT_EQ(read(sensor, 7, 2), bytes{});
    });
}

TEST(I2c, WorksAgainWhenTheHalIsSetUpAnewAfterAStop)
{
    with_started_board(
        [](rig &r, machine::companion &board) {
            hal_device_stop();
            HAL_API_ReInit();
            EXPECT_TRUE(r.logged("PASSED: I2C Initialization"));
            EXPECT_FALSE(r.logged("not accessible"));
            EXPECT_EQ(read(SPARE, 0, 8), some_bytes(8, 0));
        },
        add_spare);
}

// Each bus reset finds the registers, or finds that they have gone, but doesn't lose them midway.
TEST(I2c, BusResetsMayMeetTheStop)
{
    for (u64 seed : seeds(20)) {
        in_own_process([&] {
            rig r({.disks = 0, .seed = seed, .server = without_backplanes()});
            thread first("first", [] { HAL_API_I2C_Reset_Bus(I2C_BUS_CARRIER_0, 500); });
            thread second("second", [] { HAL_API_I2C_Reset_Bus(I2C_BUS_CARRIER_1, 500); });
            hal_device_stop();
        });
    }
}

TEST(I2c, NothingMovesUnderTheGlobalLockOrAfterTheStop)
{
    with_started_board(
        [](rig &r, machine::companion &board) {
            r.allow_debug_assertions();
            {
                interrupts_off lock;
                EXPECT_EQ(read(SPARE, 0, 1), bytes{});
                EXPECT_EQ(write(SPARE, 0, {1}), 0u);
                EXPECT_EQ(write({I2C_ADDRESS_BACKPLANE_NVRAM, 5}, 0, {1}), 0u);
                EXPECT_EQ(i2c_writes_pending.total_count, 0);
            }
            const auto message = gen_hal_reg.isr_msix.get();
            const auto interrupt = gen_hal_reg.isr_legacy.get();
            hal_device_stop();
            message(&gen_hal_reg, 0);  // both were on their way
            interrupt(&gen_hal_reg, 1);
            EXPECT_EQ(write(SPARE, 0, {1}), 0u);
            EXPECT_TRUE(r.logged("i2c not up yet"));
            EXPECT_EQ(board.pages_written(SPARE), 0u);
        },
        add_spare);
}

}  // namespace
}  // namespace tarvo::test
