// Hands a device's inquiry data to the host's tape tools in one reply.
#include "firmware/commands/bmic/maintenance/tape_inquiry.h"

#include "firmware/commands/bmic/bmic.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/drive/identify/tape.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/runtime/resource/buffers.h"

namespace tarvo {

namespace {

bool can_be_asked(unsigned device)
{
    const PALDeviceInfo &entry = pal_device(device);
    return drive_params[device].drive_present || (drive_params[device].non_disk_device_present &&
                                                  !is_management_device(entry) && entry.DeviceType != PAL_DEV_SGPIO);
}

void remark(logical_request *lreq, u8 key, u8 asc)
{
    lreq->status = STATUS_RECOVERED;
    host_set_check_condition(&lreq->host, key, asc);
}

}  // namespace

handler_result bmic_tape_special_inquiry(logical_request *lreq)
{
    const unsigned device = extract_drive_from_block(lreq);
    if (device >= MAX_DRIVES) {
        lreq->status = STATUS_INVALID;
        return HANDLER_FINISHED;
    }
    if (!can_be_asked(device)) {
        remark(lreq, SENSE_ILLEGAL_REQUEST, ASC_MEDIUM_NOT_PRESENT);
        return HANDLER_FINISHED;
    }

    const owned_buffer reply = heap_buffer(sizeof(tape_inquiry_reply));
    if (drive_params[device].inquiry_data.peripheral == SCSI_TYPE_RAID_CONTROLLER)
        remark(lreq, SENSE_RECOVERED_ERROR, ASC_LUN_NOT_SUPPORTED);
    else
        get_tape_inquiry_reply(device, reply.as<tape_inquiry_reply>());

    MEM_SGHostCopy(lreq, reply, sizeof(tape_inquiry_reply), 0, SGCOPY_TO_HOST);
    return HANDLER_FINISHED;
}

}  // namespace tarvo
