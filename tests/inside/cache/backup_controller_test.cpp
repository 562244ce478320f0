// New firmware for the cache module's microcontroller, and the backup hardware that no board has.
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/dram.h"
#include "firmware/board/hw/gb/embedded_backend.h"
#include "firmware/board/hw/gb/pic_backend.h"
#include "firmware/board/hw/gb/pic_registers.h"
#include "firmware/board/hw/tarn.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/resource/rom_layout.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "tests/inside/in_task.h"
#include "tests/support/backed_volume.h"
#include "tests/support/pic_images.h"

namespace tarvo::test {
namespace {

using machine::BACKUP_CONTROLLER;

void in_task(const std::function<void()> &work)
{
    std::atomic<bool> done{false};
    run_in_background_task([&] { work(), done = true; });
    ASSERT_TRUE(eventually([&] { return done.load(); }));
}

// The image is in place for as long as this lives. Nothing but the byte that ends it follows it.
class offered_image {
public:
    explicit offered_image(const std::string &text) : image_(text.begin(), text.end())
    {
        image_.resize(std::max<size_t>(text.size(), 40) + 1, 0xFF);
        RLOT_ADDR_FLASH_PIC_FW = image_.data();
    }
    ~offered_image() { RLOT_ADDR_FLASH_PIC_FW = nullptr; }

private:
    bytes image_;
};

void reflash(backed_volume &v, const std::string &image)
{
    const offered_image offered(image);
    v.clear_log();
    in_task([] {
        char pic[] = "pic", command[] = "reflash", *words[] = {pic, command};
        std::ignore = cli_handle_cmd("hw", 2, words);
    });
    EXPECT_FALSE(v.logged(TARVO_BOOTLOADER_KEY));
}

void expect_running(backed_volume &v, u8 version)
{
    EXPECT_EQ(v.module().backup().programmed(), pic_program(version));
    EXPECT_EQ(host::sense_cache().cache_hw_rev, version);
    EXPECT_TRUE(cache_comes_on());
}

TEST(PicUpdate, TheConsoleWritesAnImageWithWriteBackOffMeanwhile)
{
    in_own_process([] {
        backed_volume v;
        ASSERT_TRUE(v.write_is_posted());
        v.start_load();
        std::atomic<unsigned> records{0};
        v.i2c().after_page_write([&](machine::i2c_place place) {
            if (place.address != BACKUP_CONTROLLER.address)
                return;
            records++;
            EXPECT_FALSE(v.module().backup().armed()) << "the bootloader can't back anything up";
            v.hurry_load(20);
        });

        // Twice is not too often.
        v.misbehave({.refusals = 2, .records_before_refusal = 1});
        reflash(v, pic_image(22));
        v.i2c().after_page_write(nullptr);
        EXPECT_EQ(records, PIC_PROGRAM_RECORDS + 1);
        expect_running(v, 22);
        v.stop_load();
        EXPECT_TRUE(v.write_is_posted());
        EXPECT_TRUE(v.reads_back());
        EXPECT_EQ(v.cache_events().size(), 0u);
    });
}

TEST(PicUpdate, ABadImageIsRefusedBeforeTheBootloaderIsEntered)
{
    in_own_process([] {
        backed_volume v;
        const std::string good = pic_image(22), end = hex_record(1, 0, {});
        const std::string without_end = good.substr(0, good.size() - end.size());
        const auto with = [&](size_t at, char character) { return std::string(good).replace(at, 1, 1, character); };
        const size_t late_digit = without_end.size() - 26;

        for (const std::string &image :
             {good.substr(0, 1), good.substr(0, 40), good.substr(0, 41), good.substr(0, 40) + end, without_end,
              good.substr(0, late_digit), with(0, 't'), with(40, ' '), with(late_digit, 'G'),
              with(late_digit, good[late_digit] == '0' ? '1' : '0'), good + hex_record(0, 0, {1}),
              without_end + hex_record(0, 0, bytes(27)) + end}) {
            reflash(v, image);
            EXPECT_TRUE(v.logged("PIC Flash Image is invalid")) << image;
            EXPECT_EQ(v.module().backup().read(PIC_IMAGE_ID), 'A') << image;
        }
        EXPECT_EQ(host::sense_cache().cache_hw_rev, 20);
        EXPECT_TRUE(v.write_is_posted());
    });
}

TEST(PicUpdate, OneThatBreaksOffLeavesAHardwareErrorThatAForcedOneMends)
{
    std::vector<machine::backup_fault> faults = {{.stays_in_bootloader = true}};
    for (unsigned record = 0; record <= PIC_PROGRAM_RECORDS; record++)
        faults.push_back({.refusals = 3, .records_before_refusal = record});

    in_own_process([&] {
        backed_volume v;
        v.start_load();
        u8 version = 20;
        for (const machine::backup_fault &fault : faults) {
            v.misbehave(fault);
            reflash(v, pic_image(++version));
            EXPECT_FALSE(v.logged("flashed successfully"));
            EXPECT_TRUE(cache_is_off(29));
            v.misbehave({});
            host::set_cache(LAZY_FLUSHING);
            EXPECT_TRUE(cache_is_off(29));

            reflash(v, pic_image(++version));
            expect_running(v, version);
            v.run_load(10);
        }
        v.stop_load();
        EXPECT_TRUE(v.write_is_posted());
        EXPECT_TRUE(v.reads_back());
    });
}

// The firmware starts only once in a process, so the first half of the update is the test's own doing.
TEST(PicUpdate, OneThatThePowerHasCutIsMendedAfterTheStart)
{
    const bytes records[] = {{1, 0, 0, 0, 1, 0xFE}, {0, 0, 0, 1, 0xFF}};
    for (unsigned sent = 0; sent <= count_of(records); sent++)
        in_own_process([&] {
            rig r({.disks = 1, .data_blocks = 1024, .server = {.cache_module = {{SMALL_MODULE_BYTES}}}, .load = false});
            machine::backup_controller &pic = r.server().module()->backup();
            const std::string key = TARVO_BOOTLOADER_KEY "\x16";
            pic.write(PIC_KEY, bytes(key.begin(), key.end()));
            for (const bytes &record : std::span(records, sent)) {
                sleep_ns(NS_PER_SECOND);
                ASSERT_TRUE(pic.write(PIC_PROGRAM_DATA, record));
            }
            r.restart();
            host::create_volume({.drives = {0}});
            host::set_cache();
            EXPECT_TRUE(cache_is_off(29));

            const offered_image offered(pic_image(22));
            EXPECT_TRUE(r.console("hw pic reflash").find("new version = 22.00") != std::string::npos);
            EXPECT_TRUE(cache_comes_on());
        });
}

TEST(PicUpdate, UnlessForcedOnlyANewerVersionIsWrittenIntoAnIdleMicrocontroller)
{
    in_own_process([] {
        backed_volume v;
        const auto update = [](u8 version) {
            const offered_image offered(pic_image(version));
            hal_status status = HAL_UNAVAILABLE;
            in_task([&] { status = gb_validate_pic_flash_fw(false) ? gb_program_pic(false) : HAL_UNAVAILABLE; });
            return status;
        };
        host::flush_cache(true);
        EXPECT_EQ(update(20), HAL_OK);
        EXPECT_EQ(v.module().backup().programmed(), bytes{});
        EXPECT_EQ(update(21), HAL_OK);
        EXPECT_EQ(v.module().backup().programmed(), pic_program(21));

        for (const machine::backup_fault &fault : {machine::backup_fault{.not_idle = true}, {.ignores_key = true}}) {
            v.misbehave(fault);
            EXPECT_EQ(update(22), HAL_FAILED);
            EXPECT_TRUE(cache_is_off(29));
            EXPECT_FALSE(v.logged(TARVO_BOOTLOADER_KEY));
        }

        v.misbehave({});
        reflash(v, pic_image(19));
        EXPECT_EQ(update(22), HAL_UNAVAILABLE) << "a version below 20 can't be written over";
    });
}

// ---- Hardware that no board has.

void with_module(const std::function<void(rig &, machine::cache_module &)> &body)
{
    in_own_process([&] {
        rig r({.disks = 0, .server = {.cache_module = {{SMALL_MODULE_BYTES}}}});
        body(r, *r.server().module());
    });
}

TEST(RemovableFlash, ABackupThatFailedForWantOfItIsForgivenOnceItIsThere)
{
    with_module([](rig &r, machine::cache_module &module) {
        info.summary.data_preservation_type = PRESERVATION_FLASH_MODULE;
        const auto start_backend = [] {
            bool left_on = false;
            in_task([&] {
                u32 type;
                u8 minimum;
                gb_pic_data = {};
                EXPECT_EQ(gb_init(&type, &left_on, &minimum), HAL_OK);
            });
            return left_on;
        };

        module.backup().misbehave({.flash_missing = true});
        gb_set_preservation(true);
        module.backup().power_on();
        EXPECT_FALSE(start_backend());
        EXPECT_TRUE(r.logged("Flash Memory is Not present"));
        EXPECT_TRUE(gb_transportable_nand_supported());
        EXPECT_TRUE(gb_backup_error());
        EXPECT_FALSE(gb_clear_error_flash_mem_present());

        module.backup().misbehave({});
        EXPECT_FALSE(start_backend());
        EXPECT_FALSE(gb_backup_error());
        EXPECT_TRUE(gb_clear_error_flash_mem_present());
        EXPECT_EQ(module.backup().read(PIC_FLASH_STATUS), 0);
    });
}

TEST(RemovableFlash, APartFromAnotherModuleIsJudgedByItsOwnRecord)
{
    with_module([](rig &r, machine::cache_module &module) {
        info.summary.data_preservation_type = PRESERVATION_FLASH_CARD;
        for (const flash_restore_status restore :
             {RESTORE_SUCCESS, RESTORE_BAD_BLOCKS, RESTORE_TIMEOUT, RESTORE_ECC_ERROR}) {
            module.backup().misbehave({.restore = restore, .flash_is_foreign = true});
            gb_set_preservation(true);
            module.backup().power_on();
            r.clear_log();
            in_task([&] {
                u32 type;
                bool left_on = false;
                u8 minimum;
                gb_pic_data = {};
                EXPECT_EQ(gb_init(&type, &left_on, &minimum), HAL_OK);
                EXPECT_EQ(left_on, restore == RESTORE_SUCCESS);
                EXPECT_EQ(gb_restore_error(), restore != RESTORE_SUCCESS);
            });
            EXPECT_TRUE(r.logged(restore == RESTORE_SUCCESS ? "Restore occurred" : "Using HAL API - Restore Fail"));
        }
    });
}

TEST(EmbeddedBackend, SetsItsRegionUnlessItFindsDataPreservedAndNotesWhatFails)
{
    with_module([](rig &r, machine::cache_module &) {
        static u32 region_MiB;
        u32 type = 0;
        bool left_on = false;
        u8 minimum = 0;
        HAL_API_GB.SetRegionForBackup_NB = [](u32, u32 size_MiB) { return region_MiB = size_MiB, HAL_OK; };
        EXPECT_EQ(gbx_init(&type, &left_on, &minimum), HAL_OK);
        EXPECT_EQ(std::tuple(type, left_on, minimum, region_MiB), std::tuple(1u, false, u8{1}, 8u));

        gb_state = {};
        region_MiB = 0;
        HAL_API_GB.CheckCachePreservationState = [] { return true; };
        EXPECT_EQ(gbx_init(&type, &left_on, &minimum), HAL_OK);
        EXPECT_EQ(std::tuple(left_on, region_MiB), std::tuple(true, 0u));

        HAL_API_GB.SetPreserve = [](bool) { return HAL_FAILED; };
        HAL_API_GB.CleanUp_NB = [] { return HAL_FAILED; };
        gbx_set_preservation(true);
        EXPECT_FALSE(gb_state.error) << "it isn't enabled yet";
        gbx_enable_preservation();
        gbx_set_preservation(true);
        EXPECT_EQ(gbx_perform_cleanup(), HAL_FAILED);
        EXPECT_EQ(gb_state.error_bits, 0x18);

        backup_status given = {.source_present = 1}, buffered{};
        EXPECT_EQ(gbx_get_status(BATTERY_TYPE_SUPERCAP, &given), HAL_OK);
        interrupts_off lock;
        EXPECT_EQ(gbx_get_status(BATTERY_TYPE_SUPERCAP, &buffered), HAL_OK);
        EXPECT_EQ(buffered.source_present, 1u);
    });
}

TEST(ModuleIdentity, TheSpdGivesTheSizeAndTheSensorTheTemperature)
{
    with_module([](rig &r, machine::cache_module &module) {
        const struct {
            bytes from_byte_2;
            u32 size_MiB;
        } rows[] = {{{11, 0, 4, 0, 0, 0x09, 3}, 8192},
                    {{12, 0, 4, 0, 0, 7, 7, 0, 0, 0, 0x02, 3}, 2048},
                    {{11, 0, 8, 0, 0, 1, 3}, 0},
                    {{11, 0, 1, 0, 0, 0x21, 3}, 0}};
        in_task([&] {
            for (const auto &row : rows) {
                r.server().controller_function()->overwrite(machine::MODULE_SPD, 2, row.from_byte_2);
                EXPECT_EQ(dram_init(), HAL_OK);
                EXPECT_EQ(dram_dimm_size_MiB(), row.size_MiB);
            }

            u32 degrees = 0;
            module.backup().misbehave({.temperature = 47});
            EXPECT_TRUE(tc_scap_temp_api.present({}));
            EXPECT_EQ(tc_scap_temp_api.read({}, &degrees, {}), HAL_OK);
            EXPECT_EQ(degrees, 47u);
            module.backup().misbehave({.temperature = 254});
            EXPECT_FALSE(tc_scap_temp_api.present({}));
        });
    });
}

}  // namespace
}  // namespace tarvo::test
