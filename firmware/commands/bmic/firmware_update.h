// Management commands that carry firmware to drives and other components, and the firmware's debug command.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_read_deferred_update(logical_request *lreq);
handler_result bmic_write_deferred_update(logical_request *lreq);
handler_result bmic_set_deferred_update_status(logical_request *lreq);
handler_result bmic_component_flash(logical_request *lreq);
handler_result bmic_firmware_debug(logical_request *lreq);

}  // namespace tarvo
