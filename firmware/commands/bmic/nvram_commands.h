// Management commands that read and write the NVRAMs, and the one that clears the configuration.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

int bmic_SenseNVRAM(logical_request *lreq);
int bmic_SetNVRAM(logical_request *lreq);
int bmic_i2c_nvram_passthru(logical_request *lreq);
int bmic_clear_controller_config(logical_request *lreq);

}  // namespace tarvo
