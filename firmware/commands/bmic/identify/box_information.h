// Management commands that describe the boxes and the subsystem as a whole.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

int bmic_sense_bus_parameters(logical_request *lreq);
int bmic_sense_subsystem_info(logical_request *lreq);

}  // namespace tarvo
