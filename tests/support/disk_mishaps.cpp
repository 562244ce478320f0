#include "tests/support/disk_mishaps.h"

namespace tarvo::test {

void pull_and_wait(travelling_disks &disks, unsigned bay)
{
    disks->pull(bay);
    ASSERT_TRUE(eventually([&] { return !host::identify_drive(bay); }));
}

void plug_and_wait(travelling_disks &disks, unsigned bay)
{
    disks->plug(bay, disks[static_cast<char>('a' + bay)]);
    ASSERT_TRUE(eventually([=] { return host::identify_drive(bay).has_value(); }));
    msleep(5000);
}

void accept_media(u8 unit)
{
    ASSERT_TRUE(eventually([&] { return host::sense_unit_status(unit).media_exchanged != 0; }));
    EXPECT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {unit})));
    EXPECT_TRUE(ok(host::rescan()));
}

void cut_the_load_at(travelling_disks &disks, char name, std::string_view bays)
{
    rig &r = disks.start(bays, {.load = false});
    disks[name].on_command([&r](const machine::ata_command &command) {
        const bool saves = command.is_write() && command.blocks() >= stored_record::BLOCKS;
        return saves ? machine::fault{.only_blocks = 0, .after = [&r] { r.cut_power(); }} : machine::fault{};
    });
    ASSERT_TRUE(r.run_until_power_cut([&] { r.load(); }));
    disks[name].on_command({});
}

bool cut_after_saves(travelling_disks &disks, std::string_view bays, int written)
{
    rig &r = disks.start(bays, {.load = false});
    return disks.run_until_cut_save(written, [&] {
        r.load();
        msleep(5000);
    });
}

void save_with_other_firmware(machine::disk &disk)
{
    stored_record record(disk);
    record.set(stored_record::SAVE_COUNT, record.get(stored_record::SAVE_COUNT, 4) + 1, 4);
    record.seal();
    record.write_both_copies(disk);
}

void forget_ages(machine::disk &disk, unsigned unit)
{
    stored_record record(disk);
    for (unsigned age = 0; age < 14; age++)
        record.set(stored_record::cfg(unit) + stored_record::AGE + 4 * age, 1 + age, 4);
    record.seal();
    record.write_both_copies(disk);
}

}  // namespace tarvo::test
