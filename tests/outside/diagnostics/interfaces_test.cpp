// The diagnostics' interfaces to the board's own hardware, and their answers to anything at all.
#include "firmware/protocol/devices/carrier.h"
#include "tests/support/carriers.h"
#include "tests/support/diagnostic_calls.h"

namespace tarvo::test {
namespace {

constexpr unsigned ALWAYS = machine::i2c_fault::ALWAYS;

TEST(DiagnosticInterfaces, TellOfTheControllerAndItsDevices)
{
    rig r({.disks = 3});
    r.pull(1);
    ASSERT_TRUE(eventually([] { return host::list_drives().size() == 2; }));
    EXPECT_EQ(diag_call{DIAG_VERSION}.read(4).data, (bytes{5, 2, 3, 0}));
    EXPECT_EQ(diag_call{DIAG_PCIE_INFO}.get<diag_pcie_reply>().capability_id, 0x10);

    const auto next = [](u16 after, u16 filter) { return diag_call{DIAG_DEVICE_API, 0, after, filter}.get<le16>(); };
    EXPECT_EQ(next(0xFFFF, 0x8FF), 0);
    EXPECT_EQ(next(0, 0x8FF), 2);
    EXPECT_EQ(next(2, 0x8FF), 0xFFFF);
    EXPECT_EQ(next(0xFFFF, 0x4001), 0);
    EXPECT_EQ(next(0xFFFF, 0x2001), 0xFFFF);
    EXPECT_EQ(next(0xFFFF, 0x1000), 0xFFFF);

    const bytes inquiry = diag_call{DIAG_DEVICE_API, 0x01, 2}.read(60).data;
    EXPECT_EQ(std::string(&inquiry[16], &inquiry[27]), "TARVO IMAGE");
    EXPECT_EQ((diag_call{DIAG_DEVICE_API, 0x14, 2}.get<le64>()), 0b101u);
    EXPECT_FALSE((diag_call{DIAG_DEVICE_API, 0x01, 32}.read(60)));
    EXPECT_FALSE((diag_call{DIAG_DEVICE_API, 0x10, 1}.read(60)));
}

TEST(DiagnosticInterfaces, ReadAndWriteAnI2cDevice)
{
    constexpr u8 CACHE_NVRAM = 3;
    rig r({.disks = 0, .server = {.cache_module = {{8 * MiB}}}});
    machine::companion &bus = *r.server().controller_function();
    const bytes data = {1, 2, 3, 4};

    EXPECT_TRUE(ok(diag_call{DIAG_I2C_ACCESS, CACHE_NVRAM, 252}.write(data)));
    EXPECT_EQ(bus.contents(machine::MODULE_NVRAM)[255], 4);
    EXPECT_EQ((diag_call{DIAG_I2C_ACCESS, CACHE_NVRAM}.read(256).data), bus.contents(machine::MODULE_NVRAM));
    EXPECT_EQ((diag_call{DIAG_I2C_ACCESS, CACHE_NVRAM, 253, 2}.read(4).data), (bytes{2, 3, 0, 0}));
    EXPECT_FALSE((diag_call{DIAG_I2C_ACCESS, CACHE_NVRAM, 253}.write(data)));

    bus.misbehave(machine::MODULE_NVRAM, {.ignores = ALWAYS});
    const host::reply failed = diag_call{DIAG_I2C_ACCESS, CACHE_NVRAM, 252}.read(4);
    EXPECT_EQ(failed.sense_code(), 0x0E4000u);
    EXPECT_TRUE(std::ranges::all_of(failed.data, std::logical_not()));
    EXPECT_FALSE((diag_call{DIAG_I2C_ACCESS, CACHE_NVRAM, 252}.write(data)));
}

TEST(DiagnosticInterfaces, ReachABackplanesMicrocontroller)
{
    rig r({.disks = 6});
    msleep(2000);
    const auto call = [](u8 function, u16 target, u16 value = 0) {
        return diag_call{DIAG_BACKPLANE_API, function, target, value};
    };
    EXPECT_EQ(call(0, 1).get<tully_pic_registers>().drive_install_bits, 0b0011);
    EXPECT_EQ(call(4, 1).get<le32>(), 1u);

    EXPECT_TRUE(ok(call(2, DIAG_ALL, 5).write()));
    EXPECT_TRUE(ok(call(2, 4, 4).write()));
    EXPECT_TRUE(bays_come_to_show(r, {LOCATE, LOCATE, LOCATE, LOCATE, REBUILD, LOCATE, DARK}));
    EXPECT_TRUE(ok(call(1, 1).write()));
    EXPECT_TRUE(bays_come_to_show(r, {LOCATE, DARK, DARK}, 3));

    const auto stir = [&] { with_backplane(r, 1, [](auto &it) { return it.activity = 0b10; }); };
    stir();
    EXPECT_EQ(call(5, 5).get<le32>(), 1u);
    stir();
    EXPECT_TRUE(ok(call(3, 1).write()));
    EXPECT_EQ(call(5, 5).get<le32>(), 0u);
    EXPECT_EQ(interface_error(DIAG_BACKPLANE_API), 0);

    r.server().controller_function()->misbehave(machine::backplane_controller_place(0), {.ignores = ALWAYS});
    for (const auto &[box, error] : {std::pair(0, 2), {9, 1}, {16, 3}}) {
        EXPECT_TRUE(ok(call(0, box).read(48)));
        EXPECT_EQ(interface_error(DIAG_BACKPLANE_API), error);
        EXPECT_EQ(interface_error(DIAG_BACKPLANE_API), 0);
    }
    EXPECT_FALSE(call(0, 1).write());
    EXPECT_FALSE((diag_call{DIAG_CARRIER_API, 0, 5}.read(16)));
}

diag_call carrier_call(u8 function, u16 target = 0, u16 parameter = 0, u16 length = 0)
{
    return {DIAG_CARRIER_API, function, target, parameter, length};
}

TEST(DiagnosticInterfaces, ReachACarrier)
{
    carrier_rig r({{}, {.version = 0x22}, {.genuine = false}, {}});
    ASSERT_TRUE(r.comes_to_hold(3, TRAY_SAVE_INSTALLED));
    const auto with_carrier = [&](unsigned bay, auto use) {
        return r.buses().with<machine::seated_carrier>(machine::carrier_place(bay), use);
    };
    EXPECT_EQ(carrier_call(0, 1).get<carrier_registers>().application_version, 0x22);

    const bytes data = {1, 2, 3, 4, 5, 6, 7, 8};
    r.carrier(1).write_protect = 1;
    EXPECT_TRUE(ok(carrier_call(1, 1, 248, 8).write(data)));
    EXPECT_TRUE(std::equal(data.begin(), data.end(), &r.carrier(1).tray[248]));
    EXPECT_EQ(carrier_call(1, 1, 250, 2).read(4).data, (bytes{3, 4, 0, 0}));
    EXPECT_TRUE(ok(carrier_call(7, 0, 2, 8).write(data)));
    EXPECT_EQ(r.carrier(1).tray[7], 8);
    EXPECT_TRUE(std::ranges::equal(carrier_call(7, 0, 2, 256).read(256).data, r.carrier(1).tray));

    with_carrier(1, [](auto &it) { return it.activity_seen = true; });
    EXPECT_TRUE(ok(carrier_call(6).write()));
    EXPECT_FALSE(with_carrier(1, [](auto &it) { return it.activity_seen; }));

    // The false carrier ends the round.
    EXPECT_TRUE(ok(carrier_call(4, DIAG_ALL, 1).write()));
    EXPECT_EQ(interface_error(DIAG_CARRIER_API), 2);
    EXPECT_NE(r.server().leds(1), DARK);
    EXPECT_EQ(r.server().leds(3), DARK);
    EXPECT_TRUE(ok(carrier_call(3).read(0)));
    EXPECT_TRUE(bays_come_to_show(r, {DARK, DARK}));

    const std::pair<diag_call, int> failures[] = {
        {carrier_call(0, 5), 1},       {carrier_call(1, 40, 0, 8), 1},  {carrier_call(1, 1, 250, 8), 4},
        {carrier_call(1, 2, 0, 8), 2}, {carrier_call(7, 0, 2, 257), 4}, {carrier_call(7, 999, 2, 8), 2},
    };
    for (const auto &[call, error] : failures) {
        EXPECT_EQ(call.read(300).data, bytes(300));
        EXPECT_EQ(interface_error(DIAG_CARRIER_API), error) << +call.function << " of " << call.target;
    }
}

TEST(DiagnosticInterfaces, StoreWhatCarriersHaveToAnswer)
{
    carrier_rig r({{}, {.genuine = false}});
    bytes challenge(17, 0x41);
    challenge[16] = 3;
    const auto verified = [] { return carrier_call(5).get<diag_verification_reply>(); };

    EXPECT_TRUE(ok(carrier_call(2).write(challenge)));
    EXPECT_EQ(verified().count, 0u);
    r.reload();
    EXPECT_EQ(drive_identity(0).carrier_authentication, 1);
    EXPECT_EQ(drive_identity(1).carrier_authentication, 255);

    bytes entry = {3};
    entry.insert(entry.end(), 16, 0x41);
    entry.insert(entry.end(), 16, 0x41 ^ 0x23);
    const bytes nvram = r.buses().contents(machine::BOOTSTRAP_NVRAM);
    EXPECT_FALSE(std::ranges::search(nvram, entry).empty());

    r.buses().misbehave(machine::carrier_place(0), {.ignores = ALWAYS});
    EXPECT_TRUE(ok(carrier_call(2).write(challenge)));
    EXPECT_EQ(verified().failures[0], 0xFFFFu);
    EXPECT_EQ(interface_error(DIAG_CARRIER_API), 5);
}

// What is written is 0xEE throughout, and would show in a reply that held old memory.
TEST(DiagnosticInterfaces, AnswerOrRefuseAnything)
{
    for (const auto kind : {machine::board::split_6_4, machine::board::eight_port, machine::board::lone_ahci6}) {
        rig r({.disks = 2, .data_blocks = 1024, .server = {.kind = kind}});
        const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
        for (u16 sub_code = 0; sub_code <= 0x100; sub_code++)
            (void)diag_call{sub_code}.read(sub_code % 3 * 100);

        for (const u16 api : {0x80, 0x81, 0x82, 0x83, 0xD1, 0xD4, 0xEA}) {
            for (unsigned function = 0; function < 256; function += function < 0x21 || function >= 0xEE ? 1 : 41) {
                for (const u16 target : {0, 3, 28, 31, 32, 255, 0xFFFF}) {
                    const u16 parameter = std::array<u16, 4>{0, 1, 0x17, 0xFFFF}[(function + target) % 4];
                    const size_t length = std::array{0, 1, 17, 300, 70000}[(function + target) % 5];
                    const diag_call call = {api, static_cast<u8>(function), target, parameter, parameter};
                    const u64 start_ns = clock_ns();
                    const host::reply answer = call.read(length);

                    // A write to the NVRAMs would be carried out.
                    if (api != 0xD4 || function > 12)
                        (void)call.write(bytes(length, 0xEE));
                    ASSERT_EQ(answer.call_error, 0);
                    ASSERT_LT(clock_ns() - start_ns, 20 * NS_PER_SECOND) << api << ' ' << function << ' ' << target;
                    ASSERT_TRUE(std::ranges::search_n(answer.data, 4, 0xEE).empty()) << api << ' ' << function;
                }
            }
            r.clear_log();
        }
        EXPECT_TRUE(volume.is_whole());
    }
}

}  // namespace
}  // namespace tarvo::test
