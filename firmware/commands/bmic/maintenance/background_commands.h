// The host pauses and resumes the background work, and starts a rebuild.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_background_suspend(logical_request *lreq);
handler_result bmic_background_resume(logical_request *lreq);
handler_result bmic_start_rebuild(logical_request *lreq);

}  // namespace tarvo
