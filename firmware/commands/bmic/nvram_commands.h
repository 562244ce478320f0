// Management commands that read and write the NVRAMs raw, behind the back of the images in memory.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_SenseNVRAM(logical_request *lreq);
handler_result bmic_SetNVRAM(logical_request *lreq);
handler_result bmic_i2c_nvram_passthru(logical_request *lreq);

}  // namespace tarvo
