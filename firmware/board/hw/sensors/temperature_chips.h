// The drivers of the temperature chips, one for each channel. A board's entry can name only the first three.
#pragma once
#include "firmware/board/hw/sensors/sensor_driver.h"

namespace tarvo {

extern const sensor_driver emc_1053_int_api, emc_1053_ext1_api, emc_1053_ext2_api;
extern const sensor_driver lm75_api;
extern const sensor_driver max6654_int_api, max6654_ext_api;
extern const sensor_driver smsc_emc_int_api, smsc_emc_ext_api, smsc_emc_ext_2_api, smsc_emc_ext_3_api;
extern const sensor_driver thermocouple_api;

}  // namespace tarvo
