// The NVRAM images and tables: their checksums, their upgrades, and writes that have to wait.
#include <cstring>
#include <numeric>

#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/commands/cli/board/mode_console.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "tests/inside/started_board.h"

namespace tarvo::test {
namespace {

using machine::BOOTSTRAP_NVRAM;
using machine::i2c_fault;
using machine::LOCAL_NVRAM;

constexpr machine::i2c_place CACHE_NVRAM = {I2C_ADDRESS_CACHE_NVRAM};
constexpr machine::eeprom_shape SMALL_EEPROM = {.bytes = 256, .offset_bytes = 1, .page_bytes = 8};

local_nvram_image stored_image(machine::companion &board, size_t offset = 0)
{
    local_nvram_image image;
    memcpy(static_cast<void *>(&image), &board.contents(LOCAL_NVRAM)[offset], sizeof(image));
    return image;
}

u32 write_local_image()
{
    return I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
}

u32 store_level(u8 level)
{
    {
        interrupts_off lock;
        local_nvram_contents.tdp_level = level;
    }
    return write_local_image();
}

TEST(Nvram, AWriteThatFailedIsNotTakenAsDone)
{
    with_started_board([](rig &r, machine::companion &board) {
        const u8 level = 3;
        const auto store = [&] { return local_nvram_write(&level, offsetof(local_nvram_image, tdp_level), 1); };
        board.misbehave(LOCAL_NVRAM, {.ignores = i2c_fault::ALWAYS});
        EXPECT_EQ(store(), -1);
        EXPECT_EQ(store(), -1);
        EXPECT_EQ(write_local_image(), 0u);

        board.misbehave(LOCAL_NVRAM, {});
        EXPECT_EQ(store(), 0);
        EXPECT_EQ(stored_image(board).tdp_level, 3);

        // Nobody waits for a write that was deferred, so it is made up for without being asked.
        board.misbehave(LOCAL_NVRAM, {.ignores = i2c_fault::ALWAYS});
        {
            interrupts_off lock;
            local_nvram_contents.tdp_level = 4;
            EXPECT_NE(write_local_image(), 0u);
        }
        msleep(70'000);
        board.misbehave(LOCAL_NVRAM, {});
        EXPECT_TRUE(eventually([&] { return stored_image(board).tdp_level == 4; }, 70));
    });
}

TEST(Nvram, TheLastOfManyWritersWinsWhetherDeferredOrNot)
{
    for (u64 seed : seeds(3)) {
        in_own_process([&] {
            rig r({.disks = 0, .seed = seed});
            const auto writer = [](unsigned unit, bool under_lock) {
                for (u32 signature = 1; signature <= 2; signature++) {
                    {
                        interrupts_off lock;
                        local_nvram_contents.config_sigs[unit] = signature;
                        EXPECT_TRUE(!under_lock || write_local_image());
                    }
                    EXPECT_TRUE(under_lock || write_local_image());

                    // A read in between must not make the deferred write be forgotten.
                    u8 byte;
                    (void)board_get_local_nv_data(&byte, 0, 1);
                }
            };
            {
                thread a("a", [&] { writer(0, false); });
                thread b("b", [&] { writer(1, false); });
                thread c("c", [&] { writer(2, true); });
            }
            ASSERT_TRUE(eventually([] { return i2c_writes_pending.total_count == 0; }));
            process_deferred_i2c_writes();

            local_nvram_image image;
            ASSERT_EQ(I2C_ReadDevice(I2C_DEV_LOCAL_NVRAM, &image), sizeof(image));
            for (unsigned unit = 0; unit < 3; unit++)
                EXPECT_EQ(image.config_sigs[unit], 2u) << unit;
        });
    }
}

TEST(Nvram, ASecondCopyStandsInForADamagedFirst)
{
    with_started_board([](rig &r, machine::companion &board) {
        store_level(7);
        board.overwrite(LOCAL_NVRAM, 3000, bytes{1});

        local_nvram_image image;
        EXPECT_EQ(I2C_ReadDevice(I2C_DEV_LOCAL_NVRAM, &image), sizeof(image));
        EXPECT_EQ(image.tdp_level, 7);

        board.overwrite(LOCAL_NVRAM, sizeof(image) + 3000, bytes{1});
        EXPECT_EQ(I2C_ReadDevice(I2C_DEV_LOCAL_NVRAM, &image), 0u);
        EXPECT_EQ(image.tdp_level, 0);
    });
}

TEST(Nvram, OldFormatsAreUpgradedAndInvalidOnesReplaced)
{
    static const struct {
        u16 format;
        bool damaged;
        u16 format_after;
        u8 flags_after;
        u8 connector_mode_after;
        const char *report;
    } cases[] = {
        {0, false, 2, 0x00, CTRLR_MODE_RAID, "data format is invalid"},
        {1, false, 2, 0x03, CTRLR_MODE_RAID, ""},
        {2, false, 2, 0x0F, CTRLR_MODE_HBA, ""},
        {3, false, 3, 0x0F, CTRLR_MODE_HBA, "format 3.0 is higher than the currently supported version (2.0)"},
        {2, true, 2, 0x00, CTRLR_MODE_RAID, "Returning to factory default state"},
    };
    with_started_board([](rig &r, machine::companion &board) {
        for (const auto &it : cases) {
            SCOPED_TRACE(it.format);
            local_nvram_image old = {.format_major = it.format, .nvram_flags = nvram_flag_set{0x0F}};
            old.ctrlr_mode.connector_mode[1] = CTRLR_MODE_HBA;
            (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &old);
            for (unsigned copy : {0u, 4096u})
                if (it.damaged)
                    board.overwrite(LOCAL_NVRAM, copy + 2000, bytes{1});

            r.clear_log();
            local_nvram_init();
            const local_nvram_image stored = stored_image(board);
            EXPECT_TRUE(r.logged(it.report));
            EXPECT_EQ(stored.format_major, it.format_after);
            EXPECT_EQ(stored.nvram_flags.bits, it.flags_after);
            EXPECT_EQ(stored.ctrlr_mode.connector_mode[1], it.connector_mode_after);
            EXPECT_EQ(stored.factory_mark, it.flags_after ? 0 : 0xDE);
            EXPECT_EQ(stored.pci.slot, 31);
        }
    });
}

TEST(CacheNvram, LoadsWhatWasWrittenAndNothingThatIsDamaged)
{
    with_started_board([](rig &r, machine::companion &board) {
        EXPECT_EQ(cache_nvram_load(), -1);
        EXPECT_EQ(cache_nvram_load_status_get(), CACHE_NVRAM_READ_ERROR);

        board.add_eeprom(CACHE_NVRAM, SMALL_EEPROM);
        board.overwrite(CACHE_NVRAM, 200, bytes{0x77});
        {
            interrupts_off lock;
            cache_nvram_contents.read_errors = 0x1234;
            cache_nvram_contents.ram_drive_mb = 9;
            EXPECT_EQ(I2C_WriteDevice(I2C_DEV_CACHE_NVRAM, &cache_nvram_contents), 128u);
            EXPECT_EQ(board.pages_written(CACHE_NVRAM), 0u);
        }
        ASSERT_TRUE(eventually([&] { return board.pages_written(CACHE_NVRAM) == 16; }));
        const bytes device = board.contents(CACHE_NVRAM);
        EXPECT_EQ(std::accumulate(&device[0], &device[128], 0) % 256, 0);

        EXPECT_EQ(cache_nvram_load(), 0);
        EXPECT_EQ(cache_nvram_contents.read_errors, 0x1234);
        EXPECT_EQ(cache_nvram_contents.ram_drive_mb, 0);
        EXPECT_EQ(cache_nvram_contents.write_protected[200 - 128], 0x77);

        board.overwrite(CACHE_NVRAM, 100, bytes{1});
        EXPECT_EQ(cache_nvram_load(), 0);
        EXPECT_EQ(cache_nvram_load_status_get(), CACHE_NVRAM_CHECKSUM_ERROR);
        EXPECT_EQ(cache_nvram_contents.perm_disabled, 0);
        EXPECT_EQ(cache_nvram_contents.read_errors, 0);

        // The log is a ring with one free entry behind the newest.
        for (u32 n = 1; n <= 14; n++) {
            const cache_error_record record = {n, n};
            EXPECT_EQ(cache_nvram_log_in(&record), n % 12);
        }
        EXPECT_EQ(cache_nvram_contents.error_log[1].length, 14u);
        EXPECT_EQ(cache_nvram_contents.error_log[2].length, 0u);
        EXPECT_EQ(cache_nvram_contents.error_log[3].length, 4u);
    });
}

TEST(BootstrapTables, AreFoundCheckedAndRewritten)
{
    with_started_board([](rig &r, machine::companion &board) {
        constexpr unsigned READ_ONLY_AT = 300, BASE_AT = 308;
        u8 table[36];
        EXPECT_EQ(read_embedded_platform_table(table, sizeof(table), PLATFORM_TABLE_CARRIER), TABLE_OK);
        EXPECT_EQ(read_embedded_platform_table(table, 4, PLATFORM_TABLE_CARRIER), TABLE_TOO_LARGE);
        EXPECT_EQ(read_embedded_platform_table(table, sizeof(table), 99), TABLE_ABSENT);
        EXPECT_EQ(write_embedded_platform_table(table, 8, PLATFORM_TABLE_READ_ONLY), -1);
        EXPECT_EQ(write_embedded_platform_table(table, sizeof(table), PLATFORM_TABLE_MPI_BASE), -1);
        EXPECT_EQ(board.pages_written(BOOTSTRAP_NVRAM), 0u);

        EXPECT_EQ(set_mpi_base_table(1), MPI_MISC_CTRL_FET_GPO);
        EXPECT_EQ(get_MPI_misc_ctrl(), MPI_MISC_CTRL_FET_GPO);
        EXPECT_FALSE(check_valid_embedded_platform_image(0));

        board.overwrite(BOOTSTRAP_NVRAM, BASE_AT + 5, bytes{1});
        EXPECT_EQ(get_MPI_misc_ctrl(), 0);
        EXPECT_TRUE(r.logged("Error reading bootstrap misc ctrl! status=-4"));
        EXPECT_TRUE(check_valid_embedded_platform_image(0));

        // A table that runs past the end of the area hides itself and all behind it.
        board.overwrite(BOOTSTRAP_NVRAM, READ_ONLY_AT, bytes{200});
        EXPECT_EQ(offset_to_table(PLATFORM_TABLE_READ_ONLY, nullptr, nullptr, 0), -1);
        EXPECT_EQ(offset_to_table(PLATFORM_TABLE_MPI_BASE, nullptr, nullptr, 0), -1);

        board.overwrite(BOOTSTRAP_NVRAM, 264, bytes(760));
        save_default_bootstrap();
        EXPECT_TRUE(is_embedded_table_valid(PLATFORM_TABLE_CARRIER));
        EXPECT_EQ(offset_to_table(PLATFORM_TABLE_MPI_BASE, nullptr, nullptr, 0), int{BASE_AT});
        EXPECT_TRUE(r.logged("Will use in-band MUX solution"));

        const bytes image = {5, 2, u8(-12), 5, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
        EXPECT_TRUE(flash_platform_image(image.data(), image.size()));
        EXPECT_FALSE(check_valid_embedded_platform_image(0));
        EXPECT_EQ(platform_image_checksum(nullptr, 0), 0);
    });
}

// The host's command holds the global lock, under which the bootstrap NVRAM can't be read.
TEST(ControllerMode, TheNextStartsModeIsStoredEvenUnderTheGlobalLock)
{
    with_started_board([](rig &r, machine::companion &board) {
        nvram_ctrlr_mode request = {CTRLR_MODE_HBA};
        {
            interrupts_off lock;
            ctrlr_mode_flag_update(&request);
            write_local_image();
        }
        process_deferred_i2c_writes();
        EXPECT_EQ(read_controller_mode(), CTRLR_MODE_HBA);
        EXPECT_EQ(stored_image(board).ctrlr_mode.connector_mode[15], CTRLR_MODE_HBA);
        EXPECT_TRUE(r.logged("Controller Mode on Reboot: HBA"));
        EXPECT_EQ(get_connector_mode(3), CTRLR_MODE_RAID);
        EXPECT_EQ(get_connector_mode(4), CTRLR_MODE_NONE);

        // A command that writes the NVRAM can be silent for longer than the console's caller listens.
        ctrlr_mode_cli_init();
        r.console("ctrlr set_mode 3");
        EXPECT_TRUE(r.wait_for_log("on Reboot: HBA, SSP Initiator"));
        EXPECT_EQ(stored_image(board).more_nvram_flags.get(), MORE_NVRAM_SSP_INITIATOR);

        r.console("ctrlr set_connector 1 0");
        EXPECT_TRUE(r.logged("Must be in Mixed Mode"));
        r.console("ctrlr set_mode 2");
        r.console("ctrlr set_connector 1 0 2 2");
        EXPECT_TRUE(r.wait_for_log("C02 (P3I): Mixed"));
        const nvram_ctrlr_mode stored = stored_image(board).ctrlr_mode;
        EXPECT_EQ(bytes(stored.connector_mode, stored.connector_mode + 4), (bytes{1, 0, 2, 1}));
    });
}

// ---- Manufacturing data. No board has a device for it, so one is lent.

constexpr machine::i2c_place FACTORY_NVRAM = {0xB0};

void lend_factory_nvram(machine::companion &board)
{
    board.add_eeprom(FACTORY_NVRAM, SMALL_EEPROM);
    info.get_nv_params = [](u32 handle) {
        static const nv_device device = {NV_KIND_MEMORY, I2C_BUS_MAIN, FACTORY_NVRAM.address, 1, 1, 0, 256, 8};
        return handle == I2C_DEV_HOST_NVRAM ? &device : nullptr;
    };
}

TEST(ManufacturingData, IsKeptInAChainOfRecords)
{
    with_started_board([](rig &r, machine::companion &board) {
        lend_factory_nvram(board);
        manufacturing_record record = {.wwid = {'P', 1}, .serial_number = "SN-1", .revision = 3};
        board.overwrite(FACTORY_NVRAM, 0, bytes{'X', 'X', 10, 0, 0, 0, 0, 0, 0, 0, 'M', 'S', 57, 0, 0});
        EXPECT_EQ(write_manufacturing_data(&record), 0);
        EXPECT_EQ(part_of(board.contents(FACTORY_NVRAM), 16, 2), (bytes{'P', 1}));

        // A WWID that isn't valid is the one field that isn't taken.
        board.overwrite(FACTORY_NVRAM, 16, bytes{0});
        board_manufacturing_data_init();
        EXPECT_STREQ(get_board_serial_number(), "SN-1");
        EXPECT_EQ(load_be64(get_board_wwid()), 0x50123456789ABC00u);

        board.overwrite(FACTORY_NVRAM, 14, bytes{1});
        EXPECT_EQ(write_manufacturing_data(&record), -1);

        // The record's header fits into the device, and the record doesn't.
        board.overwrite(FACTORY_NVRAM, 2, bytes{240});
        board.overwrite(FACTORY_NVRAM, 240, bytes{'M', 'S', 57, 0, 0, 0, 'P'});
        EXPECT_EQ(write_manufacturing_data(&record), -1);
        EXPECT_EQ(read_manufacturing_data(&record), 0);
        EXPECT_EQ(record.revision, 3);
    });
}

TEST(ManufacturingData, TaggedItemsCountOnlyInASoundBlock)
{
    in_own_process([] {
        bytes block = {0x8D, 6,   0,   '=', 3,   0,    'S', 'N', '7',  0x91, 4,
                       0,    'P', 'N', '9', '!', 0x72, 0,   4,   0x69, '>',  0x79};
        block.push_back(-std::accumulate(block.begin(), block.end(), 0));
        set_manufacturing_nvram_format(MANUFACTURING_TAGGED_ITEMS);

        manufacturing_record record = {};
        parse_cache_manufacturing_data(block.data(), block.size(), &record);
        EXPECT_STREQ(record.serial_number, "SN7");
        EXPECT_STREQ(record.part_number, "PN9");
        EXPECT_EQ(record.revision, 4);

        for (size_t i = 0; i < block.size(); i++) {
            bytes damaged = block;
            damaged[i] ^= 0x84;
            record = {};
            parse_cache_manufacturing_data(damaged.data(), damaged.size(), &record);
            EXPECT_STREQ(record.serial_number, "") << i;
        }
    });
}

}  // namespace
}  // namespace tarvo::test
