// What is sent to a carrier at length: tray data that breaks off, and new firmware.
#include "firmware/drives/encl/carrier/carrier_access.h"
#include "firmware/drives/encl/carrier/carrier_authentication.h"
#include "firmware/drives/encl/carrier/carrier_flash.h"
#include "tests/support/carriers.h"
#include "tests/support/filled_volume.h"
#include "tests/support/hex_images.h"

namespace tarvo::test {
namespace {

constexpr unsigned ALWAYS = machine::i2c_fault::ALWAYS;

TEST(CarrierTransfers, ThatBreakOffAtAnyByteStayInTheTrayAndAreNotTakenForDone)
{
    in_own_process([] {
        carrier_rig r(genuine_carriers(1));
        ASSERT_TRUE(r.comes_to_hold(0, TRAY_SAVE_INSTALLED));
        const machine::i2c_place place = machine::carrier_place(0);
        const auto registers = [&] {
            return r.buses().with<machine::seated_carrier>(place, [&](auto &it) {
                return std::tuple(it.registers, r.carrier(0).write_protect, r.carrier(0).loader.key_bytes_taken);
            });
        };
        const auto before = registers();

        // Byte 0 of a transfer is the register's number.
        for (unsigned at = 0; at <= sizeof(VC_TRAY_DATA); at++) {
            for (const unsigned drops : {1u, ALWAYS}) {
                SCOPED_TRACE(testing::Message() << "at byte " << at << ", times " << drops);
                bytes data = random_blocks(1, at + drops), back(sizeof(VC_TRAY_DATA));
                data.resize(back.size());

                r.buses().misbehave(place, {.drops = drops, .bytes_before_drop = at});
                const bool written = put_tray_data(carrier_of_drive(0), data.data(), 0, data.size());
                r.buses().misbehave(place, {.drops = drops, .bytes_before_drop = at});
                const bool read = get_tray_data(carrier_of_drive(0), back.data(), 0, back.size());
                ASSERT_EQ(written, drops == 1);
                ASSERT_EQ(read, drops == 1);
                ASSERT_TRUE(!written || back == data);
                ASSERT_EQ(registers(), before);
            }
        }

        r.buses().misbehave(place, {});
        EXPECT_TRUE(put_tray_data(carrier_of_drive(0), "end", 253, 3));
        EXPECT_EQ(r.carrier(0).tray[255], 'd');
        EXPECT_FALSE(put_tray_data(carrier_of_drive(0), "end", 254, 3));
    });
}

TEST(CarrierAuthentication, GivesTheHostTheAnswerToAChallengeOfItsOwn)
{
    in_own_process([] {
        carrier_rig r({{}, {.genuine = false}});
        for (const unsigned drive : {0, 1, 2, 999}) {
            authentication_values values = {.key_index = 5, .challenge = {0x10, 0x11}};
            generate_authentication_response(drive, &values);
            EXPECT_EQ(values.response[1], drive == 0 ? 0x11 ^ 0x25 : 0x11) << drive;
        }
    });
}

bytes application(u8 version)
{
    bytes code = random_blocks(1, version);
    code[0] = version;
    return code;
}

std::string image_for(u8 type, u8 version)
{
    return hex_image(type == 3 ? "Vexal Carrier Type3 Image Rev=" : "Vexal Carrier   Image Rev=", application(version),
                     0xFF);
}

TEST(CarrierFlash, TakesANewerImageOfTheRightTypeAndLeavesTheCarrierAloneOtherwise)
{
    in_own_process([] {
        carrier_rig r({{.type = 3}, {.type = 1}, {.type = 1, .version = 4}, {.genuine = false}});
        const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
        const unsigned key_bytes = r.carrier(0).loader.key_bytes_taken;

        for (const unsigned drive : {0, 1}) {
            const u8 type = r.carrier(drive).traits.type;
            const std::string good = image_for(type, 0x21);
            const auto with = [&](size_t at, char character) { return std::string(good).replace(at, 1, 1, character); };
            const size_t last_data = good.rfind(":10"), first_data = good.find(":101800");
            const std::string bad[] = {
                "",
                image_for(4 - type, 0x21),
                good.substr(0, 28),
                good.substr(0, good.rfind(':')),
                with(last_data + 12, good[last_data + 12] == '0' ? '1' : '0'),
                with(last_data + 12, 'x'),
                std::string(good).insert(last_data, hex_line(0x1900, 0, bytes(28))),
                std::string(good).erase(first_data, good.find(':', first_data + 1) - first_data),
            };
            for (const std::string &image : bad)
                EXPECT_FALSE(online_vexal_carrier_flash(drive, image)) << &image - bad;
            EXPECT_TRUE(online_vexal_carrier_flash(drive, image_for(type, 0x10))) << "it has that version";
            EXPECT_EQ(r.carrier(drive).loader.key_bytes_taken, key_bytes);

            r.carrier(drive).loader.refuses = 2;
            EXPECT_TRUE(online_vexal_carrier_flash(drive, good));
            EXPECT_EQ(r.carrier(drive).loader.application(), application(0x21));
            EXPECT_EQ(drive_identity(drive).carrier_firmware, 0x21);
            EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE}));
        }

        EXPECT_TRUE(online_vexal_carrier_flash(2, image_for(1, 0x21))) << "too old to be updated";
        EXPECT_FALSE(online_vexal_carrier_flash(3, image_for(3, 0x21)));
        EXPECT_EQ(r.carrier(2).loader.application_version(), 4);
        EXPECT_EQ(r.carrier(3).loader.application_version(), 0x10);
    });
}

TEST(CarrierFlash, MendsACarrierThatAnUpdateHasLeftInItsBootLoader)
{
    for (const u8 type : {1, 3}) {
        in_own_process([=] {
            carrier_rig r({machine::carrier_traits{.type = type}});
            unsigned records = 0;
            r.buses().after_page_write([&](machine::i2c_place) {
                if (r.carrier(0).loader.is_running() && ++records == 5)
                    r.carrier(0).loader.refuses = 3;
            });
            EXPECT_FALSE(online_vexal_carrier_flash(0, image_for(type, 0x21)));

            r.pull(0);
            r.plug(1, r.disk(0));
            ASSERT_TRUE(eventually([] { return host::identify_drive(1).has_value(); }));
            ASSERT_TRUE(r.carrier(0).loader.is_running());
            EXPECT_FALSE(online_vexal_carrier_flash(1, {}));
            EXPECT_TRUE(online_vexal_carrier_flash(1, image_for(type, 0x08)));
            EXPECT_EQ(r.carrier(0).loader.application(), application(0x08));
            EXPECT_FALSE(r.carrier(0).loader.is_running());
        });
    }
}

}  // namespace
}  // namespace tarvo::test
