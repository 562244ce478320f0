// WRITE_WELLNESS: the host tells the controller the time and how it is doing.
#pragma once
#include "firmware/core/records.h"

namespace tarvo {

int bmic_write_host_wellness(logical_request *request);

}  // namespace tarvo
