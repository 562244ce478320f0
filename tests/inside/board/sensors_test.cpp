// The sensor chips' drivers, and the monitoring of a board whose descriptor has been given sensors.
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/sensors/power_monitor.h"
#include "firmware/board/hw/sensors/sensors.h"
#include "firmware/board/hw/sensors/temperature_chips.h"
#include "firmware/protocol/bmic/component_buffers.h"
#include "firmware/protocol/bmic/flush_cache_buffer.h"
#include "firmware/protocol/event_fields.h"
#include "firmware/protocol/ocsd_table.h"
#include "tests/inside/sas_rig.h"
#include "tests/inside/started_board.h"
#include "tests/support/management_calls.h"
#include "tests/support/sensor_chips.h"

namespace tarvo::test {
namespace {

constexpr machine::i2c_place THERMOMETER = {0x98}, SECOND_THERMOMETER = {0x30}, NOBODY = {0x32};
constexpr machine::i2c_fault MUTE = {.ignores = machine::i2c_fault::ALWAYS};

TEST(SensorChips, TurnTheirRegistersIntoReadings)
{
    using table = register_table::table;
    const table emc = {{0xFE, {0x5D}}, {0xED, {0x3F}}, {0x00, {41}}, {0x01, {0x85}},
                       {0xF8, {43}},   {0x23, {44}},   {0x2A, {45}}};
    const bytes model = {8, 'L', 'M', '2', '5', '0', '5', '6', 0};
    const std::pair<u8, bytes> one_shot = {0x0F, {0}};
    constexpr s32 FAILS = SENSOR_READ_FAILED, ABSENT = -2;
    const struct {
        const sensor_driver &driver;
        table registers;
        s32 reading;
        table written;
        u32 calibration = 0;
        u32 register_offset = 0;
    } cases[] = {
        {emc_1053_int_api, emc, 41, {{0x09, {0x47}}, one_shot}},
        {emc_1053_ext1_api, emc, 0, {{0x09, {0x47}}, one_shot}},
        {emc_1053_ext2_api, emc, 43, {{0x09, {0x47}}, one_shot}},
        {emc_1053_int_api, {{0xFE, {0x5D}}, {0xED, {0x40}}}, ABSENT},
        {smsc_emc_int_api, emc, 41, {{0x20, {110}}, {0x03, {0x40}}, one_shot}},
        {smsc_emc_ext_api, emc, 133, {{0x19, {110}}, {0x03, {0x40}}, one_shot}},
        {smsc_emc_ext_2_api, emc, 44, {{0x1A, {110}}, {0x03, {0x40}}, one_shot}},
        {smsc_emc_ext_3_api, emc, 45, {{0x30, {110}}, {0x03, {0x40}}, one_shot}},
        {smsc_emc_int_api, {{0xFE, {0x4D}}}, ABSENT},
        {lm75_api, {{0x00, {37, 0x80}}}, 37},
        {lm75_api, {{0x00, {0xE7, 0}}}, 0},
        {max6654_int_api, emc, 41, {{0x09, {0x98}}}},
        {max6654_ext_api, emc, 0, {{0x09, {0x98}}}},
        {max6654_int_api, {{0x00, {0x80}}}, ABSENT},
        {thermocouple_api, {{0x10, {250}}}, 250, {}, 0, 0x10},
        {thermocouple_api, {{0x00, {0}}}, ABSENT},
        {lm25056_api, {{0x9A, model}, {0xDF, {0x23, 0x01}}}, 293, {{0xDB, {0x0C}}}, 100},
        {lm25056_api, {{0x9A, model}, {0xDF, {0xFF, 0x07}}}, 204990, {{0xDB, {0x0C}}}, 10000},
        {lm25056_api, {{0x9A, model}, {0xDF, {0x00, 0x08}}}, FAILS, {{0xDB, {0x0C}}}, 100},
        {lm25056_api, {{0x9A, {8, 'L', 'M', '2', '5', '0', '6', '6', 0}}}, ABSENT},
    };

    with_started_board([&](rig &, machine::companion &board) {
        for (const auto &it : cases) {
            SCOPED_TRACE(testing::Message() << it.driver.name << ", case " << &it - cases);
            const sensor_device device = {{NV_KIND_REGISTERS, 0, THERMOMETER.address, 1}, it.register_offset};
            const sensor_thresholds thresholds = {.dead = 110, .calibration = it.calibration};
            const auto read = [&] {
                u32 reading = 0;
                return it.driver.read(device, &reading, thresholds) == HAL_OK ? s32(reading) : FAILS;
            };

            board.add<register_table>(THERMOMETER, it.registers);
            EXPECT_EQ(it.driver.present(device), it.reading != ABSENT);
            if (it.reading != ABSENT) {
                EXPECT_EQ(it.driver.start(device, thresholds), HAL_OK);
                EXPECT_EQ(read(), it.reading);
                EXPECT_EQ(it.driver.print_config(device), HAL_OK);
            }
            EXPECT_EQ(board.with<register_table>(THERMOMETER, [](auto &chip) { return chip.written; }), it.written);

            board.remove(THERMOMETER);
            EXPECT_FALSE(it.driver.present(device));
            EXPECT_EQ(read(), FAILS);
        }
    });
}

// ---- A board with four sensors, of which the second has no chip. Each warns from 62 degrees and fails from 75.

enum { ASIC_SENSOR, MISSING_SENSOR, MODULE_SENSOR, CAPACITOR_SENSOR };

board_sensor_entry entry(sensor_type type, machine::i2c_place chip, sensor_location location, sensor_flag_set flags)
{
    return {
        type, 0, u8(location), (flags | SENSOR_PREFERRED).bits, chip.bus, chip.address, {100, 80, 75, 62, 70, 90, 85}};
}

void add_sensors(board_info *board, u8)
{
    static board_sensor_entry sensors[] = {
        entry(SENSOR_EMC_1053_EXTERNAL_1, THERMOMETER, SENSOR_LOCATION_CHIP_ASIC, SENSOR_BASE | SENSOR_NO_DEBOUNCE),
        entry(SENSOR_EMC_1053_INTERNAL, NOBODY, SENSOR_LOCATION_BACK, SENSOR_BASE),
        entry(SENSOR_EMC_1053_EXTERNAL_2, THERMOMETER, SENSOR_LOCATION_TOP, SENSOR_OCSD),
        entry(SENSOR_EMC_1053_INTERNAL, SECOND_THERMOMETER, SENSOR_LOCATION_BOTTOM, SENSOR_OCSD),
    };
    board->sensors = sensors;
    board->summary.sensor_count = count_of(sensors);
    board->get_ocsd_location = [](u32 location) -> u32 {
        return location == SENSOR_LOCATION_TOP      ? OCSD_LOCATION_CACHE_MODULE
               : location == SENSOR_LOCATION_BOTTOM ? OCSD_LOCATION_CAP_PACK
                                                    : OCSD_LOCATION_NONE;
    };
}

struct monitored_board {
    explicit monitored_board(int module_degrees = 60)
    {
        info.init_connector_mgmt = add_sensors;
        bus.add<three_channel_thermometer>(THERMOMETER);
        bus.add<three_channel_thermometer>(SECOND_THERMOMETER);
        set(ASIC_SENSOR, 61);
        set(MODULE_SENSOR, module_degrees);
        table().pci_bus = 0x12;
        table().pci_device = 0x34;
        r.load();
    }

    void set(unsigned sensor, int degrees)
    {
        bus.with<three_channel_thermometer>(
            sensor == CAPACITOR_SENSOR ? SECOND_THERMOMETER : THERMOMETER, [=](auto &chip) {
                chip.degrees[sensor == ASIC_SENSOR ? 1 : sensor == MODULE_SENSOR ? 2 : 0] = degrees;
            });
    }

    // Returns when the service has taken this reading, and before it takes the next.
    void feed(unsigned sensor, int degrees)
    {
        set(sensor, degrees);
        ASSERT_TRUE(eventually([=] { return sensor_last_reading(sensor) == degrees; }, 7));
        msleep(100);
    }

    // As "detail sensor degrees", for each temperature event that is queued.
    std::string events()
    {
        std::string all;
        for (event_notify_record event;
             event = notify_on_event(NOTIFY_ANSWER_AT_ONCE).as<event_notify_record>(), event.event_class != 0;) {
            const auto &fields = reinterpret_cast<const sensor_fields &>(event.fields);
            if (event.event_class == 3 && event.subclass == 4)
                all += std::string(std::array{"limit ", "warning ", "normal "}.at(event.detail)) +
                       std::to_string(fields.sensor) + " at " + std::to_string(fields.temperature) + ";";
        }
        return all;
    }

    static ocsd_table &table() { return *reinterpret_cast<ocsd_table *>(machine::SENSOR_WINDOW_ADDRESS); }

    // As the management processor reads it.
    static ocsd_entry published(unsigned sensor)
    {
        const ocsd_entry entry = locked([=] { return table().entries[sensor == MODULE_SENSOR]; });
        const auto words = std::bit_cast<std::array<u32, 8>>(entry);
        EXPECT_EQ(std::accumulate(words.begin(), words.end(), 0x00340012u), 0u) << "the checksum";
        EXPECT_EQ(entry.location, sensor == MODULE_SENSOR ? 5u : 6u);
        return entry;
    }

    rig r{{.disks = 0, .server = {.cache_module = {{.bytes = 8 * MiB}}}, .load = false}};
    machine::companion &bus = *r.server().controller_function();
};

std::tuple<int, int, int> temperatures_for_host()
{
    const subsystem_reply reply = sense_subsystem();
    return {reply.board_temperature, reply.cache_module_temperature, reply.capacitor_temperature};
}

TEST(SensorMonitoring, TheHostsDebugCommandReadsASensorAndSetsItsCountOfFailures)
{
    in_own_process([] {
        monitored_board board;
        board.feed(ASIC_SENSOR, 47);
        host::command set_failures{
            {SCSI_BMIC_DATA_IN, ASIC_SENSOR, 0, 0, 0, DEBUG_SET_SENSOR_FAILURES, BMIC_FIRMWARE_DEBUG, 0, 4, 2}, 4};
        EXPECT_TRUE(ok(host::ciss(host::CONTROLLER_LUN, set_failures)));
        EXPECT_EQ(sensor_read_fail_count(ASIC_SENSOR), 2u);

        const host::bmic_address read = {.unit = ASIC_SENSOR, .parameter = DEBUG_READ_SENSOR};
        EXPECT_FALSE(host::bmic_read(BMIC_FIRMWARE_DEBUG, 59, read));
        const auto reply = host::bmic_read(BMIC_FIRMWARE_DEBUG, 60, read).as<debug_sensor_reply>();
        EXPECT_EQ(reply.reading, 47u);
        EXPECT_STREQ(reply.name, sensor_name(ASIC_SENSOR));

        for (const u8 mode : {3, 4})
            EXPECT_EQ(bool(host::bmic_write(BMIC_FIRMWARE_DEBUG, bytes{ASIC_SENSOR, 0, 0, 0, mode, 0, 0, 0, 5, 0, 0, 0},
                                            {.parameter = DEBUG_OVERRIDE_SENSOR})),
                      mode == 3);
    });
}

TEST(SensorMonitoring, ReportsACreepOnceItIsConfirmedAndAJumpAtOnce)
{
    in_own_process([] {
        monitored_board board;
        const struct {
            unsigned sensor;
            std::vector<int> readings;
            const char *after_the_last;
        } steps[] = {
            {MODULE_SENSOR, {62, 63, 62, 63, 62, 61}, ""},
            {MODULE_SENSOR, {62, 63, 62, 63, 62, 63}, "warning 2 at 63;"},
            {MODULE_SENSOR, {61, 60, 61, 60, 61, 60}, "normal 2 at 60;"},
            {MODULE_SENSOR, {75}, "limit 2 at 75;"},
            {MODULE_SENSOR, {72, 68}, "warning 2 at 68;"},
            {MODULE_SENSOR, {40}, "normal 2 at 40;"},
            {ASIC_SENSOR, {62}, "warning 0 at 62;"},
        };
        for (const auto &step : steps) {
            for (const int &reading : step.readings) {
                board.feed(step.sensor, reading);
                EXPECT_EQ(board.events(), &reading == &step.readings.back() ? step.after_the_last : "") << reading;
                if (step.sensor == MODULE_SENSOR) {
                    EXPECT_EQ(board.published(MODULE_SENSOR).reading, u32(reading));
                }
            }
        }
        EXPECT_EQ(temperatures_for_host(), std::tuple(62, 40, 30));
        EXPECT_EQ(sensor_maximum(MODULE_SENSOR), 75);
        EXPECT_EQ(board.published(MODULE_SENSOR).caution_threshold, 80u);
    });
}

TEST(SensorMonitoring, ReportsHeatAtTheStartAndRestsTheTableAfterAFlush)
{
    in_own_process([] {
        monitored_board board(90);
        EXPECT_EQ(board.events(), "limit 2 at 90;");

        ASSERT_TRUE(ok(host::bmic_write(BMIC_FLUSH_CACHE, bytes_of(flush_cache_buffer{}))));
        const u32 updates = board.published(MODULE_SENSOR).update_count;
        board.feed(MODULE_SENSOR, 50);
        EXPECT_EQ(board.events(), "normal 2 at 50;") << "only the table rests";
        msleep(50'000);
        EXPECT_EQ(board.published(MODULE_SENSOR).update_count, updates);
        EXPECT_TRUE(eventually([&] { return board.published(MODULE_SENSOR).reading == 50; }, 15));
    });
}

TEST(SensorMonitoring, ShowsAChipThatDoesntAnswerAsFailedAndGoesOnWithTheOthers)
{
    in_own_process([] {
        monitored_board board;
        const auto answers = [&](const char *line, const char *text) {
            return board.r.console(line).find(text) != std::string::npos;
        };
        EXPECT_EQ(sensor_last_reading(MISSING_SENSOR), SENSOR_READ_FAILED);
        EXPECT_TRUE(answers("sensor show_info all", "  Index: 1\n  Failed"));
        EXPECT_TRUE(answers("show temperature 1", "Failed reading"));
        EXPECT_EQ(sensor_read_fail_count(MISSING_SENSOR), 1u);
        EXPECT_TRUE(answers("show temperature 4", "Not a valid index"));
        EXPECT_TRUE(answers("show power 0", "Not a 1; meta->api->class = 0"));
        EXPECT_TRUE(answers("show sensor_config", "Config 1 0x47"));

        board.bus.misbehave(SECOND_THERMOMETER, MUTE);
        ASSERT_TRUE(eventually([] { return sensor_read_fail_count(CAPACITOR_SENSOR) == 1; }, 7));
        for (const int degrees : {59, 58, 57}) {
            board.feed(MODULE_SENSOR, degrees);
            EXPECT_EQ(board.published(CAPACITOR_SENSOR).status, 0x0F);
            EXPECT_EQ(board.published(CAPACITOR_SENSOR).reading, 0u);
        }
        EXPECT_GE(sensor_read_fail_count(CAPACITOR_SENSOR), 3u);
        EXPECT_EQ(temperatures_for_host(), std::tuple(61, 57, 0));
        EXPECT_TRUE(answers("show temperature", "Failed reading emc_1053_int:3:Bottom sensor"));
        EXPECT_EQ(board.events(), "");

        board.set(CAPACITOR_SENSOR, 63);
        board.bus.misbehave(SECOND_THERMOMETER, {});
        board.feed(CAPACITOR_SENSOR, 63);
        EXPECT_EQ(board.events(), "warning 3 at 63;");
        EXPECT_EQ(board.published(CAPACITOR_SENSOR).status, 0x0B);
    });
}

}  // namespace
}  // namespace tarvo::test
