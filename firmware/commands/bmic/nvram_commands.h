// Management commands that read and write the NVRAMs, and the one that clears the configuration.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_SenseNVRAM(logical_request *lreq);
handler_result bmic_SetNVRAM(logical_request *lreq);
handler_result bmic_i2c_nvram_passthru(logical_request *lreq);
handler_result bmic_clear_controller_config(logical_request *lreq);

}  // namespace tarvo
