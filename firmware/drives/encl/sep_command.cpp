#include "firmware/drives/encl/sep_command.h"

#include <algorithm>
#include <cstring>

#include "firmware/drives/drive/drive_commands.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/runtime/resource/buffers.h"

namespace tarvo {

request_status send_command_to_expander(u32 device, const void *cdb, u32 cdb_length, void *buffer, u32 length)
{
    if (device >= MAX_DRIVES || !cdb || cdb_length == 0 || (length != 0) != (buffer != nullptr))
        return STATUS_NOT_A_COMMAND;

    interrupts_on unlocked;
    const owned_buffer reachable = length ? SHRAM_buffer(length) : owned_buffer();
    std::copy_n(static_cast<const u8 *>(buffer), length, reachable.data());

    logical_request *lreq = get_logical_request();
    request_status status;
    {
        const drive_commands commands(device, lreq, reachable);
        std::ranges::fill(commands.physical->cdb, 0);
        memcpy(commands.physical->cdb, cdb, std::min<size_t>(cdb_length, sizeof commands.physical->cdb));
        status = commands.send(INTERNAL_OP_PREPARED_BMIC, length);
    }
    release_logical_request(lreq);

    std::copy_n(reachable.data(), length, static_cast<u8 *>(buffer));
    return status;
}

bool shelf_offers(u32 index, u8 feature)
{
    interrupts_off lock;
    box_record *box = present_box(index);
    return box && box->protocol == BOX_SES && box->active_module() && box->drive < MAX_DRIVES &&
           (drive_params[box->drive].inquiry_data.vendor_specific[SEP_FEATURE_BYTE] & feature);
}

}  // namespace tarvo
