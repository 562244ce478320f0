// Managed cables, on a board that has an external connector in place of one of its backplanes.
#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/hw/board/board_configuration.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/managed_cable/cpld.h"
#include "firmware/board/hw/managed_cable/managed_cable.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/cable_hardware.h"
#include "tests/support/diagnostic_calls.h"
#include "tests/support/health_reader.h"

namespace tarvo::test {
namespace {

cable_cpld cpld;
unsigned cable_group;

u32 cable_phys()
{
    return 0xF << 4 * cable_group;
}

void describe_board(board_info *board, u8)
{
    const phy_to_connector_map map = {.internal_count = 2,
                                      .external_count = 1,
                                      .internal_signal_group_count = 3,
                                      .internal_names = {{'1', 'I'}, {'2', 'I'}},
                                      .internal_phy_masks = {0xFF & ~cable_phys(), 0x300},
                                      .external_names = {{'1', 'E'}},
                                      .external_phy_masks = {cable_phys()}};
    parse_phy_to_connector_map(board, &map);
    board->summary.max_sas_link_rate = LINK_RATE_12G;
    board->manages_cables = true;
    board->is_sig_group_internal = managed_cable_qv_cpld_is_sig_group_internal;
    board->get_int_bp_presence_map = managed_cable_qv_cpld_get_bp_presence_map;
    board->get_ext_cable_presence_map = managed_cable_qv_cpld_get_cable_presence_map;
    board->get_ext_cable_interrupt_map = managed_cable_qv_cpld_get_ext_cable_interrupt_map;
    board->enable_power_for_ext_cable = managed_cable_qv_cpld_enable_power_for_cable;
    board->disable_power_for_ext_cable = managed_cable_qv_cpld_disable_power_for_cable;
}

struct cable_board {
    explicit cable_board(unsigned group, std::optional<cable_traits> from_the_start = {})
        : place{0xA0, static_cast<u8>(5 + group)}
    {
        static constexpr gpio_driver pins = {[](u32 pin) { return cpld.read_pin(pin); },
                                             [](u32 pin, u32 value) { cpld.write_pin(pin, value); },
                                             [](void (*callback)()) { cpld.callback = callback; }};
        cable_pins = &pins;
        cable_group = group;
        cpld.external = 1 << group;
        info.init_connector_mgmt = describe_board;
        if (bus.has(place))
            bus.remove(place);
        if (from_the_start)
            plug(*from_the_start);
        r.load();
        in_task(managed_cable_init);
    }

    void plug(cable_traits traits)
    {
        bus.add<cable_plug>(place, traits, cpld);
        cpld.present |= 1 << cable_group;
        cpld.raise(cable_group);
    }

    void pull()
    {
        bus.remove(place);
        cpld.present &= ~(1 << cable_group);
        cpld.raise(cable_group);
    }

    // What the board's task would do.
    void serve_interrupt()
    {
        in_task([] {
            ASSERT_EQ(OS_event_flags_get(EVENT_MANAGED_CABLE, 1), OS_SUCCESS);
            managed_cable_interrupt_handler();
        });
        EXPECT_EQ(cpld.interrupt | cpld.alarmed, 0u);
    }

    host_cable_record as_the_host_sees_it() { return sense_subsystem().cable[0]; }

    // The rate that the connector's phys were last turned on with; 0 when they are off.
    u8 phy_rate()
    {
        interrupts_off lock;
        if (port.phy_settings.empty())
            return 0;
        EXPECT_EQ(port.phy_settings.back().phy_map, cable_phys());
        return port.phy_settings.back().max_link_rate;
    }

    u8 byte_of_cable(unsigned page, unsigned number)
    {
        return bus.with<cable_plug>(place, [=](cable_plug &cable) { return cable.byte(page, number); });
    }

    const machine::i2c_place place;
    sas_port port;
    rig r{{.disks = 0, .load = false}};
    machine::companion &bus = *r.server().controller_function();
};

std::string next_event()
{
    return notify_on_event(NOTIFY_ANSWER_AT_ONCE).as<event_notify_record>().text;
}

constexpr char NO_EVENT[] = "No events to report.";

TEST(Cables, EachKindEndsInItsStateAndOnlyAUsableOneGetsThePhys)
{
    const struct {
        const char *what;
        cable_traits traits;
        bool mute;
        u32 state;
        bool powered;
        u8 rate, signal;
        const char *event = NO_EVENT;
    } cases[] = {
        {"passive", {.technology = 0xB5}, false, 0x1, false, LINK_RATE_6G, 1},
        {"active", {.technology = 0xC0, .fast = true}, false, 0x1, true, LINK_RATE_12G, 2},
        {"optical", {.technology = 0x95}, false, 0x1, true, LINK_RATE_6G, 2},
        {"foreign",
         {.foreign = true},
         false,
         0x3,
         false,
         LINK_RATE_6G,
         1,
         "The cable attached to P1E is not an authentic QV cable"},
        {"unreadable", {}, true, 0x10001, false, 0, 0, "The cable attached to P1E mgmt interface has failed"},
        {"stubborn",
         {.technology = 0xF0, .keeps_its_masks = true},
         false,
         0x20001,
         true,
         0,
         0,
         "The cable attached to P1E configuration has failed"},
    };

    // In group 1 the connector's index and its number differ.
    for (const unsigned group : {0, 1}) {
        in_own_process([&] {
            cable_board board(group);
            for (const auto &it : cases) {
                SCOPED_TRACE(it.what);
                board.plug(it.traits);
                if (it.mute)
                    board.bus.misbehave(board.place, {.ignores = machine::i2c_fault::ALWAYS});
                board.serve_interrupt();
                EXPECT_EQ(board.as_the_host_sees_it().state, it.state);
                EXPECT_EQ(cpld.power, unsigned{it.powered} << group);
                EXPECT_EQ(board.phy_rate(), it.rate);
                EXPECT_EQ(locked([&] { return board.port.phy_settings.back().signal_setting; }), it.signal);
                EXPECT_EQ(next_event(), it.event);

                board.pull();
                board.serve_interrupt();
                EXPECT_EQ(board.as_the_host_sees_it().state, 0u);
                EXPECT_EQ(cpld.power, 0u);
                EXPECT_EQ(board.phy_rate(), 0);
                EXPECT_EQ(next_event(), NO_EVENT);
            }
        });
    }
}

TEST(Cables, AnActiveOneIsReadWholeAndQuietenedAtTheStart)
{
    in_own_process([] {
        cable_board board(0, cable_traits{.technology = 0xD0, .meters = 255});
        const host_cable_record record = board.as_the_host_sees_it();
        EXPECT_EQ(std::string(record.part_number, 34), "PART-0123456789XB1SERIAL-42       ");
        EXPECT_EQ(record.length_meters, 0xFFFF);
        EXPECT_EQ(locked([] { return cable_info_for_connector(0)->eeprom.user_page[0]; }), 'U');

        health_reader reader;
        reader.catch_up();
        ASSERT_EQ(reader.named("Managed Cable Information").size(), 1u);
        EXPECT_EQ(reader.named("Managed Cable Information")[0].text("Vender Serial"), "SERIAL-42");

        const struct {
            unsigned page, number;
            u8 value;
        } masks[] = {{0, 100, 0xFF}, {0, 101, 0x0F}, {0, 102, 0}, {0, 104, 0xF0}, {3, 245, 0xFF}, {3, 246, 0x5A}};
        for (const auto &mask : masks)
            EXPECT_EQ(board.byte_of_cable(mask.page, mask.number), mask.value) << mask.number;

        cpld.alarmed = 1;
        cpld.raise(0);
        board.serve_interrupt();
        EXPECT_EQ(board.phy_rate(), LINK_RATE_6G);
    });
}

TEST(Cables, TheConsoleDisablesAConnectorAndRefusesWhatIsOutOfRange)
{
    in_own_process([] {
        cable_board board(0, cable_traits{.technology = 0xC0});
        const struct {
            const char *line, *answer;
        } cases[] = {
            {"show_conn_map", "  0           P1E"},
            {"dump_data", "P1E Vendor:Cable works      PN:PART-0123456789X rev B1"},
            {"reg_read addr=4", "   1\n"},
            {"reg_read addr=16", "Invalid CPLD register address access (0x10)"},
            {"reg_toggle addr=0x10000000c", "Value is invalid"},
            {"dump_data conn=1", "invalid conn given (1)"},
            {"remove_cable conn=0x100000000", "Value is invalid"},
            {"set_state conn=4 state=1", "invalid connector given (4)"},
            {"set_state conn=0 state=failed", "'failed' is not a number"},
            {"host_event conn=2 detail=0", "invalid arguments"},
            {"host_event conn=0", "invalid managed cable command"},
            {"add_cable 0", "invalid argument"},
        };
        for (const auto &it : cases)
            EXPECT_NE(board.r.console(std::string("mancab ") + it.line).find(it.answer), std::string::npos) << it.line;
        EXPECT_EQ(cpld.power, 1u);

        board.r.console("mancab host_event conn=0 detail=2");
        EXPECT_EQ(next_event(), "The cable attached to P1E is reporting link errors");

        board.r.console("mancab remove_cable conn=0");
        board.serve_interrupt();
        EXPECT_EQ(cpld.power | board.phy_rate(), 0u);
        board.r.console("mancab add_cable conn=0");
        board.serve_interrupt();
        EXPECT_EQ(cpld.power, 1u);
        EXPECT_EQ(board.phy_rate(), LINK_RATE_6G);
    });
}

TEST(Cables, TheDiagnosticsReachTheCpldAndReadACableAgain)
{
    in_own_process([] {
        cable_board board(1, cable_traits{});
        const auto call = [](u8 function, u16 target = 0) { return diag_call{DIAG_CABLE_API, function, target}; };
        EXPECT_EQ(call(0).read(5).data, (bytes{0b10, 0b10, 0b10, 0, 1}));
        EXPECT_TRUE(ok(call(1, 0x010D).write()));
        EXPECT_EQ(cpld.power, 0b10u);

        board.bus.with<cable_plug>(board.place, [](cable_plug &cable) { return cable.byte(0, 196) = 'X'; });
        EXPECT_TRUE(ok(call(2, DIAG_ALL).write()));
        EXPECT_EQ(interface_error(DIAG_CABLE_API), 0);
        const host_cable_record record = board.as_the_host_sees_it();
        EXPECT_FALSE(std::ranges::search(bytes_of(record), std::string_view("XERIAL-42")).empty());

        for (const diag_call refused : {call(1, 16), call(2, 0)}) {
            EXPECT_FALSE(refused.write());
            EXPECT_EQ(interface_error(DIAG_CABLE_API), 1);
        }
        board.bus.misbehave(board.place, {.ignores = machine::i2c_fault::ALWAYS});
        EXPECT_TRUE(ok(call(2, 1).write()));
        EXPECT_EQ(interface_error(DIAG_CABLE_API), 2);
    });
}

}  // namespace
}  // namespace tarvo::test
