// The cache module's backup fails: write-back stops in time, and what is lost is admitted.
#include "firmware/protocol/bmic/component_buffers.h"
#include "tests/support/backed_volume.h"
#include "tests/support/diagnostic_calls.h"
#include "tests/support/pic_images.h"

namespace tarvo::test {
namespace {

using machine::BACKUP_CONTROLLER;
using texts = std::vector<std::string>;

std::string disabled_event(u16 code, u32 more_status = 0)
{
    char text[64];
    snprintf(text, sizeof text, "Cache disabled, disable_code=0x%04X status=0x%08X", code, 0x10004 | more_status);
    return text;
}

bool loss_is_reported()
{
    return host::status_of(host::sense_cache())
        .has(CACHE_STATUS_DATA_LOST_BY_ERROR | CACHE_STATUS_DATA_LOST_WITH_POWER);
}

// ---- Faults that come while the host is writing.

struct running_fault {
    const char *name;
    machine::backup_fault fault;
    bool silent;
    u16 code;
    enum { by_itself, at_a_start, by_set_cache } returns;
    bool keeps_charge;

    void strike(backed_volume &v) const
    {
        v.misbehave(fault);
        v.silence(BACKUP_CONTROLLER, silent);
    }

    static void cure(backed_volume &v) { running_fault{}.strike(v); }
};

void PrintTo(const running_fault &row, std::ostream *out)
{
    *out << row.name;
}

const running_fault RUNNING_FAULTS[] = {
    {"charging", {.charge_ns = 3600 * NS_PER_SECOND}, false, 12, running_fault::by_itself, false},
    {"no_source", {.no_source = true}, false, 26, running_fault::at_a_start, false},
    {"charge_error", {.charge_error = true}, false, 30, running_fault::by_itself, true},
    {"charger_failure", {.charger_failure = true}, false, 30, running_fault::by_itself, true},
    {"not_idle", {.not_idle = true}, false, 29, running_fault::by_set_cache, true},
    {"silent", {}, true, 29, running_fault::by_set_cache, true},
};

using BackupFault = testing::TestWithParam<running_fault>;
INSTANTIATE_TEST_SUITE_P(, BackupFault, testing::ValuesIn(RUNNING_FAULTS), testing::PrintToStringParamName());

TEST_P(BackupFault, TurnsWriteBackOffUntilItsCauseIsKnownToBeGone)
{
    const running_fault &row = GetParam();
    backed_volume v({.seed = seeds(1)[0]});
    ASSERT_TRUE(v.write_is_posted());
    v.start_load();

    // Nobody asks: the controller has to notice by itself.
    row.strike(v);
    sleep_ns(BACKUP_POLL_SECONDS * NS_PER_SECOND);
    v.run_load(30);
    v.stop_load();
    EXPECT_FALSE(v.write_is_posted());
    EXPECT_FALSE(v.module().backup().armed());
    EXPECT_TRUE(v.is_redundant());
    EXPECT_TRUE(cache_is_off(row.code));
    EXPECT_EQ(host::sense_cache().failed_batteries, row.code == 30);
    EXPECT_EQ(v.cache_events(), row.code >= 16 ? texts{disabled_event(row.code)} : texts{});

    v.boot();
    EXPECT_TRUE(cache_is_off(row.code));
    EXPECT_EQ(v.cache_events(), texts{}) << "it is no news";
    EXPECT_FALSE(loss_is_reported());

    row.cure(v);
    v.start_load();
    if (row.returns != row.by_itself) {
        sleep_ns(BACKUP_POLL_SECONDS * NS_PER_SECOND);
        EXPECT_TRUE(cache_is_off(row.code));
        v.stop_load();
        v.boot();
        v.start_load();
    }
    if (row.returns == row.by_set_cache) {
        EXPECT_TRUE(cache_is_off(row.code));
        host::set_cache(LAZY_FLUSHING);
    }
    EXPECT_TRUE(cache_comes_on());
    const bool is_announced = row.code >= 16 && row.returns != row.by_set_cache;
    EXPECT_EQ(v.cache_events(), is_announced ? texts{"Cache enabled, status=0x00010001"} : texts{});
    v.run_load(30);
    v.stop_load();

    // The promise is good again.
    EXPECT_TRUE(v.write_is_posted());
    v.boot();
    EXPECT_TRUE(v.reads_back());
    EXPECT_TRUE(cache_comes_on());
}

TEST_P(BackupFault, LeavesDirtyDataPreservedUntilTheDisksHaveIt)
{
    for (u64 seed : seeds(2)) {
        backed_volume v({.seed = seed});
        ASSERT_TRUE(v.write_is_posted());
        v.on_data_command(v.disk(1), [&, cut_at = v.pick(4)](const machine::ata_command &, unsigned number) {
            if (number == cut_at)
                v.cut_power();
            return machine::fault{};
        });
        GetParam().strike(v);
        ASSERT_TRUE(v.run_until_power_cut([] { sleep_ns(BACKUP_POLL_SECONDS * NS_PER_SECOND); }));
        v.disk(1).on_command(nullptr);
        ASSERT_NE(v.blocks_not_on_disks(), 0u);

        if (GetParam().keeps_charge)
            running_fault::cure(v);
        v.boot();
        EXPECT_EQ(loss_is_reported(), !GetParam().keeps_charge);
        if (GetParam().keeps_charge) {
            EXPECT_TRUE(v.reads_back());
            EXPECT_EQ(v.blocks_not_on_disks(), 0u);
        }
    }
}

// Either may last for hours, and the background task does little else meanwhile.
TEST(Backup, TheLossOfItsSourceIsNoticedDuringAPauseAndDuringASelfTest)
{
    const auto pause = [] { EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {}))); };
    for (const self_test test : {self_test{}, {TEST_CONTROLLER_LEDS, 1, 20}, {TEST_SAS, 4}}) {
        SCOPED_TRACE(test.test);
        const bool runs_test = test.test != 0;
        backed_volume v;
        v.disk(1).answer_late(10 * NS_PER_MS);
        ASSERT_TRUE(v.write_is_posted());
        thread tool("tool", [&] { runs_test ? (void)run_batch(std::vector(10, test)) : pause(); });

        msleep(1000);
        v.misbehave({.no_source = true});
        sleep_ns(BACKUP_POLL_SECONDS * NS_PER_SECOND);
        EXPECT_FALSE(v.write_is_posted());
        EXPECT_NE(tool.finished(), runs_test);
        pause();
        tool.join();
    }
}

TEST(Backup, SetCacheDoesNotClearAFaultThatIsStillThere)
{
    for (const running_fault &row : RUNNING_FAULTS) {
        backed_volume v;
        row.strike(v);
        EXPECT_TRUE(cache_is_off(row.code)) << row.name;
        host::set_cache(LAZY_FLUSHING);
        EXPECT_TRUE(cache_is_off(row.code)) << row.name;
        EXPECT_FALSE(v.write_is_posted()) << row.name;

        row.cure(v);
        host::set_cache(LAZY_FLUSHING);
        EXPECT_TRUE(v.write_is_posted()) << row.name;
    }
}

TEST(Backup, AFailedEraseComesAfterTheRestoredDataIsSafeAndKeepsWriteBackOff)
{
    for (const flash_erase_status how : {ERASE_FAILED, ERASE_VERIFICATION_FAILED}) {
        backed_volume v;
        ASSERT_TRUE(v.write_is_posted());
        v.misbehave({.erase = how});
        v.boot();
        EXPECT_TRUE(cache_is_off(29));
        EXPECT_EQ(v.cache_events(), texts{disabled_event(29, CACHE_STATUS_DATA_RESTORED.bits)});
        EXPECT_FALSE(v.write_is_posted());

        host::set_cache(LAZY_FLUSHING);
        EXPECT_TRUE(cache_is_off(13));
        EXPECT_TRUE(eventually([] { return !!cache_is_off(29); }));

        v.misbehave({});
        host::set_cache(LAZY_FLUSHING);
        EXPECT_TRUE(cache_comes_on());
        EXPECT_TRUE(v.reads_back());
    }
}

TEST(Backup, AnUpdateThatIsCutAtAnyRecordLosesNothingAndIsMendedByTheNext)
{
    const auto update = [](u8 version) {
        const std::string image = pic_image(version);
        return host::bmic_write(BMIC_COMPONENT_FLASH, bytes(image.begin(), image.end()),
                                {.parameter = component_flash_parameter(COMPONENT_CACHE_MODULE, 0)});
    };
    backed_volume v;
    for (u8 cut_after = 0, version = 21; cut_after <= PIC_PROGRAM_RECORDS; cut_after++, version++) {
        SCOPED_TRACE(int{cut_after});
        ASSERT_TRUE(v.write_is_posted());
        unsigned records = 0;
        v.i2c().after_page_write([&](machine::i2c_place place) {
            if (place.address == BACKUP_CONTROLLER.address && records++ == cut_after)
                v.cut_power();
        });
        ASSERT_TRUE(v.run_until_power_cut([&] { std::ignore = update(version); }));
        v.i2c().after_page_write(nullptr);
        v.boot();
        EXPECT_TRUE(cache_is_off(29));
        EXPECT_FALSE(loss_is_reported());
        EXPECT_TRUE(v.reads_back());

        v.start_load();
        EXPECT_TRUE(ok(update(version)));
        EXPECT_EQ(v.module().backup().programmed(), pic_program(version));
        EXPECT_TRUE(cache_comes_on());
        v.stop_load();
    }
    EXPECT_FALSE(v.logged(TARVO_BOOTLOADER_KEY));
}

// ---- Faults that cost the preserved data.

std::vector<bytes> contents_of_disks(backed_volume &v)
{
    std::vector<bytes> contents;
    for (unsigned disk = 0; disk < v.shape.drives; disk++)
        contents.push_back(v.disk(disk).peek(0, v.blocks_per_drive));
    return contents;
}

TEST(Backup, AfterAFailedBackupOrRestoreNothingReachesADiskAndTheHostIsToldOnce)
{
    const struct {
        machine::backup_fault fault;
        u16 code;
        const char *logged;
    } rows[] = {
        {{.backup = BACKUP_INSUFFICIENT_BLOCKS}, 27, "[Backup failure insufficient blocks]"},
        {{.charge_ns = NS_PER_SECOND / 10}, 27, "[Backup failure energy source depleted]"},
        {{.restore = RESTORE_ECC_ERROR}, 28, "[Restore failure ecc error]"},
        {{.restore = RESTORE_METADATA_ERROR}, 28, "started but was aborted"},
        {{.restore = RESTORE_TIMEOUT}, 28, "Restore Fail: Timeout"},
    };
    for (const auto &row : rows) {
        SCOPED_TRACE(row.logged);
        backed_volume v;
        ASSERT_TRUE(v.write_is_posted());
        v.cut_power();
        v.misbehave(row.fault);
        const std::vector<bytes> before = contents_of_disks(v);
        v.restart();
        EXPECT_TRUE(v.logged(row.logged));
        v.misbehave({});

        // The news waits for a host that asks.
        EXPECT_EQ(v.cache_events(), texts{disabled_event(row.code, CACHE_STATUS_DATA_LOST_BY_ERROR.bits)});
        sleep_ns(3 * NS_PER_SECOND);
        v.restart();
        EXPECT_TRUE(loss_is_reported());

        for (const bool power_kept : {true, false}) {
            power_kept ? v.reload() : v.restart();
            EXPECT_FALSE(loss_is_reported());
            EXPECT_TRUE(cache_is_off(row.code));
            EXPECT_EQ(v.cache_events(), texts{});
        }
        EXPECT_TRUE(contents_of_disks(v) == before);

        host::set_cache(LAZY_FLUSHING);
        EXPECT_TRUE(cache_comes_on());
        EXPECT_TRUE(v.write_is_posted());
        v.boot();
        EXPECT_TRUE(v.reads_back());
        EXPECT_TRUE(cache_comes_on());
    }
}

// The module itself forgets with the second cut.
TEST(Backup, ALossIsReportedEvenIfThePowerFailsAgainDuringTheStartThatFindsIt)
{
    const struct {
        machine::backup_fault fault;
        u16 code;
    } rows[] = {{{.charge_ns = NS_PER_SECOND / 10}, 27}, {{.restore = RESTORE_ECC_ERROR}, 28}};
    for (const auto &row : rows) {
        SCOPED_TRACE(row.code);
        backed_volume v;
        ASSERT_TRUE(v.write_is_posted());
        v.cut_power();
        v.misbehave(row.fault);
        v.restart(false);
        v.disk(0).on_command([&](const machine::ata_command &command) {
            return command.is_write() ? machine::fault{.only_blocks = 0, .after = [&] { v.cut_power(); }}
                                      : machine::fault{};
        });
        ASSERT_TRUE(v.run_until_power_cut([&] { v.load(); }));
        v.disk(0).on_command(nullptr);
        v.misbehave({});

        v.restart();
        EXPECT_TRUE(cache_is_off(row.code));
        EXPECT_TRUE(loss_is_reported());
        v.restart();
        EXPECT_FALSE(loss_is_reported());
    }
}

// After a failed restore the module backs the damaged memory up with the second cut, and restores that without an
// error.
TEST(Backup, ALossIsReportedAndReachesNoDiskEvenIfThePowerFailsAgainBeforeTheFirmwareRuns)
{
    for (const machine::backup_fault &fault :
         {machine::backup_fault{.backup = BACKUP_TIMEOUT}, machine::backup_fault{.restore = RESTORE_TIMEOUT}}) {
        SCOPED_TRACE(int{fault.backup});
        backed_volume v;
        ASSERT_TRUE(v.write_is_posted());
        v.misbehave(fault);
        v.restart(false);
        const std::vector<bytes> before = contents_of_disks(v);
        v.misbehave({});
        v.restart();
        EXPECT_TRUE(cache_is_off(27));
        EXPECT_TRUE(loss_is_reported());
        for (const bool power_kept : {true, false}) {
            power_kept ? v.reload() : v.restart();
            EXPECT_FALSE(loss_is_reported());
        }
        EXPECT_TRUE(contents_of_disks(v) == before);

        host::set_cache(LAZY_FLUSHING);
        EXPECT_TRUE(cache_comes_on());
        v.restart();
        EXPECT_TRUE(cache_comes_on());
    }
}

TEST(Backup, ALossIsNotReportedAgainByAStartWithThePowerKept)
{
    backed_volume v;
    ASSERT_TRUE(v.write_is_posted());
    v.misbehave({.backup = BACKUP_TIMEOUT});
    v.restart();
    EXPECT_TRUE(loss_is_reported());
    v.reload();
    EXPECT_FALSE(loss_is_reported());
    EXPECT_TRUE(cache_is_off(27));
}

TEST(Backup, WithoutTheMicrocontrollersWordPreservedDataIsNotBelievedAndItsLossIsReported)
{
    backed_volume v;
    ASSERT_TRUE(v.write_is_posted());
    v.cut_power();
    const std::vector<bytes> before = contents_of_disks(v);
    v.silence(BACKUP_CONTROLLER);
    v.restart();
    EXPECT_TRUE(loss_is_reported());
    EXPECT_TRUE(cache_is_off(29));

    v.silence(BACKUP_CONTROLLER, false);
    v.restart();
    host::flush_cache();
    EXPECT_TRUE(contents_of_disks(v) == before);
}

TEST(Backup, AMicrocontrollerThatFallsSilentAfterTheRestoreCostsWriteBackButNoData)
{
    backed_volume v;
    ASSERT_TRUE(v.write_is_posted());
    set_failure_hook([&](std::string_view) {
        if (v.logged("Restore FCD bit set"))
            v.silence(BACKUP_CONTROLLER);
        return false;
    });
    v.boot();
    set_failure_hook(nullptr);
    EXPECT_TRUE(cache_is_off(29));
    EXPECT_TRUE(v.reads_back());
    EXPECT_TRUE(eventually([&] { return v.blocks_not_on_disks() == 0; }, 2));
}

TEST(Backup, AnSpdThatCanNoLongerBeReadCostsWriteBackButNoData)
{
    backed_volume v;
    ASSERT_TRUE(v.write_is_posted());
    v.silence(machine::MODULE_SPD);
    v.boot();
    EXPECT_TRUE(v.reads_back());
    EXPECT_TRUE(eventually([&] { return v.blocks_not_on_disks() == 0; }, 2));
    EXPECT_FALSE(v.write_is_posted());
}

// ---- Modules that were never fit for write-back.

TEST(Backup, AModuleThatCannotBeTrustedGetsWriteBackOnlyAtTheHostsOwnRisk)
{
    const struct {
        const char *name;
        machine::board board;
        std::function<void(backed_volume &)> spoil;
        u16 code;
    } rows[] = {
        {"unreadable SPD", {}, [](backed_volume &v) { v.silence(machine::MODULE_SPD); }, 26},
        {"unknown kind", {}, [](backed_volume &v) { v.i2c().overwrite(machine::MODULE_SPD, 96, bytes{108}); }, 26},
        {"unknown size", {}, [](backed_volume &v) { v.i2c().overwrite(machine::MODULE_SPD, 4, bytes{8}); }, 26},
        {"silent", {}, [](backed_volume &v) { v.silence(BACKUP_CONTROLLER); }, 29},
        {"bootloader", {}, [](backed_volume &v) { v.misbehave({.stays_in_bootloader = true}); }, 29},
        {"no I2C", machine::board::lone_ahci6, [](backed_volume &) {}, 26},
    };
    for (const auto &row : rows) {
        SCOPED_TRACE(row.name);
        backed_volume v({.server = {.kind = row.board}}, RAID1);
        row.spoil(v);
        v.boot();
        host::set_cache(LAZY_FLUSHING);
        EXPECT_TRUE(cache_is_off(row.code));
        EXPECT_EQ(caching_page_flags(), PAGE_8_READ_CACHE_DISABLED);
        EXPECT_FALSE(v.write_is_posted());

        host::cache_request at_own_risk = LAZY_FLUSHING;
        at_own_risk.without_backup_power = true;
        host::set_cache(at_own_risk);
        v.boot();
        EXPECT_EQ(caching_page_flags(), PAGE_8_WRITE_CACHE_ENABLED);
        EXPECT_TRUE(v.write_is_posted());
        EXPECT_TRUE(ok(host::flush_volume(0)));
        v.boot();
        EXPECT_TRUE(v.reads_back());

        constexpr u8 FUA = 0x08;
        const bytes block = random_blocks(1, 7);
        EXPECT_TRUE(ok(host::scsi(0, {.cdb = {SCSI_WRITE_10, FUA, 0, 0, 0, 5, 0, 0, 1, 0}, .out = block})));
        v.restart();
        EXPECT_TRUE(volume_holds(0, 5, block));
    }
}

TEST(Backup, ADamagedNvramStartsAgainFromZero)
{
    backed_volume v;
    v.i2c().overwrite(machine::MODULE_NVRAM, 0, bytes(104, 0x1F));
    v.boot();
    const cache_status_reply cache = host::sense_cache();
    EXPECT_TRUE(v.logged("cache NVRAM Checksum Error"));
    EXPECT_EQ(cache.read_errors, 0);
    EXPECT_EQ(cache.error_log[0].length, 0u);
    EXPECT_TRUE(host::is_on(cache));
    EXPECT_FALSE(loss_is_reported());

    v.clear_log();
    v.boot();
    EXPECT_FALSE(v.logged("Checksum Error"));
}

}  // namespace
}  // namespace tarvo::test
