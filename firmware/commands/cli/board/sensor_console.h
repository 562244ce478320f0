// The console's commands for the sensors and the services.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Register the groups "sensor" and "services".
void sensor_init();
void services_init();

// For the group "show". The first three take "all" or a sensor's index.
cli_result cli_sensor_show_temperature(int argc, char **argv);
cli_result cli_sensor_show_power(int argc, char **argv);
cli_result cli_sensor_show_all(int argc, char **argv);
cli_result cli_sensor_config_show(int argc, char **argv);

}  // namespace tarvo
