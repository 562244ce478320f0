// WRITE_WELLNESS: what the host tells the controller about itself.
#include "tests/support/drive_queries.h"
#include "tests/support/filled_volume.h"
#include "tests/support/health_reader.h"

namespace tarvo::test {
namespace {

bytes letters(std::string_view text)
{
    return {text.begin(), text.end()};
}

TEST(Wellness, ItSetsTheClockTheSlotTheSerialNumberAndTheDriveMap)
{
    rig r;
    host::create_volume({.drives = {0}});
    host::create_volume({.drives = {1}});

    std::vector<wellness_record> records = {{"TD", {0x23, 0x59, 0x50, 0, 0x02, 0x29, 0x20, 0x24}},
                                            {"??", bytes(7, 'Z')},
                                            {"PS", {5}},
                                            {"BD", {7, 8, 9}},
                                            {"IV", {1, 0x81, 1, 0, 0, 0x40, 0, 0, 0, 0}}};
    for (u8 other = 0; other < 8; other++)
        records.push_back({"IV", {3, other, 0, 0, 0, 0, 0, 0, other, 1}});
    records.insert(records.end(), {{"IV", {1, 0x80, 0, 0, 0, 0x40, 0, 0, 0, 0}}, {"ZZ", {}}, {"PS", {6}}});
    send_wellness(records);

    EXPECT_TRUE(r.logged("[2024-02-29 23:59:50] Host: Time is 2024-02-29 23:59:50"));
    const bytes sample = host::ciss({}, obel_init(SAMPLE_CONTROLLER, 24)).data;
    EXPECT_EQ(bytes(sample.begin() + 20, sample.end()), (bytes{5, 7, 8, 9}));
    EXPECT_EQ(host::identify_unit(1).bios_unit, 0x81);
    EXPECT_EQ(host::identify_unit(0).bios_unit, 0xFF);  // it was the tenth

    for (const char *serial : {"FIRST-SERVER", "0123456789ABCDEF-and-more", "0123456789ABCDEF", "0123", "0123"})
        send_wellness({{"SN", letters(serial)}});
    r.reload();
    health_reader reader;
    reader.catch_up();
    const health_record controller = reader.named("Controller Information").at(0);
    EXPECT_EQ(controller.text("Previous Host Serial Number 1"), "0123456789ABCDEF");
    EXPECT_EQ(controller.text("Previous Host Serial Number 2"), "FIRST-SERVER");
}

TEST(Wellness, RecordsThatAreCutShortOrImpossibleAreSkipped)
{
    const auto cut = [](bytes data) { return data.pop_back(), data; };
    const bytes time = {0x13, 0x45, 0, 0, 0x07, 0x04, 0x20, 0x15};
    const auto time_with = [&](unsigned index, u8 value) {
        bytes spoilt = time;
        spoilt[index] = value;
        return wellness_data({{"TD", spoilt}});
    };
    bytes unsigned_data = wellness_data({{"PS", {5}}});
    unsigned_data[0] = 0;

    rig r({.disks = 0});
    for (const bytes &data : {
             wellness_data({{"TD", cut(time)}, {"PS", {}}, {"BD", {7, 8}}, {"IV", {1}}, {"SN", {}}}),
             cut(wellness_data({{"PS", {5}}})),
             wellness_data({{"??", bytes(500)}, {"PS", {5}}}),
             wellness_data({{"PS", bytes(600, 5)}}),
             unsigned_data,
             time_with(0, 0x24),
             time_with(1, 0x4A),
             time_with(2, 0x60),
             time_with(4, 0x13),
             time_with(5, 0x32),
             time_with(5, 0x00),
             time_with(7, 0xF5),
         })
        EXPECT_TRUE(ok(host::bmic_write(BMIC_WRITE_WELLNESS, data)));
    EXPECT_FALSE(r.logged("Host: "));
    const bytes sample = host::ciss({}, obel_init(SAMPLE_CONTROLLER, 24)).data;
    EXPECT_EQ(bytes(sample.begin() + 20, sample.end()), (bytes{31, 1, 0, 7}));

    send_wellness({{"??", bytes(499)}, {"PS", {5}}});
    EXPECT_EQ(controller_identity().pci_slot, 5);
}

TEST(Wellness, ThePostTextIsPrintedAsTextAndKeptOnTheConfiguredDrives)
{
    constexpr u64 KEPT_AT = 16384 + 25376;
    rig r({.disks = 3});
    const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});

    const auto send = [](const std::vector<wellness_record> &records) {
        bytes data = wellness_data(records);
        data.resize(sizeof(wellness_buffer), 'x');
        std::ranges::copy(std::string_view("1785-%s%n: not configured\r\n"),
                          &data[offsetof(wellness_buffer, post_log)]);
        EXPECT_TRUE(ok(host::bmic_write(BMIC_WRITE_WELLNESS, data)));
        return data;
    };

    send({{"DW", {}}});
    EXPECT_FALSE(r.logged("POST Message Log"));
    EXPECT_EQ(r.disk(0).peek(KEPT_AT, 32), bytes(sizeof(wellness_buffer)));

    const bytes sent = send({{"ZZ", {}}});
    EXPECT_TRUE(
        logged_in_order(r, {"Start of Option ROM", "1785-%s%n: not configured\n", "(log buffer full)", "End of"}));
    EXPECT_EQ(r.disk(0).peek(KEPT_AT, 32), sent);
    EXPECT_EQ(r.disk(1).peek(KEPT_AT, 32), sent);
    EXPECT_EQ(r.disk(2).peek(KEPT_AT, 32), bytes(sent.size()));
    r.reload();
    EXPECT_TRUE(volume.is_whole());
}

}  // namespace
}  // namespace tarvo::test
