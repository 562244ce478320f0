// Management commands that carry firmware to drives and other components, and the firmware's debug command.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

int bmic_read_deferred_update(logical_request *lreq);
int bmic_write_deferred_update(logical_request *lreq);
int bmic_set_deferred_update_status(logical_request *lreq);
int bmic_component_flash(logical_request *lreq);
int bmic_firmware_debug(logical_request *lreq);

}  // namespace tarvo
