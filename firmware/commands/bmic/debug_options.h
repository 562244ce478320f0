// The management commands for the diagnostic options and the inventory of backplanes.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

int bmic_debug_set_diags_options(logical_request *lreq);
int bmic_debug_sense_diags_options(logical_request *lreq);
int bmic_get_non_expander_bp_inventory(logical_request *lreq);

}  // namespace tarvo
