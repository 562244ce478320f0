// The console's commands for the sensors and the services.
#include "firmware/commands/cli/board/sensor_console.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/wire.h"
#include "firmware/board/hw/sensors/sensor_report.h"
#include "firmware/board/hw/services/monitoring_table.h"
#include "firmware/board/hw/services/services.h"
#include "firmware/runtime/console/arguments.h"

namespace tarvo {
namespace {

// ---- Sensors.

std::optional<u32> sensor_named(const char *text)
{
    const std::optional<u32> index = cli_value<u32>(text, "Sensor");
    if (!index || sensor_index_is_valid(*index))
        return index;
    UART_Print(0, "Not a valid index\n");
    return std::nullopt;
}

cli_result cli_sensor_show_info(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, "sensor show_info <sensor index>"))
        return cli_result::refused;
    if (strcmp(argv[0], "all") == 0) {
        UART_Print(0, "Sensor Count:%u\n", sensor_count(SENSOR_CLASS_ANY));
        for (u32 index = 0; sensor_index_is_valid(index); index++)
            sensor_show_info(index);
        return cli_result::done;
    }

    const std::optional<u32> index = sensor_named(argv[0]);
    if (!index)
        return cli_result::refused;
    sensor_show_info(*index);
    return cli_result::done;
}

cli_result show_readings(sensor_class_code kind, int argc, char **argv)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    if (argc == 0 || strcmp(argv[0], "all") == 0) {
        for (const sensor_class_code table : {SENSOR_CLASS_TEMPERATURE, SENSOR_CLASS_POWER})
            if (kind == table || kind == SENSOR_CLASS_ANY)
                sensor_show_table(table);
        return cli_result::done;
    }

    const std::optional<u32> index = sensor_named(argv[0]);
    if (!index)
        return cli_result::refused;
    if (kind != SENSOR_CLASS_ANY && sensor_at(*index).api && sensor_class(*index) != kind)
        return cli_refuse("Not a %d; meta->api->class = %d\n", kind, sensor_class(*index));
    sensor_show_table_head(sensor_unit(*index));
    sensor_show_table_row(*index);
    return cli_result::done;
}

// ---- Services.

std::optional<service_id> service_named(const char *command, int argc, char **argv)
{
    if (argc != 1) {
        UART_Print(0, "   Usage: services %s <service id>\n", command);
        return std::nullopt;
    }
    const std::optional<u64> index = cli_value<u64>(argv[0], "Service");
    if (index && *index < SERVICE_COUNT)
        return service_id{static_cast<u32>(*index)};
    if (index)
        UART_Print(0, "Unsupported service index %s\n", argv[0]);
    return std::nullopt;
}

cli_result cli_service_start(int argc, char **argv)
{
    constexpr u32 MS_PER_SECOND = 1000;
    if (argc == 0)
        return cli_refuse("   Usage: services start <service id> [time_s] [params]\n");
    if (cli_check_invalid_mode())
        return cli_result::refused;
    const std::optional<u32> index = cli_value<u32>(argv[0], "Service");
    const std::optional<u32> seconds = argc > 1 ? cli_value<u32>(argv[1], "Time") : 0;
    const std::optional<u32> asked_period =
        argc > 2 ? cli_value<u32>(argv[2], "Period") : MONITORING_TABLE_DEFAULT_SECONDS;
    if (!index || !seconds || !asked_period)
        return cli_result::refused;
    const le32 period = *asked_period;
    const bool has_period = *index == SERVICE_MONITORING_TABLE;

    UART_Print(0, "Starting service %u with time:%us, ", *index, *seconds);
    if (*index == SERVICE_OCSD)
        return cli_refuse("\nYou can't start the OCSD service using this CLI command.\nUse services restart.\n");
    if (has_period)
        UART_Print(0, " run_ticks: %u\n", period.get());
    else
        UART_Print(0, "NULL\n");
    service_start(*index, &period, has_period ? sizeof period : 0,
                  std::min(*seconds, UINT32_MAX / MS_PER_SECOND) * MS_PER_SECOND);
    return cli_result::done;
}

cli_result cli_service_restart(int argc, char **argv)
{
    const std::optional<service_id> id = service_named("restart", argc, argv);
    if (!id || cli_check_invalid_mode())
        return cli_result::refused;
    _service_start_restart(*id);
    return cli_result::done;
}

cli_result cli_service_stop(int argc, char **argv)
{
    const std::optional<service_id> id = service_named("stop", argc, argv);
    if (!id)
        return cli_result::refused;
    service_stop(*id);
    return cli_result::done;
}

template <bool Disabled>
cli_result cli_service_set_disabled(int argc, char **argv)
{
    const std::optional<service_id> id = service_named(Disabled ? "disable" : "enable", argc, argv);
    if (!id || cli_check_invalid_mode())
        return cli_result::refused;
    if (service_set_disabled(*id, Disabled))
        return cli_result::done;
    sob_error("%s\n", Disabled ? "Persistent service update" : "persistent service update");
    return cli_result::refused;
}

cli_result cli_service_status(int argc, char **argv)
{
    const std::optional<service_id> id = service_named("status", argc, argv);
    if (!id) {
        services_show();
        return cli_result::refused;
    }
    service_show_status(*id);
    return cli_result::done;
}

}  // namespace

void sensor_init()
{
    cli_register("sensor", nullptr, "show_info", cli_sensor_show_info, "Show info on sensor index");
}

void services_init()
{
    cli_register("services", nullptr, "show", without_arguments<services_show>, "Show all services");
    cli_register("services", nullptr, "start", cli_service_start, "Start service");
    cli_register("services", nullptr, "restart", cli_service_restart, "Restart service");
    cli_register("services", nullptr, "stop", cli_service_stop, "Stop service");
    cli_register("services", nullptr, "enable", cli_service_set_disabled<false>, "Enable service in NVRAM");
    cli_register("services", nullptr, "disable", cli_service_set_disabled<true>, "Disable service in NVRAM");
    cli_register("services", nullptr, "status", cli_service_status, "Show status of service");
}

cli_result cli_sensor_show_temperature(int argc, char **argv)
{
    return show_readings(SENSOR_CLASS_TEMPERATURE, argc, argv);
}

cli_result cli_sensor_show_power(int argc, char **argv)
{
    return show_readings(SENSOR_CLASS_POWER, argc, argv);
}

cli_result cli_sensor_show_all(int argc, char **argv)
{
    return show_readings(SENSOR_CLASS_ANY, argc, argv);
}

cli_result cli_sensor_config_show(int argc, char **argv)
{
    if (sensor_count(SENSOR_CLASS_ANY) == 0 || cli_check_invalid_mode())
        return cli_result::refused;
    for (u32 index = 0; sensor_index_is_valid(index); index++)
        if (const sensor_record &sensor = sensor_at(index); sensor.api)
            (void)sensor.api->print_config(sensor.device);  // it says so when it fails
    return cli_result::done;
}

}  // namespace tarvo
