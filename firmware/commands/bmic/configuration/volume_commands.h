// The BMIC handlers that read and change volumes. They run in the Parse task.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_identify_logical_drive(logical_request *lreq);
handler_result bmic_sense_logical_drive_status(logical_request *lreq);
handler_result bmic_sense_configuration(logical_request *lreq);
handler_result bmic_sense_mirror_drive_pair_info(logical_request *lreq);

handler_result bmic_set_configuration(logical_request *lreq);
handler_result bmic_label_logical_volume(logical_request *lreq);
handler_result bmic_bypass_volume_state(logical_request *lreq);
handler_result bmic_accept_media_exchange(logical_request *lreq);
handler_result bmic_fail_physical_drive(logical_request *lreq);
handler_result bmic_reorder_logical_volumes(logical_request *lreq);
handler_result bmic_split_or_resync_mirrored_volumes(logical_request *lreq);

}  // namespace tarvo
