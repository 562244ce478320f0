// The host starts the erasing of a drive, and asks how it goes.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_erase_invoke(logical_request *lreq);
handler_result bmic_erase_sense(logical_request *lreq);

}  // namespace tarvo
