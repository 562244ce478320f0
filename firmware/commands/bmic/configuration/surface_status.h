// The management commands that report on surface analysis and set its pace.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

int bmic_sense_surface_status(logical_request *lreq);
int bmic_set_surface_delay(logical_request *lreq);

}  // namespace tarvo
